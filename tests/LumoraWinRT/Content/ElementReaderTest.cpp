/*
 * Reads page content element by element and follows it into forms, patterns and glyphs. Begin
 * opens a page or a stream, Next moves on until it gives null, and End leaves the current level,
 * returning true once the outermost one is left. The reader has one current element and state,
 * which earlier references go on showing, so a test must look at a value before the next step. The
 * later tests save, erase or close what is being read and separate what survives from what must
 * fail with RO_E_CLOSED.
 */
#include <folivex/Common/Boxes.h>
#include <folivex/Common/Matrix2D.h>
#include <folivex/Filters/Filters.h>
#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/Content/ColorSpace.h>
#include <folivex/PDF/Content/Element.h>
#include <folivex/PDF/Content/ElementReader.h>
#include <folivex/PDF/Content/Font.h>
#include <folivex/PDF/Content/PathData.h>
#include <folivex/PDF/Content/PatternColor.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/Runtime/Async.h>
#include <folivex/Runtime/Streams.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"
#include "LumoraWinRT/RectText.h"
#include "LumoraWinRT/TextPages.h"

namespace folivex::PDF {
namespace {

using ElementReaderTest = LibraryTest;
using ElementReaderHostile = LibraryTest;

// Gives a view without copying, so the text has to outlive its use.
std::span<const std::uint8_t> AsBytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// A stream that the page's content finds under the name.
Ref<SDF::Obj> AddResource(const Ref<PDFDoc>& doc, const char* category, const String& name,
                          std::string_view content) {
  // Object 2 is the page, which must already have a Resources dictionary. The category inside it
  // is made when it is missing and otherwise extended, so earlier entries stay.
  const Ref<SDF::Obj> resources = doc->GetSDFDoc()->GetObj(2)->FindObj("Resources");
  const Ref<SDF::Obj> names = resources->FindObj(category);
  const Ref<SDF::Obj> stream = doc->GetSDFDoc()->CreateIndirectStream(AsBytes(content));
  (names ? names : resources->PutDict(category))->Put(name, stream);
  return stream;
}

TEST_F(ElementReaderTest, ReadsPathsAndText) {
  const Ref<PDFDoc> doc =
      MakeTextPages({"2 0 0 2 10 20 cm 1 0 0 rg [3 1] 2 d 0 0 m 10 5 l 5 5 20 10 re f "
                     "BT /F1 10 Tf 7 3 Td (A2b) Tj ET"});
  const Ref<ElementReader> reader = ElementReader::New();
  // Before Begin, Next and End behave as at the end of the content. Going into a form is a
  // failure, because there is no element to go into.
  EXPECT_EQ(reader->Next(), nullptr);
  EXPECT_TRUE(reader->End());
  EXPECT_EQ(GetFailure([&] { reader->FormBegin(); }) >> 16, 0xA0BCu);

  reader->Begin(doc->GetPage(1));
  const Ref<Element> path = reader->Next();
  ASSERT_EQ(path->GetType(), ElementType::e_path);
  EXPECT_TRUE(path->IsFilled());
  EXPECT_FALSE(path->IsStroked());
  EXPECT_TRUE(path->IsOCVisible());
  // No marked content surrounds the path, and -1 stands for having no identifier.
  EXPECT_EQ(path->GetStructMCID(), -1);
  EXPECT_EQ(path->GetCTM()->GetV(), 20);
  EXPECT_EQ(path->GetPathData()->GetOperators(), (std::vector<std::uint8_t>{1, 2, 5}));
  // The rectangle keeps its operands as x, y, width and height; they aren't turned into corners.
  EXPECT_EQ(path->GetPathData()->GetPoints(), (std::vector<double>{0, 0, 10, 5, 5, 5, 20, 10}));
  const Ref<Rect> box = Rect::New();
  EXPECT_TRUE(path->GetBBox(box));
  // The path spans 0 to 25 by 0 to 15 in its own coordinates. The matrix doubles that and shifts
  // it by 10 and 20: x runs from 10 to 2 * 25 + 10 = 60, y from 20 to 2 * 15 + 20 = 50.
  EXPECT_EQ(ToText(box), "10 20 60 50");
  const Ref<GState> state = path->GetGState();
  EXPECT_EQ(state->GetFillColorSpace()->GetType(), ColorSpaceType::e_device_rgb);
  EXPECT_EQ(state->GetFillColor()->GetComponent(0), 1);
  EXPECT_EQ(state->GetFillPattern(), nullptr);
  EXPECT_EQ(state->GetDashes(), (std::vector<double>{3, 1}));
  EXPECT_EQ(state->GetPhase(), 2);
  // No font has been chosen yet. The state gives a font object that isn't valid, not null.
  EXPECT_FALSE(state->GetFont()->IsValid());

  // Newest change first.
  std::vector<GStateAttribute> changes;
  const Ref<GSChangesIterator> change = reader->GetChangesIterator();
  for (; change->HasNext(); change->Next()) changes.push_back(change->Current());
  // The content ran cm, rg and d. The rg operator counts as two changes, first the space and then
  // the colour, so reading backwards gives the dash, the colour, the space and the matrix.
  EXPECT_EQ(changes, (std::vector{GStateAttribute::e_dash_pattern, GStateAttribute::e_fill_color,
                                  GStateAttribute::e_fill_color_space, GStateAttribute::e_transform}));
  EXPECT_EQ(change->Current(), GStateAttribute::e_end);
  EXPECT_TRUE(reader->IsChanged(GStateAttribute::e_fill_color));
  reader->ClearChangeList();
  EXPECT_FALSE(reader->IsChanged(GStateAttribute::e_fill_color));

  // What is set on an element goes with it, and all show the newest.
  path->SetPathData(PathData::New(false, std::vector<std::uint8_t>{1}, std::vector<double>{8, 9}));
  path->GetGState()->SetFillColor(ColorPt::New(0, 1, 0, 0));
  EXPECT_EQ(path->GetPathData()->GetPoints(), (std::vector<double>{8, 9}));
  // Current gives the path as the content has it, four points with eight numbers, in place of the
  // single point set above.
  EXPECT_EQ(reader->Current()->GetPathData()->GetPoints().size(), 8u);
  ASSERT_EQ(reader->Next()->GetType(), ElementType::e_text_begin);
  EXPECT_EQ(path->GetType(), ElementType::e_text_begin);
  // The green set on the path is gone, and the state shows the red that the content chose.
  EXPECT_EQ(state->GetFillColor()->GetComponent(0), 1);

  reader->Next();
  const Ref<Common::DoubleRef> dx = Common::DoubleRef::New(), dy = Common::DoubleRef::New();
  // The old reference now shows the Td element. The offset is given as written, without the
  // doubling by the page's matrix.
  path->GetNewTextLineOffset(dx, dy);
  EXPECT_EQ(dx->GetValue(), 7);
  EXPECT_EQ(dy->GetValue(), 3);
  const Ref<Element> text = reader->Next();
  ASSERT_EQ(text->GetType(), ElementType::e_text);
  EXPECT_EQ(text->GetTextData(), (std::vector<std::uint8_t>{'A', '2', 'b'}));
  // Courier glyphs are 0.6 of the size wide: 3 * 0.6 * 10 = 18.
  EXPECT_EQ(text->GetTextLength(), 18);
  EXPECT_EQ(state->GetFont()->GetName(), "Courier");

  const Ref<CharIterator> character = text->GetCharIterator(), same = text->GetCharIterator();
  character->Next();
  EXPECT_EQ(character->Current()->GetCharCode(), std::uint32_t{'2'});
  EXPECT_EQ(character->Current()->GetByteCount(), 1u);
  // The line starts at 7 and the first glyph is 6 wide, so the second one begins at 13.
  EXPECT_EQ(character->Current()->GetX(), 13);
  // Two iterators over the same text are equal only when they stand on the same character. Here
  // one has moved and the other hasn't.
  EXPECT_FALSE(character->Equals(same));
  same->Next();
  EXPECT_TRUE(character->Equals(same));
  EXPECT_FALSE(character->Equals(nullptr));
  // Four bytes are asked for but only three given, so the size must be refused before anything is
  // read past the end. A negative size is refused as well.
  EXPECT_EQ(GetFailure([&] { text->SetTextData(AsBytes("abc"), 4); }), E_INVALIDARG);
  EXPECT_EQ(GetFailure([&] { text->SetTextData(AsBytes("abc"), -1); }), E_INVALIDARG);
  text->SetTextData(AsBytes("abcd"), 4);
  // The metrics follow the new bytes: four glyphs of 6 make 24.
  text->UpdateTextMetrics();
  EXPECT_EQ(text->GetTextString(), "abcd");
  EXPECT_EQ(text->GetTextLength(), 24);

  reader->Next();
  EXPECT_EQ(reader->Next(), nullptr);
  // The iterator still walks the old bytes A2b, although the text was replaced and the reader has
  // moved on. It stood on the 2, so the first step reaches the b, and the others leave it there.
  character->Next();
  character->Next();
  character->Next();
  EXPECT_FALSE(character->HasNext());
  EXPECT_EQ(character->Current()->GetCharCode(), std::uint32_t{'b'});
  EXPECT_TRUE(reader->End());
  // End closes the elements too, so a reference kept from the reading fails from here on.
  EXPECT_EQ(GetFailure([&] { text->GetType(); }), RO_E_CLOSED);
  EXPECT_EQ(reader->Next(), nullptr);
}

// A /ToUnicode map may give a zero, as for the second character.
TEST_F(ElementReaderTest, TextGoesOnAfterAZero) {
  const Ref<PDFDoc> doc = MakeTextPages({"BT /F1 10 Tf (AB!) Tj ET"});
  doc->GetSDFDoc()->GetObj(3)->Put(
      "ToUnicode", doc->GetSDFDoc()->CreateIndirectStream(
                       AsBytes("1 begincodespacerange <00> <FF> endcodespacerange "
                               "3 beginbfchar <41> <0041> <42> <0000> <21> <0021> endbfchar")));
  const Ref<ElementReader> reader = ElementReader::New();
  reader->Begin(doc->GetPage(1));
  // Skips the start of the text object; the font operator gives no element of its own.
  reader->Next();
  // The B maps to zero and is left out. The text must not be cut off there, as it would be if the
  // zero were taken for the end of a string.
  EXPECT_EQ(reader->Next()->GetTextString(), "A!");
}

TEST_F(ElementReaderTest, GoesIntoWhatElementsDraw) {
  const Ref<PDFDoc> doc = MakeTextPages(
      {"/Fm Do /Pattern cs /P scn 0 0 9 9 re f 0 g 0 0 1 1 re f BT /T3 2 Tf (a) Tj ET /M /Props BDC EMC"});
  const Ref<SDF::Obj> form = AddResource(doc, "XObject", "Fm", "1 1 2 2 re f 3 3 4 4 re f");
  form->PutName("Subtype", "Form");
  // Scales the form by 5, to show later whether its content was entered from the page or read
  // alone.
  form->PutMatrix("Matrix", Common::Matrix2D::New(5, 0, 0, 5, 0, 0));
  const Ref<SDF::Obj> pattern = AddResource(doc, "Pattern", "P", "7 7 1 1 re f");
  // These values describe a coloured tiling pattern that repeats at every unit.
  for (const char* const key : {"PatternType", "PaintType", "TilingType", "XStep", "YStep"})
    pattern->PutNumber(key, 1);
  pattern->PutRect("BBox", 0, 0, 10, 10);
  // The glyph is put into the Font category only to get a stream. PutDict replaces the entry T3
  // with the real font two lines down, and the stream lives on as an indirect object that
  // CharProcs refers to.
  const Ref<SDF::Obj> glyph = AddResource(doc, "Font", "T3", "500 0 d0 4 4 8 8 re f");
  const Ref<SDF::Obj> resources = doc->GetSDFDoc()->GetObj(2)->FindObj("Resources");
  const Ref<SDF::Obj> font = resources->FindObj("Font")->PutDict("T3");
  font->PutName("Subtype", "Type3");
  font->PutMatrix("FontMatrix", Common::Matrix2D::New(0.001, 0, 0, 0.001, 0, 0));
  font->PutDict("CharProcs")->Put("a", glyph);
  // The array says that the code of the letter a stands for the glyph named a, which is the key in
  // CharProcs.
  font->PutDict("Encoding")->PutArray("Differences")->PushBackNumber('a');
  font->FindObj("Encoding")->FindObj("Differences")->PushBackName("a");
  font->PutNumber("FirstChar", 'a');
  font->PutNumber("LastChar", 'a');
  font->PutArray("Widths")->PushBackNumber(500);
  resources->PutDict("Properties")->PutDict("Props")->PutNumber("MCID", 4);

  const Ref<ElementReader> reader = ElementReader::New();
  reader->Begin(doc->GetPage(1));
  const Ref<Element> element = reader->Next();
  ASSERT_EQ(element->GetType(), ElementType::e_form);
  EXPECT_TRUE(element->GetXObject()->IsEqual(form));
  // Goes into the element just read. Next then delivers the form's content, in coordinates that
  // include the form's matrix.
  reader->FormBegin();
  reader->Next();
  EXPECT_EQ(element->GetPathData()->GetPoints()[0], 1);
  EXPECT_EQ(element->GetCTM()->GetA(), 5);
  // False means that only the form was left and the page goes on. The second rectangle in the form
  // was never read, and the element shows the form again.
  EXPECT_FALSE(reader->End());
  EXPECT_EQ(element->GetType(), ElementType::e_form);

  reader->Next();
  EXPECT_TRUE(element->GetGState()->GetFillPattern()->GetSDFObj()->IsEqual(pattern));
  // With true the fill pattern is entered, not the one for strokes.
  reader->PatternBegin(true);
  EXPECT_EQ(reader->Next()->GetPathData()->GetPoints()[0], 7);
  EXPECT_EQ(reader->Next(), nullptr);
  EXPECT_FALSE(reader->End());
  // The pattern isn't in use any more.
  reader->Next();
  EXPECT_EQ(element->GetGState()->GetFillPattern(), nullptr);
  // The content went back to gray with 0 g, so this element has no pattern to enter.
  EXPECT_EQ(GetFailure([&] { reader->PatternBegin(true); }) >> 16, 0xA0BCu);

  reader->Next();
  reader->Next();
  ASSERT_EQ(element->GetType(), ElementType::e_text);
  // The glyph to enter is chosen by the character, so a character of a text in a Type 3 font is
  // needed, not the text as a whole.
  reader->Type3FontBegin(element->GetCharIterator()->Current());
  EXPECT_EQ(reader->Next()->GetPathData()->GetPoints()[0], 4);
  EXPECT_FALSE(reader->End());
  reader->Next();
  reader->Next();
  ASSERT_EQ(element->GetType(), ElementType::e_marked_content_begin);
  EXPECT_EQ(element->GetMCTag()->GetName(), "M");
  EXPECT_EQ(element->GetMCPropertyDict()->FindObj("MCID")->GetNumber(), 4);
  // The identifier isn't in the content itself; it comes from the property dictionary that the
  // content names.
  EXPECT_EQ(element->GetStructMCID(), 4);
  // The marked content was never closed, but it is no level of its own, so this End leaves the
  // page.
  EXPECT_TRUE(reader->End());

  // Alone, the form's content has its own coordinates.
  reader->Begin(form);
  EXPECT_EQ(reader->Next()->GetCTM()->GetA(), 1);
}

TEST_F(ElementReaderTest, FindsResourcesByName) {
  const Ref<PDFDoc> doc = MakeTextPages({"0 0 1 1 re f"});
  const Ref<SDF::Obj> form = AddResource(doc, "XObject", "Fm", "");
  // The name has a letter outside ASCII, which must be found again in the same spelling.
  const Ref<SDF::Obj> escaped = AddResource(doc, "XObject", u"Gr\u00FCn", "");
  const Ref<ElementReader> reader = ElementReader::New();
  // Without Begin there are no resources to search, and the answer is null, not a failure.
  EXPECT_EQ(reader->GetXObject("Fm"), nullptr);
  reader->Begin(doc->GetPage(1));
  EXPECT_TRUE(reader->GetXObject("Fm")->IsEqual(form));
  EXPECT_TRUE(reader->GetXObject(u"Gr\u00FCn")->IsEqual(escaped));
  EXPECT_EQ(reader->GetXObject(u"Bl\u00E5"), nullptr);
  // Each category has its own names: Fm is an XObject, so no pattern is found.
  EXPECT_EQ(reader->GetPattern("Fm"), nullptr);
  EXPECT_EQ(reader->GetFont("F1")->GetObjNum(), 3u);
  // Fonts differ from the other categories, for an unknown name still gives an object.
  EXPECT_NE(reader->GetFont("Unknown"), nullptr);
}

TEST_F(ElementReaderHostile, InlineImagesLast) {
  const Ref<PDFDoc> doc =
      MakeTextPages({"BI /W 4 /H 1 /BPC 8 /CS /G /D [1 0] ID abcd EI BI /W 4 /H 1 /BPC 8 /CS /G ID wxyz EI"});
  const Ref<ElementReader> reader = ElementReader::New();
  reader->Begin(doc->GetPage(1));
  const Ref<Element> image = reader->Next();
  ASSERT_EQ(image->GetType(), ElementType::e_inline_image);
  // The data, the space and the decode array are taken from the first image before the reader goes
  // on, to see which of them last.
  const Ref<Filters::FilterReader> data = Filters::FilterReader::New(image->GetImageData());
  const Ref<ColorSpace> space = image->GetImageColorSpace();
  const Ref<SDF::Obj> decode = image->GetDecodeArray();
  EXPECT_EQ(decode->Size(), 2u);
  reader->Next();
  // The second image has no /D entry, so the element now answers null.
  EXPECT_EQ(image->GetDecodeArray(), nullptr);
  // The stream still gives the first image's data; the second would start with a w.
  EXPECT_EQ(data->ReadBuffer(10)->GetBytes()[0], 'a');
  // The array belonged to the first inline image and ended with it, whereas the colour space even
  // outlasts the End below.
  EXPECT_EQ(GetFailure([&] { decode->Size(); }), RO_E_CLOSED);
  reader->End();
  EXPECT_EQ(space->GetComponentNum(), 1);
}

TEST_F(ElementReaderHostile, SavesEndTheReading) {
  const Ref<PDFDoc> doc = MakeTextPages({"BT /F1 10 Tf (One) Tj (Two) Tj ET"});
  const Ref<ElementReader> reader = ElementReader::New();
  reader->Begin(doc->GetPage(1));
  reader->Next();
  const Ref<Element> text = reader->Next();
  const Ref<Font> font = text->GetGState()->GetFont();
  // The save may rewrite what the reader points to. A font belongs to the document and goes on
  // working, but the reader, its elements and their states have to stop.
  doc->SaveAsync(InMemoryRandomAccessStream::New(), 0)->Get();
  EXPECT_EQ(font->GetName(), "Courier");
  const std::function<void()> calls[] = {[&] { reader->Next(); }, [&] { text->GetTextString(); },
                                         [&] { text->GetGState()->GetFontSize(); },
                                         [&] { reader->GetFont("F1"); }};
  for (const auto& call : calls) {
    // Catches the exception itself, because the message must name the save as the cause.
    try {
      call();
      ADD_FAILURE() << "The reading went on";
    } catch (const Exception& failure) {
      EXPECT_NE(std::string(failure.what()).find("The document was saved after Begin"), std::string::npos);
    }
  }
  // A new Begin makes the same reader usable again, starting from the top of the page.
  reader->Begin(doc->GetPage(1));
  reader->Next();
  EXPECT_EQ(reader->Next()->GetTextString(), "One");
}

// Only the page says that the base isn't the device space that the object names.
TEST_F(ElementReaderHostile, DefaultColorSpacesOutliveASave) {
  const Ref<PDFDoc> doc = MakeTextPages({"/A cs 0 0 1 1 re f"});
  const Ref<SDF::Obj> spaces = doc->GetSDFDoc()->GetObj(2)->FindObj("Resources")->PutDict("ColorSpace");
  // A DefaultRGB entry in the resources replaces DeviceRGB in whatever the page draws. This is why
  // the base of A is CalRGB when it is reached through the page.
  const Ref<SDF::Obj> default_space = spaces->PutArray("DefaultRGB");
  default_space->PushBackName("CalRGB");
  const Ref<SDF::Obj> white = default_space->PushBackDict()->PutArray("WhitePoint");
  for (int i = 0; i < 3; ++i) white->PushBackNumber(1);
  const Ref<SDF::Obj> indexed = spaces->PutArray("A");
  indexed->PushBackName("Indexed");
  indexed->PushBackName("DeviceRGB");
  // The highest index is 0, so the palette has one entry, and the three characters below are its
  // red, green and blue bytes.
  indexed->PushBackNumber(0);
  indexed->PushBackString("RGB");

  const Ref<ElementReader> reader = ElementReader::New();
  reader->Begin(doc->GetPage(1));
  const Ref<ColorSpace> space = reader->Next()->GetGState()->GetFillColorSpace();
  for (int i = 0; i < 3; ++i) {
    // Looks before it saves: the first round sees the fresh space, the next two see it after one
    // and two saves.
    EXPECT_EQ(space->GetBaseColorSpace()->GetType(), ColorSpaceType::e_cal_rgb) << "after save " << i;
    doc->SaveAsync(InMemoryRandomAccessStream::New(), 0)->Get();
  }
  // Made from the object alone, the space knows nothing of the page and keeps the base that the
  // object names.
  EXPECT_EQ(ColorSpace::New(indexed)->GetBaseColorSpace()->GetType(), ColorSpaceType::e_device_rgb);
}

TEST_F(ElementReaderHostile, ResourcesOfAnotherDocumentEndWithIt) {
  const Ref<PDFDoc> doc = MakeTextPages({""}), other_doc = MakeTextPages({""});
  const Ref<SDF::Obj> content = doc->GetSDFDoc()->CreateIndirectStream(std::vector<std::uint8_t>{'q'});
  const Ref<SDF::Obj> resources = other_doc->GetSDFDoc()->CreateIndirectDict();
  resources->PutDict("ExtGState")->PutDict("G");
  const Ref<ElementReader> reader = ElementReader::New();
  // The content and its resources come from different documents, so the reading depends on both
  // being open.
  reader->Begin(content, resources);
  const Ref<SDF::Obj> found = reader->GetExtGState("G");
  EXPECT_TRUE(found->IsDict());
  // The lock keeps the closed document in memory.
  other_doc->LockRead();
  // Because the lock keeps the memory in place, the failures below must come from a test for the
  // closed document, not from memory that happens to be gone.
  other_doc->Close();
  EXPECT_EQ(GetFailure([&] { found->IsDict(); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { reader->Next(); }), RO_E_CLOSED);
  other_doc->UnlockRead();
  // Closing the other document must not affect this one, which owns the content.
  EXPECT_TRUE(content->IsStream());
}

// The app may take away whatever the content leads to.
TEST_F(ElementReaderHostile, ErasedObjectsFail) {
  // Sets up the resources, begins reading and returns the first path. Resources has to be put into
  // the page first, since AddResource looks it up there; putting it again replaces what an earlier
  // round left. The first Next gives the start of the group, the second the path.
  const auto read_form = [](const Ref<PDFDoc>& doc, const Ref<ElementReader>& reader) {
    const Ref<SDF::Obj> page = doc->GetPage(1)->GetSDFObj();
    const Ref<SDF::Obj> state = page->PutDict("Resources")->PutDict("ExtGState")->PutDict("G");
    const Ref<SDF::Obj> mask = state->PutDict("SMask");
    mask->PutName("S", "Alpha");
    const Ref<SDF::Obj> group = AddResource(doc, "XObject", "Fm", "0 0 1 1 re f");
    group->PutName("Subtype", "Form");
    group->PutDict("Group")->PutName("S", "Transparency");
    // The mask takes its alpha from this form, which is why the form has a transparency group.
    mask->Put("G", group);
    reader->Begin(doc->GetPage(1));
    reader->Next();
    return reader->Next();
  };
  const Ref<PDFDoc> doc = MakeTextPages({"/G gs q 0 0 1 1 re f Q 0 0 2 2 re f"});
  const Ref<ElementReader> reader = ElementReader::New();
  Ref<Element> path = read_form(doc, reader);
  EXPECT_NE(path->GetGState()->GetSoftMask(), nullptr);
  const Ref<SDF::Obj> resources = doc->GetPage(1)->GetSDFObj()->FindObj("Resources");
  // The soft mask lives inside ExtGState and goes with it, while the element and the reader stay
  // usable.
  resources->Erase("ExtGState");
  EXPECT_EQ(GetFailure([&] { path->GetGState()->GetSoftMask(); }), RO_E_CLOSED);
  EXPECT_NE(reader->Next(), nullptr);
  // The graphics state was set before the group began, so leaving the group brings back a state
  // with the same lost mask.
  EXPECT_EQ(GetFailure([&] { path->GetGState()->GetSoftMask(); }), RO_E_CLOSED);

  path = read_form(doc, reader);
  // Now the reader's own resources are gone, not just something the state refers to. So the reader
  // and the element itself fail, although End still works.
  doc->GetPage(1)->GetSDFObj()->Erase("Resources");
  EXPECT_EQ(GetFailure([&] { reader->Next(); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { path->GetType(); }), RO_E_CLOSED);
  EXPECT_TRUE(reader->End());

  path = read_form(doc, reader);
  doc->Close();
  EXPECT_EQ(GetFailure([&] { reader->Next(); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { path->GetType(); }), RO_E_CLOSED);
}

}  // namespace
}  // namespace folivex::PDF
