/*
 * Creates a vector file through GDAL and fills one polygon layer within a transaction. The distant
 * square is added first and deleted after the others are written, so the file has really contained
 * it.
 */
#include "tests/Layers.h"

#include <gtest/gtest.h>
#include <ogrsf_frmts.h>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/runtime/Files.h"

namespace tovi::test {

void WriteBoard(const String& path, const char* format, int side, int epsg) {
  const GdalUse gdal;
  GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName(format);
  const std::string name = ToNative(path);
  const GDALDatasetUniquePtr file(driver->Create(name.c_str(), 0, 0, 0, GDT_Unknown, nullptr));
  OGRSpatialReference reference;
  reference.importFromEPSG(epsg);
  ASSERT_TRUE(file);
  OGRLayer* const layer = file->CreateLayer("board", &reference, wkbPolygon, nullptr);
  file->StartTransaction();
  const auto add = [&](double x, double y) {
    OGRFeature feature(layer->GetLayerDefn());
    OGRLinearRing ring;
    // The first corner is repeated at the end to close the ring.
    for (const auto& [dx, dy] : {std::pair(0, 0), {0, 1}, {1, 1}, {1, 0}, {0, 0}}) ring.addPoint(x + dx, y + dy);
    OGRPolygon square;
    square.addRing(&ring);
    feature.SetGeometry(&square);
    EXPECT_EQ(layer->CreateFeature(&feature), OGRERR_NONE);
    // CreateFeature stores the new ID in the feature, so it is read afterwards.
    return feature.GetFID();
  };
  const GIntBig farAway = add(1000, 1000);
  // Odd rows start one column later. A side of 3 gives columns 0, 2, then 1, then 0, 2: five
  // squares.
  for (int row = 0; row < side; ++row)
    for (int column = row % 2; column < side; column += 2) add(column, row);
  EXPECT_EQ(layer->DeleteFeature(farAway), OGRERR_NONE);
  file->CommitTransaction();
}

}  // namespace tovi::test
