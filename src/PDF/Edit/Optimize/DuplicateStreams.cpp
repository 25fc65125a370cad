/*
 * Narrows the streams of a document down by raw length, then by a checksum of their first bytes,
 * and compares in full only those that still agree. Merge walks the objects once to collect
 * candidates and annotation appearances, fills m_originals group by group, and walks the objects
 * again to put originals in the place of duplicates. References change only after the last
 * comparison. Comparer follows references through whole object graphs and keeps its proven pairs
 * for later comparisons.
 */
#include "PDF/Edit/Optimize/DuplicateStreams.h"

#include <zlib.h>

#include <algorithm>
#include <array>
#include <map>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/FilterReader.h"
#include "PDF/Content/Write/ResourceWalk.h"
#include "PDF/Edit/Optimize/PlainStreams.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::optimizer {

using SDF::Obj;

namespace {

// Bounds the comparisons where very many streams begin alike.
constexpr std::size_t s_max_bucket_size = 11;
// Equal answers false for containers nested deeper than this, which may leave a duplicate unmerged
// but bounds the recursion.
constexpr int s_max_depth = 64;

// Reads the stored bytes through a single buffer, so a span from Next holds only until the
// following call.
class RawChunks {
public:
  explicit RawChunks(const Obj& stream) : mp_data(stream.GetRawStream(true)), m_reader(*mp_data) {}
  // Empty at the end.
  std::span<const std::uint8_t> Next() { return {m_buffer.data(), m_reader.Read(m_buffer)}; }

private:
  std::unique_ptr<Filters::Filter> mp_data;
  Filters::FilterReader m_reader;
  std::array<std::uint8_t, 1024> m_buffer;
};

// Takes in the first chunk only, at most 1024 bytes. Equal values merely put two streams in one
// bucket, where Comparer decides.
std::uint32_t HashStart(const Obj& stream) {
  RawChunks chunks(stream);
  const std::span<const std::uint8_t> start = chunks.Next();
  return crc32(0, start.data(), start.size());
}

bool HaveEqualData(const Obj& a, const Obj& b) {
  for (RawChunks a_chunks(a), b_chunks(b);;) {
    const std::span<const std::uint8_t> a_bytes = a_chunks.Next(), b_bytes = b_chunks.Next();
    // Chunks of unequal length differ too. Past this line both are alike, so one empty chunk means
    // that both streams have ended.
    if (!std::equal(a_bytes.begin(), a_bytes.end(), b_bytes.begin(), b_bytes.end())) return false;
    if (a_bytes.empty()) return true;
  }
}

bool HasType(const Obj& dict, std::string_view type) { return SDF::IsNamed(dict.FindObj(SDF::e_Type), type); }

// Two layers of one name are still two layers. Annotations need not have a /Type.
bool HasIdentity(const Obj& dict) {
  return HasType(dict, "OCG") || HasType(dict, "Page") || HasType(dict, "Annot") ||
         (dict.FindObj(SDF::e_Subtype) && dict.FindObj(SDF::e_Rect));
}

// The /Name of an XObject only repeats what some page calls it.
bool Counts(const Obj& dict, const SDF::DictIterator& entry) {
  if (!SDF::Exists(entry.Value()) || entry.Value()->IsNull()) return false;
  return entry.Key().Compare(SDF::e_Name) != 0 || !HasType(dict, "XObject");
}

// With equal counts, finding each counted entry of one dictionary in the other proves that the
// other has no extra ones.
std::size_t CountEntries(const Obj& dict) {
  std::size_t count = 0;
  for (auto entry = dict.DictBegin(); entry != dict.DictEnd(); ++entry) count += Counts(dict, entry);
  return count;
}

// Compares objects with all that they refer to.
class Comparer {
public:
  bool ObjectsEqual(const Obj& a, const Obj& b) {
    // Assumptions hold only within one comparison. If it succeeds, no pair met on the way has
    // shown a difference, so all of them are proven; if it fails, they are dropped.
    m_assumed.clear();
    if (!Equal(a, b, 0)) return false;
    m_proven.merge(m_assumed);
    return true;
  }

private:
  using Pair = std::pair<const Obj*, const Obj*>;

  bool Equal(const Obj& a, const Obj& b, int depth) {
    const Pair pair(a.GetDirect(), b.GetDirect());
    if (!pair.first || !pair.second) return false;
    if (pair.first == pair.second) return true;
    if (a.GetType() != b.GetType()) return false;
    if (a.IsNumber()) return Common::AlmostEqual(a.GetNumber(), b.GetNumber());
    if (!a.IsContainer()) return a.IsValueEqual(&b);
    if (depth > s_max_depth) return false;
    if (a.IsIndirect() || b.IsIndirect()) {
      // Loops run through indirect objects. If stream A refers to itself and B to itself, the pair
      // (A, B) comes up again inside its own comparison and is taken as equal, which ends the
      // recursion.
      if (m_proven.contains(pair) || !m_assumed.insert(pair).second) return true;
    }
    if (a.IsArray()) return ArraysEqual(a, b, depth + 1);
    return DictsEqual(a, b, depth + 1) && (!a.IsStream() || HaveEqualData(a, b));
  }

  bool ArraysEqual(const Obj& a, const Obj& b, int depth) {
    if (a.Size() != b.Size()) return false;
    for (std::size_t i = 0; i < a.Size(); ++i) {
      if (!Equal(*a.GetAt(i), *b.GetAt(i), depth)) return false;
    }
    return true;
  }

  bool DictsEqual(const Obj& a, const Obj& b, int depth) {
    if (HasIdentity(a) || CountEntries(a) != CountEntries(b)) return false;
    for (auto entry = a.DictBegin(); entry != a.DictEnd(); ++entry) {
      if (!Counts(a, entry)) continue;
      const Obj* const other = b.FindObj(entry.Key());
      if (!other || !Equal(*entry.Value(), *other, depth)) return false;
    }
    return true;
  }

  std::set<Pair> m_proven;
  // Met in the present comparison. If they differ, that shows where they were met first.
  std::set<Pair> m_assumed;
};

// Calls visit(value) for the values of a container. It returns what takes the value's place.
template <class Visit>
void ForEachValue(Obj& container, const Visit& visit) {
  if (container.IsArray()) {
    for (std::size_t i = 0; i < container.Size(); ++i) {
      if (Obj* const value = visit(*container.GetAt(i)); value != container.GetAt(i))
        container.Replace(i, value);
    }
  } else if (container.IsContainer()) {
    for (auto entry = container.DictBegin(); entry != container.DictEnd(); ++entry) {
      if (Obj* const value = visit(*entry.Value()); value != entry.Value()) container.Replace(entry, value);
    }
  }
}

// Without /Resources of its own, a form or pattern finds its names in those of whatever draws it,
// so equal bytes may paint different things. A shading can have a /BBox as well but has no such
// content.
bool BorrowsResources(const Obj& stream) {
  const bool has_content = stream.FindObj(SDF::e_BBox) || stream.FindObj(SDF::e_PatternType) ||
                           SDF::IsNamed(stream.FindObj(SDF::e_Subtype), "Form");
  return has_content && !SDF::IsNamed(stream.FindObj(SDF::e_Subtype), "Image") &&
         !stream.FindObj(SDF::e_ShadingType) && !SDF::FindDict(&stream, SDF::e_Resources);
}

class StreamMerger {
public:
  explicit StreamMerger(SDF::SDFDoc& doc) : m_doc(doc) {}

  void Merge() {
    // Most streams have a length of their own, and so are never read.
    std::map<std::uint64_t, std::vector<Obj*>> streams_by_length;
    ForEachObject([&](Obj& obj) {
      CollectAppearances(obj);
      if (IsOrdinaryStream(obj) && !BorrowsResources(obj))
        streams_by_length[obj.GetRawStreamLength()].push_back(&obj);
    });
    for (auto& [length, streams] : streams_by_length) {
      // An annotation may come after its appearance in the table, so this has to wait until the
      // whole walk is done.
      std::erase_if(streams, [&](const Obj* stream) { return m_appearances.contains(stream); });
      if (streams.size() > 1) FindDuplicates(streams);
    }
    if (!m_originals.empty()) ForEachObject([&](Obj& obj) { RedirectReferences(obj); });
  }

private:
  template <class Visit>
  void ForEachObject(const Visit& visit) const {
    // Object 0 heads the list of free entries. Candidates are gathered by rising number, so an
    // original has a lower number than its duplicates.
    for (std::uint32_t obj_num = 1; obj_num < m_doc.GetImpl().GetXRefTable().Size(); ++obj_num) {
      try {
        if (Obj* const obj = m_doc.GetImpl().GetXRefTable().FindInUse(obj_num)) visit(*obj);
      } catch (const Common::Exception&) {
        // What can't be loaded keeps its references, which stay good.
      }
    }
  }

  // Annotations may stand anywhere, also as direct objects.
  void CollectAppearances(Obj& obj) {
    if (obj.IsDict()) ForEachAnnotAppearance(obj, [&](const Obj& stream) { m_appearances.insert(&stream); });
    ForEachValue(obj, [&](Obj& value) {
      // Indirect values get their own call from ForEachObject. Following them here would repeat
      // work and could run in circles.
      if (!value.IsIndirect()) CollectAppearances(value);
      return &value;
    });
  }

  void FindDuplicates(std::span<Obj* const> streams_of_one_length) {
    std::unordered_map<std::uint32_t, std::vector<Obj*>> buckets;
    for (Obj* const stream : streams_of_one_length) {
      try {
        AddToBucket(*stream, buckets[HashStart(*stream)]);
      } catch (const Common::Exception&) {
        // What can't be read equals nothing.
      }
    }
  }

  void AddToBucket(Obj& stream, std::vector<Obj*>& bucket) {
    // Duplicates take no place in the bucket. Once it holds 11 different streams, later ones are
    // passed over without a comparison.
    if (bucket.size() >= s_max_bucket_size) return;
    const auto original = std::find_if(bucket.begin(), bucket.end(), [&](const Obj* member) {
      return m_comparer.ObjectsEqual(*member, stream);
    });
    if (original == bucket.end()) return bucket.push_back(&stream);
    // The original comes from the bucket, where no duplicate is ever put, so there are no chains
    // and RedirectReferences needs one lookup.
    m_originals.emplace(&stream, *original);
    // Counts ignored /Name, so the merged streams may have had different ones, and the survivor
    // can't keep a name that suits one use.
    if (HasType(stream, "XObject")) (*original)->Erase(SDF::e_Name);
  }

  void RedirectReferences(Obj& obj) const {
    ForEachValue(obj, [&](Obj& value) {
      if (!value.IsIndirect()) RedirectReferences(value);
      const auto original = m_originals.find(&value);
      return original == m_originals.end() ? &value : original->second;
    });
  }

  SDF::SDFDoc& m_doc;
  Comparer m_comparer;
  // The streams of these two are indirect objects.
  std::unordered_set<const Obj*> m_appearances;
  std::unordered_map<const Obj*, Obj*> m_originals;
};

}  // namespace

void MergeDuplicateStreams(SDF::SDFDoc& doc) { StreamMerger(doc).Merge(); }

}  // namespace flx::PDF::optimizer
