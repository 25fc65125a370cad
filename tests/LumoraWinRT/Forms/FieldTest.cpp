/*
 * Reads and changes form fields through Field and FieldIterator, on a small form written out as
 * PDF text. OpenForm parses that text anew for each call, so changes made by one test don't reach
 * another. Several tests depend on its details, such as the order of the fields, the four widgets
 * on its page and the default appearance string. The tests whose names end in Hostile use fields
 * that stand over nothing or lead to closed documents, where a call may fail but has to return.
 * References are local, since the fixture checks at the end that no object is left.
 */
#include <folivex/PDF/Field.h>

#include <functional>
#include <string>
#include <string_view>

#include <folivex/PDF/Annot.h>
#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/Content/ElementBuilder.h>
#include <folivex/PDF/Content/Font.h>
#include <folivex/PDF/Content/GState.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"
#include "LumoraWinRT/RectText.h"

namespace folivex::PDF {
namespace {

using FieldTest = LibraryTest;

// A text field "a.b" with two widgets, a check box with the states /Off and /On1, and a choice.
Ref<PDFDoc> OpenForm() {
  // There is no cross-reference table, so objects can be edited without counting offsets, but Size
  // must stay one above the highest object number, here 11. The page lists four widgets: 7 and 8
  // belong to "a.b", 9 is the check box and 10 the choice. The Fields array holds 5, 9 and 10 in
  // that order. Tests count on both lists.
  static constexpr std::string_view file =
      "%PDF-1.7\n"
      "1 0 obj <</Type /Catalog /Pages 2 0 R /AcroForm <</Fields [5 0 R 9 0 R 10 0 R] /DA (/Helv 9 Tf 1 0 0 "
      "rg)"
      " /DR <</Font <</Helv <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>>>>>>>>> endobj\n"
      "2 0 obj <</Type /Pages /Count 1 /Kids [3 0 R]>> endobj\n"
      "3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 200 100] /Annots [7 0 R 8 0 R 9 0 R 10 0 R]>> "
      "endobj\n"
      "5 0 obj <</T (a) /Kids [6 0 R]>> endobj\n"
      "6 0 obj <</T (b) /FT /Tx /DV (default) /Parent 5 0 R /Kids [7 0 R 8 0 R]>> endobj\n"
      "7 0 obj <</Type /Annot /Subtype /Widget /Parent 6 0 R /Rect [10 10 50 20]>> endobj\n"
      "8 0 obj <</Type /Annot /Subtype /Widget /Parent 6 0 R /Rect [60 10 90 30]>> endobj\n"
      "9 0 obj <</Type /Annot /Subtype /Widget /FT /Btn /T (check) /Rect [10 40 20 50]"
      " /AP <</N <</Off 11 0 R /On1 11 0 R>>>>>> endobj\n"
      "10 0 obj <</Type /Annot /Subtype /Widget /FT /Ch /T (choice) /Rect [10 60 50 70]"
      " /Opt [(one) [(2) (two)]]>> endobj\n"
      "11 0 obj <</Type /XObject /Subtype /Form /BBox [0 0 10 10] /Length 0>> stream\n\nendstream endobj\n"
      "trailer <</Root 1 0 R /Size 12>>\n";
  return PDFDoc::New(std::span(reinterpret_cast<const std::uint8_t*>(file.data()), file.size()));
}

// Asks at compile time whether SetValue can be called with a T, so a wrong overload shows up
// before any test runs.
template <class T>
concept IsFieldValue = requires(Field& field, T value) {
  field.SetValue(value);
};
// In C++ a pointer turns into a bool more readily than into a class such as String. A plain bool
// overload would therefore catch text literals, and KeepsWhatIsSet checks that the text really
// arrives.
static_assert(IsFieldValue<bool> && IsFieldValue<const char*>);
// Numbers would turn into bool silently as well. They are refused, so SetValue(1) doesn't compile
// instead of meaning true.
static_assert(!IsFieldValue<int> && !IsFieldValue<unsigned long> && !IsFieldValue<float>);

TEST_F(FieldTest, KeepsWhatIsSet) {
  Ref<PDFDoc> doc = OpenForm();
  Ref<Field> text = doc->GetField("a.b");
  EXPECT_EQ(text->GetType(), FieldType::e_text);
  // The field has no V entry, so the value falls back to DV.
  EXPECT_EQ(text->GetValue()->GetAsPDFText(), "default");
  EXPECT_EQ(text->GetDefaultValue()->GetAsPDFText(), "default");
  // -1 stands for no limit, and a text field has no options to count.
  EXPECT_EQ(text->GetMaxLen(), -1);
  EXPECT_EQ(text->GetOptCount(), 0);
  EXPECT_FALSE(text->GetFlag(FieldFlag::e_toggle_to_off));
  // The rectangle around both widgets: 10 10 50 20 and 60 10 90 30 together give 10 10 90 30.
  EXPECT_EQ(ToText(text->GetUpdateRect()), "10 10 90 30");
  text->SetValue("Zo\u00EB");
  text->SetFlag(FieldFlag::e_multiline, true);
  text->SetJustification(FieldJustification::e_right_justified);
  text->SetMaxLen(7);
  // Comes after the value, the alignment and the length are set, so that the new appearance is
  // built from them.
  text->RefreshAppearance();
  // The parent stays "a", so only the partial name changes, from "b" to "c".
  text->Rename("a.c");
  const Ref<Field> check = doc->GetField("check");
  EXPECT_FALSE(check->GetValueAsBool());
  check->SetValue(true);
  const Ref<Field> choice = doc->GetField("choice");
  // Takes the first half of the pair [(2) (two)], the export value. GetValueAsString gives the
  // second half, "two", when it is read back.
  choice->SetValue(choice->FindInheritedAttribute("Opt")->GetAt(1)->GetAt(0));

  // Goes through a saved file, so the checks below see what was written and not what was held in
  // memory. The field has to be fetched again, because the old one belongs to the old document.
  doc = PDFDoc::New(doc->SaveToBufferAsync(0)->Get());
  text = doc->GetField("a.c");
  EXPECT_EQ(text->GetName(), "a.c");
  EXPECT_EQ(text->GetPartialName(), "c");
  EXPECT_EQ(text->GetValueAsString(), "Zo\u00EB");
  EXPECT_EQ(text->GetDefaultValueAsString(), "default");
  EXPECT_TRUE(text->GetFlag(FieldFlag::e_multiline));
  EXPECT_FALSE(text->GetFlag(FieldFlag::e_required));
  EXPECT_EQ(text->GetJustification(), FieldJustification::e_right_justified);
  EXPECT_EQ(text->GetMaxLen(), 7);
  EXPECT_TRUE(text->IsAnnot());
  EXPECT_TRUE(text->GetSDFObj()->FindObj("AP")->FindObj("N")->IsStream());
  // Setting true picked On1, the name of the state in the widget's own appearance dictionary.
  EXPECT_EQ(doc->GetField("check")->GetValue()->GetName(), "On1");
  EXPECT_EQ(doc->GetField("choice")->GetValueAsString(), "two");
  EXPECT_EQ(doc->GetField("choice")->GetOptCount(), 2);
  EXPECT_EQ(doc->GetField("choice")->GetOpt(1), "two");
  // Options count from 0, and an index past the last one gives an empty string.
  EXPECT_EQ(doc->GetField("choice")->GetOpt(2), "");
  text->EraseAppearance();
  EXPECT_EQ(text->GetSDFObj()->FindObj("AP"), nullptr);
}

TEST_F(FieldTest, TellsTheLookOfItsText) {
  Ref<PDFDoc> doc = OpenForm();
  const Ref<Field> field = doc->GetField("a.b");
  const Ref<GState> state = field->GetDefaultAppearance();
  // Drops the caller's only reference to the document. The field and the state have to keep alive
  // whatever they still need.
  doc = nullptr;
  // Changes one returned state and looks at the one fetched earlier: both calls gave access to the
  // same state.
  field->GetDefaultAppearance()->SetTextRise(3);
  EXPECT_EQ(state->GetTextRise(), 3);
  // The values come from the default appearance "/Helv 9 Tf 1 0 0 rg": Helv is looked up in the
  // form's resources and leads to Helvetica, 9 is the size, and the first colour component is 1.
  EXPECT_EQ(state->GetFont()->GetName(), "Helvetica");
  EXPECT_EQ(state->GetFontSize(), 9);
  EXPECT_EQ(state->GetFillColor()->GetComponent(0), 1);
}

TEST_F(FieldTest, LookLeadsToAClosedDocumentHostile) {
  const Ref<PDFDoc> doc = OpenForm();
  const Ref<PDFDoc> other_doc = PDFDoc::New();
  const Ref<Field> field = doc->GetField("a.b");
  // Plants an object of another document in the look of a field, so that the look depends on two
  // documents.
  field->GetDefaultAppearance()->SetHalftone(other_doc->GetTrailer());
  const Ref<GState> state = field->GetDefaultAppearance();
  const Ref<Field> copy = doc->GetField("check");
  // Assign makes copy stand for the same field, including the changed look, and no longer for the
  // check box.
  copy->Assign(field);
  EXPECT_TRUE(copy->GetDefaultAppearance()->GetHalftone()->IsEqual(other_doc->GetTrailer()));
  other_doc->Close();
  // The form is still open, but the halftone's document isn't. Reading it, reading it through the
  // copy and handing the state to a builder must all report that.
  const std::function<void()> calls[] = {[&] { state->GetHalftone(); },
                                         [&] { copy->GetDefaultAppearance()->GetHalftone(); },
                                         [&] { ElementBuilder::New()->Reset(state); }};
  for (const auto& call : calls) EXPECT_EQ(GetFailure(call), RO_E_CLOSED);
  // A field fetched anew has a look of its own, made from the document. The change lived only in
  // the field object it was made on and its copies.
  EXPECT_EQ(doc->GetField("a.b")->GetDefaultAppearance()->GetHalftone(), nullptr);
}

TEST_F(FieldTest, TakesBooleans) {
  const Ref<PDFDoc> doc = OpenForm();
  const struct {
    const char* name;
    String on, off;
  } cases[] = {{"check", "On1", "Off"}, {"a.b", "Yes", "Off"}};
  for (const auto& c : cases) {
    const Ref<Field> field = doc->GetField(c.name);
    field->SetValue(true);
    EXPECT_EQ(field->GetValueAsString(), c.on) << c.name;
    EXPECT_TRUE(field->GetValueAsBool()) << c.name;
    // Comes after true, so Off is the result of this call and not just the state that the form
    // started with.
    field->SetValue(false);
    EXPECT_EQ(field->GetValueAsString(), c.off) << c.name;
    EXPECT_FALSE(field->GetValueAsBool()) << c.name;
  }
}

TEST_F(FieldTest, IteratorPassesOverWhatIsGone) {
  const Ref<PDFDoc> doc = OpenForm();
  std::string names;
  const Ref<FieldIterator> position = doc->GetFieldIterator();
  const Ref<FieldIterator> start = doc->GetFieldIterator();
  // Iterators are equal when they stand at the same place, even if they were fetched separately.
  EXPECT_TRUE(position->Equals(start));
  for (; position->HasNext(); position->Next()) {
    const Ref<Field> field = position->Current();
    names += field->GetName().ToUtf8() + ' ';
    // The check box, too, is gone by the time that it would be next.
    if (field->GetName() == "a.b") doc->GetAcroForm()->FindObj("Fields")->EraseAt(1);
  }
  EXPECT_EQ(names, "a.b a.b check choice ");
  EXPECT_FALSE(position->Equals(start));
  EXPECT_FALSE(position->Equals(doc));
  // Moving on from the end does nothing here, whereas the iterator over FDF fields throws. Current
  // then gives an invalid field, not null.
  position->Next();
  EXPECT_FALSE(position->Current()->IsValid());
}

// What a field over nothing does is for the core to say, but it never crashes.
TEST_F(FieldTest, OverNothingHostile) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  // The document has no form, so the iterator starts at its end and gives a field over nothing.
  const Ref<Field> field = doc->GetFieldIterator()->Current();
  EXPECT_FALSE(field->IsValid());
  EXPECT_FALSE(field->IsAnnot());
  EXPECT_EQ(field->GetSDFObj(), nullptr);
  EXPECT_EQ(doc->GetAcroForm(), nullptr);
  EXPECT_EQ(doc->GetField("a"), nullptr);
  const std::function<void()> calls[] = {
      [&] { field->GetType(); },
      [&] { field->GetValue(); },
      [&] { field->GetValueAsBool(); },
      [&] { field->GetValueAsString(); },
      [&] { field->GetDefaultValue(); },
      [&] { field->GetDefaultValueAsString(); },
      [&] { field->SetValue(doc->GetPage(1)->GetSDFObj()); },
      [&] { field->SetValue("text"); },
      [&] { field->SetValue(true); },
      [&] { field->RefreshAppearance(); },
      [&] { field->EraseAppearance(); },
      [&] { field->GetUpdateRect(); },
      [&] { field->GetName(); },
      [&] { field->GetPartialName(); },
      [&] { field->Rename("name"); },
      [&] { field->FindInheritedAttribute("V"); },
      [&] { field->GetFlag(FieldFlag::e_comb); },
      [&] { field->SetFlag(FieldFlag::e_comb, true); },
      [&] { field->GetJustification(); },
      [&] { field->SetJustification(FieldJustification::e_centered); },
      [&] { field->GetMaxLen(); },
      [&] { field->SetMaxLen(1); },
      [&] { field->GetOptCount(); },
      [&] { field->GetOpt(0); },
      [&] { field->Flatten(doc->GetPage(1)); },
      [&] { doc->GetPage(1)->FlattenField(field); },
      [&] { field->UseSignatureHandler(1); },
  };
  // Drops the results, since a call may return or throw. Only a crash fails here.
  for (const auto& call : calls) GetFailure(call);
  const Ref<Field> other = OpenForm()->GetField("check");
  // An empty field can be made to stand for a real one. It holds on to that field by itself, so
  // disposing of the other object and dropping its document don't matter.
  field->Assign(other);
  other->Dispose();
  EXPECT_EQ(field->GetName(), "check");
}

TEST_F(FieldTest, IsCreatedAndFlattened) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<Page> page = doc->GetPage(1);
  const Ref<Field> created = doc->FieldCreate("new.text", FieldType::e_text, "value", "default");
  EXPECT_EQ(created->GetValueAsString(), "value");
  EXPECT_EQ(created->GetDefaultValueAsString(), "default");
  // Without a value, the field exists but GetValue gives null.
  EXPECT_EQ(doc->FieldCreate("empty", FieldType::e_text)->GetValue(), nullptr);
  // An object passed as a value is referred to and not copied, which the equal object numbers
  // show.
  const Ref<SDF::Obj> text = SDF::SDFDoc::New(doc)->CreateIndirectString("shared");
  EXPECT_EQ(doc->FieldCreate("obj", FieldType::e_text, text)->GetValue()->GetObjNum(), text->GetObjNum());
  const Ref<SDF::Obj> foreign = PDFDoc::New(GetTwoPages())->GetPage(1)->GetSDFObj();
  EXPECT_NE(GetFailure([&] { doc->FieldCreate("foreign", FieldType::e_text, foreign); }), S_OK);
  EXPECT_NE(GetFailure([&] { created->SetValue(foreign); }), S_OK);
  // The refused call left no half-made field behind.
  EXPECT_EQ(doc->GetField("foreign"), nullptr);

  const Ref<PDFDoc> form = OpenForm();
  const Ref<Page> form_page = form->GetPage(1);
  // Gives the widgets an appearance before flattening, which turns appearances into page content.
  form->RefreshFieldAppearances();
  form->GetField("check")->Flatten(form_page);
  // The page began with four widgets. Flattening the check box leaves 3, and the choice then
  // leaves the 2 of "a.b".
  EXPECT_EQ(form_page->GetNumAnnots(), 3);
  form_page->FlattenField(form->GetField("choice"));
  EXPECT_EQ(form_page->GetNumAnnots(), 2);
  const auto add_square = [&](AnnotFlag flag) {
    const Ref<Annot> square =
        Annot::Create(SDF::SDFDoc::New(form), AnnotType::e_Square, Rect::New(1, 1, 9, 9));
    square->SetFlag(flag, true);
    form_page->AnnotPushBack(square);
  };
  add_square(AnnotFlag::e_print);
  add_square(AnnotFlag::e_hidden);
  // The page now holds four annotations, two widgets and two squares. After this call one is left
  // and the form is gone from the document, and the call without an argument clears the rest.
  form->FlattenAnnotations(true);
  EXPECT_EQ(form_page->GetNumAnnots(), 1);
  EXPECT_EQ(form->GetAcroForm(), nullptr);
  form->FlattenAnnotations();
  EXPECT_EQ(form_page->GetNumAnnots(), 0);
}

}  // namespace
}  // namespace folivex::PDF
