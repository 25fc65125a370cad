#pragma once
#include <atomic>
#include <memory>

#include "Filters/Filter.h"
#include "Filters/IFallible.h"

struct z_stream_s;

namespace flx::Filters {

// The compression level used where a caller names none: 0 to 9, or -1 for zlib's own.
extern std::atomic<int> gl_default_compression_level;
// The default level, cut to what zlib accepts.
int DefaultCompressionLevel();

// Compresses what is written. The data are complete only after Flush, which ends them.
class FlateEncode final : public BufFilter {
public:
  // A negative level takes the default. Raw data have no zlib header and checksum.
  explicit FlateEncode(std::unique_ptr<Filter> attached, int level = -1, bool raw = false);
  ~FlateEncode() override;

  const char* GetName() const override { return "FlateEncode"; }
  const char* GetDecodeName() const override { return "FlateDecode"; }
  std::uint64_t Process() override;
  void Flush() override;
  // Begins other data, for the same output. Short data take less time to compress than a new encoder to set
  // up.
  void Restart();
  int GetLevel() const { return m_level; }
  bool IsRaw() const { return m_is_raw; }

private:
  void Open();
  void Deflate(int flush);

  const int m_level;
  const bool m_is_raw;
  // Takes a quarter of a megabyte, so only with the first data.
  std::unique_ptr<z_stream_s> mp_zlib;
  bool m_finished = false;
};

// Decompresses. Damaged or truncated data end after what could be decoded; only HasFailed tells of the
// damage.
class FlateDecode final : public BufFilter, public IFallible {
public:
  explicit FlateDecode(std::unique_ptr<Filter> attached, bool raw = false);
  ~FlateDecode() override;

  const char* GetName() const override { return "FlateDecode"; }
  bool HasFailed() const override { return m_has_failed; }
  bool IsCutOff() const override { return m_is_cut_off; }
  std::uint64_t Process() override;
  void Flush() override {}

private:
  std::unique_ptr<z_stream_s> mp_zlib;
  bool m_finished = false, m_has_failed = false, m_is_cut_off = false;
};

}  // namespace flx::Filters
