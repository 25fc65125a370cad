/*
 * Builds page elements, sets their graphics state, writes them into pages or streams and reads the
 * result back. An ElementBuilder has one current element and one current state: each Create call
 * refills them, so references taken earlier show the newest element. An ElementWriter needs Begin
 * before WriteElement, and End gives the finished stream; a save in between ends the writing until
 * the next Begin. The later tests erase objects, save or close documents and expect RO_E_CLOSED
 * wherever an element, a state or a writer still depends on something that is gone.
 */
#include <atomic>
#include <functional>
#include <thread>

#include <folivex/Common/Matrix2D.h>
#include <folivex/Filters/Filters.h>
#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/Content/ColorSpace.h>
#include <folivex/PDF/Content/Element.h>
#include <folivex/PDF/Content/ElementBuilder.h>
#include <folivex/PDF/Content/ElementReader.h>
#include <folivex/PDF/Content/ElementWriter.h>
#include <folivex/PDF/Content/Font.h>
#include <folivex/PDF/Content/Image.h>
#include <folivex/PDF/Content/PathData.h>
#include <folivex/PDF/Content/PatternColor.h>
#include <folivex/PDF/Page.h>
#include <folivex/Runtime/Async.h>
#include <folivex/Runtime/Streams.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/Content/ResourceDoc.h"
#include "LumoraWinRT/LibraryTest.h"
#include "LumoraWinRT/TextPages.h"

namespace folivex::PDF {
namespace {

using ElementBuilderTest = LibraryTest;
using ElementWriterTest = LibraryTest;
using ElementBuilderHostile = LibraryTest;
using ElementBuilderThreads = LibraryTest;
using ElementWriterHostile = LibraryTest;

// Undoes the stream's filters and reads once, up to 1 << 20 = 1,048,576 bytes. Longer data would
// be cut off there, so this suits only small test streams.
std::string ReadStream(const Ref<SDF::Obj>& stream) {
  const Ref<Buffer> data = Filters::FilterReader::New(stream->GetDecodedStream())->ReadBuffer(1 << 20);
  return {data->GetBytes().begin(), data->GetBytes().end()};
}

TEST_F(ElementBuilderTest, MakesPaths) {
  const Ref<ElementBuilder> builder = ElementBuilder::New();
  const Ref<Element> first = builder->CreateRect(1, 2, 3, 4);
  builder->CreateRect(5, 6, 7, 8);
  // The first reference already shows the second rectangle, because the builder reuses its
  // element. Whoever needs the old values must copy them before the next Create call.
  EXPECT_EQ(first->GetPathData()->GetPoints(), (std::vector<double>{5, 6, 7, 8}));
  EXPECT_EQ(builder->CreateEllipse(10, 10, 5, 2)->GetPathData()->GetOperators().back(), 6);

  builder->PathBegin();
  // There is nothing to close yet, so this call must leave no operator. Six calls follow
  // PathBegin, but only five operators are expected: 1 for the move, 2 for the line, 3 for the
  // curve, 5 for the rectangle and 6 for the last close.
  builder->ClosePath();
  builder->MoveTo(0, 0);
  builder->LineTo(10, 0);
  builder->CurveTo(1, 2, 3, 4, 5, 6);
  builder->Rect(7, 7, 7, 7);
  builder->ClosePath();
  const Ref<Element> path = builder->PathEnd();
  EXPECT_EQ(path->GetPathData()->GetOperators(), (std::vector<std::uint8_t>{1, 2, 3, 5, 6}));

  // Half a turn of an ellipse whose long axis was turned by 90 degrees.
  builder->PathBegin();
  builder->MoveTo(0, 0);
  // The end points lie 10 apart, which is twice the short radius of 5, so the arc is exactly half
  // the ellipse and reaches down to y = -20. If the angle were ignored, the long axis would lie
  // flat and the arc would stay close to the x axis.
  builder->ArcTo(20, 5, 90, false, true, 10, 0);
  const std::vector<double> arc = builder->PathEnd()->GetPathData()->GetPoints();
  double lowest = 0;
  // Points are stored as x, y, x, y, so the odd indexes hold the y values.
  for (std::size_t i = 1; i < arc.size(); i += 2) lowest = std::min(lowest, arc[i]);
  EXPECT_LT(lowest, -19);

  // No group is open, so the end has nothing to close and gives an element of type e_null instead
  // of a failure.
  EXPECT_EQ(builder->CreateGroupEnd()->GetType(), ElementType::e_null);
  // The width of 9 belongs to the group's state. Ending the group brings back the state from
  // before it, with the default width of 1.
  builder->CreateGroupBegin()->GetGState()->SetLineWidth(9);
  EXPECT_EQ(builder->CreateGroupEnd()->GetGState()->GetLineWidth(), 1);
}

TEST_F(ElementBuilderTest, StateKeepsWhatIsSet) {
  const Ref<PDFDoc> doc = MakeTextPages({""});
  const Ref<SDF::Obj> dict = doc->GetSDFDoc()->CreateIndirectDict();
  const Ref<ElementBuilder> builder = ElementBuilder::New();
  const Ref<GState> state = builder->CreateRect(0, 0, 1, 1)->GetGState();
  state->SetTransform(2, 0, 0, 2, 0, 0);
  state->Concat(Common::Matrix2D::New(1, 0, 0, 1, 3, 4));
  // Concat applies the new matrix before the one already set, so the shift by 3 is doubled: 3 * 2
  // = 6. The other order would give 3.
  EXPECT_EQ(state->GetTransform()->GetH(), 6);

  double value = 0;
  const struct {
    const char* name;
    void (GState::*set)(double);
    double (GState::*get)();
  } numbers[] = {{"flatness", &GState::SetFlatness, &GState::GetFlatness},
                 {"line width", &GState::SetLineWidth, &GState::GetLineWidth},
                 {"mitre limit", &GState::SetMiterLimit, &GState::GetMiterLimit},
                 {"character spacing", &GState::SetCharSpacing, &GState::GetCharSpacing},
                 {"word spacing", &GState::SetWordSpacing, &GState::GetWordSpacing},
                 {"horizontal scale", &GState::SetHorizontalScale, &GState::GetHorizontalScale},
                 {"leading", &GState::SetLeading, &GState::GetLeading},
                 {"text rise", &GState::SetTextRise, &GState::GetTextRise},
                 {"fill opacity", &GState::SetFillOpacity, &GState::GetFillOpacity},
                 {"stroke opacity", &GState::SetStrokeOpacity, &GState::GetStrokeOpacity},
                 {"smoothness", &GState::SetSmoothnessTolerance, &GState::GetSmoothnessTolerance}};
  // Every number is set before the first is read, each to a different value, so a getter that
  // reads a neighbour's field is found. Steps of 0.0625 are exact in binary, and the eleventh
  // value, 0.6875, is still a valid opacity.
  for (const auto& c : numbers) ((*state).*c.set)(value += 0.0625);
  value = 0;
  for (const auto& c : numbers) EXPECT_EQ(((*state).*c.get)(), value += 0.0625) << c.name;

  const struct {
    const char* name;
    void (GState::*set)(bool);
    bool (GState::*get)();
    bool is_on_at_first;
  } flags[] = {{"AIS", &GState::SetAISFlag, &GState::GetAISFlag, false},
               {"stroke overprint", &GState::SetStrokeOverprint, &GState::GetStrokeOverprint, false},
               {"fill overprint", &GState::SetFillOverprint, &GState::GetFillOverprint, false},
               {"stroke adjustment", &GState::SetAutoStrokeAdjust, &GState::GetAutoStrokeAdjust, false},
               {"knockout", &GState::SetTextKnockout, &GState::IsTextKnockout, true}};
  for (const auto& c : flags) {
    // The initial value is tested before it is flipped. Text knockout is the one flag here that
    // starts as true, as PDF defines it.
    EXPECT_EQ(((*state).*c.get)(), c.is_on_at_first) << c.name;
    ((*state).*c.set)(!c.is_on_at_first);
    EXPECT_NE(((*state).*c.get)(), c.is_on_at_first) << c.name;
  }

  const struct {
    const char* name;
    void (GState::*set)(const Ref<SDF::Obj>&);
    Ref<SDF::Obj> (GState::*get)();
  } functions[] = {{"transfer", &GState::SetTransferFunct, &GState::GetTransferFunct},
                   {"black generation", &GState::SetBlackGenFunct, &GState::GetBlackGenFunct},
                   {"undercolour removal", &GState::SetUCRFunct, &GState::GetUCRFunct},
                   {"halftone", &GState::SetHalftone, &GState::GetHalftone}};
  for (const auto& c : functions) {
    EXPECT_EQ(((*state).*c.get)(), nullptr) << c.name;
    ((*state).*c.set)(dict);
    // The getter must lead to the same object that was set. Setting null afterwards takes it out
    // of the state again.
    EXPECT_TRUE(((*state).*c.get)()->IsEqual(dict)) << c.name;
    ((*state).*c.set)(nullptr);
    EXPECT_EQ(((*state).*c.get)(), nullptr) << c.name;
  }

  state->SetLineCap(LineCap::e_cap_square);
  state->SetLineJoin(LineJoin::e_join_bevel);
  state->SetTextRenderMode(TextRenderingMode::e_mode_clip);
  state->SetRenderingIntent(RenderingIntent::e_intent_saturation);
  state->SetBlendMode(BlendMode::e_blend_luminosity);
  state->SetOverprintMode(1);
  state->SetDashPattern(std::vector<double>{1, 2, 3}, 4);
  EXPECT_EQ(state->GetLineCap(), LineCap::e_cap_square);
  EXPECT_EQ(state->GetLineJoin(), LineJoin::e_join_bevel);
  EXPECT_EQ(state->GetTextRenderMode(), TextRenderingMode::e_mode_clip);
  EXPECT_EQ(state->GetRenderingIntent(), RenderingIntent::e_intent_saturation);
  EXPECT_EQ(state->GetBlendMode(), BlendMode::e_blend_luminosity);
  EXPECT_EQ(state->GetOverprintMode(), 1);
  EXPECT_EQ(state->GetDashes(), (std::vector<double>{1, 2, 3}));
  EXPECT_EQ(GState::GetRenderingIntentType("Perceptual"), RenderingIntent::e_intent_perceptual);
  // PDF names are case-sensitive, so the lower-case spelling is an unknown intent.
  EXPECT_EQ(GState::GetRenderingIntentType("perceptual"), RenderingIntent::e_intent_unknown);

  state->SetStrokeColorSpace(ColorSpace::CreateDeviceCMYK());
  state->SetStrokeColor(ColorPt::New(0, 0.5, 0, 1));
  EXPECT_EQ(state->GetStrokeColorSpace()->GetType(), ColorSpaceType::e_device_cmyk);
  EXPECT_EQ(state->GetStrokeColor()->GetComponent(3), 1);
  // PatternType 2 marks a shading pattern, which lets the plain dictionary from above serve as
  // one. The fill space is then set to Pattern before the pattern itself.
  dict->PutNumber("PatternType", 2);
  state->SetFillColorSpace(ColorSpace::CreatePattern());
  state->SetFillColor(PatternColor::New(dict));
  EXPECT_TRUE(state->GetFillPattern()->GetSDFObj()->IsEqual(dict));
  // An empty reference picks the overload for patterns and clears the pattern.
  state->SetFillColor(Ref<PatternColor>());
  EXPECT_EQ(state->GetFillPattern(), nullptr);

  // Starting over from a given state keeps its values, here even though the state is the builder's
  // own. Without an argument, Reset goes back to the defaults, and the old reference shows those
  // too.
  builder->Reset(state);
  EXPECT_EQ(builder->CreateRect(0, 0, 1, 1)->GetGState()->GetBlendMode(), BlendMode::e_blend_luminosity);
  builder->Reset();
  EXPECT_EQ(state->GetBlendMode(), BlendMode::e_blend_normal);
}

TEST_F(ElementWriterTest, WritesPagesAndStreams) {
  Ref<PDFDoc> doc = MakeTextPages({"0 0 1 1 re f"});
  const Ref<ElementBuilder> builder = ElementBuilder::New();
  const Ref<ElementWriter> writer = ElementWriter::New();
  // Nothing has been begun. Only the upper half of the failure code is compared, so the lower half
  // may be anything.
  EXPECT_EQ(GetFailure([&] { writer->WriteElement(builder->CreateRect(0, 0, 1, 1)); }) >> 16, 0xA0BCu);

  // With false the stream stays uncompressed, as the missing Filter entry below confirms.
  writer->Begin(doc->GetSDFDoc(), false);
  const Ref<Element> box = builder->CreateRect(2, 3, 4, 5);
  box->SetPathFill(true);
  writer->WritePlacedElement(box);
  writer->WriteString("% done");
  const Ref<SDF::Obj> form = writer->End();
  EXPECT_EQ(form->FindObj("Filter"), nullptr);
  EXPECT_NE(ReadStream(form).find("2 3 4 5 "), std::string::npos);
  EXPECT_NE(ReadStream(form).find("% done"), std::string::npos);
  // The writer returns a plain content stream. The subtype turns it into a form that CreateForm
  // can place on the page.
  form->PutName("Subtype", "Form");

  const Ref<Font> font = Font::CreateStandardType1Font(doc, StandardType1Font::e_helvetica);
  // The same writer serves again once End has been called, this time for a page.
  writer->Begin(doc->GetPage(1));
  writer->WriteElement(builder->CreateTextBegin(font, 12));
  writer->WriteElement(builder->CreateTextRun(u"Caf\u00E9 \u20AC5 \u4E00"));
  // This run is never written, so the page's only text stays the one from the line above.
  EXPECT_EQ(builder->CreateUnicodeTextRun(u"Caf\u00E9")->GetTextString(), u"Caf\u00E9");
  const Ref<Font> wide_font = Font::CreateFromName(doc, "Helvetica", "");
  // A builder of its own keeps the page's open text object out of this. The Cyrillic letter
  // survives with a font made from a name.
  EXPECT_EQ(ElementBuilder::New()->CreateTextRun(u"\u041F5", wide_font, 12)->GetTextString(), u"\u041F5");
  writer->WriteElement(builder->CreateTextEnd());
  writer->WriteElement(builder->CreateForm(form));
  EXPECT_TRUE(writer->End()->IsStream());

  // Reading a saved copy shows what went into the file, not what the live objects still hold.
  doc = PDFDoc::New(doc->SaveToBufferAsync(0)->Get());
  const Ref<ElementReader> reader = ElementReader::New();
  reader->Begin(doc->GetPage(1));
  String text;
  int path_count = 0, form_count = 0;
  while (const Ref<Element> element = reader->Next()) {
    path_count += element->GetType() == ElementType::e_path;
    form_count += element->GetType() == ElementType::e_form;
    // Only the last text run is kept, which is enough because the page has one.
    if (element->GetType() == ElementType::e_text) text = element->GetTextString();
  }
  EXPECT_GE(path_count, 1);
  // The form counts as one element. The box inside it isn't visited, since the loop never calls
  // FormBegin.
  EXPECT_EQ(form_count, 1);
  // The standard font has the accented letter and the euro sign but no glyph for U+4E00, which was
  // written as a question mark.
  EXPECT_EQ(text, u"Caf\u00E9 \u20AC5 ?");
}

TEST_F(ElementBuilderTest, PlacesImagesAndPages) {
  const Ref<PDFDoc> doc = MakeTextPages({"0 0 1 1 re f"}), source = MakeTextPages({"5 5 1 1 re f"});
  const Ref<SDF::SDFDoc> objects = doc->GetSDFDoc();
  // Two by two pixels with one 8-bit component each make exactly the four bytes given.
  const Ref<Image> image = Image::Create(objects, std::vector<std::uint8_t>{0, 128, 255, 0}, 2, 2, 8,
                                         ColorSpace::CreateDeviceGray());
  const Ref<ElementBuilder> builder = ElementBuilder::New();
  const Ref<Element> element = builder->CreateImage(image, 10, 20, 100, 50);
  EXPECT_EQ(element->GetType(), ElementType::e_image);
  EXPECT_EQ(element->GetImageWidth(), 2);
  // An image fills the unit square, so the matrix carries the size on the page: 100 wide. The
  // width of 2 above counts pixels.
  EXPECT_EQ(element->GetGState()->GetTransform()->GetA(), 100);
  EXPECT_TRUE(element->GetXObject()->IsEqual(image->GetSDFObj()));

  // Gives the source page a widget that is also a form field, with a type and a name. Placing the
  // page must not bring an AcroForm into the target document.
  const Ref<SDF::Obj> widget = source->GetPage(1)->GetSDFObj()->PutArray("Annots")->PushBackDict();
  widget->PutName("Subtype", "Widget");
  widget->PutName("FT", "Tx");
  widget->PutText("T", "name");
  widget->PutRect("Rect", 0, 0, 10, 10);
  builder->CreateForm(source->GetPage(1), doc);
  // The element came from CreateImage and now shows the form. Its object must belong to the target
  // document, hence the comparison of the two table sizes.
  EXPECT_EQ(element->GetType(), ElementType::e_form);
  EXPECT_EQ(element->GetXObject()->GetDoc()->GetXRefSize(), objects->GetXRefSize());
  EXPECT_EQ(objects->GetTrailer()->FindObj("Root")->FindObj("AcroForm"), nullptr);
  builder->CreateForm(doc->GetPage(1), doc);
  EXPECT_NE(ReadStream(element->GetXObject()).find("0 0 1 1 "), std::string::npos);
  // A result stays good when the builder goes.
  const Ref<SDF::Obj> form = element->GetXObject();
  builder->Dispose();
  EXPECT_TRUE(form->IsStream());
  // The element depends on the builder, unlike the form, which belongs to the document.
  EXPECT_EQ(GetFailure([&] { element->GetType(); }), RO_E_CLOSED);
}

TEST_F(ElementWriterHostile, SavesEndTheWriting) {
  const Ref<PDFDoc> doc = MakeTextPages({"0 0 1 1 re f"});
  const Ref<ElementBuilder> builder = ElementBuilder::New();
  const Ref<ElementWriter> writer = ElementWriter::New();
  writer->Begin(doc->GetPage(1), ContentPlacement::e_replacement);
  const Ref<Element> box = builder->CreateRect(2, 3, 4, 5);
  writer->WriteElement(box);
  // Saves while the page is half written. The replacement never takes effect, so the page must
  // still have its old content after the failed calls.
  doc->SaveAsync(InMemoryRandomAccessStream::New(), 2)->Get();
  const std::function<void()> calls[] = {[&] { writer->WriteElement(box); }, [&] { writer->Flush(); },
                                         [&] { writer->End(); }};
  for (const auto& call : calls) {
    // GetFailure gives only a code, and the message matters here: it must name the save as the
    // cause. The loop also shows that one failed call doesn't make the next succeed.
    try {
      call();
      ADD_FAILURE() << "The writing went on";
    } catch (const Exception& failure) {
      EXPECT_NE(std::string(failure.what()).find("The document was saved after Begin"), std::string::npos);
    }
  }
  EXPECT_NE(ReadStream(doc->GetPage(1)->GetContents()).find("0 0 1 1 "), std::string::npos);

  // Begin works again although the interrupted writing was never ended. Object 2 is the page, and
  // taking its resources away stops the writer once more.
  writer->Begin(doc->GetPage(1));
  doc->GetSDFDoc()->GetObj(2)->Erase("Resources");
  EXPECT_EQ(GetFailure([&] { writer->WriteElement(box); }), RO_E_CLOSED);
  writer->Begin(doc->GetPage(1));
  doc->Close();
  EXPECT_EQ(GetFailure([&] { writer->End(); }), RO_E_CLOSED);
}

TEST_F(ElementBuilderHostile, FontsAndColoursOutliveASave) {
  const Ref<PDFDoc> doc = MakeTextPages({""});
  const Ref<ElementBuilder> builder = ElementBuilder::New();
  const Ref<SDF::Obj> cal_gray = doc->GetSDFDoc()->CreateIndirectArray();
  cal_gray->PushBackName("CalGray");
  cal_gray->PushBackDict()->PutArray("WhitePoint");
  // A calibrated space needs a white point of three numbers, and the middle one has to be 1.
  for (const double white : {0.95, 1.0, 1.09})
    cal_gray->GetAt(1)->FindObj("WhitePoint")->PushBackNumber(white);
  Ref<Font> font = Font::New(doc->GetSDFDoc()->GetObj(3));
  builder->CreateTextBegin(font, 12);
  // The builder must not depend on the caller's font object, only on the font in the document.
  font->Dispose();
  const Ref<Element> run = builder->CreateTextRun("abc");
  run->GetGState()->SetFillColorSpace(ColorSpace::New(cal_gray));
  run->GetGState()->SetFillColor(ColorPt::New(0.25, 0, 0, 0));
  // Opening a group puts a copy of the state aside, so font and colour are now held at two levels
  // when the save comes.
  builder->CreateGroupBegin();
  doc->SaveAsync(InMemoryRandomAccessStream::New(), 0)->Get();

  // The first round looks at the group's state, the second at the outer one that CreateGroupEnd
  // brings back. Both must have survived the save.
  for (int depth = 0; depth < 2; ++depth) {
    builder->CreateTextRun("abcd");
    // Each Courier glyph is 0.6 of the font size wide, so four of them at size 12 take 4 * 0.6 *
    // 12 = 28.8.
    EXPECT_DOUBLE_EQ(run->GetTextLength(), 28.8);
    EXPECT_EQ(run->GetGState()->GetFontSize(), 12);
    EXPECT_EQ(run->GetGState()->GetFillColorSpace()->GetType(), ColorSpaceType::e_cal_gray);
    EXPECT_EQ(run->GetGState()->GetFillColor()->GetComponent(0), 0.25);
    builder->CreateGroupEnd();
  }

  font = run->GetGState()->GetFont();
  doc->Close();
  EXPECT_EQ(GetFailure([&] { font->GetName(); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { builder->CreateTextRun("abc"); }), RO_E_CLOSED);
  // It can serve another document.
  const Ref<PDFDoc> other_doc = MakeTextPages({""});
  // A rectangle needs no font, so it can be made although the state's font went with its document.
  builder->CreateRect(0, 0, 1, 1)->SetPathFill(true);
  builder->CreateTextRun("abc", Font::New(other_doc->GetSDFDoc()->GetObj(3)), 10);
  // Three glyphs at size 10 take 3 * 0.6 * 10 = 18, which shows that the new font and size are in
  // use.
  EXPECT_DOUBLE_EQ(run->GetTextLength(), 18);
}

// Keeps a save from finishing. Letting it go orders nothing between the threads, so that the sanitizer sees
// what they do at once.
struct WaitingStream final : IOutputStream {
  void Write(std::span<const std::uint8_t>) override {
    while (!is_open.load(std::memory_order_relaxed)) std::this_thread::yield();
  }
  void Flush() override {}
  std::atomic<bool> is_open = false;
};

// The save that was started destroys the closed document on its thread.
TEST_F(ElementBuilderThreads, FontsAndColoursAreLeftToWhoeverDestroysThem) {
  const Ref<PDFDoc> doc = MakeResourceDoc();
  const Ref<ElementBuilder> builder = ElementBuilder::New();
  const Ref<GState> state = builder->CreateRect(0, 0, 1, 1)->GetGState();
  state->SetFont(Font::CreateStandardType1Font(doc, StandardType1Font::e_helvetica), 12);
  state->SetFillColorSpace(ColorSpace::New(GetResource(doc, e_separation)));

  const auto stream = Make<WaitingStream>();
  // The stream holds the save back, so the document is closed below while its save is still
  // running and can't be destroyed yet.
  const Ref<IAsyncAction> save = doc->SaveAsync(Ref<IOutputStream>(stream), 0);
  doc->Close();
  // Changes a state that still holds a font and a colour space of the closed document, with no
  // ordering against the saving thread.
  state->SetLineWidth(3);
  // Has to come before Get, which would otherwise wait forever for a Write that never returns.
  stream->is_open.store(true, std::memory_order_relaxed);
  save->Get();
  EXPECT_EQ(GetFailure([&] { builder->CreateTextRun("abc"); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { state->GetFillColorSpace(); }), RO_E_CLOSED);
  // The size is a plain number in the state, so it outlives the document, unlike the font and the
  // colour space.
  EXPECT_EQ(state->GetFontSize(), 12);
}

// The core would follow pointers to them.
TEST_F(ElementBuilderHostile, ObjectsThatAreGoneFail) {
  const Ref<PDFDoc> doc = MakeTextPages({""});
  const Ref<SDF::SDFDoc> objects = doc->GetSDFDoc();
  const Ref<SDF::Obj> holder = objects->CreateIndirectDict();
  const Ref<ElementBuilder> builder = ElementBuilder::New();
  const Ref<Element> element = builder->CreateRect(0, 0, 1, 1);
  const Ref<ElementWriter> writer = ElementWriter::New();
  writer->Begin(objects);

  // The state now refers to a dictionary that lives inside the holder. Erasing the key destroys it
  // while the state still points there.
  element->GetGState()->SetHalftone(holder->PutDict("Halftone"));
  writer->WriteElement(element);
  holder->Erase("Halftone");
  EXPECT_EQ(GetFailure([&] { element->GetGState()->GetHalftone(); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { writer->WriteElement(element); }), RO_E_CLOSED);
  // Drops the state with the lost halftone, so the element can be used again. A failure in the
  // next line would end the test.
  builder->Reset();
  element->GetType();

  const Ref<PDFDoc> other_doc = MakeTextPages({""});
  const Ref<SDF::Obj> form = other_doc->GetSDFDoc()->CreateIndirectStream(std::vector<std::uint8_t>());
  form->PutName("Subtype", "Form");
  builder->CreateForm(form);
  // A form of another document can't be written into this one, even while both are open. After the
  // other closes, the failure becomes RO_E_CLOSED.
  EXPECT_NE(GetFailure([&] { writer->WriteElement(element); }), S_OK);
  other_doc->Close();
  EXPECT_EQ(GetFailure([&] { element->GetXObject(); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { writer->WriteElement(element); }), RO_E_CLOSED);
  // Refilling the element drops the form that is gone, and the writer goes on in spite of the
  // earlier failures.
  builder->CreateRect(0, 0, 1, 1);
  writer->WriteElement(element);

  // Paths whose arrays don't agree.
  element->SetPathData(
      PathData::New(true, std::vector<std::uint8_t>{1, 3, 5, 99, 4}, std::vector<double>{1}));
  // The move, the curve and the rectangle alone need 2 + 6 + 4 = 12 coordinates, but there is only
  // one, and 99 is no operator. SetPathData takes the arrays as they are; the writer has to refuse
  // them.
  EXPECT_NE(GetFailure([&] { writer->WriteElement(element); }), S_OK);
}

}  // namespace
}  // namespace folivex::PDF
