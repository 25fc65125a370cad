/*
 * Times opening a form, refreshing the appearances of its fields and saving it. MakeForm builds
 * the input once, outside the timed loop, with or without appearances already drawn. Each pass
 * opens those bytes again, since the refresh changes the document and a second one would start
 * from other data.
 */
#include <benchmark/benchmark.h>

#include <string>
#include <vector>

#include "PDF/Annots/Interactive/Widget.h"
#include "PDF/Forms/FormOperations.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/PDFDoc.h"
#include "SDF/Obj.h"

namespace flx::PDF {
namespace {

// A file with 50 framed text fields to a page, each of which has its number behind the value.
std::vector<std::uint8_t> MakeForm(int field_count, const std::string& value, bool is_multiline,
                                   bool is_drawn) {
  PDFDoc doc;
  SDF::SDFDoc& objects = doc.GetSDFDoc();
  acroforms::FieldNames names(objects);
  SDF::Obj* annots = nullptr;
  for (int i = 0; i < field_count; ++i) {
    // Field 0 starts the first page, so annots is set before its first use and then serves the
    // next 49 fields.
    if (i % 50 == 0) {
      const Page page = doc.PageCreate();
      doc.PagePushBack(page);
      annots = page.GetSDFObj()->PutArray(SDF::e_Annots);
    }
    bool split = false;
    Field field = acroforms::InteractiveFieldCreate(
        objects, UString(("field " + std::to_string(i)).c_str(), UString::e_bytes), Field::e_text, split,
        nullptr, &names);
    field.SetValue(UString((value + std::to_string(i)).c_str(), UString::e_bytes));
    field.SetFlag(Field::e_multiline, is_multiline);
    // Single-line fields are 14 units high at steps of 15, which leaves a gap of one: field 49
    // spans y 735 to 749.
    const double y = 15.0 * (i % 50);
    auto widget = Annots::Widget::Create(objects, Rect(50, y, 300, is_multiline ? 700 : y + 14), field);
    widget.SetBorderColor(ColorPt(0), 1);
    annots->PushBack(widget.GetSDFObj());
  }
  SDF::Obj* const form = acroforms::GetAcroForm(objects);
  // Size 0 asks for automatic sizing, so the refresh has to find a font size that fits each field.
  // The name Helv must match the entry in the default resources.
  form->PutString(SDF::e_DA, "/Helv 0 Tf 0 g");
  form->PutDict(SDF::e_DR)->PutDict(SDF::e_Font)->PutDict("Helv")->PutName(SDF::e_BaseFont, "Helvetica");
  // Draws the fields before saving, so that the timed refresh meets existing appearances.
  if (is_drawn) IMPL_FLX_PDFDocRefreshFieldAppearances(objects);
  const std::span<const std::uint8_t> file = objects.Save(0, nullptr, "%PDF-1.7");
  // The span owns nothing, so the bytes are copied before the document goes away.
  return {file.begin(), file.end()};
}

void OpenRefreshAndSave(benchmark::State& state, int field_count, const std::string& value, bool is_multiline,
                        bool is_drawn) {
  const std::vector<std::uint8_t> file = MakeForm(field_count, value, is_multiline, is_drawn);
  for (auto _ : state) {
    const PDFDoc doc(file);
    IMPL_FLX_PDFDocRefreshFieldAppearances(doc.GetSDFDoc());
    state.counters["file_size"] =
        static_cast<double>(doc.GetSDFDoc().Save(SDF::SaveRemoveUnused, nullptr, "%PDF-1.7").size());
  }
  state.SetItemsProcessed(state.iterations() * field_count);
}
// 10,000 fields at 50 to a page make 200 pages.
BENCHMARK_CAPTURE(OpenRefreshAndSave, new_appearances, 10000, "Value ", false, false)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(OpenRefreshAndSave, old_appearances, 10000, "Value ", false, true)
    ->Unit(benchmark::kMillisecond);
// A word of 1,048,576 letters offers no space to break at, in a field that wraps its lines.
BENCHMARK_CAPTURE(OpenRefreshAndSave, long_word, 1, std::string(1 << 20, 'a'), true, false)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF
