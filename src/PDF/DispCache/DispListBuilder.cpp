#include "PDF/DispCache/DispListBuilder.h"

#include <unordered_set>

#include "Common/Exception.h"
#include "Common/ScopeExit.h"
#include "PDF/Content/Read/IElementReader.h"
#include "PDF/Content/Read/InlineImageDict.h"
#include "PDF/Content/Syntax/ContentInput.h"
#include "PDF/Content/Syntax/ContentResources.h"
#include "PDF/Content/Syntax/ContentScanner.h"
#include "PDF/DispCache/CacheException.h"
#include "PDF/DispCache/Disp.h"
#include "PDF/DispCache/ListWriter.h"
#include "PDF/Font/Font.h"
#include "PDF/Pages/Page.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// Readers decode larger ones themselves: the cache is better spent on other pages.
constexpr double s_max_inline_image_size = 16 << 20;

// What the builders of all views of a build share.
struct Work {
  Work(Disp& build, SDF::SDFDoc& document) : disp(build), doc(document), writer(build) {}

  Disp& disp;
  SDF::SDFDoc& doc;
  ListWriter writer;
  // A level for each builder that is at work, and for each font.
  ContentResources resources;
  std::unordered_set<const Obj*> seen_resources;
  InlineImage inline_image;
};

// Records one view.
class DispListBuilder final : private ContentScanner::IHost {
public:
  // The resources, which may be null, are those that the content has whoever draws it.
  DispListBuilder(Work& work, Obj* own_resources);
  ~DispListBuilder() { m_work.resources.Pop(); }

  void SetContents(const Obj& contents) { m_input.SetContents(contents); }
  void Record(DispView& view);

private:
  bool Step();
  bool NextContentStream();
  void ContinueOperand() override;
  bool ContainerOperator(const OperatorInfo&, Operands&) override { return false; }

  void ProcessOperator(const OperatorInfo& info, Operands& operands);
  void SkipOperator(Operator op) const;
  void InlineImage(const DispList::RecordType& type, Operands& operands);
  ColorSpace GetOwnColorSpace(const char* name) const;
  void EndRecord() { m_work.writer.EndRecord(m_input.GetPosition(m_scanner.GetWindowOffset())); }

  Obj* FindResource(Operator op, Operands& operands) const;
  void BuildResource(Operator op, Obj& resource);
  void BuildGlyphs(Obj& font_dict);
  void BuildNested(Obj* content);

  Work& m_work;
  const Obj* const mp_own_resources;
  ContentInput m_input;
  ContentScanner m_scanner{this};
};

DispListBuilder::DispListBuilder(Work& work, Obj* own_resources)
    : m_work(work), mp_own_resources(own_resources) {
  m_scanner.SetDoc(&work.doc.GetImpl());
  m_scanner.SetInput(&m_input.GetFilter());
  work.resources.Push(own_resources);
}

void DispListBuilder::Record(DispView& view) {
  m_work.disp.DoParse(view, [this] {
    try {
      while (Step()) continue;
    } catch (...) {
      m_work.writer.Publish();
      throw;
    }
    m_work.writer.Publish();
  });
}

// False at the end of the content.
bool DispListBuilder::Step() {
  using Result = ContentScanner::Result;
  if (m_work.disp.IsCancelled()) throw InterruptedException();
  Operands& operands = m_scanner.GetOperands();
  operands.Clear();
  Result result = m_scanner.ReadOperator();
  while (result == Result::ended && NextContentStream()) result = m_scanner.ReadOperator();
  if (result == Result::ended) return false;
  FLX_CHECK(result == Result::found, "Operator inside an operand");
  ProcessOperator(m_scanner.GetOperator(), operands);
  return true;
}

bool DispListBuilder::NextContentStream() {
  m_scanner.GetReader().ConsumeWindow();
  return m_input.OpenNextStream() != ContentInput::Step::ended;
}

void DispListBuilder::ContinueOperand() {
  const bool m_content_end = !NextContentStream();
  FLX_CHECK(m_content_end == false, "Illegal content stream end");
}

void DispListBuilder::ProcessOperator(const OperatorInfo& info, Operands& operands) {
  const DispList::RecordType* const type = DispList::FindRecordType(info);
  if (!type || operands.Size() < info.operand_count) return SkipOperator(info.op);
  if (info.op == Operator::image_data) return InlineImage(*type, operands);
  if (!TakesAllOperands(info.op)) operands.KeepLast(info.operand_count);

  Obj* const resource = FindResource(info.op, operands);
  m_work.writer.PutOperator(*type, operands);
  EndRecord();
  if (resource) BuildResource(info.op, *resource);
}

// Readers pass over these too, but for counting the sequence.
void DispListBuilder::SkipOperator(Operator op) const {
  const bool begins_sequence =
      op == Operator::unknown ? BeginsMarkedContent(m_scanner.GetUnknownKeyword()) : BeginsMarkedContent(op);
  FLX_CHECK(!begins_sequence, "Damaged marked content");
  // The reader has to see these, and goes on in the stream.
  FLX_CHECK(op != Operator::unknown, "Unknown operator");
}

void DispListBuilder::InlineImage(const DispList::RecordType& type, Operands& operands) {
  Filters::FilterReader& content = m_scanner.GetReader();
  content.Get();
  content.ConsumeWindow();
  // The record needs them still.
  Operands lent;
  for (std::size_t i = 0; i < operands.Size(); ++i) lent.PushBorrowed(operands.GetObj(i));
  InlineImageDict dict(lent, 0);
  const InlineImageInfo info = dict.TakeInfo([this](const char* name) { return GetOwnColorSpace(name); });
  const double size = 1.0 * info.width * info.height * info.component_num * info.bits_per_component / 8;
  FLX_CHECK(size <= s_max_inline_image_size, "Inline image is too large");

  PDF::InlineImage& image = m_work.inline_image;
  dict.DecodeSamples(m_input.GetFilter(), [&](Filters::FilterReader& samples) { image.Read(info, samples); });
  m_work.writer.PutInlineImage(type, operands, image.GetSamples());
  EndRecord();
}

// A name from further out may stand for another space, with data of another length, for the next who draws
// this content.
ColorSpace DispListBuilder::GetOwnColorSpace(const char* name) const {
  const Obj* const spaces = FindResourceCategory(mp_own_resources, SDF::e_ColorSpace);
  Obj* const res = spaces ? spaces->FindObj(name) : nullptr;
  FLX_CHECK(res, "Missing resource");
  return ColorSpace(res);
}

// What the operator names, if content may hang on it.
Obj* DispListBuilder::FindResource(Operator op, Operands& operands) const {
  const auto find = [&](SDF::StdName category, std::size_t index) {
    return operands.IsName(index) ? m_work.resources.Find(category, operands.GetName(index)) : nullptr;
  };
  switch (op) {
    case Operator::xobject:
      return find(SDF::e_XObject, 0);
    case Operator::ext_gstate:
      return find(SDF::e_ExtGState, 0);
    case Operator::font:
      return find(SDF::e_Font, 0);
    default:
      return TakesAllOperands(op) ? find(SDF::e_Pattern, operands.Size() - 1) : nullptr;
  }
}

void DispListBuilder::BuildResource(Operator op, Obj& resource) {
  try {
    if (m_work.resources.Size() >= s_max_content_levels) return;
    if (!m_work.seen_resources.insert(resource.GetDirect()).second) return;
    if (op == Operator::font) return BuildGlyphs(resource);
    if (op == Operator::ext_gstate)
      return BuildNested(SDF::FindStream(SDF::FindDict(&resource, SDF::e_SMask), SDF::e_G));
    if (!SDF::IsNamed(resource.FindObj(SDF::e_Subtype), "Image")) BuildNested(&resource);
  } catch (const Common::Exception&) {
    // It gets no view, and a reader that enters it meets the same error.
  }
}

void DispListBuilder::BuildGlyphs(Obj& font_dict) {
  if (!SDF::IsNamed(font_dict.FindObj(SDF::e_Subtype), "Type3")) return;
  const Font font(&font_dict);
  m_work.resources.Push(font_dict.FindObj(SDF::e_Resources));
  const Common::ScopeExit pop([this] { m_work.resources.Pop(); });
  for (std::uint32_t code = 0; code < 256; ++code) BuildNested(font.GetType3GlyphStream(code));
}

void DispListBuilder::BuildNested(Obj* content) {
  if (!content || !content->IsStream() || m_work.disp.FindDispView(content->GetDirect())) return;
  DispListBuilder nested(m_work, content->FindObj(SDF::e_Resources));
  // Before there is a view: entering a stream that can't be decoded must fail at once.
  nested.m_input.SetStream(content->GetDecodedStream(), content);
  DispView& view = m_work.disp.RequestChildView(content->GetDirect());
  m_work.writer.Publish();
  nested.Record(view);
}

}  // namespace

void BuildDispList(Disp& disp, DispView& page_view) {
  Obj& page = *page_view.GetObj();
  Work work(disp, *page.GetDoc());
  DispListBuilder builder(work, IMPL_FLX_PageFindInheritedAttribute(&page, SDF::e_Resources));
  if (const Obj* const contents = IMPL_FLX_PageGetContents(&page)) builder.SetContents(*contents);
  builder.Record(page_view);
}

}  // namespace flx::PDF
