/*
 * Stores an app's conversion options in dictionaries under the keys that the core's converters
 * read. Setters write into the dictionary at once, so an option that was never set has no entry.
 * CopyOptions hands out a clone, which later setter calls don't reach. The three kinds of options
 * share one base class and differ in their keys.
 */
#include "LumoraWinRT/Tools/ConversionOptions.h"

#include <iterator>
#include <span>

#include "Common/Bytes.h"
#include "LumoraWinRT/Base/Holder.h"
#include "SDF/Dict.h"

namespace folivex::Internal {

namespace {

template <class Interface>
class OptionsImpl : public Interface, private LiveObject {
public:
  // Lets CopyDict reach the dictionary, which the public interface doesn't show.
  const flx::SDF::Obj& GetDict() const { return m_dict; }

protected:
  void PutBool(const char* key, bool value) { m_dict.PutBool(key, value); }
  void PutNumber(const char* key, std::uint32_t value) { m_dict.PutNumber(key, value); }
  // Numbers that stand for nothing change nothing.
  template <class Enum>
  void PutChoice(const char* key, Enum value, std::span<const char* const> names) {
    // The cast makes a negative number huge, so one comparison rejects both ends. With three
    // names, 2 picks the last one, while 3 and -1 leave an earlier choice in place.
    const auto index = static_cast<std::size_t>(value);
    if (index < names.size()) m_dict.PutName(key, names[index]);
  }

  flx::SDF::Dict m_dict;
};

template <class Interface>
flx::SDF::OwnedValue CopyDict(const Ref<Interface>& options) {
  // No options is a valid choice and not an error, so the callers pass the null on to the core.
  if (!options) return nullptr;
  // The interface alone gives no way to the dictionary, and an app could pass an object of its own
  // that implements it.
  const auto* const impl = dynamic_cast<const OptionsImpl<Interface>*>(options.get());
  if (!impl) throw Exception(E_INVALIDARG, "The object wasn't made by this library");
  return flx::SDF::OwnedValue(impl->GetDict().Clone());
}

class WordToPDFOptionsImpl final : public OptionsImpl<PDF::WordToPDFOptions> {
public:
  String GetLayoutResourcesPluginPath() override { return GetPath("LayoutResourcesPluginPath"); }
  Ref<PDF::WordToPDFOptions> SetLayoutResourcesPluginPath(const String& path) override {
    return SetPath("LayoutResourcesPluginPath", path);
  }
  String GetResourceDocPath() override { return GetPath("ResourceDocPath"); }
  Ref<PDF::WordToPDFOptions> SetResourceDocPath(const String& path) override {
    return SetPath("ResourceDocPath", path);
  }
  String GetSmartSubstitutionPluginPath() override { return GetPath("SmartSubstitutionPluginPath"); }
  Ref<PDF::WordToPDFOptions> SetSmartSubstitutionPluginPath(const String& path) override {
    return SetPath("SmartSubstitutionPluginPath", path);
  }

private:
  // The converter takes the bytes for UTF-8.
  String GetPath(const char* key) {
    return Guard([&] {
      // A path that was never set reads as an empty string, just like one that was set to an empty
      // string.
      const flx::SDF::Obj* const path = m_dict.FindObj(key);
      // The length comes from Size, so the bytes needn't end with a zero.
      return path ? std::string(flx::Common::AsText({path->GetBuffer(), path->Size()})) : std::string();
    });
  }
  Ref<PDF::WordToPDFOptions> SetPath(const char* key, const String& path) {
    // The view points into the converted text, so both have to stay in one statement. A view kept
    // in a variable could outlive the text.
    Guard([&] { m_dict.PutString(key, std::string_view(ToUtf8(path))); });
    // Returns this same object and not a copy, so setters can be chained.
    return RefTo(this);
  }
};

class XPSOutputOptionsImpl final : public OptionsImpl<PDF::XPSOutputOptions> {
public:
  void SetOpenXps(bool open_xps) override { PutBool("OPENXPS", open_xps); }
  void SetPrintMode(bool print_mode) override { PutBool("PRINTMODE", print_mode); }
  void SetDPI(std::uint32_t dpi) override { PutNumber("DPI", dpi); }
  void SetRender(bool render) override { PutBool("RENDER", render); }
  void SetThickenLines(bool thicken) override { PutBool("THICKENLINES", thicken); }
};

class QDXOutputOptionsImpl final : public OptionsImpl<PDF::QDXOutputOptions> {
public:
  void SetAnnotationOutput(PDF::AnnotationOutput output) override {
    // The enum's number is the index, so the order here has to follow the enum: 0 gives INTERNAL,
    // 1 EXTERNAL and 2 FLATTEN. A new value needs its name at the same place.
    static constexpr const char* names[] = {"INTERNAL", "EXTERNAL", "FLATTEN"};
    PutChoice("ANNOTATION_OUTPUT", output, names);
  }
  // The key has the opposite sense, so asking for thumbnails stores false.
  void SetOutputThumbnails(bool thumbnails) override { PutBool("NOTHUMBS", !thumbnails); }
  void SetThumbnailSize(std::uint32_t size) override { PutNumber("THUMB_SIZE", size); }
  void SetElementLimit(std::uint32_t limit) override { PutNumber("ELEMENTLIMIT", limit); }
  void SetMaskRender(bool render) override { PutBool("MASKRENDER", render); }
  void SetMaximumImagePixels(std::uint32_t pixels) override { PutNumber("MAX_IMAGE_PIXELS", pixels); }
  void SetFlattenContent(PDF::FlattenMode mode) override {
    static constexpr const char* names[] = {"OFF", "SIMPLE", "FAST"};
    PutChoice("FLATTEN_CONTENT", mode, names);
  }
  void SetFlattenThreshold(PDF::FlattenThreshold threshold) override {
    // Five names, so 0 to 4 are accepted and 5 changes nothing.
    static constexpr const char* names[] = {"VERY_STRICT", "STRICT", "DEFAULT", "KEEP_MOST", "KEEP_ALL"};
    PutChoice("FLATTEN_THRESHOLD", threshold, names);
  }
  void SetPreferJpeg(bool jpeg) override { PutBool("PREFER_JPEG", jpeg); }
  void SetJpegQuality(std::uint32_t quality) override { PutNumber("JPEG_QUALITY", quality); }
  void SetPrintMode(bool print_mode) override { PutBool("PRINTMODE", print_mode); }
  void SetDPI(std::uint32_t dpi) override { PutNumber("DPI", dpi); }
  void SetRender(bool render) override { PutBool("RENDER", render); }
  void SetThickenLines(bool thicken) override { PutBool("THICKENLINES", thicken); }
};

template <class Interface, class Impl>
struct OptionsStatics final : Interface::Statics {
  // New options start with nothing set.
  Ref<Interface> New() override { return Make<Impl>(); }
};
Registration<OptionsStatics<PDF::WordToPDFOptions, WordToPDFOptionsImpl>> word_options_registration;
Registration<OptionsStatics<PDF::XPSOutputOptions, XPSOutputOptionsImpl>> xps_options_registration;
Registration<OptionsStatics<PDF::QDXOutputOptions, QDXOutputOptionsImpl>> qdx_options_registration;

}  // namespace

// The implementation classes are local to this file, so these overloads are the way in for other
// files. The interface's type picks the matching cast in CopyDict.
flx::SDF::OwnedValue CopyOptions(const Ref<PDF::WordToPDFOptions>& options) { return CopyDict(options); }
flx::SDF::OwnedValue CopyOptions(const Ref<PDF::XPSOutputOptions>& options) { return CopyDict(options); }
flx::SDF::OwnedValue CopyOptions(const Ref<PDF::QDXOutputOptions>& options) { return CopyDict(options); }

}  // namespace folivex::Internal
