/*
 * Builds small forms from PDF source text and checks how their fields are found, read, changed,
 * created and renamed. MakeForm fixes the object numbers, so a test can wrap a dictionary in a
 * Field by number and later compare its raw text. Many cases start from a child without a name of
 * its own and expect reads to climb to the parent and writes to land there. Fields refer to the
 * document's dictionaries, so a change made through one shows in the others.
 */
#include "PDF/Forms/Field.h"

#include <gtest/gtest.h>

#include <functional>

#include "Common/Exception.h"
#include "PDF/Annots/Interactive/Widget.h"
#include "PDF/Base/Rect.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/TestDoc.h"
#include "SDF/Array.h"
#include "SDF/DocImpl.h"
#include "SDF/SignatureHandler.h"
#include "SDF/SignatureRegistry.h"
#include "SDF/Values.h"
#include "SDF/WriteText.h"

namespace flx::PDF {
namespace {

using SDF::Obj;

// The fields are object 2, and objects from 3 on are the caller's.
PDFDoc MakeForm(std::string_view fields, std::vector<std::string_view> objs) {
  // The catalog must go in last to end up as object 1, which pushes the array to 2 and the
  // caller's objects to 3 and on.
  objs.insert(objs.begin(), fields);
  objs.insert(objs.begin(),
              "<< /Type /Catalog /Pages << /Count 0 /Kids [] >> /AcroForm << /Fields 2 0 R >> >>");
  return MakeDoc(objs);
}

// Keys come out sorted, whatever their order in the source, so expected texts must list them that
// way.
std::string Text(const PDFDoc& doc, std::uint32_t obj_num) {
  return SDF::WriteText(*doc.GetSDFDoc().GetObj(obj_num)->GetDirect());
}

std::string Leaves(const PDFDoc& doc) {
  std::string leaves;
  for (FieldIterator itr = doc.GetFieldIterator(); itr != doc.FieldEnd(); ++itr)
    leaves += std::to_string(itr->GetSDFObj()->GetObjNum()) + ":" + itr->GetName().ConvertToUtf8() + " ";
  return leaves;
}

// The null and the undefined object 9 are passed over. Object 3 is a leaf because its /Kids is
// empty. Objects 5 and 6 have no /T and add no level, so 5 is called "b" and 7, below 6, "b.c".
TEST(FieldIterator, VisitsLeaves) {
  const PDFDoc doc =
      MakeForm("[3 0 R null 4 0 R 9 0 R]",
               {"<< /T (a) /Kids [] >>", "<< /T (b) /Kids [5 0 R 6 0 R] >>", "<< /Parent 4 0 R >>",
                "<< /Parent 4 0 R /Kids [7 0 R] >>", "<< /T (c) /Parent 6 0 R >>"});
  EXPECT_EQ(Leaves(doc), "3:a 5:b 7:b.c ");
  EXPECT_EQ(doc.GetFieldIterator(UString(u"b.c"))->GetSDFObj()->GetObjNum(), 7u);
  EXPECT_TRUE(doc.GetFieldIterator(UString(u"B")) == doc.FieldEnd());
  EXPECT_TRUE(PDFDoc().GetFieldIterator() == doc.FieldEnd());
  EXPECT_EQ(Field(doc.GetSDFDoc().GetObj(7)).GetPartialName(), UString(u"c"));
}

// Objects 3 and 4 are each other's parent, 3 is its own child too, and 5 is its own parent. The
// walks down through /Kids and up through /Parent must end all the same, and the iteration must
// still reach object 5.
TEST(FieldHostile, EndsCircles) {
  const PDFDoc doc = MakeForm("[3 0 R 5 0 R]", {"<< /T (a) /Parent 4 0 R /Kids [4 0 R 3 0 R] >>",
                                                "<< /Parent 3 0 R /Kids 2 0 R >>", "<< /Parent 5 0 R >>"});
  EXPECT_EQ(doc.GetFieldIterator()->GetSDFObj()->GetObjNum(), 5u);
  Field unnamed(doc.GetSDFDoc().GetObj(5));
  EXPECT_FALSE(unnamed.IsValid());
  EXPECT_THROW((void)unnamed.GetUpdateRect(), Common::Exception);
  EXPECT_EQ(Field(doc.GetSDFDoc().GetObj(3)).GetUpdateRect().x2, 0);
  EXPECT_FALSE(acroforms::IsTerminalFieldNode(doc.GetSDFDoc().GetObj(3)));
}

// The type stands on object 3 but is asked of its child 4, so it has to be inherited. 98304 is
// 65536 + 32768: with both bits set, the push button wins over the radio button. 65536.7 is cut to
// 65536 before the bits are tested.
TEST(Field, TellsItsType) {
  const struct {
    const char* entries;
    Field::Type type;
  } cases[] = {
      {"/FT /Btn /Ff 98304", Field::e_button},
      {"/FT /Btn /Ff 65536.7", Field::e_button},
      {"/FT /Btn /Ff 32768", Field::e_radio},
      {"/FT /Btn", Field::e_check},
      {"/FT /Tx", Field::e_text},
      {"/FT /Ch", Field::e_choice},
      {"/FT /Sig", Field::e_signature},
      {"/FT /Btnx", Field::e_unknown},
  };
  for (const auto& c : cases) {
    const std::string parent = std::string("<< /T (a) ") + c.entries + " /Kids [4 0 R] >>";
    EXPECT_EQ(MakeForm("[3 0 R]", {parent, "<< /Parent 3 0 R >>"}).GetFieldIterator()->GetType(), c.type)
        << c.entries;
  }
  const PDFDoc doc = MakeForm("[3 0 R]", {"<< /T (a) >>"});
  EXPECT_FALSE(doc.GetFieldIterator()->IsValid());
  EXPECT_THROW((void)doc.GetFieldIterator()->GetType(), Common::Exception);
  EXPECT_FALSE(Field().IsValid());
  EXPECT_THROW((void)Field().GetName(), Common::Exception);
  EXPECT_FALSE(doc.HasSignatureOrPermissions());
}

// Objects 4 and 5 have no name, so both are widgets of the field in object 3, and asking one of
// them collects both. Object 6 is field and widget in one dictionary.
TEST(Field, KnowsItsWidgets) {
  const PDFDoc doc =
      MakeForm("[3 0 R 6 0 R]",
               {"<< /T (a) /FT /Tx /Kids [4 0 R 5 0 R] >>", "<< /Parent 3 0 R /Rect [5 5 1 2] /AP << >> >>",
                "<< /Parent 3 0 R /Rect [3 3 9 4] /AP << >> >>",
                "<< /T (b) /FT /Tx /Subtype /Widget /Rect [1 1 2 2] /AP << >> >>"});
  Field first = *doc.GetFieldIterator();
  EXPECT_EQ(first.CollectWidgets().size(), 2u);
  EXPECT_FALSE(first.IsMergedWithWidget());
  // [5 5 1 2] has its corners swapped and counts as 1,2 to 5,5; joined with 3,3 to 9,4 that makes
  // 1,2 to 9,5.
  const Rect rect = first.GetUpdateRect();
  EXPECT_TRUE(rect.x1 == 1 && rect.y1 == 2 && rect.x2 == 9 && rect.y2 == 5);
  first.EraseAppearance();
  EXPECT_EQ(Text(doc, 5), "<</Parent 3 0 R/Rect[3 3 9 4]>>");
  EXPECT_EQ(doc.GetSDFDoc().GetObj(6)->FindObj(SDF::e_AP)->Size(), 0u);
  EXPECT_TRUE(doc.GetFieldIterator(UString(u"b"))->IsMergedWithWidget());
  EXPECT_EQ(doc.GetFieldIterator(UString(u"b"))->CollectWidgets().size(), 1u);
}

// --- Values

TEST(Field, SwitchesRadioButtons) {
  // "x" and "y" each name the on state of one button and turn the other off. "yes" names no state
  // and falls back to the first button's on state, while "OFF" and the empty text turn both off.
  // The cases share one document, so each starts from the state the last one left.
  const struct {
    const char16_t* text;
    const char *value, *first, *second;
  } cases[] = {
      {u"x", "/x", "/x", "/Off"},       {u"y", "/y", "/Off", "/y"},    {u"yes", "/x", "/x", "/Off"},
      {u"OFF", "/Off", "/Off", "/Off"}, {u"", "/Off", "/Off", "/Off"},
  };
  const PDFDoc doc = MakeForm("[3 0 R]", {"<< /T (a) /FT /Btn /Ff 32768 /Kids [4 0 R 5 0 R] >>",
                                          "<< /Parent 3 0 R /AP << /N << /OFF 1 /x 1 >> >> /V /old >>",
                                          "<< /Parent 3 0 R /AP << /N << /y 1 /Off 1 >> >> >>"});
  for (const auto& c : cases) {
    Field field = *doc.GetFieldIterator();
    field.SetValue(UString(c.text));
    const auto text = [&](int obj_num, SDF::StdName key) {
      return SDF::WriteText(*doc.GetSDFDoc().GetObj(obj_num)->FindObj(key));
    };
    EXPECT_EQ(text(3, SDF::e_V), c.value);
    EXPECT_EQ(text(4, SDF::e_AS), c.first) << c.value;
    EXPECT_EQ(text(5, SDF::e_AS), c.second) << c.value;
    // The child's own /V would hide the value stored in the parent, so setting the value has to
    // remove it.
    EXPECT_EQ(doc.GetSDFDoc().GetObj(4)->FindObj(SDF::e_V), nullptr);
    EXPECT_EQ(field.GetValueAsBool(), std::string(c.first) != "/Off");
  }
}

// "Yes" is set through the button whose own state is /No, but it turns on the sibling, which has a
// state of just this name. Null goes back to the /DV, here /No, and so turns the first button on
// again.
TEST(Field, PrefersAStateOfTheSameNameAndFallsBackToItsDefault) {
  const PDFDoc doc = MakeForm("[3 0 R]", {"<< /T (a) /FT /Btn /Ff 32768 /DV /No /Kids [4 0 R 5 0 R] >>",
                                          "<< /Parent 3 0 R /AP << /N << /No 1 >> >> >>",
                                          "<< /Parent 3 0 R /AP << /N << /Yes 1 >> >> /V /old >>"});
  Field no = *doc.GetFieldIterator(), yes(doc.GetSDFDoc().GetObj(5));
  EXPECT_EQ(Field(doc.GetSDFDoc().GetObj(3)).CollectWidgets(), no.CollectWidgets());
  no.SetValue(UString(u"Yes"));
  EXPECT_EQ(yes.GetValueAsString(), UString(u"Yes"));
  EXPECT_TRUE(yes.GetValueAsBool() && !no.GetValueAsBool());
  no.SetValue(nullptr);
  EXPECT_TRUE(no.GetValueAsBool() && !yes.GetValueAsBool());
}

// /I holds the indices of the selected options and has to agree with /V. A value that matches no
// option, such as "z", therefore removes /I instead of leaving the old [1].
TEST(Field, KeepsTheSelectionInStep) {
  const PDFDoc doc = MakeForm("[3 0 R]", {"<< /T (a) /FT /Ch /Opt [(a) (b) [(x) (c)]] >>"});
  Field field = *doc.GetFieldIterator();
  const auto selection = [&]() -> std::string {
    const Obj* const indices = field.GetSDFObj()->FindObj(SDF::e_I);
    return indices ? SDF::WriteText(*indices) : "none";
  };
  field.SetValue(UString(u"b"));
  EXPECT_EQ(selection(), "[1]");
  field.SetValue(UString(u"z"));
  EXPECT_EQ(selection(), "none");
  // "c" is the shown text of option 2, and "a" is option 0. /I is sorted and free of duplicates,
  // while the value keeps its order and repeats, and the indices read back follow the value: 2, 0,
  // 0.
  SDF::Array several;
  for (const char* text : {"c", "a", "a"}) several.PushBackString(text);
  field.SetValue(&several);
  EXPECT_EQ(selection(), "[0 2]");
  EXPECT_EQ(field.GetValueAsString(), UString(u"c\na\na"));
  EXPECT_EQ(field.GetSelectedOptionIndices(), (std::vector<std::int32_t>{2, 0, 0}));
  field.SetValue(nullptr);
  EXPECT_EQ(field.GetValue(), nullptr);
  EXPECT_EQ(selection(), "none");
}

TEST(Field, StoresCopiesOfItsOwnValues) {
  const PDFDoc doc =
      MakeForm("[3 0 R]", {"<< /T (a) /FT /Tx /DV (d) /Kids [4 0 R] >>", "<< /Parent 3 0 R /V (v) >>"});
  Field field = *doc.GetFieldIterator();
  // The value passed in is the /V of object 4, which is removed when the value moves to object 3,
  // so it has to be copied before anything is erased.
  field.SetValue(field.GetValue());
  EXPECT_EQ(Text(doc, 3), "<</DV(d)/FT/Tx/Kids[4 0 R]/T(a)/V(v)>>");
  EXPECT_EQ(Text(doc, 4), "<</Parent 3 0 R>>");
  field.SetValue(field.GetValue());
  field.SetDefaultValue(field.GetValue());
  EXPECT_EQ(field.GetDefaultValueAsString(), UString(u"v"));

  const PDFDoc other = MakeForm("[3 0 R]", {"<< >>"});
  EXPECT_THROW(field.SetValue(other.GetSDFDoc().GetObj(3)), Common::Exception);
  EXPECT_EQ(field.GetValueAsString(), UString(u"v"));
}

// /RV is a styled version of the text in /V. The same text keeps it, but a new text would
// contradict it, so it goes.
TEST(Field, KeepsItsStylesOnlyWithTheirText) {
  const PDFDoc doc = MakeForm("[3 0 R]", {"<< /T (a) /FT /Tx /V (v) /RV (<b>v</b>) >>"});
  Field field = *doc.GetFieldIterator();
  field.SetValue(UString(u"v"));
  EXPECT_NE(field.GetSDFObj()->FindObj("RV"), nullptr);
  field.SetValue(UString(u"w"));
  EXPECT_EQ(field.GetSDFObj()->FindObj("RV"), nullptr);
}

// A missing /V gives way to /DV. "Fa" reads as false but "Falsey" as true, and a number has no
// text yet counts as true. For a button /AS decides the boolean: with /V /On and /AS /OFF the text
// is "On" but the result is false. A choice value is shown as its option's text, or as it is if it
// has no option.
TEST(Field, ReadsValuesAsTextAndBool) {
  const struct {
    const char* entries;
    const char16_t* text;
    bool is_true;
  } cases[] = {
      {"/FT /Tx /V (Fa)", u"Fa", false},
      {"/FT /Tx /V (Falsey)", u"Falsey", true},
      {"/FT /Tx /V ()", u"", false},
      {"/FT /Tx /V 0", u"", true},
      {"/FT /Tx /DV (d)", u"d", true},
      {"/FT /Tx /V 4 0 R", u"\u0416", true},
      {"/FT /Btn /V (Yes)", u"Off", false},
      {"/FT /Btn /V /On /AS /OFF", u"On", false},
      {"/FT /Btn /DV /On", u"On", true},
      {"/FT /Btn", u"", false},
      {"/FT /Ch /V [(x) (z)] /Opt [[(x) (Yes)]]", u"Yes\nz", true},
      {"/FT /Sig /V << >>", u"", true},
  };
  for (const auto& c : cases) {
    const std::string field = std::string("<< /T (a) ") + c.entries + " >>";
    // Object 4 serves the case with /V 4 0 R: the mark FE FF announces UTF-16 with the high byte
    // first, so 04 16 is read as U+0416.
    const PDFDoc doc = MakeForm("[3 0 R]", {field, "<< /Length 4 >>\nstream\n\xFE\xFF\x04\x16\nendstream"});
    EXPECT_EQ(doc.GetFieldIterator()->GetValueAsString(), UString(c.text)) << c.entries;
    EXPECT_EQ(doc.GetFieldIterator()->GetValueAsBool(), c.is_true) << c.entries;
  }
}

struct TestHandler : SDF::SignatureHandler {
  UString GetName() const override { return UString(u"Adobe.PPKLite"); }
  bool AppendData(std::span<const std::uint8_t>) override { return true; }
  bool Reset() override { return true; }
  std::vector<std::uint8_t> CreateSignature() override { return {1}; }
  int GetSubFilterType() const override { return s_pkcs7_detached; }
};

TEST(Field, GetsAHandlerForItsSignature) {
  PDFDoc doc = MakeForm("[3 0 R 4 0 R]", {"<< /T (a) /FT /Sig >>", "<< /T (b) /FT /Tx >>"});
  const std::uint64_t handler = doc.AddSignatureHandler(std::make_unique<TestHandler>());
  Field field = *doc.GetFieldIterator();
  EXPECT_EQ(field.UseSignatureHandler(handler + 1), nullptr);
  const Obj* const signature = field.UseSignatureHandler(handler);
  EXPECT_EQ(
      SDF::WriteText(*signature->GetDirect()),
      "<</ByteRange[]/Contents<30303030>/Filter/Adobe.PPKLite/SubFilter/adbe.pkcs7.detached/Type/Sig>>");
  EXPECT_EQ(field.UseSignatureHandler(handler), signature);
  const SDF::SignatureRegistry& registry = doc.GetSDFDoc().GetImpl().GetSignatureRegistry();
  EXPECT_TRUE(registry.HasPending());
  // Clearing the value has to withdraw the pending signature too, or the registry would go on
  // counting one that the field no longer has.
  field.SetValue(nullptr);
  EXPECT_FALSE(registry.HasPending());
  EXPECT_TRUE(doc.HasSignatureOrPermissions());
  EXPECT_THROW(doc.GetFieldIterator(UString(u"b"))->UseSignatureHandler(handler), Common::Exception);
}

// --- Attributes

TEST(Field, HasFlags) {
  // Object 4 reads and writes the /Ff of its parent. e_toggle_to_off is stored inverted, as bit
  // 16384, so it is on for /Ff 2, and clearing it sets the bit: 1 + 2 + 16384 = 16387. The flag
  // numbers 19 and -1 change nothing.
  const PDFDoc doc = MakeForm("[3 0 R 5 0 R]", {"<< /T (a) /Ff 2 /Kids [4 0 R] >>", "<< /Parent 3 0 R >>",
                                                "<< /T (b) /Kids [6 0 R] >>", "<< /Parent 5 0 R >>"});
  Field field = *doc.GetFieldIterator();
  EXPECT_TRUE(field.GetFlag(Field::e_required));
  EXPECT_TRUE(field.GetFlag(Field::e_toggle_to_off));
  field.SetFlag(Field::e_read_only, true);
  field.SetFlag(Field::e_toggle_to_off, false);
  field.SetFlag(static_cast<Field::Flag>(19), true);
  field.SetFlag(static_cast<Field::Flag>(-1), true);
  EXPECT_EQ(Text(doc, 3), "<</Ff 16387/Kids[4 0 R]/T(a)>>");
  // With no /Ff at all, e_toggle_to_off reads as false. e_radios_in_unison and e_rich_text share
  // bit 33554432, so setting one also shows as the other.
  Field flagless(doc.GetSDFDoc().GetObj(6));
  EXPECT_FALSE(flagless.GetFlag(Field::e_toggle_to_off));
  flagless.SetFlag(Field::e_radios_in_unison, true);
  EXPECT_TRUE(flagless.GetFlag(Field::e_rich_text));
  EXPECT_EQ(Text(doc, 5), "<</Ff 33554432/Kids[6 0 R]/T(b)>>");
}

// Reading cuts 10.9 to 10 and takes the unknown alignment 3 as left. Writing moves /MaxLen from
// the child to the parent, where no nearer entry hides it, and stores the alignment 7 as 2. A
// negative length removes the entry.
TEST(Field, LimitsAndAlignsText) {
  const PDFDoc doc =
      MakeForm("[3 0 R]", {"<< /T (a) /Q 3 /Kids [4 0 R] >>", "<< /Parent 3 0 R /MaxLen 10.9 >>"});
  Field field = *doc.GetFieldIterator();
  EXPECT_EQ(field.GetMaxLen(), 10);
  EXPECT_EQ(field.GetJustification(), Field::e_left_justified);
  field.SetMaxLen(5);
  field.SetJustification(static_cast<Field::Justification>(7));
  EXPECT_EQ(Text(doc, 3), "<</Kids[4 0 R]/MaxLen 5/Q 2/T(a)>>");
  EXPECT_EQ(Text(doc, 4), "<</Parent 3 0 R>>");
  field.SetMaxLen(-1);
  EXPECT_EQ(Text(doc, 3), "<</Kids[4 0 R]/Q 2/T(a)>>");
}

TEST(Field, HasOptions) {
  const PDFDoc doc = MakeForm(
      "[3 0 R]", {"<< /T (a) /Opt [(a) [(x) (Yes)] [(z)] 4] /Kids [4 0 R] >>", "<< /Parent 3 0 R >>"});
  const Field field = *doc.GetFieldIterator();
  EXPECT_EQ(field.GetOptTexts(), (std::vector<UString>{UString(u"a"), UString(u"Yes")}));
  EXPECT_EQ(field.GetOpt(1), UString(u"Yes"));
  for (const int index : {-1, 2, 3, 4}) EXPECT_TRUE(field.GetOpt(index).IsEmpty()) << index;
  EXPECT_EQ(field.GetOptExportValue(UString(u"Yes")), UString(u"x"));
  EXPECT_TRUE(field.GetOptExportValue(UString(u"a")).IsEmpty());
  const SDF::Str exported("x"), shown("Yes");
  EXPECT_EQ(Field::FindOptIndex(&exported, field.GetOptArray()), 1);
  EXPECT_EQ(Field::FindOptIndex(&shown, field.GetOptArray()), 1);
  EXPECT_EQ(Field::GetOptDisplayText(&exported, field.GetOptArray()), UString(u"Yes"));
  EXPECT_EQ(Field::GetOptDisplayText(&shown, nullptr), UString(u"Yes"));
}

// --- Creation

TEST(FieldCreate, MakesAllLevelsOfTheName) {
  // The two dots in "a.b..d" enclose a level with an empty name, which has to survive in the full
  // name. Only /Ff tells the kinds of button apart, so creation must write 0x8000 or 0x10000.
  PDFDoc doc;
  const Field field =
      doc.FieldCreate(UString(u"a.b.c"), Field::e_text, UString(u"value"), UString(u"default"));
  EXPECT_EQ(field.GetName(), UString(u"a.b.c"));
  EXPECT_EQ(field.GetValueAsString(), UString(u"value"));
  EXPECT_EQ(field.GetDefaultValueAsString(), UString(u"default"));
  (void)doc.FieldCreate(UString(u"a.b..d"), Field::e_radio);
  (void)doc.FieldCreate(UString(u"e"), Field::e_button);
  std::u16string names;
  for (FieldIterator itr = doc.GetFieldIterator(); itr != doc.FieldEnd(); ++itr)
    names += itr->GetName().Units() + u" ";
  EXPECT_EQ(names, u"a.b.c a.b..d e ");
  EXPECT_EQ(doc.GetFieldIterator(UString(u"a.b..d"))->GetSDFObj()->FindObj(SDF::e_Ff)->GetNumber(), 0x8000);
  EXPECT_EQ(doc.GetFieldIterator(UString(u"e"))->GetSDFObj()->FindObj(SDF::e_Ff)->GetNumber(), 0x10000);
}

// "a" already has a child field and "a.b" is a leaf, so neither "a" nor a field below "a.b" can be
// made. The refused "c.d" must not leave its upper level "c" behind, so the leaves are compared
// after each case.
TEST(FieldCreate, RefusesNamesThatAreTaken) {
  PDFDoc doc;
  const auto create = [&doc](const char16_t* name, Field::Type type) {
    (void)doc.FieldCreate(UString(name), type);
  };
  create(u"a.b", Field::e_text);
  const std::string before = Leaves(doc);
  const struct {
    const char16_t* name;
    Field::Type type;
    const char* message;
  } cases[] = {
      {u"a", Field::e_text, "An existing field of the same type already has this name"},
      {u"a.b.c", Field::e_text, "An existing field of the same type already has this name"},
      {u"a.b", Field::e_check, "An existing field with the same name has a differet type"},
      {u"c.d", Field::e_unknown, "Unknown field type"},
  };
  for (const auto& c : cases) {
    try {
      create(c.name, c.type);
      ADD_FAILURE() << c.message;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage(), c.message);
    }
    EXPECT_EQ(Leaves(doc), before);
  }
}

// Object 3 is field and widget at once, and a second widget splits it. A new object takes /FT,
// /Ff, /T, /V and the place in the fields array, while object 3 keeps its number as a mere widget,
// so references to it as an annotation still hold.
TEST(FieldCreate, AddsWidgetsToFields) {
  const PDFDoc doc = MakeForm("[3 0 R << /T (g) /Kids [<< /T (h) /FT /Tx >>] >>]",
                              {"<< /T (x) /FT /Btn /Ff 1 /V /On /Subtype /Widget /Rect [1 2 3 4] >>"});
  bool split = false;
  const auto create = [&](const char16_t* name, Field::Type type) {
    return acroforms::InteractiveFieldCreate(doc.GetSDFDoc(), UString(name), type, split);
  };
  const Field second = create(u"x", Field::e_check);
  EXPECT_TRUE(split);
  EXPECT_EQ(second.GetName(), UString(u"x"));
  EXPECT_EQ(second.GetSDFObj()->Size(), 1u);
  Obj* const field = second.GetSDFObj()->FindObj(SDF::e_Parent);
  EXPECT_EQ(SDF::WriteText(*doc.GetSDFDoc().GetObj(2)->GetAt(0)), SDF::WriteText(*field));
  EXPECT_EQ(SDF::WriteText(*field->GetDirect()),
            "<</FT/Btn/Ff 1/Kids[3 0 R " + SDF::WriteText(*second.GetSDFObj()) + "]/T(x)/V/On>>");
  EXPECT_EQ(Text(doc, 3), "<</Parent " + SDF::WriteText(*field) + "/Rect[1 2 3 4]/Subtype/Widget>>");
  (void)create(u"x", Field::e_check);
  EXPECT_FALSE(split);
  EXPECT_EQ(field->FindObj(SDF::e_Kids)->Size(), 3u);
  // Fields that aren't indirect objects become some.
  EXPECT_EQ(create(u"g.i", Field::e_text).GetName(), UString(u"g.i"));
  EXPECT_EQ(create(u"g.h", Field::e_text).GetName(), UString(u"g.h"));
}

// --- Renaming

PDFDoc MakeFormToRename() {
  return MakeForm(
      "[3 0 R 5 0 R 6 0 R]",
      {"<< /T (a) /FT /Tx /V (hello) /Q 1 /Kids [4 0 R] >>", "<< /T (b) /Parent 3 0 R /Subtype /Widget >>",
       "<< /T (x) /FT /Tx /V (own) /Subtype /Widget >>",
       "<< /T (two) /FT /Tx /V (both) /Kids [7 0 R 8 0 R] >>", "<< /Parent 6 0 R /Subtype /Widget >>",
       "<< /Parent 6 0 R /Subtype /Widget >>"});
}

// A field that leaves its place goes to the end of its new siblings. As "y.z", object 4 leaves the
// parent it inherited "hello" from, so the value has to be carried along. If the new name belongs
// to another field, the moved one joins it and takes its value: 4 renamed to "x" changes from
// "hello" to "own". Renaming 7 to "one" parts it from 8, which stays "two".
TEST(FieldRename, MovesTheDictionary) {
  const struct {
    std::uint32_t obj_num;
    const char *name, *leaves, *value;
  } cases[] = {
      {4, "a.b", "4:a.b 5:x 7:two 8:two ", "hello"},  {4, "a.c", "4:a.c 5:x 7:two 8:two ", "hello"},
      {4, "y.z", "5:x 7:two 8:two 4:y.z ", "hello"},  {3, "n", "5:x 7:two 8:two 4:n.b ", "hello"},
      {7, "one", "4:a.b 5:x 8:two 7:one ", "both"},   {4, "x", "5:x 4:x 7:two 8:two ", "own"},
      {5, "two", "4:a.b 7:two 8:two 5:two ", "both"}, {6, "x", "4:a.b 5:x 7:x 8:x ", "own"},
  };
  for (const auto& c : cases) {
    const PDFDoc doc = MakeFormToRename();
    Field field(doc.GetSDFDoc().GetObj(c.obj_num));
    field.Rename(UString(c.name, UString::e_bytes));
    EXPECT_EQ(Leaves(doc), c.leaves);
    EXPECT_EQ(field.GetName().ConvertToUtf8(), c.name);
    EXPECT_EQ(field.GetValueAsString().ConvertToUtf8(), c.value) << c.leaves;
  }
}

// "x.y" would put a child below a leaf, "a" is the field's own parent, "a.new" lies below the
// field itself, "x" would join a field with a named child to a leaf, and "" is no name. The checks
// must come before the first write, as the document has to stay unmodified.
TEST(FieldRename, RefusesWithoutAChange) {
  const std::pair<std::uint32_t, const char*> cases[] = {
      {4, "x.y"}, {4, "a"}, {3, "a.new"}, {3, "x"}, {4, ""}};
  for (const auto& [obj_num, name] : cases) {
    const PDFDoc doc = MakeFormToRename();
    EXPECT_THROW(Field(doc.GetSDFDoc().GetObj(obj_num)).Rename(UString(name, UString::e_bytes)),
                 Common::Exception)
        << name;
    EXPECT_FALSE(doc.IsModified()) << name;
  }
}

// A default style on the form would also apply to field "a", which has none, so the new field gets
// a /DA of its own. The font it names still has to be found in the form's /DR.
TEST(FieldCreate, GivesTextAStyleWhereTheFormHasNone) {
  PDFDoc doc = MakeForm("[3 0 R]", {"<< /T (a) /FT /Tx >>"});
  const Field text = doc.FieldCreate(UString(u"b"), Field::e_text);
  EXPECT_EQ(SDF::WriteText(*text.GetSDFObj()->FindObj(SDF::e_DA)), "(/Helv 0 Tf 0 g)");
  const Obj* const form = acroforms::GetAcroForm(doc.GetSDFDoc());
  EXPECT_TRUE(form->FindObj(SDF::e_DR)->FindObj(SDF::e_Font)->FindObj("Helv")->IsDict());
  EXPECT_FALSE(form->FindObj(SDF::e_DA) || doc.GetSDFDoc().GetObj(3)->FindObj(SDF::e_DA));
  const Field signature = doc.FieldCreate(UString(u"c"), Field::e_signature);
  EXPECT_FALSE(signature.GetSDFObj()->FindObj(SDF::e_DA));
}

// Both rounds name the same field, and each widget takes the value given in its round as its on
// state. The form is made from nothing here, so the default style goes on the form itself.
TEST(FieldCreate, RadioButtonsStandForTheirValues) {
  PDFDoc doc;
  std::vector<Obj*> buttons;
  for (const char16_t* const value : {u"Red", u"Blue"}) {
    const Field field = doc.FieldCreate(UString(u"color"), Field::e_radio, UString(value));
    buttons.push_back(Annots::Widget::Create(doc.GetSDFDoc(), Rect(0, 0, 20, 20), field).GetSDFObj());
  }
  for (const char* const value : {"Blue", "Red"}) {
    doc.GetFieldIterator(UString(u"color"))->SetValue(UString(value, UString::e_utf8));
    for (int i = 0; i < 2; ++i) {
      const std::string own = i == 0 ? "Red" : "Blue";
      EXPECT_EQ(buttons[i]->FindObj(SDF::e_AS)->GetName(), own == value ? own : "Off") << value;
    }
  }
  const Obj* const form = acroforms::GetAcroForm(doc.GetSDFDoc());
  EXPECT_EQ(SDF::GetText(form->FindObj(SDF::e_DA)), UString(u"/Helv 0 Tf 0 g"));
  EXPECT_TRUE(form->FindObj(SDF::e_DR)->FindObj(SDF::e_Font)->FindObj("Helv")->IsDict());
}

}  // namespace
}  // namespace flx::PDF
