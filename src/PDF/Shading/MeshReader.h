#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "Common/Exception.h"
#include "PDF/Shading/GouraudMesh.h"
#include "PDF/Shading/ShadingFunctions.h"
#include "PDF/Shading/ShadingImpl.h"

namespace flx::PDF::Shd {

// The colour space of a mesh's vertices: the shading's, or the base of an Indexed one.
ColorSpace GetVertexColorSpace(const ColorSpace& shading_space);

// Reads the flags, points and colours that the stream of a mesh shading is made of.
class MeshReader {
public:
  // Checks the dictionary.
  explicit MeshReader(const ShadingImpl& shading);

  // The bytes of the stream that a vertex or patch takes.
  std::size_t GetRecordSize(int point_count, int color_count) const;
  // Decodes the stream, or as much of it as has records for the memory that one shading may take. Returns the
  // most records that there can be, given the fewest bytes that one has in the stream and its size once read.
  std::size_t Load(std::size_t record_size, std::size_t memory_size);
  // The memory of a colour, beyond that of the ColorPt itself.
  std::size_t GetColorHeapSize() const { return m_comp_num > 4 ? m_comp_num * sizeof(double) + 16 : 0; }

  // Goes to the next whole byte, where records start. Returns how many are left.
  std::size_t StartRecord();
  // The data must have what is read. A lattice has no flags, and reads 0.
  std::uint32_t ReadFlag() { return m_flag_bits != 0 ? ReadBits(m_flag_bits) : 0; }
  Common::Point ReadPoint();
  void ReadColor(ColorPt& color, double& t);
  // For data that end before anything is complete.
  static void RefuseShortData() { FLX_CHECK(false, "BitsPerSample per sample is not valid."); }

  const std::shared_ptr<const MeshColorTable>& GetColorTable() const { return mp_color_table; }

private:
  struct Range {
    double Decode(std::uint32_t sample) const { return sample * factor + min; }

    double min, max, factor;
  };

  void ReadDecodeArray();
  void ReadFunctions(SDF::Obj& entry);
  std::string GetTypeNumber() const;
  std::uint32_t ReadBits(unsigned count);

  const ShadingImpl& m_shading;
  const bool m_indexed;
  const int m_comp_num;
  unsigned m_coordinate_bits, m_component_bits, m_flag_bits = 0;
  Range m_x{}, m_y{};
  std::vector<Range> m_components;
  ShadingFunctions m_functions;
  std::shared_ptr<const MeshColorTable> mp_color_table;

  // With a few zeros behind the data.
  std::vector<std::uint8_t> m_bytes;
  std::size_t m_size = 0;
  std::size_t m_bit_position = 0;
};

// What a shading makes of its stream when that is first needed. A failure is kept too, or each tile of a page
// would decode the stream again.
template <class Value>
class ParsedOnce {
public:
  using Pointer = std::shared_ptr<const Value>;

  template <class Parse>
  Pointer Get(const Parse& parse) const {
    const std::lock_guard lock(m_mutex);
    if (m_failure) throw Common::Exception(*m_failure);
    try {
      if (!mp_value) mp_value = parse();
    } catch (const Common::BadAllocException&) {
      throw;
    } catch (const Common::Exception& failure) {
      m_failure.emplace(failure);
      throw;
    }
    return mp_value;
  }
  template <class Predicate>
  void ForgetIf(const Predicate& predicate) const {
    const std::lock_guard lock(m_mutex);
    if (mp_value && predicate(*mp_value)) mp_value.reset();
  }

private:
  mutable std::mutex m_mutex;
  mutable Pointer mp_value;
  mutable std::optional<Common::Exception> m_failure;
};

}  // namespace flx::PDF::Shd
