/*
 * Generates the RC4 key stream and XORs it with the data. Init has to come before Process, which
 * then keeps permuting the table that Init shuffled.
 */
#include "Common/Crypto/RC4.h"

#include <cassert>
#include <utility>

namespace flx::Common {

void RC4::Init(const std::uint8_t* key, std::size_t key_length) {
  assert(key_length > 0);
  m_i = m_j = 0;
  for (int i = 0; i < 256; ++i) m_permutation[i] = static_cast<std::uint8_t>(i);
  std::uint8_t j = 0;
  for (std::size_t i = 0; i < 256; ++i) {
    // A short key repeats; the sum wraps at 256.
    j = static_cast<std::uint8_t>(j + m_permutation[i] + key[i % key_length]);
    std::swap(m_permutation[i], m_permutation[j]);
  }
}

void RC4::Process(const std::uint8_t* input, std::uint8_t* output, std::size_t length) {
  // Bytes may alias anything, so members would be stored and loaded again at every step.
  std::uint8_t i = m_i, j = m_j;
  for (std::size_t k = 0; k < length; ++k) {
    // The index wraps from 255 to 0 by itself, being a byte.
    const std::uint8_t first = m_permutation[++i];
    j = static_cast<std::uint8_t>(j + first);
    const std::uint8_t second = m_permutation[j];
    m_permutation[i] = second;
    m_permutation[j] = first;
    output[k] = input[k] ^ m_permutation[static_cast<std::uint8_t>(first + second)];
  }
  // Saved so that the next call goes on where this one stopped.
  m_i = i;
  m_j = j;
}

}  // namespace flx::Common
