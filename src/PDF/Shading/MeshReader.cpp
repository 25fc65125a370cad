/*
 * Decodes the packed bit stream of a mesh shading. The constructor checks the dictionary, works
 * out how samples map to coordinates and colours, and tabulates the function if there is one. Load
 * must then fetch the data before anything is read; after that, callers go through the records
 * with StartRecord and the Read methods, which all advance one shared bit position. So the order
 * of the reads must be the order of the fields in the stream.
 */
#include "PDF/Shading/MeshReader.h"

#include <algorithm>
#include <cmath>

#include "Common/Numbers.h"
#include "Filters/Filter.h"
#include "SDF/Values.h"

namespace flx::PDF::Shd {

namespace {

// Also the size of the buffer in ReadColor, so m_components must not grow beyond it.
constexpr std::size_t s_max_component_pairs = 32;
// A few kilobytes of compressed data can describe gigabytes of vertices.
constexpr std::size_t s_max_memory = std::size_t{400} << 20;
// Enough for 32 bits that start anywhere in the first.
constexpr std::size_t s_bytes_per_read = 5;

unsigned GetBitCount(const SDF::Obj& dict, SDF::StdName key) {
  const std::int32_t bits = SDF::GetInteger(dict.Get(key).Value());
  FLX_CHECK(bits >= 1 && bits <= 32, "BitsPerSample per sample is not valid.");
  return bits;
}

// Relies on the order of the enumeration: patch types must come from e_coons_shading on.
bool HasPatches(const ShadingImpl& shading) { return shading.GetType() >= Shading::e_coons_shading; }

}  // namespace

// Vertex colours get blended, and a number between two indexes doesn't stand for a colour between
// theirs, so Indexed colours are handled in the base space.
ColorSpace GetVertexColorSpace(const ColorSpace& shading_space) {
  return shading_space.GetType() == ColorSpace::e_indexed ? shading_space.GetBaseColorSpace() : shading_space;
}

// Keeps a reference to the shading, which must outlive the reader, and makes virtual calls on it,
// so it must be fully constructed.
MeshReader::MeshReader(const ShadingImpl& shading)
    : m_shading(shading),
      m_indexed(shading.GetColorSpace().GetType() == ColorSpace::e_indexed),
      m_comp_num(GetVertexColorSpace(shading.GetColorSpace()).GetComponentNum()),
      m_coordinate_bits(GetBitCount(*shading.GetSDFObj(), SDF::e_BitsPerCoordinate)),
      m_component_bits(GetBitCount(*shading.GetSDFObj(), SDF::e_BitsPerComponent)) {
  const SDF::Obj& dict = *shading.GetSDFObj();
  if (shading.GetType() != Shading::e_lattice_gouraud_shading)
    m_flag_bits = GetBitCount(dict, SDF::e_BitsPerFlag);
  // Must come before ReadFunctions, which takes the range of t from the first component.
  ReadDecodeArray();
  if (SDF::Obj* const functions = dict.FindObj(SDF::e_Function)) ReadFunctions(*functions);
  const std::size_t comps = m_components.size();
  if (m_indexed || (mp_color_table && HasPatches(shading)))
    FLX_CHECK(comps==1, "Invalid parameter in type " + GetTypeNumber() + " shading");
}

// The messages for free-form meshes serve lattices too.
std::string MeshReader::GetTypeNumber() const {
  return std::to_string(HasPatches(m_shading) ? m_shading.GetType() + 1 : 4);
}

void MeshReader::ReadDecodeArray() {
  const char* const message =
      m_shading.GetType() == Shading::e_coons_shading ? "Bad Decode Array" : "Bad Decode array";
  const SDF::Obj* const dec = m_shading.GetSDFObj()->Get(SDF::e_Decode).Value();
  const std::size_t dec_sz = dec->Size();
  FLX_CHECK(dec->IsArray() && dec_sz>=6, message);
  const auto get_range = [&](std::size_t pair, unsigned bits) {
    const double min = dec->GetAt(2 * pair)->GetNumber(), max = dec->GetAt(2 * pair + 1)->GetNumber();
    // Also refuses limits that are finite but whose difference overflows.
    FLX_CHECK(std::isfinite(max - min), message);
    // The largest sample maps to max: with 8 bits and a range from 0 to 1 the factor is 1/255, and
    // sample 255 gives 1.
    return Range{min, max, (max - min) / (std::ldexp(1.0, static_cast<int>(bits)) - 1)};
  };
  m_x = get_range(0, m_coordinate_bits);
  m_y = get_range(1, m_coordinate_bits);
  // The first two pairs belong to x and y. At least 6 numbers were required, so there is at least
  // one component; 10 numbers give three.
  for (std::size_t i = 0; i < std::min(dec_sz / 2 - 2, s_max_component_pairs); ++i)
    m_components.push_back(get_range(2 + i, m_component_bits));
}

void MeshReader::ReadFunctions(SDF::Obj& entry) {
  const bool indexed_color = m_indexed;
  FLX_CHECK(!indexed_color, "Indexed color space is not allowed if evaluation function is present");
  const std::string message = "Bad Function entry in Type " + GetTypeNumber() + " shading";
  if (entry.IsArray()) {
    for (std::size_t i = 0; i < entry.Size(); ++i) {
      const Function funct(entry.GetAt(i));
      // In an array, each function yields one component; a single function must yield them all.
      FLX_CHECK(funct.GetInputCardinality() == 1 && funct.GetOutputCardinality() == 1, message);
    }
  } else {
    const Function funct(&entry);
    const ColorSpace& cs = m_shading.GetColorSpace();
    FLX_CHECK(funct.GetInputCardinality() == 1 && funct.GetOutputCardinality() == cs.GetComponentNum(), message);
  }
  m_functions = ShadingFunctions(&entry, m_comp_num);

  MeshColorTable table{m_components[0].min, m_components[0].max, std::vector<ColorPt>(MeshColorTable::size)};
  for (int i = 0; i < MeshColorTable::size; ++i) {
    // Dividing by size - 1 puts the first entry exactly at t_first and the last exactly at t_last.
    const double t = std::lerp(table.t_first, table.t_last, i / (MeshColorTable::size - 1.0));
    m_functions.Eval({&t, 1}, table.colors[i]);
  }
  mp_color_table = std::make_shared<const MeshColorTable>(std::move(table));
}

std::size_t MeshReader::GetRecordSize(int point_count, int color_count) const {
  const std::size_t color_bits = m_components.size() * m_component_bits;
  // Rounds up to whole bytes: 2 flag bits, two 16-bit coordinates and three 8-bit components make
  // 58 bits, which take 8 bytes.
  return (m_flag_bits + std::size_t{2} * m_coordinate_bits * point_count + color_bits * color_count + 7) / 8;
}

std::size_t MeshReader::Load(std::size_t record_size, std::size_t memory_size) {
  // A whole number of records, each counted with its memory and twice its stream bytes. With
  // 8-byte records and a memory_size of 184 that allows 2097152 records, or 16 MiB of data.
  const std::size_t max_size = s_max_memory / (memory_size + 2 * record_size) * record_size;
  const std::unique_ptr<Filters::Filter> data = m_shading.GetSDFObj()->GetDecodedStream();
  while (m_bytes.size() < max_size && data->Size() != 0) {
    const std::size_t count = std::min<std::size_t>(data->Size(), max_size - m_bytes.size());
    m_bytes.insert(m_bytes.end(), data->Begin(), data->Begin() + count);
    data->Consume(count);
  }
  // Noted before the padding is added, so that the zeros never count as data. They let ReadBits
  // fetch its five bytes even at the last sample.
  m_size = m_bytes.size();
  m_bytes.resize(m_size + s_bytes_per_read);
  return m_size / record_size;
}

std::size_t MeshReader::StartRecord() {
  // A position already on a byte boundary stays: 58 becomes 64, and 64 remains 64.
  m_bit_position = (m_bit_position + 7) / 8 * 8;
  return m_size - m_bit_position / 8;
}

std::uint32_t MeshReader::ReadBits(unsigned count) {
  const std::uint8_t* const bytes = &m_bytes[m_bit_position / 8];
  std::uint64_t bits = 0;
  // Collects the bytes from the top of the word down; the shifts then drop the bits already read
  // and those behind the sample. For 8 bits at position 12, that leaves the low half of byte 1 and
  // the high half of byte 2. The count must be from 1 to 32, as a shift by 64 is undefined.
  for (std::size_t i = 0; i < s_bytes_per_read; ++i) bits |= std::uint64_t{bytes[i]} << (56 - 8 * i);
  bits <<= m_bit_position % 8;
  m_bit_position += count;
  return static_cast<std::uint32_t>(bits >> (64 - count));
}

Common::Point MeshReader::ReadPoint() {
  const double x = m_x.Decode(ReadBits(m_coordinate_bits));
  return {x, m_y.Decode(ReadBits(m_coordinate_bits))};
}

void MeshReader::ReadColor(ColorPt& color, double& t) {
  double values[s_max_component_pairs];
  const int count = static_cast<int>(m_components.size());
  // Reads every component, even those not used below, so that the position ends up behind the
  // colour.
  for (int i = 0; i < count; ++i) values[i] = m_components[i].Decode(ReadBits(m_component_bits));
  color.SetColorantNum(m_comp_num);
  if (mp_color_table) {
    t = values[0];
    // Evaluated at the exact t, not looked up in the table.
    m_functions.Eval({&t, 1}, color);
  } else if (m_indexed) {
    const ColorSpace& space = m_shading.GetColorSpace();
    // The factor's rounding must not turn an index into the one before.
    const double index = Common::Clip(values[0] + 1e-9, 0, std::clamp(space.GetHighVal(), 0, 255));
    // The cast drops the fraction, so a decoded 2.9999999999 still selects index 3 thanks to the
    // small addition.
    space.GetBaseColor(static_cast<std::uint8_t>(index), color);
  } else {
    // Components that the Decode array doesn't describe become 0, and surplus ones are ignored.
    for (int i = 0; i < m_comp_num; ++i) color[i] = i < count ? values[i] : 0;
  }
}

}  // namespace flx::PDF::Shd
