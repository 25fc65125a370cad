#pragma once
#include <cstdint>
#include <vector>

#include "PDF/Linearization/SharedObjects.h"

namespace flx::SDF::lindetail {

// Objects that one object stream will hold.
struct ObjStmGroup {
  std::vector<Indirect*> members;
  ObjUsers users;
  std::uint32_t obj_num = 0;
};

// Objects with numbers that follow each other, as they do in the file. Members of object streams have numbers
// elsewhere and don't count.
struct ObjRange {
  std::uint32_t first = 0;
  std::uint32_t count = 0;
  std::uint32_t GetEnd() const { return first + count; }
};

// The order of a linearized file. All numbers are the new ones.
//
// The file begins with the objects from the linearization dictionary on, and those numbered from 1 follow.
struct LinInfo {
  std::uint32_t table_size = 0;
  std::uint32_t linearization_dict = 0;
  // The catalog comes first.
  ObjRange document;
  // In page order. The page itself comes first in its section.
  std::vector<ObjRange> page_sections;
  ObjRange shared;
  // Those of each page, in page order.
  std::vector<ObjRange> thumbnails;
  ObjRange outlines;
  ObjRange dests;
  std::uint32_t hint_stream = 0;
  // The streams with cross-reference data for the first page and for the rest, if the file has such.
  std::uint32_t first_xref_stream = 0;
  std::uint32_t main_xref_stream = 0;

  // What each page needs besides its own section: places in the list of the first page's objects and then the
  // shared ones.
  std::vector<std::vector<std::uint32_t>> page_refs;
  std::vector<ObjStmGroup> obj_streams;
  // By number; null for what is made for the file.
  std::vector<Indirect*> objs;
};

}  // namespace flx::SDF::lindetail
