/*
 * Each getter checks the stored type tag before it reads the matching member, so a request for the
 * wrong type fails the check.
 */
#include <cmath>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/Options/KeyValuePair.h"

namespace flx {

std::string_view KeyValuePair::GetString() const {
  FLX_CHECK(m_val_type == kJsonString, "value must be a string");
  return m_string;
}

double KeyValuePair::GetDouble() const {
  FLX_CHECK(m_val_type == kJsonNumber, "value must be a double");
  return m_number;
}

std::uint32_t KeyValuePair::GetUInt() const {
  FLX_CHECK(m_val_type == kJsonNumber, "value must be a uint");
  // The fraction is dropped toward zero first, so 3.9 gives 3; a conversion that yields no value
  // gives 0.
  return static_cast<std::uint32_t>(Common::CheckedInteger<std::int64_t>(std::trunc(m_number)).value_or(0));
}

bool KeyValuePair::GetBool() const {
  FLX_CHECK(m_val_type == kJsonBool, "value must be a bool");
  return m_bool;
}

}  // namespace flx
