#pragma once
#include <atomic>
#include <cstdint>
#include <memory>

#include "SDF/Dict.h"

namespace flx::SDF {

// A dictionary with data. Answers all dictionary operations through its dictionary.
class Stream : public Container {
public:
  Type GetType() const override { return e_stream; }
  void Accept(ObjVisitor& visitor) override;
  std::size_t Size() const override { return mp_dict->Size(); }

  DictIterator DictBegin() const override { return mp_dict->DictBegin(); }
  DictIterator DictEnd() const override { return mp_dict->DictEnd(); }
  DictIterator Find(const Name& key) const override { return mp_dict->Find(key); }
  Obj* FindObj(const Name& key) const override { return mp_dict->FindObj(key); }
  DictIterator Get(const Name& key) const override { return mp_dict->Get(key); }
  DictIterator Put(const Name& key, Obj* value) override { return mp_dict->Put(key, value); }
  void Erase(DictIterator position) override { mp_dict->Erase(position); }
  void Erase(const Name& key) override { mp_dict->Erase(key); }
  using Container::Replace;
  void Replace(DictIterator position, Obj* value) override { mp_dict->Replace(position, value); }
  DictIterator Rename(const Name& old_key, const Name& new_key) override {
    return mp_dict->Rename(old_key, new_key);
  }
  DictIterator Rename(DictIterator position, const Name& new_key) override {
    return mp_dict->Rename(position, new_key);
  }

  bool IsStream() const override { return true; }
  using Container::GetDecodedStream;
  std::uint64_t GetRawStreamLength() const override = 0;
  std::unique_ptr<Filters::Filter> GetRawStream(bool decrypt) const override = 0;
  std::unique_ptr<Filters::Filter> GetDecodedStream(bool leave_last) const override = 0;

  Dict& GetDict() const { return *mp_dict; }
  // A key for caches: no other data of any stream ever have this number.
  std::uint64_t GetDataSerial() const { return m_data_serial; }

protected:
  explicit Stream(std::unique_ptr<Dict> dict) : mp_dict(std::move(dict)) {}
  void RenewDataSerial() { m_data_serial = ++s_last_data_serial; }

private:
  static inline std::atomic<std::uint64_t> s_last_data_serial = 0;

  const std::unique_ptr<Dict> mp_dict;
  std::uint64_t m_data_serial = ++s_last_data_serial;
};

}  // namespace flx::SDF
