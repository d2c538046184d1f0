// Classes among whole numbers that nobody describes.
#pragma once

class GDALRasterBand;

namespace tovi {

// Whether a few rows hold few numbers, in patches that lie beside each other without steps between.
bool LooksLikeClasses(GDALRasterBand& band);
// Whether they hold many numbers that are in no such patches. Of few numbers, or of identifiers, nothing is sure.
bool LooksMeasured(GDALRasterBand& band);

}  // namespace tovi
