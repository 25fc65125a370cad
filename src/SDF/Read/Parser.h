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
  // A keyword inside an array or dictionary: true when it was handled and the container goes on.
  virtual bool ContainerOperator(std::string_view keyword);
  // May change the bytes of each string before it becomes an object.
  virtual void ProcessString(std::vector<std::uint8_t>& bytes);

  // Others may go on where this class can't: here a number that can't be read is 0, and whatever else breaks
  // the rules throws.
  //
  // The token begins like a number, with this value.
  virtual void PushWrongNumber(double beginning);
  // There are one or more ")" without their "(". They are no object.
  virtual void SkipStrayParentheses();
  // The data end inside a string with these signs around it. True when others follow that go on with it.
  virtual bool ContinueString(char begin, char end);
  // What follows a "<", with the result of GetObj().
  virtual bool LexHexString();
  // Reads keys and values, which alternate, up to the end of their dictionary. False as LexElements().
  virtual bool LexPairs();

  // Reads what follows a "<<", and always pushes a dictionary. False when a keyword ended it.
  bool LexDict();
  // Reads objects up to the sign that closes their container. False when a keyword ended it.
  bool LexElements(char terminator);
  // An array or dictionary that is being read. Its objects lie on the stack from `first` on.
  struct Container {
    bool is_array;
    std::size_t first;
    // The one around it.
    const Container* outer;
  };
  // Null outside of all.
  const Container* GetContainer() const { return mp_container; }
  // Objects that the innermost open container holds so far. An operator must not touch those below.
  std::size_t GetContainerSize() const {
    return m_operand_stack.size() - (mp_container ? mp_container->first : 0);
  }
  std::span<OwnedValue> GetContainerObjs() { return std::span(m_operand_stack).last(GetContainerSize()); }
  // For data that may unfold to much more than the file has: from now on arrays and dictionaries take so many
  // objects, and strings and names so many bytes. What needs more fails.
  void SetRoom(std::size_t room) { m_room = room; }
  void SetToken(std::string_view text);
  // The document's PDF/A level, 0 when nothing is to be reported.
  unsigned GetPDFALevel() const;
  void ReportPDFA(PDF::PDFA::ErrorCode error) const;

  std::vector<OwnedValue> m_operand_stack;
  WindowReader m_stream;
  DocImpl* mp_doc;
  // Given to every object read from now on. May be null.
  Indirect* mp_owner = nullptr;

  // Where the text of a file header, as in "%PDF-1.7", stands in the bytes. None when its last digit isn't
  // followed by another byte, or it is too long.
  static std::optional<std::pair<std::size_t, std::size_t>> FindHeaderText(
      std::span<const std::uint8_t> bytes, std::size_t max_length);

private:
  class ContainerScope;
  bool LexArray();
  bool LexPlainNumber();
  void LexNumber();
  bool LexPlainName();
  void LexName();
  void LexHexDigits();
  void LexLiteralString();
  void TakeRoomForText();
  template <class Kind, class... Args>
  void Push(Args&&... args);

  std::vector<std::uint8_t> m_token;
  int m_max_nesting = 0;
  std::size_t m_room = SIZE_MAX;
  const Container* mp_container = nullptr;
};

}  // namespace flx::SDF
