/*
 * Turns calls with keys and values into JSON text through rapidjson's PrettyWriter. Values pass
 * through WriteKey, which opens a root object if none is open and writes the key, before they
 * reach the writer. GetResult ends one object only, the root, so nested arrays and objects must be
 * closed before it is called.
 */
#include "Common/Options/KeyValueSerializer.h"

#include <cmath>
#include <string>

#include <rapidjson/prettywriter.h>
#include <rapidjson/stringbuffer.h>

#include "Common/Text/ValidUTF8.h"

namespace flx {

class JsonSerializer::Impl {
public:
  explicit Impl(bool open_root) {
    if (open_root) OpenRoot();
  }

  // Makes the writer ready for a value.
  rapidjson::PrettyWriter<rapidjson::StringBuffer>& WriteKey(std::string_view key) {
    if (m_closed) OpenRoot();
    // An empty key stands for an array element and writes nothing. Otherwise the writer takes the
    // first string in an object as a name and the next value as its value, so keys can go through
    // WriteString too.
    if (!key.empty()) WriteString(key);
    return m_writer;
  }

  void WriteString(std::string_view text) {
    if (IsValidUTF8(text)) {
      m_writer.String(text.data(), static_cast<rapidjson::SizeType>(text.size()));
    } else {
      // The recursion counts on the converted text passing the check.
      WriteString(ToValidUTF8(text));
    }
  }

  std::string_view GetResult() {
    // A second call in a row finds the root closed and returns the same text.
    if (!m_closed) {
      m_writer.EndObject();
      m_closed = true;
    }
    return {m_buffer.GetString(), m_buffer.GetSize()};
  }

private:
  void OpenRoot() {
    // The writer refuses a second root, but not after a new start. The buffer keeps what is in it.
    m_writer.Reset(m_buffer);
    m_writer.StartObject();
    m_closed = false;
  }

  rapidjson::StringBuffer m_buffer;
  rapidjson::PrettyWriter<rapidjson::StringBuffer> m_writer{m_buffer};
  // True before the first root as well as after a finished one, so WriteKey opens a root in both
  // cases.
  bool m_closed = true;
};

JsonSerializer::JsonSerializer(bool open_root) : mp_impl(std::make_unique<Impl>(open_root)) {}
// Defined here because unique_ptr needs the complete Impl to delete it.
JsonSerializer::~JsonSerializer() = default;

KeyValueSerializerBase& JsonSerializer::PutChar(std::string_view key, char value) {
  // A char above 0x7F is no UTF-8 on its own, so WriteString replaces it.
  return PutString(key, {&value, 1});
}

KeyValueSerializerBase& JsonSerializer::PutIndexString(std::int32_t key, std::string_view value) {
  return PutString(std::to_string(key), value);
}

KeyValueSerializerBase& JsonSerializer::PutIndexInt(std::int32_t key, std::int32_t value) {
  return PutInt(std::to_string(key), value);
}

KeyValueSerializerBase& JsonSerializer::PutIntPair(std::string_view key,
                                                   std::pair<std::int32_t, std::int32_t> value) {
  // The empty keys make both numbers plain elements: 3 and 4 become an array of 3 and 4.
  return BeginArray(key).PutInt({}, value.first).PutInt({}, value.second).EndArray();
}

KeyValueSerializerBase& JsonSerializer::PutInt64(std::string_view key, std::int64_t value) {
  mp_impl->WriteKey(key).Int64(value);
  return *this;
}

KeyValueSerializerBase& JsonSerializer::PutInt(std::string_view key, std::int32_t value) {
  mp_impl->WriteKey(key).Int(value);
  return *this;
}

KeyValueSerializerBase& JsonSerializer::PutUInt(std::string_view key, std::uint32_t value) {
  mp_impl->WriteKey(key).Uint(value);
  return *this;
}

KeyValueSerializerBase& JsonSerializer::PutBool(std::string_view key, bool value) {
  mp_impl->WriteKey(key).Bool(value);
  return *this;
}

KeyValueSerializerBase& JsonSerializer::PutCString(std::string_view key, const char* value) {
  // The conversion to a string_view looks for the terminating zero, so the value must not be null.
  return PutString(key, value);
}

KeyValueSerializerBase& JsonSerializer::PutUInt64(std::string_view key, std::uint64_t value) {
  mp_impl->WriteKey(key).Uint64(value);
  return *this;
}

KeyValueSerializerBase& JsonSerializer::PutString(std::string_view key, std::string_view value) {
  mp_impl->WriteKey(key);
  // Goes through WriteString and not straight to the writer, so that values get the same UTF-8
  // check as keys.
  mp_impl->WriteString(value);
  return *this;
}

KeyValueSerializerBase& JsonSerializer::PutDouble(std::string_view key, double value) {
  auto& writer = mp_impl->WriteKey(key);
  // JSON has no infinity or NaN. By default the writer refuses them, which would leave a key
  // without a value.
  if (std::isfinite(value)) {
    writer.Double(value);
  } else {
    writer.Null();
  }
  return *this;
}

KeyValueSerializerBase& JsonSerializer::BeginArray(std::string_view key) {
  mp_impl->WriteKey(key).StartArray();
  return *this;
}

KeyValueSerializerBase& JsonSerializer::EndArray() {
  mp_impl->WriteKey({}).EndArray();
  return *this;
}

KeyValueSerializerBase& JsonSerializer::BeginObject(std::string_view key) {
  mp_impl->WriteKey(key).StartObject();
  return *this;
}

KeyValueSerializerBase& JsonSerializer::EndObject() {
  mp_impl->WriteKey({}).EndObject();
  return *this;
}

std::string_view JsonSerializer::GetResult() { return mp_impl->GetResult(); }

void SerializeColor(std::uint32_t color, KeyValueSerializerBase& serializer) {
  // 0x80FF4000 gives red 255, green 64, blue 0 and alpha 128. The numbers go into whatever object
  // is open, so a caller who wants them apart begins one first.
  serializer.PutUInt("Red", color >> 16 & 0xFF)
      .PutUInt("Green", color >> 8 & 0xFF)
      .PutUInt("Blue", color & 0xFF)
      .PutUInt("Alpha", color >> 24);
}

}  // namespace flx
