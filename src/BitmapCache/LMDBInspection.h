#pragma once
#include <cstdint>
#include <string>

struct MDB_txn;

// What LMDB has no calls for.
namespace flx::Common {

// The transaction must be read-only.
std::uint64_t CountFreePages(MDB_txn* reader);

// LMDB trusts its file, and crashes on a damaged one at every start. So a child process reads all of it
// first. Nobody may write meanwhile.
bool IsEnvironmentSound(const std::string& directory);

}  // namespace flx::Common
