// Edits a document as its last bytes say, saves it, and opens the result, which must have the same pages.
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "PDF/Annots/Annot.h"
#include "PDF/Base/FileSpec.h"
#include "PDF/Edit/Redact/Redactor.h"
#include "PDF/Edit/Replace/ContentReplacer.h"
#include "PDF/Navigation/Action.h"
#include "PDF/Navigation/Destination.h"
#include "PDF/OCG/Config.h"
#include "PDF/OCG/Context.h"
#include "PDF/OCG/Group.h"
#include "PDF/OCG/OCMD.h"
#include "PDF/PDFDoc.h"
#include "PDF/Text/Extract/TextExtractor.h"
#include "SDF/Document/NameTree.h"
#include "StreamInput.h"

using namespace flx::PDF;
using flx::UString;
using flx::SDF::Obj;

extern "C" std::size_t LLVMFuzzerMutate(std::uint8_t* bytes, std::size_t size, std::size_t max_size);

namespace {

// The last bytes of the input, 64 at most, are the choices, and they are also still part of the
// document. The first picks how to save and every edit takes at least one, so there are at most 63
// edits.
constexpr std::size_t s_max_choices = 64;

// Documents are long, and most of their bytes matter less than what is done to them.
std::size_t Mutate(std::uint8_t* input, std::size_t size, std::size_t max_size, unsigned seed) {
  // Inputs below 128 bytes, and a third of the seeds, are changed as a whole. Otherwise only the
  // tail changes, and with its size as its limit it cannot grow, so the result stays within
  // max_size. It may shrink: 1000 bytes are 936 and a tail of 64, and a tail cut to 60 makes 996.
  if (size < 2 * s_max_choices || seed % 3 == 0) return LLVMFuzzerMutate(input, size, max_size);
  const std::size_t document = size - s_max_choices;
  return document + LLVMFuzzerMutate(input + document, s_max_choices, s_max_choices);
}

// Holds the document being edited, a second one opened from the same bytes that pages are imported
// from, and the choices not yet used. The choices are a view of the caller's input, which must
// outlive the editor.
class Editor {
public:
  Editor(std::span<const std::uint8_t> input)
      : m_doc(input), m_source(input), m_choices(input.last(std::min(input.size(), s_max_choices))) {}

  PDFDoc& GetDoc() { return m_doc; }
  bool IsDone() const { return m_choices.empty(); }
  // One byte makes one choice: 200 with a count of 19 gives 10. When the bytes have run out the
  // answer is 0, so an edit that began with the last byte can still finish. A count of 0 also
  // gives 0 and takes no byte, so callers must cope with an index into nothing.
  std::uint32_t Choose(std::uint32_t count) {
    if (m_choices.empty() || count == 0) return 0;
    const std::uint32_t choice = m_choices[0] % count;
    m_choices = m_choices.subspan(1);
    return choice;
  }

  // The byte is an index into this table, modulo its 19 entries, so 2 and 21 both copy a page.
  // Adding or moving entries changes what stored inputs do.
  void Edit() {
    constexpr void (Editor::*edits[])() = {
        &Editor::RemovePage,   &Editor::MovePage,   &Editor::CopyPage,  &Editor::ImportPages,
        &Editor::MovePagesIn,  &Editor::AddItem,    &Editor::MoveItem,  &Editor::LabelPage,
        &Editor::ChangeLayers, &Editor::AddAnnot,   &Editor::MoveAnnot, &Editor::ScalePage,
        &Editor::AddField,     &Editor::FillField,  &Editor::Attach,    &Editor::FollowLink,
        &Editor::Redact,       &Editor::RedactWord, &Editor::Replace};
    (this->*edits[Choose(std::size(edits))])();
  }

private:
  // Numbers start at 1 and reach 50 at most. With no page left this still gives 1, and the edit
  // has to deal with a page that is not there.
  std::uint32_t ChoosePageNumber() { return 1 + Choose(std::min(m_doc.GetPageCount(), 50U)); }
  Page ChoosePage() { return m_doc.GetPage(ChoosePageNumber()); }
  Bookmark ChooseItem() {
    Bookmark item = m_doc.GetFirstBookmark();
    // Odd steps go to the next item and even ones to the first child, so 3 steps go next, child,
    // next. A step that leads nowhere is passed over, so the result is invalid only when the
    // document has no first bookmark.
    for (std::uint32_t steps = Choose(16); steps > 0 && item.IsValid(); --steps) {
      const Bookmark next = steps % 2 == 0 ? item.GetFirstChild() : item.GetNext();
      if (next.IsValid()) item = next;
    }
    return item;
  }
  Obj* ChooseAnnot() {
    const Page page = ChoosePage();
    return page.GetAnnot(Choose(static_cast<std::uint32_t>(std::min<std::size_t>(page.GetNumAnnots(), 20))));
  }
  Field ChooseField() {
    FieldIterator itr = m_doc.GetFieldIterator();
    for (std::uint32_t steps = Choose(16); steps > 0 && itr != m_doc.FieldEnd(); --steps) ++itr;
    return *itr;
  }
  // Nothing orders the two choices: the second may repeat the first or lie below it.
  PageSet ChooseSourcePages() {
    const std::uint32_t count = std::min(m_source.GetPageCount(), 20U);
    PageSet pages(1 + Choose(count));
    pages.AddPage(1 + Choose(count));
    return pages;
  }

  void RemovePage() { m_doc.PageRemove(m_doc.GetPageIterator(ChoosePageNumber())); }
  void MovePage() {
    const PageIterator from = m_doc.GetPageIterator(ChoosePageNumber());
    const Page page = *from;
    m_doc.PageRemove(from);
    // The target is chosen after the removal, so that it is taken from the count that is left.
    PageIterator to = m_doc.GetPageIterator(ChoosePageNumber());
    m_doc.PageInsert(to, page);
  }
  void CopyPage() {
    PageIterator to = m_doc.GetPageIterator(ChoosePageNumber());
    m_doc.PageInsert(to, Choose(4) == 0 ? m_doc.PageCreate() : ChoosePage());
  }
  void ImportPages() {
    m_doc.InsertPages(ChoosePageNumber(), m_source, ChooseSourcePages(), InsertFlag(Choose(2)));
  }
  void MovePagesIn() {
    m_doc.MovePages(ChoosePageNumber(), m_source, ChooseSourcePages(), InsertFlag(Choose(2)));
  }
  void AddItem() {
    Bookmark item = Bookmark::Create(m_doc.GetSDFDoc(), UString("New", UString::e_bytes));
    item.SetAction(IMPL_FLX_DestinationCreateFit(ChoosePage().GetSDFObj()));
    Bookmark place = ChooseItem();
    const std::uint32_t choice = Choose(4);
    // Without a valid place there is nothing to attach to, and the root is the only way in.
    if (!place.IsValid() || choice == 0) return m_doc.AddRootBookmark(item);
    choice == 1 ? place.AddChild(item) : choice == 2 ? place.AddNext(item) : place.AddPrev(item);
  }
  void MoveItem() {
    Bookmark item = ChooseItem(), place = ChooseItem();
    // Testing one of the two is enough, as ChooseItem gives an invalid item only for a document
    // without bookmarks. Both may be the same item, or place may lie below item.
    if (!item.IsValid()) return;
    item.SetOpen(Choose(2) == 0);
    if (Obj* const action = place.GetAction()) item.SetAction(action);
    item.Unlink();
    Choose(2) == 0 ? place.AddChild(item) : place.AddNext(item);
  }
  void LabelPage() {
    const auto page = static_cast<std::int32_t>(ChoosePageNumber());
    const PageLabel label = m_doc.GetPageLabel(static_cast<std::int32_t>(ChoosePageNumber()));
    if (Choose(3) == 0) return m_doc.RemovePageLabel(page);
    // A label found on the second page is used again for the first, and a new one is made only if
    // there is none.
    m_doc.SetPageLabel(page, label.IsValid() ? label
                                             : PageLabel::Create(m_doc.GetSDFDoc(),
                                                                 PageLabel::Style(Choose(6)), UString(), 3));
    m_doc.GetPageLabel(page).GetLabelTitle(page);
  }
  void ChangeLayers() {
    flx::SDF::SDFDoc& doc = m_doc.GetSDFDoc();
    const OCG::Group group = OCG::Group::Create(doc, UString("Layer", UString::e_bytes));
    Obj* const known = IMPL_FLX_PDFDocGetOCGConfig(doc);
    OCG::Config config = known ? OCG::Config(known) : OCG::Config::Create(doc, true);
    group.SetInitialState(config, Choose(2) == 0);
    if (Obj* const order = config.GetOrder()) config.SetLockedOCGs(order);
    // Made after the changes to the configuration, so that the question below meets the group's
    // new state.
    OCG::Context context(config);
    context.ApplyAutoState();
    bool visible;
    context.IsVisible(OCG::OCMD::Create(doc, group.GetSDFObj(), OCG::OCMD::e_AllOn).GetSDFObj(), visible);
  }
  void AddAnnot() {
    // It may be one of another page.
    Obj* const annot = ChooseAnnot();
    if (annot) ChoosePage().AnnotPushBack(Annot(annot));
  }
  void MoveAnnot() {
    Page page = ChoosePage();
    // The index does not depend on how many annotations the page has, so the answer may be null.
    Obj* const annot = page.GetAnnot(Choose(20));
    if (!annot) return;
    // The annotation is inserted before it is removed. Both pages may be the same one, which then
    // lists it twice until the removal.
    IMPL_FLX_PageAnnotInsert(ChoosePage().GetSDFObj(), 0, annot);
    IMPL_FLX_PageAnnotRemove(page.GetSDFObj(), annot);
  }
  void ScalePage() {
    Page page = ChoosePage();
    // The factor is 0.5, 1.5, 2.5 or 3.5, so it is never zero.
    page.Scale(0.5 + Choose(4));
    page.SetRotation(Page::Rotate(Choose(4)));
  }
  void AddField() {
    const Field known = ChooseField();
    // The byte for the type is taken even if a known field then supplies it, so the bytes after it
    // keep their meaning.
    const auto type = Field::Type(Choose(Field::e_unknown));
    // A known field lends its name, so that the new one clashes with it.
    const UString name = known.IsValid() ? known.GetName() : UString("a.b", UString::e_bytes);
    const Field field = m_doc.FieldCreate(name, known.IsValid() ? known.GetType() : type);
    ChoosePage().AnnotPushBack(Annot(field.GetSDFObj()));
  }
  void FillField() {
    Field field = ChooseField();
    const Field other = ChooseField();
    if (!field.IsValid()) return;
    if (Choose(2) == 0) return field.SetValue(UString("Yes", UString::e_bytes));
    // The value goes over whatever the types of the two fields are, so a field may get one that
    // does not suit it.
    field.SetValue(other.GetValue());
    field.SetFlag(Field::e_read_only, true);
    field.GetUpdateRect();
    field.GetValueAsString();
    field.RefreshAppearance();
    // The new name is either the other field's own, which clashes, or that name with ".a", which
    // puts the field below it.
    if (Choose(2) == 0 && other.IsValid())
      field.Rename(UString(other.GetName().Units() + (Choose(2) ? u".a" : u"")));
  }
  void Attach() {
    const FileSpec file = FileSpec::CreateURL(m_doc.GetSDFDoc(), "a");
    flx::SDF::NameTree names = flx::SDF::NameTree::Create(m_doc.GetSDFDoc(), "EmbeddedFiles");
    // With keys of a single byte, several attachments in one run can meet on the same key.
    const std::uint8_t key[] = {static_cast<std::uint8_t>(Choose(256))};
    names.Put(key, file.GetSDFObj());
  }
  void FollowLink() {
    const Obj* const annot = ChooseAnnot();
    Obj* const action = annot ? annot->FindObj("A") : nullptr;
    if (!action) return;
    Action(action).Execute();
    const Destination dest = Action(action).GetDest();
    if (dest.IsValid()) ChooseItem().SetAction(Action::CreateGoto(dest).GetSDFObj());
  }
  // Braces are evaluated from left to right, so the bytes have a fixed order: 10, 20, 5, 30 give
  // {30, 80, 15, 120}. As here, the first corner may lie beyond the second.
  Rect ChooseRegion() { return {3.0 * Choose(200), 4.0 * Choose(200), 3.0 * Choose(200), 4.0 * Choose(200)}; }
  void Redact() {
    const Redactor::Redaction region[] = {
        {static_cast<std::int32_t>(ChoosePageNumber()), ChooseRegion(), Choose(4) == 0}};
    Redactor::Redact(m_doc, region, {.m_mark_removed = true}, Choose(4) == 0, Choose(2) == 0);
  }
  void RedactWord() {
    TextExtractor extractor;
    extractor.Begin(ChoosePage());
    TextExtractor::Line line = extractor.GetFirstLine();
    // Stops at the last line if fewer exist than were chosen, so line is invalid only when the
    // page has none. The loop over words works the same way.
    for (std::uint32_t steps = Choose(32); steps > 0 && line.NextLine().IsValid(); --steps)
      line = line.NextLine();
    if (!line.IsValid()) return;
    TextExtractor::Word word = line.FirstWord();
    for (std::uint32_t steps = Choose(8); steps > 0 && word.NextWord().IsValid(); --steps)
      word = word.NextWord();
    Redactor::RedactText(m_doc, UString(std::u16string(word.GetText())), {.m_is_expression = Choose(4) == 0});
  }
  void Replace() {
    ContentReplacer replacer;
    replacer.AddMarker(UString(u"1"), UString(u"one"));
    replacer.AddTextRegion(ChooseRegion(), UString(u"text"));
    replacer.Process(ChoosePage());
  }

  PDFDoc m_doc, m_source;
  std::span<const std::uint8_t> m_choices;
};

// What a reader finds by going from page to page.
std::size_t CountPages(const PDFDoc& doc) {
  // The cap applies before and after saving, so two longer documents count as equal.
  std::size_t count = 0;
  for (auto itr = doc.GetPageIterator(); itr != doc.PageEnd() && count < 10000; ++itr) ++count;
  return count;
}

}  // namespace

extern "C" std::size_t LLVMFuzzerCustomMutator(std::uint8_t* input, std::size_t size, std::size_t max_size,
                                               unsigned seed) {
  return Mutate(input, size, max_size, seed);
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  using namespace flx::SDF;
  constexpr std::uint32_t kinds[] = {0, SaveRemoveUnused, SaveIncremental, SaveLinearized};
  // Declared outside the try, as saved is only a view: the document that wrote the bytes has to
  // live until they have been opened again.
  std::unique_ptr<Editor> editor;
  std::span<const std::uint8_t> saved;
  std::size_t page_count = 0;
  try {
    editor = std::make_unique<Editor>(std::span(input, size));
    const std::uint32_t kind = kinds[editor->Choose(std::size(kinds))];
    // This ends because Edit takes a byte before it does anything that can throw.
    while (!editor->IsDone()) {
      try {
        editor->Edit();
      } catch (const flx::Common::Exception&) {
        // Damaged documents refuse many edits.
      }
    }
    page_count = CountPages(editor->GetDoc());
    saved = editor->GetDoc().GetSDFDoc().Save(kind, nullptr, "%PDF-1.7");
  } catch (const flx::Common::Exception&) {
    return 0;
  }
  // The pages that were removed are all that a damaged file has left, and opening it brings them back.
  if (page_count == 0) return 0;
  // Whatever this throws is a fault of the file that was written.
  if (CountPages(PDFDoc(saved)) != page_count) std::abort();
  return 0;
}
