#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>

namespace folivex::PDF {
class PDFDoc;

// How colour images are made smaller, or gray ones.
class OptimizerImageSettings : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.OptimizerImageSettings";
    virtual Ref<OptimizerImageSettings> New() = 0;
  };
  static Ref<OptimizerImageSettings> New() { return Factory<Statics>().New(); }

  // An image that is finer than the first wherever it is drawn is brought down to the second. At first 225
  // and 150 dots an inch.
  virtual void SetImageDPI(double maximum, double resampling) = 0;
  // 0 keeps JPEG, JPEG 2000 and Flate, 1 is Flate, 2 JPEG, 3 JPEG 2000 and 4 none. At first 0.
  virtual void SetCompressionMode(std::int32_t mode) = 0;
  // 0 never, 1 by the resolutions above. At first 1.
  virtual void SetDownsampleMode(std::int32_t mode) = 0;
  // Of JPEG, from 1 to 10. At first 5.
  virtual void SetQuality(std::int32_t quality) = 0;
  // Also images that keep their size are encoded anew. Not with compression mode 0.
  virtual void ForceRecompression(bool force) = 0;
  // The new image replaces the old one even if it is no smaller.
  virtual void ForceChanges(bool force) = 0;
};

// The same for images of one bit a pixel.
class OptimizerMonoImageSettings : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.OptimizerMonoImageSettings";
    virtual Ref<OptimizerMonoImageSettings> New() = 0;
  };
  static Ref<OptimizerMonoImageSettings> New() { return Factory<Statics>().New(); }

  // At first 450 and 300 dots an inch.
  virtual void SetImageDPI(double maximum, double resampling) = 0;
  // 0 is JBIG2, 1 Flate and 2 none. At first 0, which loses details: characters that look alike can be
  // exchanged.
  virtual void SetCompressionMode(std::int32_t mode) = 0;
  virtual void SetDownsampleMode(std::int32_t mode) = 0;
  virtual void ForceRecompression(bool force) = 0;
  virtual void ForceChanges(bool force) = 0;
};

// What happens to fonts: at first nothing.
class OptimizerTextSettings : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.OptimizerTextSettings";
    virtual Ref<OptimizerTextSettings> New() = 0;
  };
  static Ref<OptimizerTextSettings> New() { return Factory<Statics>().New(); }

  // Embedded fonts are cut down to the characters in use.
  virtual void SubsetFonts(bool subset) = 0;
  // The other fonts are embedded, as subsets.
  virtual void EmbedFonts(bool embed) = 0;
};

// All settings of a run. It reads them when it starts. Null stands for new ones, as at first.
class OptimizerOptimizerSettings : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.OptimizerOptimizerSettings";
    virtual Ref<OptimizerOptimizerSettings> New() = 0;
  };
  static Ref<OptimizerOptimizerSettings> New() { return Factory<Statics>().New(); }

  virtual void SetColorImageSettings(const Ref<OptimizerImageSettings>& settings) = 0;
  virtual void SetGrayscaleImageSettings(const Ref<OptimizerImageSettings>& settings) = 0;
  virtual void SetMonoImageSettings(const Ref<OptimizerMonoImageSettings>& settings) = 0;
  virtual void SetTextSettings(const Ref<OptimizerTextSettings>& settings) = 0;
};

// Makes documents smaller. What it displaces goes with a save whose flags have 2.
class Optimizer : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Optimizer";
    virtual void Optimize(const Ref<PDFDoc>& doc, const Ref<OptimizerOptimizerSettings>& settings) = 0;
  };
  // Breaks signatures. Stamps can't be deleted afterwards.
  static void Optimize(const Ref<PDFDoc>& doc,
                       const Ref<OptimizerOptimizerSettings>& settings = OptimizerOptimizerSettings::New()) {
    Factory<Statics>().Optimize(doc, settings);
  }
};

}  // namespace folivex::PDF
