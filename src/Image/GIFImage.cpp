/*
 * Decodes the first picture of a GIF file with giflib, from memory and onto a canvas of RGB bytes.
 * FindFirstPicture has to come first, since it skips the records before the picture and finds its
 * place, size and transparent index, from which the constructor sizes the canvas. The canvas is
 * then filled with white, unless it is huge, and DrawPicture puts the rows on it. The span of
 * unread bytes is shared between the constructor and ReadBytes, which shortens it at each call.
 */
#include "Image/GIFImage.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include <gif_lib.h>

#include "Common/Exception.h"

namespace flx::Img {

namespace {

int ReadBytes(GifFileType* gif, GifByteType* bytes, int size) {
  auto& rest = *static_cast<std::span<const std::uint8_t>*>(gif->UserData);
  // Fewer bytes than asked for tell giflib that the data has ended.
  const std::size_t count = std::min(static_cast<std::size_t>(size), rest.size());
  std::memcpy(bytes, rest.data(), count);
  rest = rest.subspan(count);
  return static_cast<int>(count);
}

constexpr std::uint8_t s_paper = 0xFF;

// Around a small picture too. A tiny file can declare a huge canvas, whose memory costs nothing until it is
// filled.
void ClearCanvas(std::span<std::uint8_t> canvas) {
  constexpr std::size_t most_bytes = std::size_t{64} << 20;
  if (canvas.size() <= most_bytes) std::fill(canvas.begin(), canvas.end(), s_paper);
}

struct GIFCloser {
  void operator()(GifFileType* gif) const { DGifCloseFile(gif, nullptr); }
};

int FindFirstPicture(GifFileType* gif, int& transparent_color) {
  while (true) {
    GifRecordType type;
    if (DGifGetRecordType(gif, &type) != GIF_OK) return GIF_ERROR;
    if (type == IMAGE_DESC_RECORD_TYPE) return DGifGetImageDesc(gif);
    if (type != EXTENSION_RECORD_TYPE) return GIF_ERROR;
    // The last graphics control block before the picture wins. With the bytes 4, 1, 0, 0, 7 the
    // lowest flag bit is set, so index 7 is transparent.
    int code = 0;
    GifByteType* block = nullptr;
    if (DGifGetExtension(gif, &code, &block) != GIF_OK) return GIF_ERROR;
    // The first of its bytes is their count.
    if (code == GRAPHICS_EXT_FUNC_CODE && block && block[0] >= 4)
      transparent_color = block[1] & 1 ? block[4] : NO_TRANSPARENT_COLOR;
    // The remaining blocks must be read too, or the next record type would be taken from their
    // data.
    while (block) {
      if (DGifGetExtensionNext(gif, &block) != GIF_OK) return GIF_ERROR;
    }
  }
}

// The order in which the rows of an interlaced picture are stored.
std::vector<int> RowOrder(const GifImageDesc& picture) {
  std::vector<int> rows;
  const auto add = [&](int first, int step) {
    for (int y = first; y < picture.Height; y += step) rows.push_back(y);
  };
  if (!picture.Interlace) {
    add(0, 1);
    return rows;
  }
  // Ten rows come as 0, 8, then 4, then 2, 6, then 1, 3, 5, 7, 9.
  add(0, 8);
  add(4, 8);
  add(2, 4);
  add(1, 2);
  return rows;
}

// The canvas has width times 3 bytes for each row.
int DrawPicture(GifFileType* gif, int transparent_color, std::uint8_t* canvas, std::size_t canvas_width) {
  const GifImageDesc& picture = gif->Image;
  const ColorMapObject* const colors = picture.ColorMap ? picture.ColorMap : gif->SColorMap;
  if (!colors) return GIF_ERROR;
  const std::vector<int> rows = RowOrder(picture);
  std::vector<GifPixelType> row(static_cast<std::size_t>(picture.Width));
  for (std::size_t i = 0; i < rows.size(); ++i) {
    const bool is_whole = DGifGetLine(gif, row.data(), picture.Width) == GIF_OK;
    // The last row also fails when only the end of its data is missing.
    if (!is_whole && i + 1 < rows.size()) {
      // Data that just ends still gives a picture once a row has been drawn, and the missing rows
      // keep the canvas as it was. Other errors make the file fail.
      const bool is_cut = gif->Error == D_GIF_ERR_READ_FAILED || gif->Error == D_GIF_ERR_EOF_TOO_SOON;
      return is_cut && i > 0 ? GIF_OK : GIF_ERROR;
    }
    const auto y = static_cast<std::size_t>(picture.Top) + static_cast<std::size_t>(rows[i]);
    // Stays within the canvas, as the constructor made it reach at least to the right and lower
    // edges of the picture.
    std::uint8_t* pixel = canvas + (y * canvas_width + static_cast<std::size_t>(picture.Left)) * 3;
    for (const GifPixelType index : row) {
      // Transparent pixels are painted too, because a huge canvas hasn't been filled. An index
      // beyond the colour table leaves the pixel as it was.
      if (index == transparent_color) {
        std::fill_n(pixel, 3, s_paper);
      } else if (index < colors->ColorCount) {
        const GifColorType& color = colors->Colors[index];
        pixel[0] = color.Red;
        pixel[1] = color.Green;
        pixel[2] = color.Blue;
      }
      pixel += 3;
    }
  }
  return rows.empty() ? GIF_ERROR : GIF_OK;
}

}  // namespace

GIFImage::GIFImage(FileBytes file) {
  m_file = std::move(file);
  std::span<const std::uint8_t> rest = *m_file;
  // The span is declared before the handle and so outlives it, as giflib keeps its address.
  const std::unique_ptr<GifFileType, GIFCloser> gif(DGifOpen(&rest, ReadBytes, nullptr));
  int transparent_color = NO_TRANSPARENT_COLOR;
  int result = gif ? FindFirstPicture(gif.get(), transparent_color) : GIF_ERROR;
  if (result == GIF_OK) {
    // Some pictures stick out of the screen that the file declares.
    m_width = static_cast<std::uint32_t>(std::max(gif->SWidth, gif->Image.Left + gif->Image.Width));
    m_height = static_cast<std::uint32_t>(std::max(gif->SHeight, gif->Image.Top + gif->Image.Height));
    result = m_pixels.Allocate(std::uint64_t{m_width} * m_height * 3) ? GIF_OK : GIF_ERROR;
  }
  if (result == GIF_OK) {
    ClearCanvas(m_pixels.Bytes());
    result = DrawPicture(gif.get(), transparent_color, m_pixels.Bytes().data(), m_width);
  }
  FLX_CHECK(result == GIF_OK, "GIF decoding failed!");
  m_bits_per_comp = 8;
  m_comp_num = 3;
  m_color = e_rgb;
}

}  // namespace flx::Img
