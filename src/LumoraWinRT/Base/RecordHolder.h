#pragma once
#include <type_traits>

#include "LumoraWinRT/Base/Holder.h"

namespace folivex::Internal {

// For a struct whose members an app gets and sets one by one.
template <class Interface, class Record, Kind kind = Kind::e_value>
class RecordHolder : public Holder<Interface, Record, kind> {
public:
  using RecordHolder::Holder::Holder;

protected:
  template <class T>
  T GetMember(T Record::*member) {
    return this->Call([=](const Record& record) { return record.*member; });
  }
  template <class T>
  void SetMember(T Record::*member, std::type_identity_t<T> value) {
    this->Call([=](Record& record) { record.*member = value; });
  }
};

}  // namespace folivex::Internal
