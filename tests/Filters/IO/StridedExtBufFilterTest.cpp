/*
 * Reads rows that lie apart in memory and checks that the gaps between them don't come out,
 * neither at first nor after a reset.
 */
#include "Filters/IO/StridedExtBufFilter.h"

#include <gmock/gmock.h>

#include "Filters/FilterReader.h"

namespace flx::Filters {

TEST(StridedExtBufFilter, SkipsThePadding) {
  // Rows start 5 bytes apart and hold 3 each, so the zeros are padding.
  const std::uint8_t rows[] = {1, 2, 3, 0, 0, 4, 5, 6, 0, 0, 7, 8, 9};
  StridedExtBufFilter filter(rows, 5, 3, 3);
  std::vector<std::uint8_t> bytes(7);
  FilterReader reader(filter);
  reader.Read(bytes);
  reader.ConsumeWindow();
  EXPECT_THAT(bytes, testing::ElementsAre(1, 2, 3, 4, 5, 6, 7));
  EXPECT_EQ(filter.Count(), 7U);
  filter.ResetBuffer();
  FilterReader(filter).ReadAll(bytes);
  EXPECT_THAT(bytes, testing::ElementsAre(1, 2, 3, 4, 5, 6, 7, 8, 9));
}

}  // namespace flx::Filters
