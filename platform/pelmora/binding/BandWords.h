// Bands as people call them in lists and formulas.
#pragma once

#include "platform/pelmora/binding/Binding.h"
#include "platform/pelmora/kernels/BandMatching.h"

namespace tovi {

// "B8" is the band that the raster calls so, and "NIR" the one that sees such light. Where no band is called "B8", it
// is the eighth one. Functions write "#8" for that, whatever it is called.
class BandWords {
 public:
  enum class Reading { AsMeant, Names, Places };

  // The texts belong together: where one of them has a number that no band is called by, all numbers are places, if the
  // raster has these. With Reading::Names each number is read for itself, and "665" may be a name, too.
  BandWords(const Binding& binding, const Raster& raster, std::span<const String> texts,
            Reading reading = Reading::AsMeant);

  std::int32_t Called(TextView word) const;  // the band of that name, number or light; noBand when there is none
  // The band that the word means, or the words, that begin there; noBand for all else.
  struct Found {
    std::int32_t band = noBand;
    std::size_t length = 0;
  };
  Found At(TextView text, std::size_t place) const;
  // The band that all of the text stands for, which can be its place alone, like "4"; noBand for all else.
  std::int32_t Only(TextView text) const;
  // The text with bands as functions write them.
  String WithPlaces(TextView text) const;
  String NoSuch(TextView word) const;  // "There is no band B9, only B2, B3 and B4"

 private:
  const Raster& m_raster;
  const std::vector<String> m_names;
  const Reading m_reading;
  bool m_countsPlaces, m_haveNumbers;  // in the names
};

}  // namespace tovi
