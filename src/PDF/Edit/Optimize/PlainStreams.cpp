/*
 * Finds streams with no compression and gives them Flate data instead. ReencodeStreams walks the
 * object table on the caller's thread and opens each suitable stream in a Compression. A WorkBatch
 * then runs the Work steps, possibly on several threads, and afterwards the Apply steps, which
 * alone change the document.
 */
#include "PDF/Edit/Optimize/PlainStreams.h"

#include "Common/Exception.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "PDF/Edit/Optimize/WorkBatch.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::optimizer {

using SDF::Obj;

namespace {

constexpr std::uint64_t s_min_length = 100;
constexpr int s_best_level = 9;

bool IsWorthCompressing(const Obj& stream) {
  const Obj* filter = stream.FindObj(SDF::e_Filter);
  // A single filter in an array counts like a bare name. Longer arrays match neither name below
  // and are refused.
  if (filter && filter->IsArray() && filter->Size() == 1) filter = filter->GetAt(0);
  if (filter && !SDF::IsNamed(filter, "ASCIIHexDecode") && !SDF::IsNamed(filter, "ASCII85Decode"))
    return false;
  return !SDF::IsNamed(stream.FindObj(SDF::e_Type), "Metadata") &&
         stream.GetRawStreamLength() >= s_min_length;
}

class Compression {
public:
  // The decoded stream is opened here, so a failure lands in the handler of ReencodeStreams and no
  // task is added.
  explicit Compression(Obj& stream) : m_stream(stream), mp_plain(stream.GetDecodedStream()) {}

  void Work() {
    Filters::FlateEncode encoder(std::make_unique<Filters::MemoryFilter>(1024, false), s_best_level);
    Filters::FilterReader reader(*mp_plain);
    Filters::FilterWriter writer(encoder);
    writer.WriteFilter(reader);
    // The encoder may hold back output until the flush, so the bytes can only be taken afterwards.
    writer.FlushAll();
    const auto bytes = static_cast<Filters::MemoryFilter*>(encoder.GetAttachedFilter())->GetData();
    m_compressed.assign(bytes.begin(), bytes.end());
  }

  void Apply() {
    m_stream.SetStreamData(m_compressed, nullptr);
    m_stream.PutName(SDF::e_Filter, "FlateDecode");
    // A predictor that meant nothing to the old filter would now be obeyed.
    m_stream.Erase(SDF::e_DecodeParms);
  }

private:
  Obj& m_stream;
  std::unique_ptr<Filters::Filter> mp_plain;
  std::vector<std::uint8_t> m_compressed;
};

}  // namespace

bool IsOrdinaryStream(const Obj& obj) {
  if (!SDF::Exists(&obj) || !obj.IsStream() || obj.FindObj(SDF::e_F)) return false;
  const Obj* const type = obj.FindObj(SDF::e_Type);
  return !SDF::IsNamed(type, "ObjStm") && !SDF::IsNamed(type, "XRef");
}

void ReencodeStreams(SDF::SDFDoc& doc) {
  WorkBatch batch;
  // Object 0 heads the list of free objects in a PDF, so it is passed over.
  for (std::uint32_t obj_num = 1; obj_num < doc.GetImpl().GetXRefTable().Size(); ++obj_num) {
    if (!doc.GetImpl().GetXRefTable().FindInUse(obj_num)) continue;
    try {
      Obj& stream = *doc.GetObj(obj_num);
      if (!IsOrdinaryStream(stream) || !IsWorthCompressing(stream)) continue;
      // Both steps share this object, and std::function needs callables that can be copied, which
      // a Compression with its unique_ptr can't be.
      const auto task = std::make_shared<Compression>(stream);
      // A rough estimate for both sizes: 4000 raw bytes count as 2000.
      const std::uint64_t size = stream.GetRawStreamLength() / 2;
      batch.Add({size, size, [task] { task->Work(); }, [task] { task->Apply(); }});
    } catch (const Common::Exception&) {
      // A damaged stream stays as it is.
    }
  }
  // Runs the tasks that were left over when no full batch came together.
  batch.Run();
}

}  // namespace flx::PDF::optimizer
