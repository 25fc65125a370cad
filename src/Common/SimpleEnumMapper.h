#pragma once
#include <map>
#include <span>
#include <string_view>
#include <vector>

namespace flx {

// A member of an enumeration and its PDF name, which is never freed.
struct EnumName {
  int m_value;
  const char* mp_name;
};

// Translates between the values of one enumeration and their names.
class SimpleEnumMapperImpl {
public:
  // The first entry wins when a value or a name comes twice.
  void AddEntry(int value, const char* name);
  // To be called after the last entry.
  void Finalize();

  // The highest value, by custom the "Unknown" one, for a name that isn't there.
  int GetType(std::string_view name) const;
  // "Unknown" for a value that isn't there.
  const char* GetName(int value) const;

private:
  std::map<std::string_view, int> m_name2type;
  // Empty once the names are dense.
  std::map<int, const char*> m_type2name;
  // By value, when the values are 0, 1, 2 and so on.
  std::vector<const char*> m_dense_names;
};

// The names of an enumeration. Specialise it next to the enumeration, and its table can be looked up:
//   template <> std::span<const EnumName> EnumNames<LineEnding>();
template <class Enum>
std::span<const EnumName> EnumNames();

template <class Enum>
class SimpleEnumMapper {
public:
  static Enum GetType(std::string_view name) { return static_cast<Enum>(Mapper().GetType(name)); }
  static const char* GetName(Enum value) { return Mapper().GetName(static_cast<int>(value)); }

private:
  // Filled by the first lookup, whichever thread makes it; the others wait for it.
  static const SimpleEnumMapperImpl& Mapper() {
    static const SimpleEnumMapperImpl mapper = [] {
      SimpleEnumMapperImpl new_mapper;
      for (const EnumName& entry : EnumNames<Enum>()) new_mapper.AddEntry(entry.m_value, entry.mp_name);
      new_mapper.Finalize();
      return new_mapper;
    }();
    return mapper;
  }
};

}  // namespace flx
