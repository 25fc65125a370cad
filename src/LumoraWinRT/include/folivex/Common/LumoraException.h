#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::Common {

// Tells what lies behind the code of a failure, as in LumoraException::New(exception.GetHResult()).
class LumoraException : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Common.LumoraException";
    virtual Ref<LumoraException> New(HResult result) = 0;
  };
  // Never fails.
  static Ref<LumoraException> New(HResult result) { return Factory<Statics>().New(result); }

  // Whether the code stood for a failure of the kit itself, and is still known: the process keeps the latest
  // 65,536. For other codes there is only a message.
  virtual bool IsCoreException() = 0;
  virtual String GetMessage() = 0;
  // The condition that didn't hold, and where that was.
  virtual String GetCondition() = 0;
  virtual String GetFileName() = 0;
  virtual std::int32_t GetLineNumber() = 0;
  virtual String GetFunction() = 0;
  virtual std::int32_t GetErrorCode() = 0;
  // All of that, but for the code.
  virtual String ToString() = 0;
};

}  // namespace folivex::Common
