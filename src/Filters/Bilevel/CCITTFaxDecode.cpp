#include "Filters/Bilevel/CCITTFaxDecode.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "Common/Exception.h"
#include "Filters/Bilevel/FaxRowDecoder.h"

namespace flx::Filters {

namespace {

constexpr std::int32_t s_max_columns = 1 << 20;
// Rows that the data lack are repeated up to this many bytes: a few bytes could ask for any number of them.
constexpr std::int64_t s_max_image_size = std::int64_t{1} << 30;
// No T.4 or T.6 code starts with so many zeros, except an EOL and the fill before it.
constexpr int s_eol_zeros = 11;

std::uint64_t RowSize(std::int32_t columns) {
  return columns < 1 || columns > s_max_columns ? 0 : (static_cast<std::uint64_t>(columns) + 7) / 8;
}

}  // namespace

// The attached filter's data.
class CCITTFaxDecode::Input : public FaxBits {
public:
  explicit Input(Filter* filter) : mp_filter(filter) {}

  void Attach(Filter* filter) {
    Reset();
    mp_filter = filter;
  }
  void HandBack() {
    if (!mp_filter) return;
    const std::size_t used = Unread();
    mp_filter->Consume(used);
    mp_begin = mp_end = mp_cursor = nullptr;
  }

protected:
  bool NextWindow() override {
    if (!mp_filter) return false;
    mp_filter->Consume(static_cast<std::uint64_t>(mp_end - mp_begin));
    const std::uint64_t size = mp_filter->Size();
    mp_begin = mp_cursor = mp_filter->Begin();
    mp_end = mp_begin + size;
    return size != 0;
  }

private:
  Filter* mp_filter;
};

CCITTFaxDecode::CCITTFaxDecode(std::unique_ptr<Filter> attached, std::int32_t K, bool EndOfLine,
                               bool EncodedByteAlign, std::int32_t Columns, std::int32_t Rows,
                               bool EndOfBlock, bool BlackIs1, std::int32_t DamagedRowsBeforeError)
    : BufFilter(std::move(attached), RowSize(Columns), true),
      m_k(K),
      // With both, the fill before each EOL aligns the rows.
      m_align_rows(EncodedByteAlign && !EndOfLine),
      m_rows(std::max(Rows, 0)),
      m_has_end_of_block(EndOfBlock || Rows <= 0),
      m_black_is_1(BlackIs1),
      m_max_damaged_rows(EndOfLine && K >= 0 ? std::max(DamagedRowsBeforeError, 0) : 0),
      m_two_dimensional(K < 0),
      mp_input(std::make_unique<Input>(GetAttachedFilter())) {
  if (BufSize() == 0) return;
  mp_decoder = std::make_unique<FaxRowDecoder>(*mp_input, Columns);
  std::memset(mp_buf_begin, BlackIs1 ? 0x00 : 0xFF, BufSize());
}

CCITTFaxDecode::~CCITTFaxDecode() = default;

void CCITTFaxDecode::AttachFilter(std::unique_ptr<Filter> attached) {
  BufFilter::AttachFilter(std::move(attached));
  mp_input->Attach(GetAttachedFilter());
}

std::unique_ptr<Filter> CCITTFaxDecode::ReleaseAttachedFilter() {
  mp_input->HandBack();
  mp_input->Attach(nullptr);
  return BufFilter::ReleaseAttachedFilter();
}

void CCITTFaxDecode::Flush() {
  mp_input->HandBack();
  if (Filter* attached = GetAttachedFilter()) attached->Flush();
}

std::uint64_t CCITTFaxDecode::Process() {
  if (!mp_decoder || m_exhausted) return 0;
  if (m_rows > 0 && m_delivered_rows >= m_rows) return 0;
  if (!m_end_of_data && !StartRow()) m_end_of_data = true;
  if (m_exhausted) return 0;
  if (m_end_of_data) return RepeatRow();
  DecodeRow();
  ++m_delivered_rows;
  return BufSize();
}

// Images whose data end early keep the height that the page expects.
std::uint64_t CCITTFaxDecode::RepeatRow() {
  const auto row_size = static_cast<std::int64_t>(BufSize());
  if (m_rows == 0 || (m_delivered_rows + 1) * row_size > s_max_image_size) return 0;
  ++m_delivered_rows;
  return BufSize();
}

bool CCITTFaxDecode::SkipEndOfLine() {
  if (mp_input->Peek(s_eol_zeros) != 0) return false;
  while (!mp_input->AtEnd()) {
    const std::uint32_t next = mp_input->Peek(32);
    mp_input->Skip(next == 0 ? 32 : std::countl_zero(next) + 1);
    if (next != 0) break;
  }
  return true;
}

void CCITTFaxDecode::ReadTag() {
  if (m_k <= 0) return;
  m_two_dimensional = mp_input->Peek(1) == 0;
  mp_input->Skip(1);
}

// Returns false when the image has ended.
bool CCITTFaxDecode::StartRow() {
  int eol_count = SkipEndOfLine() ? 1 : 0;
  ReadTag();
  if (m_has_end_of_block && eol_count == 1) {
    for (; eol_count < 7 && SkipEndOfLine(); ++eol_count) ReadTag();
  }
  if (mp_input->AtEnd() || eol_count > 1) return false;
  // There is no row yet that a first one could refer to.
  m_exhausted = m_delivered_rows == 0 && m_k > 0 && m_two_dimensional;
  return !m_exhausted;
}

void CCITTFaxDecode::DecodeRow() {
  const FaxRowDecoder::Outcome outcome = mp_decoder->DecodeRow(m_two_dimensional);
  if (outcome == FaxRowDecoder::e_negative_run) {
    m_exhausted = true;
    throw Common::Exception("int(b1 - a0 - tab_entry->Param)>=0", __LINE__, "CCITTFaxDecode",
                            "flx::Filters::CCITTFaxDecode::Process", "Bad stream");
  }
  mp_decoder->WriteRow(mp_buf_begin, m_black_is_1);
  if (outcome != FaxRowDecoder::e_complete) {
    if (m_damaged_rows++ >= m_max_damaged_rows) m_end_of_data = true;
    // The next EOL is where a row surely starts. It stays unread, so that an end of block is still seen.
    while (outcome != FaxRowDecoder::e_wrong_length && m_k >= 0 && !mp_input->AtEnd()) {
      const std::uint32_t next = mp_input->Peek(s_eol_zeros);
      if (next == 0) break;
      mp_input->Skip(s_eol_zeros - std::countr_zero(next));
    }
  }
  if (m_align_rows) mp_input->SkipToByte();
}

}  // namespace flx::Filters
