#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::SDF {

// Any object of a PDF file. A member that makes no sense for its kind fails.
class Obj : public virtual IClosable {
public:
  virtual bool IsNumber() = 0;
  virtual double GetNumber() = 0;
  virtual bool IsArray() = 0;
  virtual Ref<Obj> GetAt(std::uint32_t index) = 0;

  // Of a dictionary or stream. Null when the key is missing.
  virtual Ref<Obj> FindObj(const String& key) = 0;
  virtual Ref<Obj> PutNumber(const String& key, double value) = 0;
  virtual void Erase(const String& key) = 0;
};

}  // namespace folivex::SDF
