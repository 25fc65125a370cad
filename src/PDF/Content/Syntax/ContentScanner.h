#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

#include "PDF/Content/Syntax/BorrowedFilter.h"
#include "PDF/Content/Syntax/Operands.h"
#include "PDF/Content/Syntax/Operator.h"
#include "SDF/Read/Parser.h"

namespace flx::PDF {

// Cuts content into operators and their operands.
class ContentScanner final : private SDF::Parser {
public:
  // Helps with arrays and dictionaries that aren't closed where they should be.
  class IHost {
  public:
    // The input has ended inside one, or inside a string. Sets the input that goes on with it, or throws.
    virtual void ContinueOperand() = 0;
    // An operator stands inside one. False when it has made an element, and reading must stop.
    virtual bool ContainerOperator(const OperatorInfo& info, Operands& operands) = 0;

  protected:
    ~IHost() = default;
  };

  // Without a host, an array or dictionary ends at the first keyword.
  explicit ContentScanner(IHost* host = nullptr);

  // The document, which may be null, takes the violations of PDF/A.
  void SetDoc(SDF::DocImpl* doc);
  // Goes on with another filter, which may be null and isn't owned. The one before is left at the first byte
  // that wasn't read.
  void SetInput(Filters::Filter* input);
  // Forgets input and operands without touching the filter, which may be gone.
  void Abandon();

  enum class Result { found, interrupted, ended };
  // Adds operands until an operator follows; clearing them is up to the caller, since they may start in one
  // stream and go on in the next. It is interrupted when an operator inside an operand has made an element or
  // failed. After an exception the input has advanced.
  Result ReadOperator();
  const OperatorInfo& GetOperator() const { return m_operator; }
  Operands& GetOperands() { return m_operands; }
  // The keyword of an operator that is unknown.
  std::string_view GetUnknownKeyword() const { return GetToken(); }

  // How much of the input's window has been read.
  std::size_t GetWindowOffset() const { return m_stream.WindowOffset(); }
  // For the data of inline images.
  using Parser::GetReader;

private:
  bool ScanWindow();
  std::optional<Result> ScanOddNumber();
  std::optional<Result> ScanToken();
  bool ContainerOperator(std::string_view keyword) override;
  void SkipStrayParentheses() override;
  bool ContinueString(char begin, char end) override;
  bool RunInContainer(const OperatorInfo& info);

  IHost* const mp_host;
  BorrowedFilter m_no_input;
  // Only the parser knows what violates PDF/A.
  bool m_checks_pdfa = false;
  // The token is an operator that has ended an operand, and hasn't run.
  bool m_has_pending_keyword = false;
  OperatorInfo m_operator;
  Operands m_operands;
};

}  // namespace flx::PDF
