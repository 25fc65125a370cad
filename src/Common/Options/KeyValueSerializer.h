#pragma once
#include <cstdint>
#include <memory>
#include <string_view>
#include <utility>

namespace flx {

// Takes keys with values, arrays and objects. Values without a key are the elements of an array. Every call
// but the last returns the serializer.
class KeyValueSerializerBase {
public:
  virtual ~KeyValueSerializerBase() = default;

  virtual KeyValueSerializerBase& PutChar(std::string_view key, char value) = 0;
  // The key is the number's decimal text.
  virtual KeyValueSerializerBase& PutIndexString(std::int32_t key, std::string_view value) = 0;
  virtual KeyValueSerializerBase& PutIndexInt(std::int32_t key, std::int32_t value) = 0;
  // As an array of two.
  virtual KeyValueSerializerBase& PutIntPair(std::string_view key,
                                             std::pair<std::int32_t, std::int32_t> value) = 0;
  virtual KeyValueSerializerBase& PutInt64(std::string_view key, std::int64_t value) = 0;
  virtual KeyValueSerializerBase& PutInt(std::string_view key, std::int32_t value) = 0;
  virtual KeyValueSerializerBase& PutUInt(std::string_view key, std::uint32_t value) = 0;
  virtual KeyValueSerializerBase& PutBool(std::string_view key, bool value) = 0;
  virtual KeyValueSerializerBase& PutCString(std::string_view key, const char* value) = 0;
  virtual KeyValueSerializerBase& PutUInt64(std::string_view key, std::uint64_t value) = 0;
  virtual KeyValueSerializerBase& PutString(std::string_view key, std::string_view value) = 0;
  virtual KeyValueSerializerBase& PutDouble(std::string_view key, double value) = 0;
  virtual KeyValueSerializerBase& BeginArray(std::string_view key) = 0;
  virtual KeyValueSerializerBase& EndArray() = 0;
  virtual KeyValueSerializerBase& BeginObject(std::string_view key) = 0;
  virtual KeyValueSerializerBase& EndObject() = 0;
  // Closes the root object. The text lasts until the next call.
  virtual std::string_view GetResult() = 0;
};

// Writes indented JSON. Always valid: bytes that are no UTF-8 become U+FFFD, and what is no number null.
class JsonSerializer final : public KeyValueSerializerBase {
public:
  // The root object opens at once, or else with the first key, so that the text may stay empty.
  explicit JsonSerializer(bool open_root = true);
  ~JsonSerializer() override;

  KeyValueSerializerBase& PutChar(std::string_view key, char value) override;
  KeyValueSerializerBase& PutIndexString(std::int32_t key, std::string_view value) override;
  KeyValueSerializerBase& PutIndexInt(std::int32_t key, std::int32_t value) override;
  KeyValueSerializerBase& PutIntPair(std::string_view key,
                                     std::pair<std::int32_t, std::int32_t> value) override;
  KeyValueSerializerBase& PutInt64(std::string_view key, std::int64_t value) override;
  KeyValueSerializerBase& PutInt(std::string_view key, std::int32_t value) override;
  KeyValueSerializerBase& PutUInt(std::string_view key, std::uint32_t value) override;
  KeyValueSerializerBase& PutBool(std::string_view key, bool value) override;
  KeyValueSerializerBase& PutCString(std::string_view key, const char* value) override;
  KeyValueSerializerBase& PutUInt64(std::string_view key, std::uint64_t value) override;
  KeyValueSerializerBase& PutString(std::string_view key, std::string_view value) override;
  KeyValueSerializerBase& PutDouble(std::string_view key, double value) override;
  KeyValueSerializerBase& BeginArray(std::string_view key) override;
  KeyValueSerializerBase& EndArray() override;
  KeyValueSerializerBase& BeginObject(std::string_view key) override;
  KeyValueSerializerBase& EndObject() override;
  // What is put afterwards stands in a second root object behind the first.
  std::string_view GetResult() override;

private:
  class Impl;
  std::unique_ptr<Impl> mp_impl;
};

// Discards everything.
class NullKeyValueSerializer final : public KeyValueSerializerBase {
public:
  KeyValueSerializerBase& PutChar(std::string_view, char) override { return *this; }
  KeyValueSerializerBase& PutIndexString(std::int32_t, std::string_view) override { return *this; }
  KeyValueSerializerBase& PutIndexInt(std::int32_t, std::int32_t) override { return *this; }
  KeyValueSerializerBase& PutIntPair(std::string_view, std::pair<std::int32_t, std::int32_t>) override {
    return *this;
  }
  KeyValueSerializerBase& PutInt64(std::string_view, std::int64_t) override { return *this; }
  KeyValueSerializerBase& PutInt(std::string_view, std::int32_t) override { return *this; }
  KeyValueSerializerBase& PutUInt(std::string_view, std::uint32_t) override { return *this; }
  KeyValueSerializerBase& PutBool(std::string_view, bool) override { return *this; }
  KeyValueSerializerBase& PutCString(std::string_view, const char*) override { return *this; }
  KeyValueSerializerBase& PutUInt64(std::string_view, std::uint64_t) override { return *this; }
  KeyValueSerializerBase& PutString(std::string_view, std::string_view) override { return *this; }
  KeyValueSerializerBase& PutDouble(std::string_view, double) override { return *this; }
  KeyValueSerializerBase& BeginArray(std::string_view) override { return *this; }
  KeyValueSerializerBase& EndArray() override { return *this; }
  KeyValueSerializerBase& BeginObject(std::string_view) override { return *this; }
  KeyValueSerializerBase& EndObject() override { return *this; }
  std::string_view GetResult() override { return {}; }
};

// Writes the parts of a colour 0xAARRGGBB as four numbers.
void SerializeColor(std::uint32_t color, KeyValueSerializerBase& serializer);

}  // namespace flx
