#pragma once
#include <cstdint>
#include <vector>

namespace flx::SDF {
class DocImpl;

// Rebuilds a document's cross-reference table from a scan of the whole file. In file order the last copy of
// each object wins.
class XRefRebuilder {
public:
  // Finds the objects and the trailer. Object streams may be enciphered, so their members wait until the
  // document's security is set up: the result lists these streams in file order. Until then nothing counts as
  // modified, or strings loaded before a password comes would be taken for the user's own.
  static std::vector<std::uint32_t> Rebuild(DocImpl& doc);
  // Completes the table, all of which the next save must write.
  static void AddCompressedObjects(DocImpl& doc, const std::vector<std::uint32_t>& streams);

  // Only tells where each object begins, by its number, or FileScan::s_not_found. For documents whose table
  // is wrong in places.
  static std::vector<std::uint64_t> FindOffsets(DocImpl& doc);
};

}  // namespace flx::SDF
