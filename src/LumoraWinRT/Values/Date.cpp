/*
 * Exposes the core date, which can stand alone or be bound to a string object in a document.
 * Attach reads a date from such a string and binds to it, while Update writes the present fields
 * back. Field access goes through the member helpers of the base class, and the factories build
 * dates from nothing, from a string, from numbers or from another date.
 */
#include "SDF/Date.h"

#include <folivex/PDF/Date.h>
#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/Base/RecordHolder.h"

namespace folivex::Internal {

namespace {

class DateImpl final : public RecordHolder<PDF::Date, core::Date, Kind::e_bound> {
public:
  using RecordHolder::RecordHolder;
  void Assign(const Ref<PDF::Date>& other) override { CopyFrom(other); }
  void Attach(const Ref<SDF::Obj>& date_string) override {
    // A null string leaves both the fields and the binding as they were.
    if (!date_string) return Call([](const Core&) {});
    AttachTo(date_string, [](flx::SDF::Obj* string) { return Core(string); });
  }
  bool Update() override {
    // The order matters: the core date is written only after PinBinding has succeeded, and
    // otherwise the result is false.
    return Call([&](Core& date) { return PinBinding() && date.Update(); });
  }
  // Writes the present fields to the given string and binds the date to it. With null it falls
  // back to the string already bound.
  bool Update(const Ref<SDF::Obj>& date_string) override {
    if (!date_string) return Update();
    AttachTo(date_string, [&](flx::SDF::Obj* string) {
      // Works on a copy, so if the write throws the held date hasn't changed; the written copy
      // then becomes the new value.
      Core date = Of(*this);
      date.Update(string);
      return date;
    });
    return true;
  }
  void SetCurrentTime() override { Call(&Core::SetCurrentTime); }

  std::uint16_t GetYear() override { return GetMember(&Core::m_year); }
  void SetYear(std::uint16_t year) override { SetMember(&Core::m_year, year); }
  std::uint8_t GetMonth() override { return GetMember(&Core::m_month); }
  // Like the other setters, passes the number on without a range test here.
  void SetMonth(std::uint8_t month) override { SetMember(&Core::m_month, month); }
  std::uint8_t GetDay() override { return GetMember(&Core::m_day); }
  void SetDay(std::uint8_t day) override { SetMember(&Core::m_day, day); }
  std::uint8_t GetHour() override { return GetMember(&Core::m_hour); }
  void SetHour(std::uint8_t hour) override { SetMember(&Core::m_hour, hour); }
  std::uint8_t GetMinute() override { return GetMember(&Core::m_minute); }
  void SetMinute(std::uint8_t minute) override { SetMember(&Core::m_minute, minute); }
  std::uint8_t GetSecond() override { return GetMember(&Core::m_second); }
  void SetSecond(std::uint8_t second) override { SetMember(&Core::m_second, second); }
  // The core keeps this as a character and the interface as a byte, so '+' is seen by callers as
  // 43.
  std::uint8_t GetUTRelation() override { return static_cast<std::uint8_t>(GetMember(&Core::m_UT)); }
  void SetUTRelation(std::uint8_t relation) override { SetMember(&Core::m_UT, static_cast<char>(relation)); }
  std::uint8_t GetUTHour() override { return GetMember(&Core::m_UT_hour); }
  void SetUTHour(std::uint8_t hours) override { SetMember(&Core::m_UT_hour, hours); }
  std::uint8_t GetUTMinutes() override { return GetMember(&Core::m_UT_minutes); }
  void SetUTMinutes(std::uint8_t minutes) override { SetMember(&Core::m_UT_minutes, minutes); }
};

struct DateStatics final : PDF::Date::Statics {
  Ref<PDF::Date> New() override {
    return Guard([] { return core::Date(); });
  }
  Ref<PDF::Date> New(const Ref<SDF::Obj>& date_string) override {
    if (!date_string) return New();
    return Guard(date_string, [&] { return core::Date(Use(date_string)); });
  }
  Ref<PDF::Date> New(std::uint16_t year, std::uint8_t month, std::uint8_t day, std::uint8_t hour,
                     std::uint8_t minute, std::uint8_t second) override {
    return Guard([&] { return core::Date(year, month, day, hour, minute, second); });
  }
  Ref<PDF::Date> New(const Ref<PDF::Date>& other) override {
    // Goes through Assign, so copying by construction and by assignment follow the same rules.
    Ref<PDF::Date> copy = New();
    copy->Assign(other);
    return copy;
  }
};
Registration<DateStatics> date_registration;

}  // namespace

const core::Date& Use(const Ref<PDF::Date>& date) { return DateImpl::Of(*date); }
// Passes the date's string object along with the fields, so that the new holder is given the
// binding too.
Ref<PDF::Date> Wrap(const core::Date& date) { return Make<DateImpl>(date, date.GetSDFObj()); }

}  // namespace folivex::Internal
