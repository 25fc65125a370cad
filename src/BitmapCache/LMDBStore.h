#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "Common/Exception.h"
#include "Platform/CacheFiles.h"

struct MDB_env;
struct MDB_txn;

namespace flx::Common {

// The code is LMDB's or the system's, or -1 for contents that can't be trusted.
class LMDB_Exception : public Exception {
public:
  using Exception::Exception;
  const char* GetTypeName() const noexcept override { return "LMDB_Exception"; }
};

// Throws for every result but 0.
void CheckMDB(int result);
// For a record that doesn't parse, and a store that a process died in.
[[noreturn]] void ThrowDamagedStore(const char* condition);
bool IsDamagedStore(const Exception& failure);
bool IsMapFull(const Exception& failure);

// Records under text keys, in an LMDB environment that the processes of a user share. For contents that may
// be lost: nothing is synced, and files that look damaged are deleted. One thread at a time.
class LMDBStore {
public:
  // Writes, and keeps all other processes waiting. Aborts unless it was committed.
  class Transaction {
  public:
    explicit Transaction(LMDBStore& store);
    Transaction(const Transaction&) = delete;
    Transaction& operator=(const Transaction&) = delete;
    ~Transaction();

    void Commit();

  private:
    friend class LMDBStore;
    void Finish();

    std::unique_lock<Platform::LockFile> m_turn;
    // Null when finished.
    MDB_txn* mp_handle = nullptr;
  };

  struct PageCounts {
    std::uint64_t page_size;
    std::uint64_t used;
  };

  LMDBStore() = default;
  LMDBStore(const LMDBStore&) = delete;
  LMDBStore& operator=(const LMDBStore&) = delete;
  virtual ~LMDBStore();

  // Makes the directory if needed, and refuses one that others could use. SetMapSize must follow.
  void Open(const std::string& directory, bool delete_files);
  // Settles for less when that much can't be mapped, which costs the contents.
  void SetMapSize(std::uint64_t size);
  std::uint64_t GetMapSize() const { return m_map_size; }
  // All that needs the environment throws once it is closed.
  bool IsOpen() const { return mp_environment != nullptr; }
  void CloseAndDeleteFiles();

  // Empty for a missing record.
  std::string Get(const Transaction& transaction, const std::string& key) const;
  void Put(Transaction& transaction, const std::string& key, std::string_view value);
  // The size of the value that went; 0 for a missing record.
  std::uint64_t Delete(Transaction& transaction, const std::string& key);
  bool IsEmpty(const Transaction& transaction) const;

  // As of the last commit.
  PageCounts CountPages();
  std::uint64_t GetDataFileSize() const;

private:
  std::string_view Find(const Transaction& transaction, const std::string& key) const;
  MDB_txn* BeginHandle(unsigned flags);
  // Callers of these hold the guard.
  int OpenEnvironment();
  void DeleteEnvironment();

  MDB_env* mp_environment = nullptr;
  unsigned m_database = 0;
  std::string m_directory;
  std::uint64_t m_map_size = 0;
  // Held to open, write and delete, and marked during a transaction. Its file is never deleted.
  std::unique_ptr<Platform::LockFile> mp_guard;
};

}  // namespace flx::Common
