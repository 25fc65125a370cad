#pragma once
#include <functional>
#include <vector>

#include "PDF/Download/ServedFile.h"
#include "PDF/View/ShownDoc.h"

namespace flx::PDF {

// Two pixels, red and blue.
inline SDF::Obj* EmbedThumb(const PDFDoc& doc, int page) {
  const std::uint8_t samples[] = {255, 0, 0, 0, 0, 255};
  SDF::Obj* const image = doc.GetSDFDoc().CreateIndirectStream(samples);
  image->PutNumber("Width", 2);
  image->PutNumber("Height", 1);
  image->PutNumber("BitsPerComponent", 8);
  image->PutName("ColorSpace", "DeviceRGB");
  doc.GetPage(page).GetSDFObj()->Put("Thumb", image);
  return image;
}

// Collects the answers to requests for thumbnails. It must outlive whoever gives them.
class ThumbAnswers {
public:
  struct Answer {
    int page;
    bool found;
    Picture picture;
  };

  static void Receive(int page, bool found, const std::uint8_t* pixels, std::uint32_t width,
                      std::uint32_t height, void* data) {
    ThumbAnswers& self = *static_cast<ThumbAnswers*>(data);
    EXPECT_EQ(found, pixels != nullptr);
    const Answer answer{page, found, {static_cast<int>(width), static_cast<int>(height), pixels}};
    self.m_answers.Update([&](auto& all) { all.push_back(answer); });
    if (self.on_answer) self.on_answer(answer);
  }
  // All so far, once there are so many.
  std::vector<Answer> Await(std::size_t count = 0) {
    return m_answers.Await([&](const auto& all) { return all.size() >= count; });
  }
  // Waits for the answer to the request that the function makes.
  Answer Get(const std::function<void()>& request) {
    const std::size_t count = Await().size();
    request();
    return Await(count + 1)[count];
  }

  std::function<void(const Answer&)> on_answer;

private:
  Download::Watched<std::vector<Answer>> m_answers;
};

}  // namespace flx::PDF
