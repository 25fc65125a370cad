#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>

namespace folivex::SDF {
class Obj;
}

namespace folivex::PDF {

// A date and time as PDF files have them. The values aren't checked.
//
// One that was read from a document remembers the string it came from. Changes reach that string with Update.
class Date : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Date";
    virtual Ref<Date> New() = 0;
    virtual Ref<Date> New(const Ref<SDF::Obj>& date_string) = 0;
    virtual Ref<Date> New(std::uint16_t year, std::uint8_t month, std::uint8_t day, std::uint8_t hour,
                          std::uint8_t minute, std::uint8_t second) = 0;
    virtual Ref<Date> New(const Ref<Date>& other) = 0;
  };
  static Ref<Date> New(const auto&... args) { return Factory<Statics>().New(args...); }

  // Takes the other's string too.
  virtual void Assign(const Ref<Date>& other) = 0;
  // Reads a string, and remembers it. One without a year gives the current time, and null changes nothing.
  virtual void Attach(const Ref<SDF::Obj>& date_string) = 0;
  // Writes into the string that it remembers. False when there is none, or when that is gone.
  virtual bool Update() = 0;
  // The same for another string, to remember from now on. Null stands for the old one.
  virtual bool Update(const Ref<SDF::Obj>& date_string) = 0;
  // In universal time.
  virtual void SetCurrentTime() = 0;

  virtual std::uint16_t GetYear() = 0;
  virtual void SetYear(std::uint16_t year) = 0;
  virtual std::uint8_t GetMonth() = 0;
  virtual void SetMonth(std::uint8_t month) = 0;
  virtual std::uint8_t GetDay() = 0;
  virtual void SetDay(std::uint8_t day) = 0;
  virtual std::uint8_t GetHour() = 0;
  virtual void SetHour(std::uint8_t hour) = 0;
  virtual std::uint8_t GetMinute() = 0;
  virtual void SetMinute(std::uint8_t minute) = 0;
  virtual std::uint8_t GetSecond() = 0;
  virtual void SetSecond(std::uint8_t second) = 0;
  // How the time lies to universal time: '+' later, '-' earlier, 'Z' the same, 0 unknown. The next two say by
  // how much.
  virtual std::uint8_t GetUTRelation() = 0;
  virtual void SetUTRelation(std::uint8_t relation) = 0;
  virtual std::uint8_t GetUTHour() = 0;
  virtual void SetUTHour(std::uint8_t hours) = 0;
  virtual std::uint8_t GetUTMinutes() = 0;
  virtual void SetUTMinutes(std::uint8_t minutes) = 0;
};

}  // namespace folivex::PDF
