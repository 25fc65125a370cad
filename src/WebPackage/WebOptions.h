#pragma once
#include <cstdint>
#include <functional>
#include <string>

namespace flx::PDF {
class PDFDoc;
}
namespace flx::SDF {
class Obj;
}

namespace flx::webpackage {

// How a document becomes a web package. The keys of an app's dictionary stand beside the fields.
struct WebOptions {
  enum FlattenContent : std::uint32_t { e_flatten_off, e_flatten_fast, e_flatten_simple };
  enum FlattenThreshold : std::uint32_t { e_very_strict, e_strict, e_default, e_keep_most, e_keep_all };
  // As part of the pages, as a part of their own, or as links alone.
  enum AnnotationOutput : std::uint32_t { e_annotations_flattened, e_internal, e_external };
  enum OverprintMode : std::uint32_t { e_overprint_off, e_overprint_on, e_overprint_pdfx };

  WebOptions() = default;
  // A key that is missing, or names no choice, leaves its default. Throws for a value of the wrong type. The
  // dictionary may be null.
  explicit WebOptions(const SDF::Obj* dict);
  // Throws for what can't be done. Nothing can be read back from a package in loose files.
  void Check(bool is_stream) const;

  std::uint32_t element_limit = 2'000'000'000;  // ELEMENTLIMIT
  std::int32_t dpi = 140;                       // DPI
  std::int32_t thumb_size = 400;                // THUMB_SIZE, which sets both
  std::int32_t large_thumb_size = 1500;         // LARGE_THUMB_SIZE
  std::int32_t jpeg_quality = -1;               // JPEG_QUALITY, of 100
  // Of each image; negative for no limit.
  std::int64_t max_image_pixels = 2'000'000;  // MAX_IMAGE_PIXELS
  bool thickens_lines = true;                 // THICKENLINES
  bool allows_rendering = true;               // RENDER
  bool is_print_mode = false;                 // PRINTMODE
  bool has_thumbnails = true;                 // NOTHUMBS, the opposite
  bool renders_masks = false;                 // MASKRENDER
  // The images need no work any more.
  bool is_prepared = false;           // ISPDFPRIME
  bool prefers_jpeg = true;           // PREFER_JPEG
  bool removes_rotated_text = false;  // REMOVE_ROTATED_TEXT
  // Addresses in the text become links.
  bool finds_links = false;  // URL_LINKS
  // Files in a folder, in place of an archive.
  bool has_external_parts = false;                  // EXTERNAL_PARTS
  FlattenContent flatten_content = e_flatten_fast;  // FLATTEN_CONTENT: OFF, FAST, SIMPLE or a boolean
  FlattenThreshold flatten_threshold = e_default;   // FLATTEN_THRESHOLD: VERY_STRICT, STRICT,
                                                    // DEFAULT, KEEP_MOST or KEEP_ALL
  AnnotationOutput annotation_output = e_internal;  // ANNOTATION_OUTPUT: FLATTEN, INTERNAL, EXTERNAL
  OverprintMode overprint_mode = e_overprint_pdfx;  // OVERPRINT_MODE: OFF, ON or PDFX
  // Only deters: our own viewers know how to undo it.
  std::string password;  // ENCRYPT_PASSWORD
  // For loose files: in UTF-8, with a "/" at the end. WebConverter::Convert sets it.
  std::string folder;
  // For viewers of the format before this one.
  bool is_compatible = false;  // COMPATIBLE_QDX

  // Asked to unlock an encrypted document. False gives up.
  std::function<bool(PDF::PDFDoc&)> unlock;
  // Is told what had to be left out, in UTF-8.
  std::function<void(const std::string&)> report;
};

}  // namespace flx::webpackage
