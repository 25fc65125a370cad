/*
 * Lets an app inspect the images of a PDF, change their masks, export them as TIFF or PNG and make
 * new ones from files, encoded data or samples. Questions to an image pass through Ask, which
 * refuses an invalid one first. The functions that make images run the core under Guard with the
 * document, and the result reaches the app through Wrap. The asynchronous forms take what they
 * need from their arguments during the call and leave the core's work to a task.
 */
#include "PDF/Image/Image.h"

#include <functional>
#include <vector>

#include <folivex/Filters/Filters.h>
#include <folivex/PDF/Content/ColorSpace.h>
#include <folivex/PDF/Content/Image.h>
#include <folivex/Runtime/Storage.h>
#include <folivex/Runtime/Streams.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/WholeFile.h"
#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Base/NamedFile.h"
#include "LumoraWinRT/SDF/StoredValue.h"
#include "PDF/Color/ColorSpace.h"
#include "PDF/Image/Files/ImageExport.h"
#include "SDF/Obj.h"

namespace folivex::Internal {

namespace {

// Returns its argument, so that a check can stand right where the image is used. Use for images
// and Ask both rely on it.
const core::Image& RequireImage(const core::Image& image) {
  FLX_CHECK(image.IsValid(), "Bad params");
  return image;
}

void WriteTiff(const core::Image& image, const flx::UString& path) {
  // Comes before WriteWholeFile, so that an invalid image fails before anything is done about the
  // file at the path.
  RequireImage(image);
  flx::Filters::WriteWholeFile(
      path, [&](flx::Filters::FilterWriter& writer) { core::ExportImageAsTIFF(image, writer); });
}
void WritePng(const core::Image& image, const flx::UString& path) {
  RequireImage(image);
  flx::Filters::WriteWholeFile(
      path, [&](flx::Filters::FilterWriter& writer) { core::ExportImageAsPNG(image, writer); });
}

class ImageImpl final : public Holder<PDF::Image, core::Image> {
  // For what only images can answer.
  template <class F, class... Args>
  auto Ask(F function, const Args&... args) {
    // With decltype(auto) a reference from the core's function stays a reference up to Call; plain
    // auto would copy the value here.
    return Call([&](Core& image) -> decltype(auto) {
      RequireImage(image);
      return Invoke(function, image, Use(args)...);
    });
  }
  Ref<IAsyncAction> Export(void (*write)(const core::Image&, const flx::UString&),
                           const Ref<StorageFile>& file) {
    // The path is read while the lambda is made, thus still in the app's call, and the task has
    // its own copy. It never goes back to the StorageFile.
    return CallAsync([write, path = file->GetPath()](const Core& image) {
      NamingFile(path, [&] { write(image, Use(path)); });
    });
  }
  void Export(void (*write)(const core::Image&, const flx::UString&), const String& path) {
    Call([&](const Core& image) { NamingFile(path, [&] { write(image, Use(path)); }); });
  }

public:
  using Holder::Holder;

  void Assign(const Ref<PDF::Image>& other) override { CopyFrom(other); }
  // Uses Call and not Ask: an invalid image must be able to answer this with false instead of
  // failing.
  bool IsValid() override { return Call(&Core::IsValid); }
  Ref<SDF::Obj> GetSDFObj() override { return Call(&Core::GetSDFObj); }
  std::int32_t GetImageDataSize() override {
    return Ask([](const Core& image) {
      // The app gets 32 bits, and a plain cast could wrap: 3,000,000,000 bytes would come out as
      // -1,294,967,296. Hence the conversion by SaturatedInteger.
      return flx::Common::SaturatedInteger<std::int32_t>(static_cast<double>(image.GetImageDataSize()));
    });
  }
  Ref<PDF::ColorSpace> GetImageColorSpace() override { return Ask(&Core::GetImageColorSpace); }
  std::int32_t GetImageWidth() override { return Ask(&Core::GetImageWidth); }
  std::int32_t GetImageHeight() override { return Ask(&Core::GetImageHeight); }
  Ref<SDF::Obj> GetDecodeArray() override { return Ask(&Core::GetDecodeArray); }
  std::int32_t GetBitsPerComponent() override { return Ask(&Core::GetBitsPerComponent); }
  std::int32_t GetComponentNum() override { return Ask(&Core::GetComponentNum); }
  bool IsImageMask() override { return Ask(&Core::IsImageMask); }
  bool IsImageInterpolate() override { return Ask(&Core::IsImageInterpolate); }

  Ref<SDF::Obj> GetMask() override { return Ask(&Core::GetMask); }
  void SetMask(const Ref<PDF::Image>& image_mask) override {
    Ask([&](Core& image) { image.SetMask(Use(image_mask)); });
  }
  void SetMask(const Ref<SDF::Obj>& mask) override {
    Ask([&](Core& image) { image.SetMask(Use(mask)); });
  }
  Ref<SDF::Obj> GetSoftMask() override { return Ask(&Core::GetSoftMask); }
  void SetSoftMask(const Ref<PDF::Image>& soft_mask) override {
    Ask([&](Core& image) {
      // PDF wants a soft mask in gray, so an RGB image with its 3 components is refused. As the
      // check comes first, the image keeps the soft mask that it had.
      FLX_CHECK(Use(soft_mask).GetComponentNum() == 1, "A soft mask is a gray image");
      image.SetSoftMask(Use(soft_mask));
    });
  }
  PDF::RenderingIntent GetImageRenderingIntent() override {
    // The cast goes by number, so the enumerations of the app and the core must give each intent
    // the same value.
    return static_cast<PDF::RenderingIntent>(Ask(&Core::GetImageRenderingIntent));
  }

  void ExportAsTiff(const String& path) override { Export(WriteTiff, path); }
  Ref<IAsyncAction> ExportAsTiffAsync(const Ref<StorageFile>& file) override {
    return Export(WriteTiff, file);
  }
  void ExportAsPng(const String& path) override { Export(WritePng, path); }
  Ref<IAsyncAction> ExportAsPngAsync(const Ref<StorageFile>& file) override { return Export(WritePng, file); }
};

// Hints are optional, and Use needs an object, so null is passed on as a null pointer.
const flx::SDF::Obj* UseHints(const Ref<SDF::Obj>& encoder_hints) {
  return encoder_hints ? Use(encoder_hints) : nullptr;
}

// Reads from the start until ReadAt gives 0, since one read may bring less than was asked for. The
// buffer has the size that the stream claims, and the end is cut to what came: with a claimed 10
// bytes and reads of 6, 3 and 0, the result has 9.
std::vector<std::uint8_t> ReadWhole(IRandomAccessStream& stream) {
  std::vector<std::uint8_t> bytes(stream.GetSize());
  std::size_t size = 0;
  while (const std::size_t read = stream.ReadAt(size, std::span(bytes).subspan(size))) size += read;
  bytes.resize(size);
  return bytes;
}

struct ImageStatics final : PDF::Image::Statics {
  Ref<PDF::Image> New(const Ref<SDF::Obj>& image_xobject) override {
    return Guard(image_xobject, [&] { return core::Image(Use(image_xobject)); });
  }

  Ref<PDF::Image> Create(const Ref<SDF::SDFDoc>& doc, const String& path,
                         const Ref<SDF::Obj>& encoder_hints) override {
    return Guard(doc, [&] {
      return NamingFile(path,
                        [&] { return core::Image::Create(Use(doc), Use(path), UseHints(encoder_hints)); });
    });
  }
  // The bytes are a whole image file here, which is why no size or colour space is asked for,
  // unlike in the overloads below.
  Ref<PDF::Image> Create(const Ref<SDF::SDFDoc>& doc, std::span<const std::uint8_t> file,
                         const Ref<SDF::Obj>& encoder_hints) override {
    return Guard(doc, [&] { return core::Image::Create(Use(doc), file, UseHints(encoder_hints)); });
  }
  Ref<PDF::Image> Create(const Ref<SDF::SDFDoc>& doc, const Ref<Filters::FilterReader>& data,
                         std::int32_t width, std::int32_t height, std::int32_t bpc,
                         const Ref<PDF::ColorSpace>& color_space,
                         PDF::ImageInputFormat input_format) override {
    return Guard(doc, [&] {
      flx::Filters::FilterReader& reader = Use(data);
      const core::Image image = core::Image::Create(Use(doc), reader, width, height, bpc, Use(color_space),
                                                    core::ImageInputFilter(Use(input_format)));
      // Runs only once the image has been made; if the core fails, the exception skips it. That is
      // why the image waits in a local variable.
      reader.ConsumeWindow();
      return image;
    });
  }
  Ref<PDF::Image> Create(const Ref<SDF::SDFDoc>& doc, std::span<const std::uint8_t> data, std::int32_t width,
                         std::int32_t height, std::int32_t bpc, const Ref<PDF::ColorSpace>& color_space,
                         PDF::ImageInputFormat input_format) override {
    return Guard(doc, [&] {
      return core::Image::Create(Use(doc), data, width, height, bpc, Use(color_space),
                                 core::ImageInputFilter(Use(input_format)));
    });
  }
  // Differs from the overload above in the last argument alone. There the input format tells how
  // the data is encoded already; here the bytes are samples, and the hints are for encoding them.
  Ref<PDF::Image> Create(const Ref<SDF::SDFDoc>& doc, std::span<const std::uint8_t> samples,
                         std::int32_t width, std::int32_t height, std::int32_t bpc,
                         const Ref<PDF::ColorSpace>& color_space,
                         const Ref<SDF::Obj>& encoder_hints) override {
    return Guard(doc, [&] {
      return core::Image::Create(Use(doc), samples, width, height, bpc, Use(color_space),
                                 UseHints(encoder_hints));
    });
  }

  AsyncImage CreateAsync(const Ref<SDF::SDFDoc>& doc, const String& path,
                         const Ref<SDF::Obj>& encoder_hints) override {
    return CreateLater(doc, encoder_hints, [path](flx::SDF::SDFDoc& target, const flx::SDF::Obj* hints) {
      return NamingFile(path, [&] { return core::Image::Create(target, Use(path), hints); });
    });
  }
  AsyncImage CreateAsync(const Ref<SDF::SDFDoc>& doc, const Ref<IRandomAccessStream>& file,
                         const Ref<SDF::Obj>& encoder_hints) override {
    // The value is dropped on purpose. What counts is that the dereference happens in the app's
    // call, ahead of the task that reads the file.
    static_cast<void>(*file);
    // The lambda shares the stream by its Ref, which keeps it alive until the task has read it.
    // The bytes are all in memory before the core sees them.
    return CreateLater(doc, encoder_hints, [file](flx::SDF::SDFDoc& target, const flx::SDF::Obj* hints) {
      return core::Image::Create(target, ReadWhole(*file), hints);
    });
  }

  Ref<PDF::Image> CreateImageMask(const Ref<SDF::SDFDoc>& doc, std::span<const std::uint8_t> samples,
                                  std::int32_t width, std::int32_t height,
                                  const Ref<SDF::Obj>& encoder_hints) override {
    return Guard(doc, [&] {
      return core::Image::CreateImageMask(Use(doc), samples, width, height, UseHints(encoder_hints));
    });
  }
  Ref<PDF::Image> CreateImageMask(const Ref<SDF::SDFDoc>& doc, const Ref<Filters::FilterReader>& samples,
                                  std::int32_t width, std::int32_t height,
                                  const Ref<SDF::Obj>& encoder_hints) override {
    return Guard(doc, [&] {
      // A closed reader gives an empty image, which Wrap turns into null, and no exception. The
      // test must precede Use, which fails for an object that can't be used any more.
      if (HolderBase::Of(*samples).GetLifetime()->IsClosed()) return core::Image();
      flx::Filters::FilterReader& reader = Use(samples);
      const core::Image mask =
          core::Image::CreateImageMask(Use(doc), reader, width, height, UseHints(encoder_hints));
      reader.ConsumeWindow();
      return mask;
    });
  }

private:
  template <class F>
  static AsyncImage CreateLater(const Ref<SDF::SDFDoc>& doc, const Ref<SDF::Obj>& encoder_hints, F create) {
    // Finding the document under its own Guard lets an unusable one fail in the app's call, before
    // there is a task.
    flx::SDF::SDFDoc* target = nullptr;
    Guard([&] { target = &Use(doc); });
    // The task has just a bare pointer to the document, so doc itself goes to GuardAsync along
    // with it. The hints are taken by KeepCopy now, and the lambda owns the result, so the task
    // doesn't touch the app's object.
    return GuardAsync([=, hints = KeepCopy(encoder_hints)] { return create(*target, hints.get()); }, doc);
  }
};
Registration<ImageStatics> image_registration;

}  // namespace

// An invalid image fails here too, so those given as arguments, such as a mask, are checked
// without further code.
const core::Image& Use(const Ref<PDF::Image>& image) { return RequireImage(ImageImpl::Of(*image)); }
// Asks for an object and not for validity. An invalid image that has an object still gets a
// holder, and its IsValid tells the app.
Ref<PDF::Image> Wrap(const core::Image& image) {
  return image.GetSDFObj() ? Make<ImageImpl>(image, image.GetSDFObj()) : nullptr;
}

}  // namespace folivex::Internal
