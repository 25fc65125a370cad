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
  // Empties the stack for the next object of the file.
  void BeginBody();
  // As GetObj(), for what stands between an object's header and the keyword behind it. A dictionary may have
  // lost its "<<" or half of it, and "stream" may have one wrong byte.
  bool GetBodyObj();
  // Whether a doubled ">" has closed the dictionary that was read before its last keys came. Then the stack
  // is empty, and the body must be read once more.
  bool BeginAgain();
  // Whether a part of the object is lost.
  bool HasLostPart() const { return m_has_lost_part; }
  // Whether something follows the object that should have belonged to it. The header of the next one doesn't.
  bool HasLeftovers() const;
  // Where a keyword stands that ended an array or dictionary in place of the closing sign.
  std::optional<std::uint64_t> GetEndOfOpenContainer() const { return m_end_of_open_container; }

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

  bool GetUnopenedDict();
  bool SkipDamagedStreamKeyword();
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
  std::optional<std::uint64_t> m_end_of_open_container;
};

}  // namespace flx::SDF
