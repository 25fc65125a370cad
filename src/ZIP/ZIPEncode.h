#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "Common/Crypto/AES.h"
#include "Filters/Filter.h"
#include "Filters/FilterWriter.h"

struct z_stream_s;

namespace flx::Filters::zipencode {

// Writes a ZIP archive into the attached filter, which must be able to seek. What is written to this filter
// becomes the data of the entry that is open; hand the window of a FilterWriter back before the entry ends.
class ZIPEncode final : public BufFilter {
public:
  enum Method : std::uint16_t { e_stored = 0, e_deflated = 8 };

  // The level is that of zlib; -1 takes the default.
  explicit ZIPEncode(std::unique_ptr<Filter> output = nullptr, int level = -1);
  ~ZIPEncode() override;

  // These encrypt the data of the entries that follow, in a way that only our own viewers know. It deters,
  // but doesn't protect. Empty for none.
  void SetPassword(std::string password) { m_password = std::move(password); }
  void SetComment(std::string comment) { m_comment = std::move(comment); }

  // Ends the entry before. Deflate what may have 4 GiB or more: some readers can't tell where it ends if
  // stored.
  void BeginEntry(std::string name, Method method = e_deflated);
  // The output then holds all of it.
  void FinishEntry();
  // Takes the last entry back, open or not. The next one overwrites it.
  void DiscardEntry();
  // Writes the directory and flushes the whole chain. Where a discarded entry had reached further, it returns
  // the length to which the caller has to cut the output, else 0. Another archive may follow.
  std::uint64_t FinishArchive();

  const char* GetName() const override { return "ZIPEncode"; }
  const char* GetDecodeName() const override { return "ZIPDecode"; }
  std::uint64_t Process() override;
  // Only FinishEntry completes an entry.
  void Flush() override {}

private:
  struct Entry {
    std::string name;
    Method method = e_deflated;
    std::uint32_t dos_time = 0;
    std::uint32_t crc = 0;
    std::uint64_t size = 0;
    std::uint64_t compressed_size = 0;
    std::uint64_t offset = 0;
  };

  void StartOutput();
  void SeekOutput(std::uint64_t offset);
  void Write(std::span<const std::uint8_t> bytes);
  void StartCipher(const std::string& name);
  void Encode(bool is_last);
  void Deflate(std::span<std::uint8_t> data, bool is_last);
  void WriteData();
  void WriteLocalHeader(const Entry& entry);
  void WriteDirectoryEntry(const Entry& entry);

  std::string m_password;
  std::string m_comment;
  std::vector<Entry> m_entries;
  bool m_is_open = false;

  FilterWriter m_output;
  bool m_is_started = false;
  std::uint64_t m_offset = 0;
  std::uint64_t m_furthest_offset = 0;

  // The data of the open entry that aren't written yet. Most entries fit in, so that their header is written
  // once, with their sizes.
  std::vector<std::uint8_t> m_data;
  bool m_is_header_written = false;
  std::unique_ptr<z_stream_s> mp_zlib;
  Common::AESContext m_cipher;
  std::uint8_t m_chaining_block[16] = {};
};

}  // namespace flx::Filters::zipencode
