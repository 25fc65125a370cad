/*
 * Keeps records in an LMDB environment that processes can share, and starts afresh when its files
 * are damaged. Open comes first, then SetMapSize, which also opens the table that the record calls
 * use. A Transaction holds the guard file's lock and sets a mark in it until it ends. A mark found
 * once the lock is free thus tells of a writer that died midway: a new Transaction refuses to
 * start, and Open deletes the files. Failures travel as LMDB_Exception with LMDB's code, an errno
 * or s_damaged.
 */
#include "BitmapCache/LMDBStore.h"

#include <cerrno>
#include <cstdio>
#include <utility>

#include <lmdb.h>

#include "BitmapCache/LMDBInspection.h"
#include "Common/ScopeExit.h"
#include "Platform/File.h"

namespace flx::Common {

namespace {

// Differs from every errno, which is positive, and from LMDB's own codes, which lie near -30,800.
constexpr int s_damaged = -1;
constexpr const char* s_data_file = "/data.mdb";
constexpr const char* s_lock_file = "/lock.mdb";

// Keys are stored with their terminator.
MDB_val MakeKey(const std::string& key) { return {key.size() + 1, const_cast<char*>(key.c_str())}; }

// A file that isn't there counts as removed.
bool RemoveFile(const std::string& path) { return std::remove(path.c_str()) == 0 || errno == ENOENT; }

// LMDB would make a hole and write to it through a mapping, which kills the process when the disk is full.
int ReserveLockFile(const std::string& path) {
  constexpr std::uint64_t size_for_126_readers = 8192;
  const std::unique_ptr<Platform::File> file = Platform::File::Open(path, Platform::File::e_private);
  // A file that exists already is taken as it is. That's why one whose space couldn't be reserved
  // is removed below: the next call would accept it.
  if (!file) return errno == EEXIST ? 0 : errno;
  if (file->Reserve(size_for_126_readers)) return 0;
  RemoveFile(path);
  return ENOSPC;
}

}  // namespace

void CheckMDB(int result) {
  if (result != 0) throw LMDB_Exception("MDB op return != 0", 368, "BackingStore", "CheckMDB", "", result);
}

void ThrowDamagedStore(const char* condition) {
  throw LMDB_Exception(condition, 460, "BackingStore", "CheckMDB", "", s_damaged);
}

bool IsDamagedStore(const Exception& failure) {
  return dynamic_cast<const LMDB_Exception*>(&failure) && static_cast<int>(failure.GetCode()) == s_damaged;
}

bool IsMapFull(const Exception& failure) {
  return dynamic_cast<const LMDB_Exception*>(&failure) && static_cast<int>(failure.GetCode()) == MDB_MAP_FULL;
}

// --- Transactions

LMDBStore::Transaction::Transaction(LMDBStore& store) {
  if (!store.IsOpen()) CheckMDB(EINVAL);
  m_turn = std::unique_lock(*store.mp_guard);
  // Damage that the inspection missed may be what killed the last writer.
  if (store.mp_guard->IsMarked()) ThrowDamagedStore("mp_guard->IsMarked()");
  // If this throws, the lock is released with its member and no mark is left, as the mark is set
  // last.
  mp_handle = store.BeginHandle(0);
  store.mp_guard->SetMarked(true);
}

LMDBStore::Transaction::~Transaction() {
  // Null after Commit, which has already ended the transaction and given back the lock.
  if (!mp_handle) return;
  mdb_txn_abort(mp_handle);
  Finish();
}

void LMDBStore::Transaction::Commit() {
  // Also a commit that fails ends the transaction.
  const int result = mdb_txn_commit(mp_handle);
  // Comes before the check, so that a throw leaves no handle for the destructor to abort.
  Finish();
  CheckMDB(result);
}

void LMDBStore::Transaction::Finish() {
  mp_handle = nullptr;
  // Cleared while the lock is still held, or the next writer would take the mark for a crash.
  m_turn.mutex()->SetMarked(false);
  m_turn.unlock();
}

MDB_txn* LMDBStore::BeginHandle(unsigned flags) {
  MDB_txn* handle = nullptr;
  int result = mdb_txn_begin(mp_environment, nullptr, flags, &handle);
  while (result == MDB_MAP_RESIZED) {
    // A process with a larger map has written beyond ours.
    CheckMDB(mdb_env_set_mapsize(mp_environment, 0));
    result = mdb_txn_begin(mp_environment, nullptr, flags, &handle);
  }
  CheckMDB(result);
  return handle;
}

// --- The environment

LMDBStore::~LMDBStore() { mdb_env_close(mp_environment); }

void LMDBStore::Open(const std::string& directory, bool delete_files) {
  m_directory = directory;
  if (!Platform::MakePrivateDirectory(directory)) CheckMDB(errno);
  mp_guard = Platform::LockFile::Open(directory + "/guard.flx");
  if (!mp_guard) CheckMDB(errno);

  // Held to the end, so that no transaction writes while the files are inspected, deleted or
  // opened.
  const std::lock_guard turn(*mp_guard);
  if (delete_files || mp_guard->IsMarked() || (GetDataFileSize() > 0 && !IsEnvironmentSound(directory)))
    DeleteEnvironment();
  if (OpenEnvironment() == 0) return;
  // Files that passed may still fail to open, so there's one more try with new ones. A second
  // failure is thrown.
  DeleteEnvironment();
  CheckMDB(OpenEnvironment());
}

int LMDBStore::OpenEnvironment() {
  if (const int error = ReserveLockFile(m_directory + s_lock_file)) return error;
  CheckMDB(mdb_env_create(&mp_environment));
  // Without MDB_NOTLS a thread couldn't count the free pages while it writes.
  int result = mdb_env_open(mp_environment, m_directory.c_str(), MDB_NOSYNC | MDB_NOTLS, 0600);
  // Readers that were killed would keep free pages from being used again.
  if (result == 0) result = mdb_reader_check(mp_environment, nullptr);
  // LMDB wants an environment closed even after a failed open. The null keeps the destructor from
  // closing it again.
  if (result != 0) mdb_env_close(std::exchange(mp_environment, nullptr));
  return result;
}

// A size that LMDB refuses is cut by a quarter each time, as in 1000, 750, 562, and the error is
// thrown when the tenth cut fails too. Each cut deletes the files, and with them all records.
void LMDBStore::SetMapSize(std::uint64_t size) {
  constexpr int max_retries = 10;
  m_map_size = size;
  for (int retries = 0; const int result = mdb_env_set_mapsize(mp_environment, m_map_size); ++retries) {
    if (retries == max_retries) CheckMDB(result);
    m_map_size = static_cast<std::uint64_t>(static_cast<double>(m_map_size) * 0.75);
    const std::lock_guard turn(*mp_guard);
    DeleteEnvironment();
    CheckMDB(OpenEnvironment());
  }
  // Other transactions may use the table's handle only after the one that opened it is committed.
  // The loop has released the guard by now, so the transaction can take it.
  Transaction transaction(*this);
  CheckMDB(mdb_dbi_open(transaction.mp_handle, nullptr, 0, &m_database));
  transaction.Commit();
}

void LMDBStore::CloseAndDeleteFiles() {
  if (!IsOpen()) return;
  const std::lock_guard turn(*mp_guard);
  DeleteEnvironment();
}

// The caller holds the guard. The mark goes only when both files are gone, so after a failed
// deletion of a marked store the next Open tries again.
void LMDBStore::DeleteEnvironment() {
  mdb_env_close(std::exchange(mp_environment, nullptr));
  if (RemoveFile(m_directory + s_lock_file) && RemoveFile(m_directory + s_data_file))
    mp_guard->SetMarked(false);
}

LMDBStore::PageCounts LMDBStore::CountPages() {
  if (!IsOpen()) CheckMDB(EINVAL);
  MDB_txn* const reader = BeginHandle(MDB_RDONLY);
  const ScopeExit end_reader([&] { mdb_txn_abort(reader); });
  const std::uint64_t free_pages = CountFreePages(reader);
  MDB_stat statistics;
  MDB_envinfo info;
  CheckMDB(mdb_env_stat(mp_environment, &statistics));
  CheckMDB(mdb_env_info(mp_environment, &info));
  return {statistics.ms_psize, info.me_last_pgno - free_pages};
}

std::uint64_t LMDBStore::GetDataFileSize() const {
  const auto file = Platform::File::Open(m_directory + s_data_file, Platform::File::e_read);
  return file ? file->Size() : 0;
}

// --- Records

std::string_view LMDBStore::Find(const Transaction& transaction, const std::string& key) const {
  // The result points into the map without a copy, and is good only until the transaction ends or
  // writes again. A missing key and an empty value both come out empty.
  MDB_val stored_key = MakeKey(key), value;
  const int result = mdb_get(transaction.mp_handle, m_database, &stored_key, &value);
  if (result == MDB_NOTFOUND) return {};
  CheckMDB(result);
  return {static_cast<const char*>(value.mv_data), value.mv_size};
}

std::string LMDBStore::Get(const Transaction& transaction, const std::string& key) const {
  // The copy may outlive the transaction.
  return std::string(Find(transaction, key));
}

void LMDBStore::Put(Transaction& transaction, const std::string& key, std::string_view value) {
  MDB_val stored_key = MakeKey(key), stored_value = {value.size(), const_cast<char*>(value.data())};
  CheckMDB(mdb_put(transaction.mp_handle, m_database, &stored_key, &stored_value, 0));
}

std::uint64_t LMDBStore::Delete(Transaction& transaction, const std::string& key) {
  // Read before the deletion, after which it couldn't be known. A missing key gives 0.
  const std::uint64_t size = Find(transaction, key).size();
  MDB_val stored_key = MakeKey(key);
  const int result = mdb_del(transaction.mp_handle, m_database, &stored_key, nullptr);
  // Another process may have been first.
  if (result != MDB_NOTFOUND) CheckMDB(result);
  return size;
}

bool LMDBStore::IsEmpty(const Transaction& transaction) const {
  MDB_stat statistics;
  CheckMDB(mdb_stat(transaction.mp_handle, m_database, &statistics));
  return statistics.ms_entries == 0;
}

}  // namespace flx::Common
