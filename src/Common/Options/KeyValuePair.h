#pragma once
#include <cstdint>
#include <string_view>

namespace flx {

// One option: its key and a value of some type. Texts and objects belong to the option set.
struct KeyValuePair {
  enum ValueType : std::uint32_t {
    kJsonNull = 0,
    kJsonBool = 1,
    kJsonObject = 3,
    kJsonArray = 4,
    kJsonString = 5,
    kJsonNumber = 6,
  };

  // Each throws when the value has another type.
  std::string_view GetString() const;
  double GetDouble() const;
  // Without the fraction. Only the low 32 bits of a number that is negative or too large.
  std::uint32_t GetUInt() const;
  bool GetBool() const;

  std::string_view m_key;
  ValueType m_val_type = kJsonNull;
  std::string_view m_string;
  double m_number = 0;
  bool m_bool = false;
  // The dictionary or array, as the option set knows it.
  void* mp_object = nullptr;
};

}  // namespace flx
