#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <functional>
#include <string>
#include <vector>

#include "Convert/Convert.h"
#include "Filters/CodecTestTools.h"
#include "Filters/Codecs/Flate.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/Render/PDFDraw.h"
#include "PDF/Text/Extract/TextExtractor.h"
#include "Platform/Scratch.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {
namespace {

constexpr int s_width = 612, s_height = 792;

template <class... Args>
void Append(std::string& text, const char* format, Args... args) {
  char buffer[128];
  text.append(buffer, static_cast<std::size_t>(std::snprintf(buffer, sizeof buffer, format, args...)));
}

// Calls draw(x, y) for each place of a grid that fills the page.
std::string FillPage(int step_x, int step_y, const std::function<void(std::string&, int, int)>& draw) {
  std::string content;
  for (int y = 20; y < s_height - 20; y += step_y) {
    for (int x = 20; x < s_width - 20; x += step_x) draw(content, x, y);
  }
  return content;
}

// Sheets of codes with a path for each module.
void AddLabels(PagesDoc& doc) {
  unsigned pick = 1;
  for (int i = 0; i < 10; ++i)
    doc.AddPage(FillPage(4, 4, [&](std::string& content, int x, int y) {
      pick = pick * 1103515245 + 12345;
      if (pick >> 16 & 1) Append(content, "%d %d 4 4 re f\n", x, y);
    }));
}

// A table with a letter and two borders for each cell.
void AddList(PagesDoc& doc) {
  for (int i = 0; i < 20; ++i)
    doc.AddPage(FillPage(16, 14, [](std::string& content, int x, int y) {
      Append(content, "%d %d 16 .5 re f %d %d .5 14 re f ", x, y, x, y);
      Append(content, "BT /F 9 Tf %d %d Td (x) Tj ET\n", x + 3, y + 3);
    }));
}

// Half a million points, as the contour lines of a map have them.
void AddMap(PagesDoc& doc) {
  doc.AddPage(FillPage(600, 4, [](std::string& content, int, int y) {
    Append(content, "0 %d m\n", y);
    for (int i = 0; i < 2500; ++i) Append(content, "%.2f %.2f l\n", i * .24, y + i % 7 * .3);
    content += "S\n";
  }));
}

// A plan that draws a form for each of its symbols.
void AddPlan(PagesDoc& doc) {
  doc.AddForm(100, "0 0 1 1 re f").AddForm(101, "/A Do", "/Resources << /XObject << /A 100 0 R >> >>");
  doc.AddPage(FillPage(4, 4, [](std::string& content, int x, int y) {
    Append(content, "q 2 0 0 2 %d %d cm /B Do Q\n", x, y);
  }));
}

// Letters at 600 dpi, which are white but for a bar. They become a thousand times smaller.
void AddScans(PagesDoc& doc) {
  constexpr std::size_t row_size = 5100 * 3, row_count = 6600;
  std::string samples(row_size * row_count, '\xFF');
  samples.replace(row_size * 1000, row_size * 200, row_size * 200, '\0');
  const std::vector<std::uint8_t> data = Filters::Encode({samples.begin(), samples.end()}, [](auto sink) {
    return std::make_unique<Filters::FlateEncode>(std::move(sink));
  });
  for (int i = 0; i < 3; ++i) {
    doc.AddStream(100 + i,
                  "/Subtype /Image /Width 5100 /Height 6600 /BitsPerComponent 8 /ColorSpace /DeviceRGB "
                  "/Filter /FlateDecode",
                  {reinterpret_cast<const char*>(data.data()), data.size()});
    doc.AddPage("q 612 0 0 792 0 0 cm /I" + std::to_string(i) + " Do Q");
  }
}

// How much of each page is black, and how many letters it has.
struct PageLook {
  double ink;
  int letter_count;
};

std::vector<PageLook> Look(const PDFDoc& doc) {
  std::vector<PageLook> looks;
  PDFDraw draw(72);
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    const PDFDraw::Bitmap bitmap = draw.GetBitmap(*page, PDFDraw::e_gray);
    double sum = 0;
    for (int y = 0; y < bitmap.height; ++y) {
      for (int x = 0; x < bitmap.width; ++x) sum += 255 - bitmap.pixels[y * bitmap.stride + x];
    }
    TextExtractor extractor;
    extractor.Begin(*page);
    UString text;
    extractor.GetAsText(text);
    const std::u16string& letters = text.Units();
    looks.push_back({sum / 255 / bitmap.width / bitmap.height,
                     static_cast<int>(std::count(letters.begin(), letters.end(), u'x'))});
  }
  return looks;
}

// What bounds hostile files must not cost the densest honest ones anything. On their way to XPS and back they
// meet all of those limits: of filters, content, nested forms, text, pictures and packages.
TEST(DenseFiles, ComeThroughWhole) {
  const struct {
    const char* name;
    void (*add_pages)(PagesDoc& doc);
    std::size_t page_count;
    double least_ink;
    int letter_count;
  } cases[] = {
      {"labels", AddLabels, 10, .4, 0}, {"a list", AddList, 20, .06, 36 * 54}, {"a map", AddMap, 1, .3, 0},
      {"a plan", AddPlan, 1, .2, 0},    {"scans", AddScans, 3, .03, 0},
  };
  const Scratch scratch;
  const UString path(scratch.Path("a.xps"), UString::e_utf8);
  const Convert::Report report = [](const std::string& message) { ADD_FAILURE() << message; };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    PagesDoc pages;
    c.add_pages(pages);
    PDFDoc doc = pages.Open(
        "/Resources << /Font << /F << /Subtype /Type1 /BaseFont /Helvetica >> >> "
        "/XObject << /B 101 0 R /I0 100 0 R /I1 101 0 R /I2 102 0 R >> >>");
    const std::vector<PageLook> before = Look(doc);
    Convert::ToXps(doc, path, nullptr, report);
    PDFDoc copy;
    Convert::XpsToPdf(copy, path, report);
    const std::vector<PageLook> after = Look(copy);
    ASSERT_EQ(before.size(), c.page_count);
    ASSERT_EQ(after.size(), c.page_count);
    for (std::size_t i = 0; i < c.page_count; ++i) {
      EXPECT_GT(before[i].ink, c.least_ink);
      EXPECT_NEAR(after[i].ink, before[i].ink, before[i].ink / 10);
      EXPECT_EQ(before[i].letter_count, c.letter_count);
      EXPECT_EQ(after[i].letter_count, c.letter_count);
    }
  }
}

}  // namespace
}  // namespace flx::PDF
