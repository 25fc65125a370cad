#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

#include "SDF/Read/Parser.h"

namespace flx::SDF {

// Reads the objects of a file that may be damaged. What breaks the rules costs an object as little as can be;
// all else is left to the parser.
class MendingParser : public Parser {
public:
  using Parser::Parser;

protected:
  // Goes behind a header in which one of three words has a wrong byte. False when there is none.
  bool SkipDamagedHeader(std::uint64_t offset, std::uint32_t obj_num, std::uint16_t gen_num);

  // The next three read an object onto an empty stack. Then HasLostPart() tells whether a part of it is lost.

  // Whoever loads an object wants all of it. A scan wants to find the next one too, so it stops at a keyword
  // that ends an array or dictionary in place of the closing sign.
  enum class Purpose { e_load, e_scan };
  struct Body {
    std::uint64_t begin;
    // For a scan: where the keyword stands, and the last two objects before it. Without an "endobj" they are
    // the header of the next object.
    std::uint64_t end, last_two;
    // Whether a keyword ended an array or dictionary.
    bool is_open;
    // Whether the last object ends its line. Only known while PDF/A is checked.
    bool ends_line;
  };
  // What stands between an object's header and the keyword behind it, which is the token then. That is one
  // object, or more in a damaged file. A dictionary may have lost its "<<" or half of it, and "stream" may
  // have one wrong byte.
  Body ReadBody(Purpose purpose);
  // The dictionary of a trailer, which may be damaged in the same way. False when there is none.
  bool ReadTrailerDict();
  // An object of an object stream. False when there is none.
  bool ReadMember();
  bool HasLostPart() const { return m_has_lost_part; }

  // What an "R" in the object stands for. The number isn't 0.
  virtual OwnedValue MakeReference(std::uint32_t obj_num, double generation) = 0;

private:
  struct Reference {
    double obj_num, generation;
  };

  bool ContainerOperator(std::string_view keyword) final;
  void PushWrongNumber(double beginning) final;
  bool LexHexString() final;
  bool LexPairs() final;

  void BeginObj();
  Body ReadBodyObjs(Purpose purpose);
  bool GetBodyObj();
  bool GetUnopenedDict();
  bool SkipDamagedStreamKeyword();
  bool HasLeftovers() const;
  bool HasNumbersOfReference();
  std::optional<Reference> TakeReference(std::string_view keyword);
  bool SkipWord(std::string_view keyword);
  bool IsInArray() const { return GetContainer() && GetContainer()->is_array; }
  bool IsBracketStray();
  void MendPairs();
  void PushNull();

  bool m_has_lost_part = false;
  // Whether only ">>" closes a dictionary, and not half of it.
  bool m_skips_single_signs = false;
  // Where the first keyword stands that ended an array or dictionary.
  std::optional<std::uint64_t> m_end_of_open_container;
};

}  // namespace flx::SDF
