/*
 * Input filters that pull bytes from an attached source, encipher or decipher them in place in a
 * buffer of 1024 bytes, and return from Process how many are ready, with 0 at the end. They share
 * ReadSource, which fills the buffer as far as the source allows. The AES filters also carry the
 * IV and their end state from call to call, so one filter serves one pass over one stream.
 */
#include "SDF/Security/CipherFilters.h"

#include <algorithm>
#include <cassert>
#include <utility>

#include "Platform/Random.h"

namespace flx::Filters {
namespace {

constexpr std::size_t s_buffer_size = 1024, s_block_size = 16;

}  // namespace

CipherFilter::CipherFilter(std::unique_ptr<Filter> source)
    : BufFilter(std::move(source), s_buffer_size, true) {}

std::uint64_t CipherFilter::SetStreamLength(std::uint64_t length) {
  return GetAttachedFilter()->SetStreamLength(length);
}

std::size_t CipherFilter::ReadSource(std::uint8_t* bytes, std::size_t length) {
  Filter& source = *GetAttachedFilter();
  std::size_t read = 0;
  // The source offers only what it has buffered, so one request can take several rounds. An offer
  // of nothing ends the data.
  while (read < length) {
    const std::size_t taken = std::min<std::uint64_t>(source.Size(), length - read);
    if (taken == 0) break;
    std::copy_n(source.Begin(), taken, bytes + read);
    source.Consume(taken);
    read += taken;
  }
  return read;
}

CryptoFilter::CryptoFilter(std::unique_ptr<Filter> source, std::span<const std::uint8_t> key)
    : CipherFilter(std::move(source)), m_cipher(key.data(), key.size()) {}

std::uint64_t CryptoFilter::Process() {
  const std::size_t size = ReadSource(mp_buf_begin, s_buffer_size);
  m_cipher.Process(mp_buf_begin, mp_buf_begin, size);
  return size;
}

AESEncryptFilter::AESEncryptFilter(std::unique_ptr<Filter> source, std::span<const std::uint8_t> key)
    : CipherFilter(std::move(source)) {
  assert(key.size() == 16 || key.size() == 32);
  (key.size() == 32 ? Common::AESExpandEncryptKey256 : Common::AESExpandEncryptKey128)(key.data(), m_cipher);
}

std::uint64_t AESEncryptFilter::Process() {
  if (m_finished) return 0;
  std::uint8_t* data = mp_buf_begin;
  if (!m_iv_written) {
    Platform::FillRandom(m_iv);
    // The IV goes out unciphered in front of the data and is copied before the cipher works with
    // m_iv.
    data = std::copy_n(m_iv, s_block_size, data);
    m_iv_written = true;
  }
  // The padding needs up to a block.
  const std::size_t room = static_cast<std::size_t>(mp_buf_end - data) - s_block_size;
  std::size_t size = ReadSource(data, room);
  // A source that ends just as the room is full is caught by the second test. The room is 992
  // bytes in the first call and 1008 later, so calls before the last one encipher whole blocks.
  if (size < room || GetAttachedFilter()->Size() == 0) {
    m_finished = true;
    // From 1 to 16 bytes, never 0: 20 bytes of data get 12, and 32 get a full block of 16.
    const std::size_t padding = s_block_size - size % s_block_size;
    std::fill_n(data + size, padding, static_cast<std::uint8_t>(padding));
    size += padding;
  }
  Common::AESEncryptCBC(data, data, static_cast<std::int32_t>(size), m_iv, m_cipher);
  return static_cast<std::uint64_t>(data + size - mp_buf_begin);
}

AESDecryptFilter::AESDecryptFilter(std::unique_ptr<Filter> source, std::span<const std::uint8_t> key)
    : CipherFilter(std::move(source)) {
  assert(key.size() == 16 || key.size() == 32);
  (key.size() == 32 ? Common::AESExpandDecryptKey256 : Common::AESExpandDecryptKey128)(key.data(), m_cipher);
  // A source too short for an IV yields no data at all.
  m_finished = ReadSource(m_iv, s_block_size) < s_block_size;
}

std::uint64_t AESDecryptFilter::Process() {
  if (m_finished) return 0;
  std::uint8_t* data = mp_buf_begin;
  // This block is already deciphered. It moves to the front and new data go behind it, so it must
  // not pass through the cipher again.
  if (m_holds_block) data = std::copy_n(mp_buf_end - s_block_size, s_block_size, data);

  const std::size_t room = static_cast<std::size_t>(mp_buf_end - data);
  const std::size_t read = ReadSource(data, room);
  // A /Length that is too long by a line end is common. It leaves a few bytes behind the last block.
  const std::size_t whole = read - read % s_block_size;
  Common::AESDecryptCBC(data, data, static_cast<std::int32_t>(whole), m_iv, m_cipher);
  const auto size = static_cast<std::size_t>(data + whole - mp_buf_begin);
  // More data follow, so the last block can't be judged yet: of 1024 bytes, 1008 are returned.
  if (read == room && GetAttachedFilter()->Size() > 0) {
    m_holds_block = true;
    return size - s_block_size;
  }
  m_finished = true;
  if (size == 0) return 0;
  // The last byte tells the length of the padding. A value above 16 can't be one, so the data then
  // stay whole. The size is at least 16 here, so the subtraction can't wrap.
  const std::size_t padding = mp_buf_begin[size - 1];
  return padding <= s_block_size ? size - padding : size;
}

}  // namespace flx::Filters
