#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "Filters/FilterReader.h"
#include "SDF/Obj.h"
#include "SDF/PDFAErrors.h"

namespace flx::SDF {
class DocImpl;

// Also lets its user look at the bytes that are there already, and pass over them.
class WindowReader final : public Filters::FilterReader {
public:
  using FilterReader::FilterReader;
  const std::uint8_t* WindowBegin() const { return mp_cursor; }
  const std::uint8_t* WindowEnd() const { return mp_window_end; }
  std::size_t WindowOffset() const { return static_cast<std::size_t>(mp_cursor - mp_window_begin); }
  void MoveTo(const std::uint8_t* position) { mp_cursor += position - mp_cursor; }
};

// Reads PDF objects from a filter. They end on a stack; what is no object is left as the token.
//
// When it throws, the stack keeps what was read so far.
class Parser {
public:
  // The document may be null. The filter isn't owned.
  explicit Parser(DocImpl* doc);
  Parser(DocImpl* doc, Filters::Filter& input);
  virtual ~Parser();
  Parser(const Parser&) = delete;
  Parser& operator=(const Parser&) = delete;

  // Reads an object onto the stack. False when the next token begins none, as at the end of the data, or when
  // a keyword ended an array.
  bool GetObj();
  void NextToken();
  // The current token, followed by a NUL. Empty at the end of the data.
  std::string_view GetToken() const {
    return {reinterpret_cast<const char*>(m_token.data()), m_token.empty() ? 0 : m_token.size() - 1};
  }
  Filters::FilterReader& GetReader() { return m_stream; }

  // Finds the file's header, notes it in the document and stops behind it.
  void SkipHeader();
  // Fails as data do that have none.
  [[noreturn]] static void RefuseHeader();
  // Skip one line end if there is one, then read or look at the next byte; -1 at the end of the data.
  int SkipEOLGet();
  int SkipEOLPeek();
  // Skips the rest of the line that the keyword "stream" stands in. Data of streams begin behind it.
  void SkipStreamEOL();
  void SkipSpaceAndComments();
  // Drops all that was read ahead, so that others may move the filter.
  void Reset();

  std::size_t GetStackSize() const { return m_operand_stack.size(); }
  Obj* GetStackAt(std::size_t index) const { return m_operand_stack[index].get(); }
  void PushStack(OwnedValue obj);
  void PushNumber(double value);
  // The caller takes the top of the stack over.
  OwnedValue TakeStack();
  void PopStack();
  void ClearStack() { m_operand_stack.clear(); }
  void ReserveStack(std::size_t size);

protected:
  // Reads a dictionary that has lost its "<<" or half of it, as an object's first. False, and still at the
  // same place, when none begins here.
  bool GetUnopenedDict();
  // Whether behind the dictionary of a stream there was "stream" with one wrong byte.
  bool SkipDamagedStreamKeyword();
  // A keyword inside an array or dictionary: true when it was handled and the container goes on.
  virtual bool ContainerOperator(std::string_view keyword);
  // May change the bytes of each string before it becomes an object.
  virtual void ProcessString(std::vector<std::uint8_t>& bytes);
  // The data end inside a string with these signs around it. True when others follow that go on with it.
  virtual bool ContinueString(char begin, char end);

  // Objects that the innermost open container holds so far. An operator must not touch those below.
  std::size_t GetContainerSize() const { return m_operand_stack.size() - m_container_base; }
  // For a word that means nothing in an array or dictionary: takes 0 or null for it. False when it ends the
  // object.
  bool SkipWord(std::string_view keyword);
  // Takes the two numbers before "R" off the innermost open container. None for another keyword. A wrong byte
  // in any of the three doesn't cost what a dictionary refers to.
  struct Reference {
    double obj_num, generation;
  };
  std::optional<Reference> TakeReference(std::string_view keyword);
  // The document's PDF/A level, 0 when nothing is to be reported.
  unsigned GetPDFALevel() const;
  void ReportPDFA(PDF::PDFA::ErrorCode error) const;

  std::vector<OwnedValue> m_operand_stack;
  WindowReader m_stream;
  DocImpl* mp_doc;
  // How many more objects the arrays and dictionaries may take.
  std::size_t m_items_left = SIZE_MAX;
  // Whether a ")" without its "(" is passed over. It is no object.
  bool m_skips_stray_parentheses = false;
  // Whether a damaged dictionary keeps the entries that can be read, and whether there was one.
  bool m_mends_dicts = false;
  bool m_has_mended = false;
  // Whether only ">>" closes a dictionary, and not half of it.
  bool m_skips_single_signs = false;
  // Whether 0 was taken for a number that can't be read.
  bool m_has_wrong_number = false;
  // Given to every object read from now on. May be null.
  Indirect* mp_owner = nullptr;

  // Where the text of a file header, as in "%PDF-1.7", stands in the bytes. None when its last digit isn't
  // followed by another byte, or it is too long.
  static std::optional<std::pair<std::size_t, std::size_t>> FindHeaderText(
      std::span<const std::uint8_t> bytes, std::size_t max_length);

private:
  class ContainerScope;
  bool LexDict();
  void MendPairs();
  bool LexArray();
  bool LexElements(char terminator);
  bool LexPlainNumber();
  bool LexPlainName();
  template <class Kind, class... Args>
  void Push(Args&&... args);
  void LexName();
  void LexNumber();
  double MendNumber(double value);
  bool HasReference() const;
  void LexHexDigits();
  bool SkipStrayBracket();
  void LexHexString();
  void LexLiteralString();
  void SkipStrayParentheses();

  std::vector<std::uint8_t> m_token;
  int m_max_nesting = 0;
  int m_open_arrays = 0;
  // Whether the innermost open container is one.
  bool m_is_in_array = false;
  // Where the objects of the innermost open container start on the stack.
  std::size_t m_container_base = 0;
};

}  // namespace flx::SDF
