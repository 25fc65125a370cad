/*
 * Reads a whole LMDB environment to tell whether it is intact. IsEnvironmentSound runs
 * InspectEnvironment in a child process, so a crash there ends only the child. Both tables are
 * walked record by record and each record is looked up again, then the lists of free pages are
 * checked for strays and duplicates. At last the pages in use and the free ones must add up to
 * what LMDB gives as the file's extent.
 */
#include "BitmapCache/LMDBInspection.h"

#include <csignal>
#include <cstring>
#include <unordered_set>

#include <lmdb.h>

#include "Common/ScopeExit.h"
#include "Platform/IsolatedCall.h"

namespace flx::Common {

namespace {

// Each value of this database is a count and that many page numbers.
constexpr MDB_dbi s_free_pages = 0;
// An LMDB file starts with two meta pages, so a list of free pages can't rightly name page 0 or 1.
constexpr std::size_t s_meta_pages = 2;

// Values aren't aligned.
std::size_t GetWord(const MDB_val& value, std::size_t index) {
  std::size_t word;
  std::memcpy(&word, static_cast<const char*>(value.mv_data) + index * sizeof word, sizeof word);
  return word;
}

// True when the walk reached the end and `visit` accepted every record.
template <class Visit>
bool ForEachRecord(MDB_txn* reader, MDB_dbi database, Visit visit) {
  MDB_cursor* cursor;
  if (mdb_cursor_open(reader, database, &cursor) != 0) return false;
  const ScopeExit close_cursor([&] { mdb_cursor_close(cursor); });
  MDB_val key, value;
  int result;
  while ((result = mdb_cursor_get(cursor, &key, &value, MDB_NEXT)) == 0)
    if (!visit(key, value)) return false;
  return result == MDB_NOTFOUND;
}

// Adds the pages that the database takes.
bool IsDatabaseSound(MDB_txn* reader, MDB_dbi database, std::size_t& page_count) {
  std::size_t record_count = 0;
  const auto is_found_again = [&](MDB_val& key, const MDB_val& value) {
    ++record_count;
    // Reads the last byte, so that a value running past the end of the file faults here, in the
    // child. The volatile keeps the read from being dropped.
    if (value.mv_size > 0)
      static_cast<void>(+static_cast<const volatile char*>(value.mv_data)[value.mv_size - 1]);
    // mdb_get refuses the table of free pages.
    MDB_cursor* cursor;
    if (mdb_cursor_open(reader, database, &cursor) != 0) return false;
    MDB_val found;
    // A search down the tree must land on the very record that the walk came by, so addresses are
    // compared, not contents.
    const bool is_found =
        mdb_cursor_get(cursor, &key, &found, MDB_SET) == 0 && found.mv_data == value.mv_data;
    mdb_cursor_close(cursor);
    return is_found;
  };
  MDB_stat statistics;
  if (!ForEachRecord(reader, database, is_found_again) || mdb_stat(reader, database, &statistics) != 0)
    return false;
  page_count += statistics.ms_branch_pages + statistics.ms_leaf_pages + statistics.ms_overflow_pages;
  return record_count == statistics.ms_entries;
}

bool AreFreePagesSound(MDB_txn* reader, std::size_t last_page) {
  std::unordered_set<std::size_t> pages;
  return ForEachRecord(reader, s_free_pages, [&](const MDB_val&, const MDB_val& list) {
    const std::size_t word_count = list.mv_size / sizeof(std::size_t);
    // The count comes first, so a list of 3 pages needs 4 words. Without this check the loop could
    // read beyond the value.
    if (word_count == 0 || GetWord(list, 0) >= word_count) return false;
    for (std::size_t i = GetWord(list, 0); i > 0; --i) {
      const std::size_t page = GetWord(list, i);
      // A page listed twice could be given to two owners.
      if (page < s_meta_pages || page > last_page || !pages.insert(page).second) return false;
    }
    return true;
  });
}

// Leaves the cleaning up to the end of its process.
bool InspectEnvironment(const std::string& directory) {
  MDB_env* environment;
  MDB_txn* reader;
  MDB_dbi records;
  MDB_envinfo info;
  if (mdb_env_create(&environment) != 0 ||
      mdb_env_open(environment, directory.c_str(), MDB_RDONLY | MDB_NOLOCK, 0) != 0 ||
      mdb_txn_begin(environment, nullptr, MDB_RDONLY, &reader) != 0 ||
      mdb_dbi_open(reader, nullptr, 0, &records) != 0 || mdb_env_info(environment, &info) != 0)
    return false;
  // LMDB would print its failed assertions to the app's output.
  mdb_env_set_assert(environment, [](MDB_env*, const char*) { std::raise(SIGKILL); });
  std::size_t page_count = s_meta_pages;
  // CountFreePages doesn't check the lists it reads, so AreFreePagesSound goes before it. Page
  // numbers start at 0: with 9 as the last, 2 meta pages, 5 in use and 3 free make up the 10.
  return IsDatabaseSound(reader, s_free_pages, page_count) && IsDatabaseSound(reader, records, page_count) &&
         AreFreePagesSound(reader, info.me_last_pgno) &&
         page_count + CountFreePages(reader) == info.me_last_pgno + 1;
}

}  // namespace

std::uint64_t CountFreePages(MDB_txn* reader) {
  std::uint64_t count = 0;
  ForEachRecord(reader, s_free_pages, [&](const MDB_val&, const MDB_val& list) {
    count += GetWord(list, 0);
    return true;
  });
  return count;
}

bool IsEnvironmentSound(const std::string& directory) {
  // Damage may also send the walk round in circles, hence a limit.
  constexpr unsigned max_seconds = 2;
  return Platform::RunInChildProcess([&] { return InspectEnvironment(directory); }, max_seconds);
}

}  // namespace flx::Common
