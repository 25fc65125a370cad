/*
 * Lets an app describe how a document should be optimized and runs the core's optimizer with that.
 * Each settings object wraps one record that its setters fill, and the main one just refers to
 * those for colour, gray and bitonal images and for text. Optimize unpacks them into the core's
 * records at the moment of the call, with default records in place of missing ones.
 */
#include "PDF/Edit/Optimize/Optimizer.h"

#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Tools/Optimizer.h>

#include "LumoraWinRT/Base/Holder.h"
#include "PDF/PDFDoc.h"

namespace folivex::Internal {

namespace {

using CoreOptimizer = core::Optimizer;

// A record of the core's that apps fill.
template <class Interface, class Settings>
class OptimizerSettingsImpl : public Interface, private LiveObject {
public:
  // Returns a copy of the record, or a default one for null, so an app can leave out what it
  // doesn't care about.
  static Settings Get(const Ref<Interface>& settings) {
    if (!settings) return {};
    // The name means this base class even when called through a derived one, so any object built
    // on the same interface and record is accepted.
    const auto* const impl = dynamic_cast<const OptimizerSettingsImpl*>(settings.get());
    if (!impl) throw Exception(E_INVALIDARG, "The object wasn't made by this library");
    return impl->m_settings;
  }

protected:
  Settings m_settings;
};

// What colour and bitonal images have in common.
template <class Interface, class Settings>
class AnyImageSettingsImpl : public OptimizerSettingsImpl<Interface, Settings> {
public:
  void SetImageDPI(double maximum, double resampling) override {
    // The base class depends on the template's parameters, so its members are found only through
    // this. The classes below that aren't templates can name m_settings directly.
    this->m_settings.m_max_dpi = maximum;
    this->m_settings.m_resample_dpi = resampling;
  }
  void SetCompressionMode(std::int32_t mode) override {
    // The number goes to the core as it is, so an app's constants have to match the values of the
    // core's enum.
    this->m_settings.m_compression_mode = static_cast<typename Settings::CompressionMode>(mode);
  }
  void SetDownsampleMode(std::int32_t mode) override {
    this->m_settings.m_downsample_mode = static_cast<typename Settings::DownsampleMode>(mode);
  }
  void ForceRecompression(bool force) override { this->m_settings.m_force_recompression = force; }
  void ForceChanges(bool force) override { this->m_settings.m_force_changes = force; }
};

class ImageSettingsImpl final
    : public AnyImageSettingsImpl<PDF::OptimizerImageSettings, CoreOptimizer::ImageSettings> {
public:
  // Stands apart from the common setters because bitonal images have no quality here.
  void SetQuality(std::int32_t quality) override {
    m_settings.m_quality = static_cast<std::uint32_t>(quality);
  }
};
using MonoImageSettingsImpl =
    AnyImageSettingsImpl<PDF::OptimizerMonoImageSettings, CoreOptimizer::MonoImageSettings>;
class TextSettingsImpl final
    : public OptimizerSettingsImpl<PDF::OptimizerTextSettings, CoreOptimizer::TextSettings> {
public:
  void SubsetFonts(bool subset) override { m_settings.m_subset_fonts = subset; }
  void EmbedFonts(bool embed) override { m_settings.m_embed_fonts = embed; }
};

// References and not copies: a change to the image settings after SetColorImageSettings still
// counts, up to the call of Optimize. Null stands for the defaults, so setting null takes earlier
// settings back.
struct AllSettings {
  Ref<PDF::OptimizerImageSettings> color, gray;
  Ref<PDF::OptimizerMonoImageSettings> mono;
  Ref<PDF::OptimizerTextSettings> text;
};
// Its record is made of references, which lets the same Get copy it and hand back an empty set for
// null.
class AllSettingsImpl final : public OptimizerSettingsImpl<PDF::OptimizerOptimizerSettings, AllSettings> {
public:
  void SetColorImageSettings(const Ref<PDF::OptimizerImageSettings>& settings) override {
    m_settings.color = settings;
  }
  void SetGrayscaleImageSettings(const Ref<PDF::OptimizerImageSettings>& settings) override {
    m_settings.gray = settings;
  }
  void SetMonoImageSettings(const Ref<PDF::OptimizerMonoImageSettings>& settings) override {
    m_settings.mono = settings;
  }
  void SetTextSettings(const Ref<PDF::OptimizerTextSettings>& settings) override {
    m_settings.text = settings;
  }
};

template <class Interface, class Impl>
struct SettingsStatics final : Interface::Statics {
  // One factory serves the four kinds, and each new object starts with the default values of its
  // record.
  Ref<Interface> New() override { return Make<Impl>(); }
};
Registration<SettingsStatics<PDF::OptimizerImageSettings, ImageSettingsImpl>> image_settings_registration;
Registration<SettingsStatics<PDF::OptimizerMonoImageSettings, MonoImageSettingsImpl>>
    mono_image_settings_registration;
Registration<SettingsStatics<PDF::OptimizerTextSettings, TextSettingsImpl>> text_settings_registration;
Registration<SettingsStatics<PDF::OptimizerOptimizerSettings, AllSettingsImpl>> all_settings_registration;

struct OptimizerStatics final : PDF::Optimizer::Statics {
  void Optimize(const Ref<PDF::PDFDoc>& doc, const Ref<PDF::OptimizerOptimizerSettings>& settings) override {
    Guard([&] {
      // The copy holds its own references, so the parts stay alive until the optimizer is done,
      // even if the app puts others in their place.
      const AllSettings all = AllSettingsImpl::Get(settings);
      // A new optimizer for each call, so nothing carries over from one document to the next. If
      // just the colour settings were given, the other three calls of Get see null and return
      // defaults.
      CoreOptimizer().Optimize(Use(doc), ImageSettingsImpl::Get(all.color), ImageSettingsImpl::Get(all.gray),
                               MonoImageSettingsImpl::Get(all.mono), TextSettingsImpl::Get(all.text));
    });
  }
};
Registration<OptimizerStatics> optimizer_registration;

}  // namespace

}  // namespace folivex::Internal
