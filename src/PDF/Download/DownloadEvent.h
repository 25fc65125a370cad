#pragma once
#include <cstdint>
#include <string>

namespace flx::PDF::Download {

struct DownloadEvent {
  // Apps see these numbers. The last is a view's: it has a document that is ready to be attached.
  enum Type : std::int32_t { e_page, e_thumbnail, e_named_dests, e_outline, e_finished, e_failed, e_opened };

  Type type;
  // Of a page or a thumbnail.
  std::uint32_t page = 0;
  std::uint32_t obj_num = 0;
  // Of a failure.
  std::string message = {};
};

}  // namespace flx::PDF::Download
