/*
 * Writes colours, borders, objects and lists as nested parts of a serializer's output. Each helper
 * closes what it opens, so calls can follow or nest in each other, and the caller's own object
 * stays open.
 */
#pragma once
#include "Common/Options/KeyValueSerializer.h"
#include "Layout/Base/Units.h"

// What the dumps of the layout engine's objects have in common.
namespace flx::Layout {

inline void PutColor(KeyValueSerializerBase& serializer, std::string_view key, ARGB color) {
  serializer.BeginObject(key);
  SerializeColor(color, serializer);
  serializer.EndObject();
}

// For borders, which have no keys.
inline void PutEmptyObject(KeyValueSerializerBase& serializer, std::string_view key) {
  serializer.BeginObject(key).EndObject();
}

inline void PutBorders(KeyValueSerializerBase& serializer) {
  for (const char* key : {"Border.left", "Border.up", "Border.right", "Border.down"}) {
    PutEmptyObject(serializer, key);
  }
}

template <class T>
void PutObject(KeyValueSerializerBase& serializer, std::string_view key, const T& object) {
  serializer.BeginObject(key);
  object.Serialize(serializer);
  serializer.EndObject();
}

// Elements get an empty key, since members of an array have no names. An empty list still writes
// its key, with an empty array.
template <class List>
void PutObjects(KeyValueSerializerBase& serializer, std::string_view key, const List& objects) {
  serializer.BeginArray(key);
  for (const auto& object : objects) PutObject(serializer, {}, object);
  serializer.EndArray();
}

}  // namespace flx::Layout
