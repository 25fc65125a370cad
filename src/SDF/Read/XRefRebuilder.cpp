/*
 * Rebuilds the table in two steps, between which the caller sets up security. The first scans the
 * file, gives the objects it finds entries that are in use, puts a trailer together from those it
 * can read and returns the numbers of the object streams. The second loads the members of these
 * streams and marks all entries as modified. Both end by filling the gaps, so that no slot of the
 * table stays null. A separate query runs the same scan only for the offsets.
 */
#include "SDF/Read/XRefRebuilder.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "SDF/DocImpl.h"
#include "SDF/Read/FileScan.h"
#include "SDF/Read/FileStream.h"
#include "SDF/Read/ObjParser.h"
#include "SDF/Values.h"

namespace flx::SDF {

namespace {

// A reference is enough, whatever it leads to, while a direct value must be a dictionary.
bool HasCatalog(const Obj& trailer) {
  const Obj* const root = FindUnloaded(trailer, e_Root);
  return root && (root->IsIndirect() || root->IsDict());
}

// A number that isn't in use keeps an entry, so that references to it still lead to one object.
void FillEmptySlots(DocImpl& doc) {
  XRefTable& table = doc.GetXRefTable();
  for (std::size_t obj_num = 0; obj_num < table.Size(); ++obj_num) {
    XRefSlot& slot = table.GetAt(obj_num);
    // Slots that already hold an entry stay as they are, so this can run again after the table has
    // grown.
    if (!slot)
      slot = std::make_unique<Indirect>(doc, nullptr, 0, static_cast<std::uint32_t>(obj_num), 1,
                                        Indirect::e_free, false);
  }
}

// Serves one rebuild: the scan comes first, then the trailers are read with references resolved
// against the new table.
class Repair final : public FileScan {
public:
  explicit Repair(DocImpl& doc) : FileScan(doc), m_table(doc.GetXRefTable()) {}
  std::vector<std::uint32_t> Rebuild();

private:
  OwnedValue MakeReference(std::uint32_t obj_num, double generation) override;
  OwnedValue ReadTrailer(const TrailerPlace& place);
  void SetTrailer();

  XRefTable& m_table;
  // Those of ordinary objects aren't kept.
  bool m_is_in_trailer = false;
};

std::vector<std::uint32_t> Repair::Rebuild() {
  m_table.Clear();
  // A missing header is kept as an error and only thrown when the scan finds no objects either.
  std::exception_ptr no_header;
  try {
    SkipHeader();
  } catch (const Common::Exception&) {
    // Objects may follow all the same.
    no_header = std::current_exception();
    // The failed search may have moved the position, and the scan has to see the file from its
    // start.
    m_stream.Seek(0, Filters::Filter::e_begin);
  }
  Scan();
  if (no_header && GetObjs().empty()) std::rethrow_exception(no_header);
  // Grow takes the highest number, not a count: a list of 10 leads to Grow(9). An empty list would
  // wrap around to a huge number, hence the test.
  if (!GetObjs().empty()) m_table.Grow(GetObjs().size() - 1);
  std::vector<const FoundObj*> obj_streams;
  for (const FoundObj& obj : GetObjs()) {
    // The list is indexed by object number, so it also has places for numbers that the scan didn't
    // find.
    if (!IsKnown(obj)) continue;
    m_table.GetAt(obj.obj_num) = std::make_unique<Indirect>(*mp_doc, nullptr, obj.offset, obj.obj_num,
                                                            obj.gen_num, Indirect::e_in_use, false);
    if (obj.is_obj_stream) obj_streams.push_back(&obj);
    // An offset of 0 is only believed of this one.
    if (obj.offset == 0) mp_doc->GetFileStructure().first_obj_num = obj.obj_num;
  }
  // Comes after the loop, so that references in the trailer meet the entries made there, and
  // before the gaps are filled, since it can enlarge the table.
  SetTrailer();
  FillEmptySlots(*mp_doc);

  // The list so far is in order of number. Stream 12 at offset 300 must come before stream 5 at
  // offset 900.
  std::sort(obj_streams.begin(), obj_streams.end(),
            [](const FoundObj* a, const FoundObj* b) { return a->offset < b->offset; });
  std::vector<std::uint32_t> obj_nums;
  obj_nums.reserve(obj_streams.size());
  for (const FoundObj* const obj : obj_streams) obj_nums.push_back(obj->obj_num);
  return obj_nums;
}

// Within a trailer, a reference to an unlisted number creates a free entry to point to. The limit
// keeps a damaged, huge number from enlarging the table to match.
OwnedValue Repair::MakeReference(std::uint32_t obj_num, double generation) {
  if (!m_is_in_trailer || obj_num >= m_obj_num_limit) return FileScan::MakeReference(obj_num, generation);
  // It may still be found in an object stream.
  XRefSlot& slot = m_table.Grow(obj_num);
  if (!slot)
    slot = std::make_unique<Indirect>(*mp_doc, nullptr, 0, static_cast<std::uint32_t>(obj_num),
                                      Common::SaturatedInteger<std::uint16_t>(generation), Indirect::e_free,
                                      false);
  return OwnedValue(slot.Get());
}

// Null when it can't be read.
OwnedValue Repair::ReadTrailer(const TrailerPlace& place) {
  m_stream.Seek(static_cast<std::int64_t>(place.dict_offset), Filters::Filter::e_begin);
  try {
    if (!ReadTrailerDict()) return nullptr;
  } catch (const Common::Exception&) {
    return nullptr;
  }
  OwnedValue dict = TakeStack();
  // Without a data offset it is a plain trailer dictionary. Otherwise the dictionary belongs to a
  // cross-reference stream, and the new stream object takes it over.
  if (place.data_offset == 0) return dict;
  return OwnedValue(new FileStream(std::unique_ptr<Dict>(static_cast<Dict*>(dict.release())),
                                   place.data_offset, place.obj.obj_num, place.obj.gen_num));
}

// The newest trailer that names a catalog holds. That of a linearized file's last section, for one, doesn't.
void Repair::SetTrailer() {
  m_is_in_trailer = true;
  OwnedValue trailer;
  std::vector<OwnedValue> others;
  // Runs backwards, so both the choice and the list of others go from the newest to the oldest.
  for (auto place = GetTrailers().rbegin(); place != GetTrailers().rend(); ++place) {
    OwnedValue found = ReadTrailer(*place);
    if (!found) continue;
    if (!trailer && HasCatalog(*found) && !HasLostPart()) {
      trailer = std::move(found);
    } else {
      others.push_back(std::move(found));
    }
  }
  // Second choice: the newest trailer that names a catalog, even though part of it was lost.
  const auto damaged =
      std::find_if(others.begin(), others.end(), [](const OwnedValue& other) { return HasCatalog(*other); });
  if (!trailer && damaged != others.end()) {
    trailer = std::move(*damaged);
    others.erase(damaged);
  }
  if (!trailer) trailer.reset(new Dict);
  // Each missing key is filled on its own from the newest other trailer that has it, and keys
  // already present are kept. The values are cloned because the other trailers are destroyed on
  // return.
  for (const StdName key : {e_Encrypt, e_ID, e_Info}) {
    for (auto other = others.begin(); other != others.end() && !FindUnloaded(*trailer, key); ++other)
      if (const Obj* const value = FindUnloaded(**other, key)) trailer->Put(key, value->Clone());
  }
  // Objects that are loaded before a password comes may refer to members of object streams.
  const Obj* const size = FindUnloaded(*trailer, e_Size);
  const auto count =
      size && size->IsNumber() ? Common::CheckedInteger<std::uint64_t>(size->GetNumber()) : std::nullopt;
  // Size is one more than the highest number, so 120 makes room up to object 119. Zero would wrap
  // around in the subtraction.
  if (count && *count > 0 && *count <= m_obj_num_limit) m_table.Grow(*count - 1);

  mp_doc->GetFileStructure().uses_xref_streams = trailer->IsStream();
  // The table keeps the trailer as the object of entry 0, replacing what the scan may have put
  // there.
  m_table.Grow(0) = std::make_unique<Indirect>(*mp_doc, trailer.get(), 0, 0, 65535, Indirect::e_free, false);
  static_cast<void>(trailer.release());
}

}  // namespace

std::vector<std::uint32_t> XRefRebuilder::Rebuild(DocImpl& doc) { return Repair(doc).Rebuild(); }

std::vector<std::uint64_t> XRefRebuilder::FindOffsets(DocImpl& doc) {
  FileScan scan(doc);
  scan.Scan();
  std::vector<std::uint64_t> offsets;
  offsets.reserve(scan.GetObjs().size());
  // Nothing is filtered out, so that a position in the result remains the object number.
  for (const FileScan::FoundObj& obj : scan.GetObjs()) offsets.push_back(obj.offset);
  return offsets;
}

void XRefRebuilder::AddCompressedObjects(DocImpl& doc, const std::vector<std::uint32_t>& streams) {
  for (const std::uint32_t obj_num : streams) {
    try {
      doc.GetObjParser()->LoadCompressedObjects(*doc.GetObj(obj_num), true);
    } catch (const Common::Exception&) {
      // The other streams may be fine.
    }
  }
  // Loading the members may have enlarged the table and left new gaps, and the loop below
  // dereferences every slot.
  FillEmptySlots(doc);
  for (std::size_t i = 0; i < doc.GetXRefTable().Size(); ++i) doc.GetXRefTable().GetAt(i)->SetModified(true);
}

}  // namespace flx::SDF
