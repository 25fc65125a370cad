#pragma once
#include <cstdint>
#include <cstdlib>
#include <optional>
#include <ostream>
#include <string>
#include <string_view>
#include <vector>

#include "PDF/PDFDoc.h"
#include "PDF/Render/PDFDraw.h"
#include "SDF/PDFFile.h"

namespace flx::PDF {

// Equal within 2 of 255, which rounding may cost.
struct RGB {
  friend bool operator==(const RGB& a, const RGB& b) {
    return std::abs(a.red - b.red) <= 2 && std::abs(a.green - b.green) <= 2 && std::abs(a.blue - b.blue) <= 2;
  }
  friend std::ostream& operator<<(std::ostream& out, const RGB& color) {
    return out << color.red << ' ' << color.green << ' ' << color.blue;
  }

  int red, green, blue;
};
inline constexpr RGB white = {255, 255, 255}, black = {0, 0, 0};
inline constexpr RGB red = {255, 0, 0}, green = {0, 255, 0}, blue = {0, 0, 255};

// A page of 40 by 40 units, drawn at a pixel a unit when its first pixel is asked for.
//
//   DrawnPage page("/F Do", "/XObject << /F 5 0 R >>");
//   page.AddStream(5, "/Subtype /Form /BBox [0 0 9 9]", "0 0 40 40 re f");
//   EXPECT_EQ(page.At(3, 3), black);
class DrawnPage {
public:
  // Objects 1 to 4 are taken.
  explicit DrawnPage(std::string_view content, const std::string& resources = "",
                     const std::string& page_entries = "", const std::string& catalog_entries = "") {
    m_file.Add(1, "<< /Type /Catalog /Pages 2 0 R " + catalog_entries + " >>");
    m_file.Add(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 40 40] >>");
    m_file.Add(3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << " + resources + " >> " +
                      page_entries + " >>");
    m_file.AddStream(4, "", content);
    draw.GetRasterizer().SetErrorCallback(
        [](const char* text, void* self) { static_cast<DrawnPage*>(self)->m_errors.emplace_back(text); },
        this);
  }

  DrawnPage& Add(int obj_num, std::string_view text) {
    m_file.Add(obj_num, text);
    return *this;
  }
  DrawnPage& AddStream(int obj_num, std::string_view entries, std::string_view data) {
    m_file.AddStream(obj_num, entries, data);
    return *this;
  }
  PDFDoc& GetDoc() {
    if (!m_doc) m_doc.emplace(m_file.AddXRef("/Root 1 0 R").Bytes());
    return *m_doc;
  }
  Page GetPage() { return GetDoc().GetPage(1); }

  // As on the page, y runs upwards.
  RGB At(int x, int y) {
    const PDFDraw::Bitmap& bitmap = GetBitmap();
    const std::uint8_t* const pixel = bitmap.pixels + (bitmap.height - 1 - y) * bitmap.stride + 3 * x;
    return {pixel[0], pixel[1], pixel[2]};
  }
  // How many black pixels would take as much green away.
  double GetInk() {
    double ink = 0;
    for (int y = 0; y < GetBitmap().height; ++y) {
      for (int x = 0; x < GetBitmap().width; ++x) ink += 1 - At(x, y).green / 255.0;
    }
    return ink;
  }
  const std::vector<std::string>& GetErrors() {
    GetBitmap();
    return m_errors;
  }

private:
  const PDFDraw::Bitmap& GetBitmap() {
    if (!m_bitmap.pixels) m_bitmap = draw.GetBitmap(GetPage(), PDFDraw::e_rgb);
    return m_bitmap;
  }

  SDF::PDFFile m_file;
  std::optional<PDFDoc> m_doc;
  PDFDraw::Bitmap m_bitmap;
  std::vector<std::string> m_errors;

public:
  // For options, before the first pixel is asked for.
  PDFDraw draw{72};
};

}  // namespace flx::PDF
