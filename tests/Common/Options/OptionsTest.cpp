/*
 * Checks the JSON writer, its silent counterpart, the colour helper and the typed reads of a
 * key-value pair. Put and Begin calls return the serializer, so they chain, and GetResult closes
 * the open root object before it returns the text. The pairs are filled by hand, with a type tag
 * and a number, to test conversions and the exceptions for a wrong type.
 */
#include <cmath>
#include <limits>

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Common/Options/KeyValuePair.h"
#include "Common/Options/KeyValueSerializer.h"

namespace flx {
namespace {

TEST(JsonSerializer, WritesIndentedJson) {
  JsonSerializer json;
  // Inside an array the key is left empty and no name is written.
  json.PutInt("a", 1).BeginArray("b").PutInt({}, 1).PutInt({}, 2).EndArray();
  // The index 7 becomes the key "7", since an object needs names.
  json.BeginObject("o").PutChar("c", 'x').PutCString("s", "a\"b").PutIndexInt(7, -7).EndObject();
  json.BeginObject("e").EndObject();
  EXPECT_EQ(json.GetResult(), R"({
    "a": 1,
    "b": [
        1,
        2
    ],
    "o": {
        "c": "x",
        "s": "a\"b",
        "7": -7
    },
    "e": {}
})");
}

TEST(JsonSerializer, WritesValues) {
  const struct {
    const char* expected;
    void (*put)(JsonSerializer&);
  } cases[] = {
      {"3,4",
       [](JsonSerializer& json) {
         json.PutIntPair("p", {3, 4});
       }},
      {"4294967295", [](JsonSerializer& json) { json.PutUInt("u", 4294967295u); }},
      {"18446744073709551615", [](JsonSerializer& json) { json.PutUInt64("u", ~std::uint64_t{0}); }},
      {"-9223372036854775808", [](JsonSerializer& json) { json.PutInt64("i", INT64_MIN); }},
      {"0.1", [](JsonSerializer& json) { json.PutDouble("d", 0.1); }},
      {"0.0", [](JsonSerializer& json) { json.PutDouble("d", 0); }},
      {"null", [](JsonSerializer& json) { json.PutDouble("d", std::nan("")); }},
      {"null", [](JsonSerializer& json) { json.PutDouble("d", std::numeric_limits<double>::infinity()); }},
      {"\"a\xEF\xBF\xBD\"", [](JsonSerializer& json) { json.PutString("s", "a\xE4"); }},
      {"\"b\"", [](JsonSerializer& json) { json.PutIndexString(3, "b"); }},
      {"true", [](JsonSerializer& json) { json.PutBool("t", true); }},
  };
  for (const auto& c : cases) {
    JsonSerializer json;
    c.put(json);
    std::string text(json.GetResult());
    // Removing white space and brackets turns a pair written as an array into plain "3,4", so one
    // comparison serves every case.
    std::erase_if(
        text, [](char character) { return std::isspace(character) || character == '[' || character == ']'; });
    // What follows the first colon is the value and the closing brace of the root.
    EXPECT_EQ(text.substr(text.find(':') + 1), std::string(c.expected) + "}");
  }
}

TEST(JsonSerializer, OpensRoots) {
  JsonSerializer json;
  EXPECT_EQ(json.GetResult(), "{}");
  // Asking twice must not close the root twice. A value put after the result opens a second root
  // behind the first.
  EXPECT_EQ(json.GetResult(), "{}");
  json.PutInt("a", 1);
  EXPECT_EQ(json.GetResult(), "{}{\n    \"a\": 1\n}");

  // With false, no root is opened until the first value arrives, so the text starts out empty.
  JsonSerializer late(false);
  EXPECT_EQ(late.GetResult(), "");
  late.PutInt("a", 1);
  EXPECT_EQ(late.GetResult(), "{\n    \"a\": 1\n}");
}

TEST(NullKeyValueSerializer, ReturnsNothing) {
  NullKeyValueSerializer serializer;
  serializer.PutInt("a", 1).BeginObject("b").EndObject();
  EXPECT_EQ(serializer.GetResult(), "");
}

TEST(SerializeColor, NamesTheParts) {
  JsonSerializer json;
  // The highest byte is alpha: 0x80 gives 128, then 0x10, 0x20 and 0x30 give red 16, green 32 and
  // blue 48. The parts go straight into the object that is open, here the root.
  SerializeColor(0x80102030, json);
  EXPECT_EQ(json.GetResult(),
            "{\n    \"Red\": 16,\n    \"Green\": 32,\n    \"Blue\": 48,\n    \"Alpha\": 128\n}");
}

TEST(KeyValuePair, GivesNumbersAsIntegers) {
  const struct {
    double number;
    std::uint32_t expected;
  } cases[] = {{2.9, 2}, {-1.5, 0xFFFFFFFF}, {4294967301.0, 5}, {1e300, 0}, {std::nan(""), 0}};
  for (const auto& c : cases) {
    KeyValuePair pair;
    pair.m_val_type = KeyValuePair::kJsonNumber;
    pair.m_number = c.number;
    EXPECT_EQ(pair.GetUInt(), c.expected) << c.number;
  }
}

TEST(KeyValuePair, RefusesOtherTypes) {
  KeyValuePair number;
  number.m_val_type = KeyValuePair::kJsonNumber;
  KeyValuePair text;
  text.m_val_type = KeyValuePair::kJsonString;
  // The condition is compared as text, so renaming m_val_type or a type constant in the checked
  // code also changes what is expected here.
  const struct {
    const char* message;
    const char* condition;
    void (*get)(const KeyValuePair&);
    const KeyValuePair& pair;
  } cases[] = {
      {"value must be a bool", "m_val_type == kJsonBool", [](const KeyValuePair& pair) { pair.GetBool(); },
       number},
      {"value must be a string", "m_val_type == kJsonString",
       [](const KeyValuePair& pair) { pair.GetString(); }, number},
      {"value must be a double", "m_val_type == kJsonNumber",
       [](const KeyValuePair& pair) { pair.GetDouble(); }, text},
      {"value must be a uint", "m_val_type == kJsonNumber", [](const KeyValuePair& pair) { pair.GetUInt(); },
       text},
  };
  for (const auto& c : cases) {
    try {
      c.get(c.pair);
      ADD_FAILURE() << c.message;
    } catch (const Common::Exception& exception) {
      EXPECT_EQ(exception.GetMessage(), c.message);
      EXPECT_EQ(exception.GetCondition(), c.condition);
    }
  }
}

}  // namespace
}  // namespace flx
