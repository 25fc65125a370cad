/*
 * Keeps pixel buffers and shows them as elements that can be shifted and turned by quarters. An
 * image subscribes to its bitmap's Invalidated event; a bitmap takes a new version first and
 * raises the event after, so handlers that read the version get the new one. Another source redoes
 * the image's layout, while new pixels or another transform just redo the scene.
 */
#include "Platform/Xaml/Image.h"

#include <atomic>
#include <climits>
#include <new>

#include "Platform/Xaml/Compositor.h"

namespace folivex::Xaml {

namespace {

std::uint64_t GetNextVersion() {
  static std::atomic<std::uint64_t> last_version = 0;
  return ++last_version;
}

std::size_t GetByteCount(int width, int height) {
  // Four bytes a pixel, up to INT_MAX in all: 23170 by 23170 gives 2147395600 and passes, 23171 by
  // 23171 gives 2147580964 and throws.
  const std::int64_t count = std::int64_t{4} * width * height;
  if (width <= 0 || height <= 0 || count > INT_MAX)
    throw Exception(E_INVALIDARG, "A bitmap can't have this size");
  return static_cast<std::size_t>(count);
}

}  // namespace

WriteableBitmapImpl::WriteableBitmapImpl(int width, int height, std::vector<std::uint8_t> pixels)
    : m_width(width), m_height(height), m_pixels(std::move(pixels)), m_version(GetNextVersion()) {
  if (m_pixels.size() != GetByteCount(width, height))
    throw Exception(E_INVALIDARG, "The pixels don't fit the bitmap");
}

std::vector<std::uint8_t> WriteableBitmapImpl::TakePixels() {
  // The bitmap keeps its size but has no pixels until SetPixels brings some; handlers of
  // Invalidated already find it empty.
  std::vector<std::uint8_t> pixels = std::exchange(m_pixels, {});
  Invalidate();
  return pixels;
}

void WriteableBitmapImpl::SetPixels(std::vector<std::uint8_t> pixels) {
  // Checked before the move, so a misfit leaves the old pixels and version as they were.
  if (pixels.size() != GetByteCount(m_width, m_height))
    throw Exception(E_INVALIDARG, "The pixels don't fit the bitmap");
  m_pixels = std::move(pixels);
  Invalidate();
}

void WriteableBitmapImpl::Invalidate() {
  m_version = GetNextVersion();
  Invalidated.Raise();
}

ImageImpl::~ImageImpl() {
  // The handler holds a bare this, and the bitmap may outlive the image.
  if (m_source) m_source->Invalidated.Remove(m_token);
}

void ImageImpl::SetSource(const Ref<WriteableBitmap>& source) {
  Ref<WriteableBitmapImpl> bitmap = source.As<WriteableBitmapImpl>();
  // A null source is fine and clears the image; this throws before anything has changed.
  if (source && !bitmap) throw Exception(E_INVALIDARG, "The bitmap is none of the library's own");
  if (m_source) m_source->Invalidated.Remove(m_token);
  m_source = std::move(bitmap);
  if (m_source) m_token = m_source->Invalidated.Add([this] { InvalidateScene(); });
  InvalidateLayout();
}

void ImageImpl::SetRenderTransform(const QuarterTurns& transform) {
  m_transform = transform;
  // Five turns become one, so GetBox needs just the cases 0 to 3.
  m_transform.count &= 3;
  InvalidateScene();
}

Size ImageImpl::Measure(const Size&) {
  if (!m_source) return {};
  return {static_cast<double>(m_source->GetPixelWidth()), static_cast<double>(m_source->GetPixelHeight())};
}

// Turns about the element's origin, then shifts. An image of 30 by 20 with one turn and no shift
// covers x from -20 to 0 and y from 0 to 30; a translate_x of 20 brings its left edge back to 0.
Rect ImageImpl::GetBox() {
  const double width = GetActualWidth(), height = GetActualHeight();
  const double x = m_transform.translate_x, y = m_transform.translate_y;
  switch (m_transform.count) {
    case 1:
      return {x - height, y, height, width};
    case 2:
      return {x - width, y - height, width, height};
    case 3:
      return {x, y - width, height, width};
    default:
      return {x, y, width, height};
  }
}

bool ImageImpl::IsHit(const Point& point) {
  const Rect box = GetBox();
  return m_source && point.x >= box.x && point.y >= box.y && point.x < box.x + box.width &&
         point.y < box.y + box.height;
}

void ImageImpl::AddToScene(SceneBuilder& scene, const SceneSpace& space) {
  if (m_source) scene.AddBitmap(space, GetBox(), *m_source, m_transform.count);
}

namespace {

struct BitmapStatics final : WriteableBitmap::Statics {
  Ref<WriteableBitmap> New(int width, int height) override {
    try {
      // GetByteCount throws on a bad size before memory is asked for; the new pixels are all zero.
      return Make<WriteableBitmapImpl>(width, height, std::vector<std::uint8_t>(GetByteCount(width, height)));
    } catch (const std::bad_alloc&) {
      throw Exception(E_OUTOFMEMORY, "There is no memory for the bitmap");
    }
  }
  Ref<WriteableBitmap> New(int width, int height, std::vector<std::uint8_t> pixels) override {
    return Make<WriteableBitmapImpl>(width, height, std::move(pixels));
  }
};
folivex::Internal::Registration<BitmapStatics> bitmap_registration;

struct ImageStatics final : Image::Statics {
  Ref<Image> New() override { return Make<ImageImpl>(); }
};
folivex::Internal::Registration<ImageStatics> image_registration;

}  // namespace

}  // namespace folivex::Xaml
