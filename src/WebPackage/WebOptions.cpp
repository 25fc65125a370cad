/*
 * Fills the options from a dictionary and checks whether they can be carried out. The fields start
 * with the defaults of the header, and each key that is found overwrites its own. Reading doesn't
 * judge the values; that is left to Check, which has to be called separately.
 */
#include "WebPackage/WebOptions.h"

#include <algorithm>
#include <initializer_list>
#include <string_view>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "SDF/Obj.h"

namespace flx::webpackage {
namespace {

class OptionReader {
public:
  explicit OptionReader(const SDF::Obj& dict) : m_dict(dict) {}

  template <class Integer>
  void Read(const char* key, Integer& value) const {
    // Numbers beyond the range of the field are clamped: 1e12 for a 32-bit field becomes
    // 2147483647 instead of wrapping around.
    if (const SDF::Obj* const found = m_dict.FindObj(key))
      value = Common::SaturatedInteger<Integer>(found->GetNumber());
  }
  void Read(const char* key, bool& value) const {
    if (const SDF::Obj* const found = m_dict.FindObj(key)) value = found->GetBool();
  }
  void Read(const char* key, std::string& value) const {
    if (const SDF::Obj* const found = m_dict.FindObj(key)) value = found->GetName();
  }
  // The names are those of the values 0, 1 and so on.
  template <class Choice>
  void ReadChoice(const char* key, std::initializer_list<std::string_view> names, Choice& value) const {
    const SDF::Obj* const found = m_dict.FindObj(key);
    if (!found) return;
    // The position in the list becomes the value: "EXTERNAL" is third for ANNOTATION_OUTPUT, so it
    // gives 2, which is e_external. The lists below must therefore keep the order of their enums.
    // An unknown name changes nothing.
    const auto name = std::find(names.begin(), names.end(), std::string_view(found->GetName()));
    if (name != names.end()) value = static_cast<Choice>(name - names.begin());
  }

private:
  const SDF::Obj& m_dict;
};

}  // namespace

WebOptions::WebOptions(const SDF::Obj* dict) {
  if (!dict) return;
  const OptionReader options(*dict);
  options.Read("DPI", dpi);
  options.Read("ELEMENTLIMIT", element_limit);
  options.Read("RENDER", allows_rendering);
  options.Read("PRINTMODE", is_print_mode);
  options.Read("THICKENLINES", thickens_lines);
  // The key means the opposite of the field, so the default is inverted before reading and the
  // result inverted back. A missing key thus leaves the field as it was.
  bool has_no_thumbnails = !has_thumbnails;
  options.Read("NOTHUMBS", has_no_thumbnails);
  has_thumbnails = !has_no_thumbnails;
  options.Read("MASKRENDER", renders_masks);
  options.Read("ISPDFPRIME", is_prepared);
  options.Read("THUMB_SIZE", thumb_size);
  // The order of these reads counts. THUMB_SIZE 200 alone sets both sizes to 200; together with
  // LARGE_THUMB_SIZE 900 the result is 200 and 900.
  options.Read("THUMB_SIZE", large_thumb_size);
  options.Read("LARGE_THUMB_SIZE", large_thumb_size);
  options.Read("MAX_IMAGE_PIXELS", max_image_pixels);
  options.Read("PREFER_JPEG", prefers_jpeg);
  options.Read("JPEG_QUALITY", jpeg_quality);
  options.Read("REMOVE_ROTATED_TEXT", removes_rotated_text);
  options.Read("URL_LINKS", finds_links);
  options.ReadChoice("ANNOTATION_OUTPUT", {"FLATTEN", "INTERNAL", "EXTERNAL"}, annotation_output);
  options.Read("EXTERNAL_PARTS", has_external_parts);
  options.Read("ENCRYPT_PASSWORD", password);
  options.ReadChoice("OVERPRINT_MODE", {"OFF", "ON", "PDFX"}, overprint_mode);
  options.Read("COMPATIBLE_QDX", is_compatible);
  // This key may hold a boolean or a name, so the type is tested before ReadChoice asks for a
  // name. True means FAST, and SIMPLE can only be chosen by name.
  if (const SDF::Obj* const flattens = dict->FindObj("FLATTEN_CONTENT"); flattens && flattens->IsBool()) {
    flatten_content = flattens->GetBool() ? e_flatten_fast : e_flatten_off;
  } else {
    options.ReadChoice("FLATTEN_CONTENT", {"OFF", "FAST", "SIMPLE"}, flatten_content);
  }
  options.ReadChoice("FLATTEN_THRESHOLD", {"VERY_STRICT", "STRICT", "DEFAULT", "KEEP_MOST", "KEEP_ALL"},
                     flatten_threshold);
}

void WebOptions::Check(bool is_stream) const {
  FLX_CHECK(dpi >= 1, "The resolution is out of range");
  // The sizes matter only if thumbnails are made, so a size of 0 passes when they are turned off.
  FLX_CHECK(!has_thumbnails || (thumb_size >= 1 && large_thumb_size >= 1),
            "The size of the thumbnails is out of range");
  // The password is applied to the archive, and loose files have none.
  FLX_CHECK(!has_external_parts || password.empty(), "External parts can't be encrypted");
  FLX_CHECK(!has_external_parts || !is_stream, "External parts need a folder");
}

}  // namespace flx::webpackage
