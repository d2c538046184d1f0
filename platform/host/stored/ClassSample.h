// Classes among whole numbers that nobody describes.
#pragma once

class GDALRasterBand;

namespace tovi {

// Whether a few rows hold few numbers, in patches that lie beside each other without steps between.
bool LooksLikeClasses(GDALRasterBand& band);

}  // namespace tovi
