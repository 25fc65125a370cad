#pragma once
#include <cstdint>
#include <optional>
#include <span>

#include "PDF/Content/Syntax/ContentPosition.h"
#include "PDF/Content/Syntax/Operator.h"

namespace flx::PDF {
class Operands;

// The operators of some content, as a scanner has found them before. The records may stop before the content
// does.
class IRecordedContent {
public:
  // Adds the operands, which it only lends. An unknown operator after the last record.
  virtual OperatorInfo ReadOperator(Operands& operands) = 0;
  // After ID: the decoded samples, valid until the next operator.
  virtual std::span<const std::uint8_t> GetImageSamples() const = 0;
  // After the last record: where the content goes on, if it does.
  virtual std::optional<ContentPosition> GetRest() const = 0;

protected:
  ~IRecordedContent() = default;
};

}  // namespace flx::PDF
