/*
 * Names the parts of a package that is being written. SetLayout fixes the folders, NewPartName
 * numbers parts within them, and GetResourcePartName ties a source part to one such name and
 * queues it for copying at its first reference. The map of names and the queue belong together:
 * ForgetPendingParts takes back what is still queued, while Reset empties both and starts the
 * counts again. ClassifyPartName goes the other way, from a name to its kind.
 */
#include "XPS/PackageWriterContext.h"

#include <algorithm>
#include <cstdio>

#include "Platform/Random.h"
#include "XPS/Package.h"

namespace flx::xps {
namespace {

constexpr std::string_view s_key_separator = "@#$%";

// Without a dot, rfind gives npos, and npos + 1 is 0, so the whole name counts as the extension.
std::string_view GetExtension(std::string_view name) { return name.substr(name.rfind('.') + 1); }

std::string ToLowerLetters(std::string_view text) {
  std::string lower(text);
  std::transform(lower.begin(), lower.end(), lower.begin(),
                 [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; });
  return lower;
}

}  // namespace

// The settings, the listener and the colour writer stay as they are. The new random seed keeps the
// font names of two documents apart, though their counts both start again at 0.
void PackageWriterContext::Reset() {
  SetLayout(true);
  Platform::FillRandom(m_font_seed);
  mp_source_package = nullptr;
  m_pending_names.clear();
  m_part_names.clear();
  m_font_count = m_image_count = m_dictionary_count = m_profile_count = m_page_number = 0;
}

void PackageWriterContext::SetLayout(bool is_xps) {
  m_is_xps = is_xps;
  const std::string root = is_xps ? "/Documents/1/" : "";
  const std::string resources = is_xps ? root + "Resources/" : "";
  m_fonts_folder = resources + "Fonts/";
  m_resources_folder = resources + (is_xps ? "Patterns/" : "Resources/");
  m_profiles_folder = resources + "Profiles/";
  m_images_folder = resources + "Images/";
  m_pages_folder = root + "Pages/";
  if (is_xps) return;
  // This is settled here, so a later change of m_has_structure_folder has no effect on the folder
  // until the next call.
  m_text_folder = m_has_structure_folder ? "Struct/" : "Text/";
  m_annotations_folder = "Annot/";
  m_thumbnails_folder = "Thumbs/";
  m_structure_folder = "Struct/";
}

std::string PackageWriterContext::NewPartName(PartKind kind) {
  const auto make_name = [](const std::string& folder, std::uint32_t& count, const char* extension) {
    // The count goes up first, so numbers start at 1. The image kinds share one count: a JPEG and
    // then a PNG become 1.jpg and 2.png.
    return folder + std::to_string(++count) + extension;
  };
  switch (kind) {
    case e_font:
      // Loose fonts aren't disguised.
      if (m_settings.m_has_external_parts) return make_name(m_fonts_folder, m_font_count, ".otf");
      return m_fonts_folder + MakeFontPartName(m_font_seed, ++m_font_count);
    case e_jpeg_image:
      return make_name(m_images_folder, m_image_count, ".jpg");
    case e_png_image:
      return make_name(m_images_folder, m_image_count, ".png");
    case e_tiff_image:
      return make_name(m_images_folder, m_image_count, ".tif");
    case e_dictionary:
      return make_name(m_resources_folder, m_dictionary_count, ".dict");
    case e_icc_profile:
      return make_name(m_profiles_folder, m_profile_count, ".icc");
    default:
      return {};
  }
}

std::string PackageWriterContext::MakeFontPartName(const FontSeed& seed, std::uint32_t number) {
  std::string name;
  char digits[9];
  // The bytes go out last to first, in groups of 8, 4, 4, 4 and 12 digits, where the number makes
  // the last 8. Bytes 0 to 11 and number 1 give 0b0a0908-0706-0504-0302-010000000001.odttf.
  for (std::size_t i = 0; i < seed.size(); ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) name += '-';
    std::snprintf(digits, sizeof digits, "%02x", static_cast<unsigned>(seed[seed.size() - 1 - i]));
    name += digits;
  }
  std::snprintf(digits, sizeof digits, "%08x", static_cast<unsigned>(number));
  return name + digits + ".odttf";
}

std::string PackageWriterContext::GetResourcePartName(const std::string& source_name, PartKind kind) {
  std::string name = source_name;
  if (mp_source_package) {
    // Only the first reference makes a name and queues the part. Later ones get the same name,
    // whatever kind they ask for.
    const auto [entry, is_new] = m_part_names.try_emplace(source_name);
    if (is_new) {
      entry->second = NewPartName(kind);
      m_pending_names.push_back(source_name);
    }
    name = entry->second;
  }
  // The listener hears of each reference, not just the first, as several pages may use one part.
  // It gets the name without the slash that a web reference has.
  NotifyPartWritten(name, m_page_number);
  return m_is_xps ? name : "/" + name;
}

const std::string* PackageWriterContext::FindPartName(const std::string& source_name) const {
  const auto found = m_part_names.find(source_name);
  return found == m_part_names.end() ? nullptr : &found->second;
}

void PackageWriterContext::ForgetPendingParts() {
  // The counts don't go back, so a part that is referred to again gets a fresh number and is
  // queued once more.
  for (const std::string& source_name : m_pending_names) m_part_names.erase(source_name);
  m_pending_names.clear();
}

void PackageWriterContext::NotifyPartWritten(const std::string& part_name, std::uint32_t page_number) {
  if (mp_listener) mp_listener->OnPart(part_name, page_number);
}

PackageWriterContext::PartKind PackageWriterContext::GetImageKind(const std::string& source_name) const {
  const std::string type = ToLowerLetters(mp_source_package ? mp_source_package->GetContentType(source_name)
                                                            : GetExtension(source_name));
  if (type == "image/jpeg" || type == "jpeg" || type == "jpg") return e_jpeg_image;
  // In a web package all but JPEG counts as PNG. In an XPS package, what is neither of the two
  // counts as TIFF.
  return !m_is_xps || type == "image/png" || type == "png" ? e_png_image : e_tiff_image;
}

PackageWriterContext::PartKind PackageWriterContext::ClassifyPartName(std::string_view part_name) const {
  const auto is_in = [=](const std::string& folder) { return part_name.substr(0, folder.size()) == folder; };
  const std::string_view extension = GetExtension(part_name);
  if (extension == "odttf" || extension == "otf") return e_font;
  if (extension == "xaml" || extension == "fpage") return e_page;
  if (extension == "jpg") return e_jpeg_image;
  if (extension == "png") return is_in(m_images_folder) ? e_png_image : e_thumbnail;
  if (extension == "tif") return e_tiff_image;
  if (extension == "xml") return is_in(m_text_folder) ? e_other_part : e_other_xml;
  if (extension == "dict") return e_dictionary;
  if (extension == "icc") return e_icc_profile;
  return e_other_part;
}

std::string PackageWriterContext::JoinCompositeKey(std::string_view image, std::string_view profile) {
  std::string key(image);
  key += s_key_separator;
  key += profile;
  return key;
}

void PackageWriterContext::SplitCompositeKey(const std::string& key, std::string& image,
                                             std::string& profile) {
  // Only the first separator counts. The profile is taken before the image is set, so the key
  // itself may be passed as the image.
  const std::size_t separator = key.find(s_key_separator);
  if (separator != std::string::npos) profile = key.substr(separator + s_key_separator.size());
  image = key.substr(0, separator);
}

}  // namespace flx::xps
