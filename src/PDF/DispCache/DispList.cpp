/*
 * Describes the records of a display list in one row for each keyword, and expands the rows at
 * compile time into two tables. One finds a record type by its code byte, for reading, and the
 * other by the slot of a scanned operator, for recording. Entries that no row fills keep keyword
 * 0, which FindRecordType tests because code 0 is in use.
 */
#include "PDF/DispCache/DispList.h"

#include <string_view>

namespace flx::PDF::DispList {

namespace {

constexpr struct Row {
  std::uint8_t code;
  std::string_view keyword;
  // n for a number, o for another object, * for any number of either.
  std::string_view operands;
} s_rows[] = {
    {0, "b", ""},         {1, "b*", ""},     {2, "B", ""},      {3, "B*", ""},      {4, "BDC", "oo"},
    {5, "BMC", "o"},      {6, "BT", ""},     {7, "Do", "o"},    {8, "DP", "oo"},    {9, "EMC", ""},
    {10, "ET", ""},       {11, "F", ""},     {11, "f", ""},     {12, "f*", ""},     {13, "MP", "o"},
    {14, "n", ""},        {15, "q", ""},     {16, "Q", ""},     {17, "s", ""},      {18, "S", ""},
    {19, "sh", "o"},      {20, "Td", "nn"},  {21, "TD", "nn"},  {22, "Tj", "o"},    {23, "TJ", "o"},
    {24, "T*", ""},       {25, "'", "o"},    {26, "\"", "nno"}, {27, "ID", "*"},    {28, "c", "nnnnnn"},
    {29, "cm", "nnnnnn"}, {30, "cs", "o"},   {31, "CS", "o"},   {32, "d", "on"},    {33, "d0", "nn"},
    {34, "d1", "nnnnnn"}, {35, "g", "n"},    {36, "gs", "o"},   {37, "G", "n"},     {38, "h", ""},
    {39, "i", "n"},       {40, "j", "n"},    {41, "J", "n"},    {42, "k", "nnnn"},  {43, "K", "nnnn"},
    {44, "l", "nn"},      {45, "m", "nn"},   {46, "M", "n"},    {47, "re", "nnnn"}, {48, "rg", "nnn"},
    {49, "ri", "o"},      {50, "RG", "nnn"}, {51, "sc", "*"},   {55, "scn", "*"},   {56, "SC", "*"},
    {59, "SCN", "*"},     {61, "Tc", "n"},   {62, "Tf", "on"},  {63, "TL", "n"},    {64, "Tm", "nnnnnn"},
    {65, "Tr", "n"},      {66, "Ts", "n"},   {67, "Tw", "n"},   {68, "Tz", "n"},    {69, "v", "nnnn"},
    {70, "w", "n"},       {71, "W", ""},     {72, "W*", ""},    {73, "y", "nnnn"},
};

template <std::size_t size, class GetIndex>
constexpr std::array<RecordType, size> MakeTable(GetIndex get_index) {
  std::array<RecordType, size> table{};
  for (const Row& row : s_rows) {
    RecordType type = {PackKeyword(row.keyword), row.code};
    // Operand i sets bit i if it is an object: "nno" gives 4, "on" gives 1, and "*" gives 0 with a
    // count instead. The length must match the operator's operand_count, which is how many
    // DispListFrame reads.
    for (std::size_t i = 0; i < row.operands.size(); ++i) type.ref_bits |= (row.operands[i] == 'o') << i;
    type.has_count = row.operands == "*";
    // A later row replaces an earlier one at the same index. F and f share code 11, so that code
    // is read back as f.
    table[get_index(type)] = type;
  }
  return table;
}

}  // namespace

constexpr std::array<RecordType, 256> s_types_by_code =
    MakeTable<256>([](const RecordType& type) { return type.code; });

constexpr std::array<RecordType, 1 << s_operator_slot_bits> s_types_by_operator =
    MakeTable<1 << s_operator_slot_bits>(
        [](const RecordType& type) { return GetOperatorSlot(type.keyword); });

}  // namespace flx::PDF::DispList
