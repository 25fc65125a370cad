/*
 * Measures two costs of encrypted documents: the throughput of AES-256 decryption in CBC mode, and
 * the time of one password check.
 */
#include <benchmark/benchmark.h>

#include <array>
#include <cstdint>
#include <vector>

#include "Common/Crypto/AES.h"
#include "SDF/Security/PasswordKeys.h"

namespace flx::SDF {
namespace {

void DecryptAES256(benchmark::State& state) {
  constexpr std::int32_t size = 256 << 20;
  std::vector<std::uint8_t> data(size);
  const FileKey key{1, 2, 3};
  Common::AESContext context;
  Common::AESExpandDecryptKey256(key.data(), context);
  std::array<std::uint8_t, 16> iv{};
  // Decrypts in place, so later iterations work on the output of earlier ones. The key is expanded
  // once, outside the timing.
  for (auto _ : state) Common::AESDecryptCBC(data.data(), data.data(), size, iv.data(), context);
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations()) * size);
}
BENCHMARK(DecryptAES256)->Unit(benchmark::kMillisecond);

// What a user waits for after each password, and somebody who guesses it too.
void CheckPassword(benchmark::State& state) {
  PasswordEntries entries;
  FileKey key;
  // The entries are made once for the user password that the loop then checks, so it measures the
  // case of a matching password.
  MakeAESV3Entries({'u'}, {'o'}, entries, key);
  const ByteVector password = {'u'};
  for (auto _ : state) benchmark::DoNotOptimize(AuthenticateUserPassword(password, entries, 32, key));
  state.SetItemsProcessed(static_cast<std::int64_t>(state.iterations()));
}
BENCHMARK(CheckPassword);

}  // namespace
}  // namespace flx::SDF
