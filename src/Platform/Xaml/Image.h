/*
 * Declares a bitmap that owns its pixels and the image element that draws it. The image shares
 * ownership of the bitmap and listens to it, while the bitmap knows its images just as handlers of
 * its event.
 */
#pragma once
#include <folivex/Xaml/Image.h>

#include "Platform/Xaml/Element.h"

namespace folivex::Xaml {

class WriteableBitmapImpl final : public WriteableBitmap, private folivex::Internal::LiveObject {
public:
  WriteableBitmapImpl(int width, int height, std::vector<std::uint8_t> pixels);

  int GetPixelWidth() override { return m_width; }
  int GetPixelHeight() override { return m_height; }
  // A view into m_pixels, not to be used as the bitmap's pixels after TakePixels or SetPixels.
  // Writing through it changes no version, so call Invalidate afterwards.
  std::span<std::uint8_t> GetPixels() override { return m_pixels; }
  std::vector<std::uint8_t> TakePixels() override;
  void SetPixels(std::vector<std::uint8_t> pixels) override;
  void Invalidate() override;

  // Another one for each content of each bitmap.
  std::uint64_t GetVersion() const { return m_version; }

  Event<> Invalidated;

private:
  const int m_width, m_height;
  // Holds 4 * m_width * m_height bytes, or none after TakePixels.
  std::vector<std::uint8_t> m_pixels;
  std::uint64_t m_version;
};

class ImageImpl final : public Element, public virtual Image {
public:
  ~ImageImpl() override;

  Ref<WriteableBitmap> GetSource() override { return Ref<WriteableBitmap>(m_source); }
  void SetSource(const Ref<WriteableBitmap>& source) override;
  QuarterTurns GetRenderTransform() override { return m_transform; }
  void SetRenderTransform(const QuarterTurns& transform) override;

  Size Measure(const Size& available) override;
  void AddToScene(SceneBuilder& scene, const SceneSpace& space) override;

protected:
  bool IsHit(const Point& point) override;

private:
  // Where the turned image lies.
  Rect GetBox();

  Ref<WriteableBitmapImpl> m_source;
  // Belongs to the event of the present m_source and means nothing while that is null.
  Event<>::Token m_token = 0;
  QuarterTurns m_transform;
};

}  // namespace folivex::Xaml
