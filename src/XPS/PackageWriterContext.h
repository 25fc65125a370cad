#pragma once
#include <array>
#include <cstdint>
#include <deque>
#include <map>
#include <string>
#include <string_view>

namespace flx::Filters {
class FilterWriter;
}

namespace flx::xps {
class Color;
class Package;

// Writes the colours of a package in a way of its own.
class ColorWriter {
public:
  virtual ~ColorWriter() = default;
  // As a quoted value. The factor multiplies the alpha.
  virtual void WriteColor(Filters::FilterWriter& output, const Color& color, double opacity) = 0;
};

// Learns which page uses which part.
class PartListener {
public:
  virtual ~PartListener() = default;
  virtual void OnPart(const std::string& part_name, std::uint32_t page_number) = 0;
};

// What the converters that share a context are told to do.
struct PackageSettings {
  // As pictures, where markup can't show what a page shows.
  bool m_allows_rendering = true;
  bool m_is_prepared = false;  // The document needs no optimising.
  std::uint32_t m_dpi = 96;
  std::uint32_t m_element_limit = 3000;  // A web page with more is rendered.
  bool m_renders_masks = false;
  bool m_prefers_jpeg = false;
  std::int32_t m_jpeg_quality = -1;
  bool m_removes_rotated_text = false;
  bool m_has_external_parts = false;  // In files of the output folder.
  std::int64_t m_max_image_pixels = -1;
  std::uint32_t m_page_render_mode = 0;
  std::uint32_t m_annotation_output = 0;
  std::uint32_t m_overprint_mode = 2;
  std::string m_output_folder;  // in UTF-8
};

// What all writers of a package share: how it is laid out, and what its parts are called. An XPS package has
// absolute part names; those of a web package are relative, but for references to them.
class PackageWriterContext {
public:
  enum PartKind : int {
    e_page,
    e_font,
    e_jpeg_image,
    e_png_image,
    e_tiff_image,
    e_dictionary,
    e_icc_profile,
    e_other_part,
    e_thumbnail,
    e_other_xml
  };
  using FontSeed = std::array<std::uint8_t, 12>;

  PackageWriterContext() { Reset(); }
  // Starts a new document, an XPS package.
  void Reset();
  void SetLayout(bool is_xps);

  bool IsXpsLayout() const { return m_is_xps; }
  bool IsOpenXPS() const { return m_is_open_xps; }
  bool HasStructureFolder() const { return m_has_structure_folder; }
  // Whether pages use our own namespace.
  bool HasPrivateMarkup() const { return m_has_private_markup || m_has_structure_folder; }

  // A name that no other part of the document has; empty for kinds that their writers name.
  std::string NewPartName(PartKind kind);
  // Beneath the fonts folder. The name is also the key that disguises the font.
  static std::string MakeFontPartName(const FontSeed& seed, std::uint32_t number);
  // The reference to write for a font, image, dictionary or profile. Only parts of a source package get other
  // names.
  std::string GetResourcePartName(const std::string& source_name, PartKind kind);
  // What a part of the source package is called here. Null while nothing refers to it.
  const std::string* FindPartName(const std::string& source_name) const;
  // As if nothing had referred to the parts that are still to be copied.
  void ForgetPendingParts();
  PartKind GetImageKind(const std::string& source_name) const;
  // By its extension.
  PartKind ClassifyPartName(std::string_view part_name) const;
  void NotifyPartWritten(const std::string& part_name, std::uint32_t page_number);

  // An image and its profile as one source name.
  static std::string JoinCompositeKey(std::string_view image, std::string_view profile);
  // Leaves the profile unchanged when the key has none.
  static void SplitCompositeKey(const std::string& key, std::string& image, std::string& profile);

  std::string m_fonts_folder;
  std::string m_resources_folder;
  std::string m_profiles_folder;
  std::string m_images_folder;
  std::string m_pages_folder;
  // These four only in web packages.
  std::string m_text_folder;
  std::string m_annotations_folder;
  std::string m_thumbnails_folder;
  std::string m_structure_folder;

  bool m_is_open_xps = false;
  // Set these before the layout.
  bool m_has_structure_folder = false;
  bool m_has_private_markup = false;

  // None of them is owned; each may be null.
  Package* mp_source_package = nullptr;
  PartListener* mp_listener = nullptr;
  ColorWriter* mp_color_writer = nullptr;

  PackageSettings m_settings;
  // The page that is being written.
  std::uint32_t m_page_number = 0;
  // Parts of the source package that were referred to and are still to be copied.
  std::deque<std::string> m_pending_names;

private:
  bool m_is_xps = true;
  std::map<std::string, std::string> m_part_names;
  FontSeed m_font_seed{};
  std::uint32_t m_font_count = 0;
  std::uint32_t m_image_count = 0;
  std::uint32_t m_dictionary_count = 0;
  std::uint32_t m_profile_count = 0;
};

}  // namespace flx::xps
