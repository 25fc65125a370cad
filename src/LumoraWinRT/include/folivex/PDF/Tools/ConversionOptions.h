#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

// Settings for the conversions of Convert. What isn't set has its default.
namespace folivex::PDF {

// Where further resources for Word documents lie: files, or the folders that hold them under their usual
// names. Everything works without them. The setters return the object that they are called on.
class WordToPDFOptions : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.WordToPDFOptions";
    virtual Ref<WordToPDFOptions> New() = 0;
  };
  static Ref<WordToPDFOptions> New() { return Factory<Statics>().New(); }

  virtual String GetLayoutResourcesPluginPath() = 0;
  virtual Ref<WordToPDFOptions> SetLayoutResourcesPluginPath(const String& path) = 0;
  virtual String GetResourceDocPath() = 0;
  virtual Ref<WordToPDFOptions> SetResourceDocPath(const String& path) = 0;
  virtual String GetSmartSubstitutionPluginPath() = 0;
  virtual Ref<WordToPDFOptions> SetSmartSubstitutionPluginPath(const String& path) = 0;
};

// For XPS packages.
class XPSOutputOptions : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.XPSOutputOptions";
    virtual Ref<XPSOutputOptions> New() = 0;
  };
  static Ref<XPSOutputOptions> New() { return Factory<Statics>().New(); }

  // The standard's format in place of the older one.
  virtual void SetOpenXps(bool open_xps) = 0;
  // Has no effect: the pages show what a screen would.
  virtual void SetPrintMode(bool print_mode) = 0;
  // Of the pictures that stand for what the format has no words for.
  virtual void SetDPI(std::uint32_t dpi) = 0;
  // Whether there may be such pictures.
  virtual void SetRender(bool render) = 0;
  // Lines are at least one pixel wide.
  virtual void SetThickenLines(bool thicken) = 0;
};

// Annotations as links alone in the pages, in a part of their own, or as content of the pages.
enum class AnnotationOutput { Internal, External, Flatten };
// Whether pages that are hard to show become pictures: none, those with anything but plain text and lines, or
// those that take long.
enum class FlattenMode { Off, Simple, Fast };
// How much a page must have for that.
enum class FlattenThreshold { VeryStrict, Strict, Default, KeepMost, KeepAll };

// For web packages.
class QDXOutputOptions : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.QDXOutputOptions";
    virtual Ref<QDXOutputOptions> New() = 0;
  };
  static Ref<QDXOutputOptions> New() { return Factory<Statics>().New(); }

  virtual void SetAnnotationOutput(AnnotationOutput output) = 0;
  virtual void SetOutputThumbnails(bool thumbnails) = 0;
  // In pixels; at first 400.
  virtual void SetThumbnailSize(std::uint32_t size) = 0;
  // Has no effect: only an older format has a limit, which apps can't ask for.
  virtual void SetElementLimit(std::uint32_t limit) = 0;
  // Pages with masks become pictures.
  virtual void SetMaskRender(bool render) = 0;
  // Of each image; at first 2,000,000.
  virtual void SetMaximumImagePixels(std::uint32_t pixels) = 0;
  virtual void SetFlattenContent(FlattenMode mode) = 0;
  virtual void SetFlattenThreshold(FlattenThreshold threshold) = 0;
  virtual void SetPreferJpeg(bool jpeg) = 0;
  // Of 100.
  virtual void SetJpegQuality(std::uint32_t quality) = 0;
  // Has an effect only on annotations that are flattened: those for printing are, in place of those for the
  // screen.
  virtual void SetPrintMode(bool print_mode) = 0;
  // As in XPSOutputOptions. The resolution is 140 at first.
  virtual void SetDPI(std::uint32_t dpi) = 0;
  virtual void SetRender(bool render) = 0;
  virtual void SetThickenLines(bool thicken) = 0;
};

}  // namespace folivex::PDF
