#pragma once
#include <cstdint>
#include <memory>

#include "Filters/Filter.h"

namespace flx::Filters {
class FaxRowDecoder;

// Decodes bilevel images of ITU-T T.4 and T.6, one row at a time.
class CCITTFaxDecode : public BufFilter {
public:
  // The parameters are those of the PDF filter. Rows 0: as many as there are.
  CCITTFaxDecode(std::unique_ptr<Filter> attached, std::int32_t K, bool EndOfLine, bool EncodedByteAlign,
                 std::int32_t Columns, std::int32_t Rows, bool EndOfBlock, bool BlackIs1,
                 std::int32_t DamagedRowsBeforeError);
  ~CCITTFaxDecode() override;

  void AttachFilter(std::unique_ptr<Filter> attached) override;
  std::unique_ptr<Filter> ReleaseAttachedFilter() override;
  const char* GetName() const override { return "CCITTFaxDecode"; }
  // Hands back all bytes of the attached filter that aren't decoded yet.
  void Flush() override;
  std::uint64_t Process() override;

private:
  class Input;

  bool SkipEndOfLine();
  void ReadTag();
  bool StartRow();
  void DecodeRow();
  std::uint64_t RepeatRow();

  const std::int32_t m_k;
  const bool m_align_rows;
  const std::int64_t m_rows;
  const bool m_has_end_of_block;
  const bool m_black_is_1;
  const std::int32_t m_max_damaged_rows;
  std::int32_t m_damaged_rows = 0;
  std::int64_t m_delivered_rows = 0;
  bool m_end_of_data = false;
  bool m_exhausted = false;
  bool m_two_dimensional;
  std::unique_ptr<Input> mp_input;
  std::unique_ptr<FaxRowDecoder> mp_decoder;  // Null when the width makes no sense.
};

}  // namespace flx::Filters
