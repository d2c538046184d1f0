"""Compares stretches with GDAL and numpy, focal statistics with scipy, and remapping with numpy and GDAL."""
import json
import sys
from pathlib import Path

import numpy as np
from osgeo import gdal
from scipy import ndimage

sys.path.insert(0, str(Path(__file__).parent.parent))
from rasters import FOLDER, render, write

random = np.random.default_rng(5)


def stretches():
    values = random.gamma(4, 300, (2, 300, 700)).astype("u2")
    path = write("scene.tif", values)
    low, high = int(values[0].min()), int(values[0].max())
    words = [f"Raster={path}", "EstimateStatsHistogram=true"]
    for gamma in (1, 2.2):
        ours, _ = render("Stretch", "s.tif", *words, "StretchType=MinimumMaximum", "UseGamma=true", f"Gamma={gamma}")
        theirs = gdal.Translate("", path, format="MEM", outputType=gdal.GDT_Byte, scaleParams=[[low, high, 0, 255]],
                                exponents=[1 / gamma], bandList=[1]).ReadAsArray()
        assert np.abs(ours[0].astype(int) - theirs).max() <= 1, gamma
    ours, _ = render("Stretch", "s.tif", *words, "StretchType=PercentClip", "MinPercent=2", "MaxPercent=5")
    for band in range(2):
        assert np.abs(ours[band] - np.interp(values[band], np.percentile(values[band], [2, 95]), [0, 255]).round()).max() <= 1
    ours, _ = render("Stretch", "s.tif", *words, "StretchType=StandardDeviation", "NumberOfStandardDeviations=1")
    ends = values[1].mean() + values[1].std() * np.array([-1, 1])
    assert np.abs(ours[1] - np.interp(values[1], ends, [0, 255])).max() <= 0.5001


def plain_percent_clips():
    """Also if one pixel is far away from all others, so that a stored histogram has almost no information on these."""
    scene = random.gamma(4, 10, (200, 300))
    cases = [("u1", 255, False), ("u2", 65535, False), ("u2", 0, True), ("f4", -3e38, False), ("f4", 1e5, False)]
    for i, (kind, stray, has_statistics) in enumerate(cases):
        values = scene.astype(kind)
        values[0, 0] = stray
        path = write(f"plain{i}.tif", values)
        if has_statistics:
            gdal.Info(str(path), stats=True, reportHistograms=True)
        for estimates in ("false", "true"):
            ours, _ = render("Stretch", "s.tif", f"Raster={path}", "StretchType=PercentClip", f"EstimateStatsHistogram={estimates}")
            assert np.abs(ours - np.interp(values, np.percentile(values, [2, 98]), [0, 255])).max() <= 1, (kind, stray, estimates)
            assert ours.dtype == "u1", kind
    # At the edge of a swath, pixels are missing in some bands only.
    swath = np.stack([np.where(np.arange(300) < edge, 0, scene + 1) for edge in (10, 11, 12)]).astype("u2")
    path = gdal.Translate(f"{FOLDER}/swath.tif", write("bands.tif", swath), noData=0).GetDescription()
    ours, valid = render("Stretch", "s.tif", f"Raster={path}", "StretchType=PercentClip")
    assert ours.dtype == "u1" and valid[:, 12:].all() and not valid[:, :10].any()


def large_scenes():
    """Scenes with more pixels than are sampled, whose centre differs from the rest, and with averaged overviews, which
    have a narrower range."""
    grown = ndimage.gaussian_filter(random.normal(size=(1500, 2500)), 1)
    scene = 100 + 20 * grown / grown.std()
    scene[500:1000, 700:1800] /= 4
    for kind, has_pyramids in (("u1", True), ("u2", False), ("f4", True)):
        path = write("large.tif", scene.clip(0).astype(kind))
        if has_pyramids:
            gdal.Open(str(path), gdal.GA_Update).BuildOverviews("AVERAGE", [2, 4, 8])
        values = gdal.Open(str(path)).ReadAsArray()
        for estimates in ("false", "true"):
            ours, _ = render("Stretch", "s.tif", f"Raster={path}", "StretchType=PercentClip", f"EstimateStatsHistogram={estimates}")
            assert np.abs(ours - np.interp(values, np.percentile(values, [2, 98]), [0, 255])).max() <= 3, (kind, estimates)
        ours, _ = render("Stretch", "s.tif", f"Raster={path}", "StretchType=PercentClip", "UseGamma=true", "ComputeGamma=true")
        assert abs(ours.mean() - 127.5) < 15, kind
        gdal.Info(str(path), approxStats=True, reportHistograms=True)  # as left by viewers, which sample few pixels
        ours, _ = render("Stretch", "s.tif", f"Raster={path}", "StretchType=MinimumMaximum")
        assert np.abs(ours - np.interp(values, [values.min(), values.max()], [0, 255])).max() <= 1, kind


def islands():
    """A large raster with few valid pixels, all in one place, is stretched by these."""
    valid = np.zeros((2000, 2500), bool)
    valid[1930:1990, 40:90] = True
    values = random.normal(5000, 500, valid.shape).astype("u2")
    ours, _ = render("Stretch", "s.tif", f"Raster={write('island.tif', values, valid)}", "StretchType=PercentClip")
    expected = np.interp(values, np.percentile(values[valid], [2, 98]), [0, 255])
    assert np.abs(ours - expected)[valid].max() <= 1


def thresholds():
    """Thresholds depend on the values, and not on the pixel type."""
    for values in ([[10, 21, 200, 210]], random.gamma(4, 10, (200, 300)).round().clip(0, 250)):
        masks = [render("Threshold", "t.tif", f"Raster={write('t_in.tif', np.array(values).astype(kind))}")[0] for kind in ("u1", "u2", "f4")]
        assert all((mask == masks[0]).all() for mask in masks) and 0 < masks[0].mean() < 1


def most_or_least(choose):
    def statistic(window):
        found, counts = np.unique(window[~np.isnan(window)], return_counts=True)
        return found[choose(counts)]

    return statistic


def focal_statistics():
    values = random.integers(0, 9, (40, 50)) / 7
    valid = random.random(values.shape) > 0.1
    path = write("cells.tif", values, valid)
    statistics = dict(Min=np.nanmin, Max=np.nanmax, Mean=np.nanmean, StandardDeviation=np.nanstd, Median=np.nanmedian,
                      Majority=most_or_least(np.argmax), Minority=most_or_least(np.argmin))
    for name, statistic in statistics.items():
        for rows, columns in ((3, 3), (6, 11)):
            ours, our_valid = render("Statistics", "f.tif", f"Raster={path}", f"Type={name}", f"Columns={columns}", f"Rows={rows}")
            # Around a pixel in an even number of rows, scipy has one more row above, but we have one more below.
            theirs = ndimage.generic_filter(np.where(valid, values, np.nan), statistic, (rows, columns), mode="constant",
                                            cval=np.nan, origin=(rows % 2 - 1, 0))
            assert (our_valid == valid).all() and np.allclose(ours[valid], theirs[valid], 0, 1e-12), (name, rows)

    # Bytes and small windows have their own implementations, which must not change the result.
    for kind, most in (("u1", 255), ("i1", 127), ("u2", 60000), ("i2", 999), ("f4", 50)):
        # In unsigned types, negative numbers become large ones.
        values = (random.integers(-most - 1, most + 1, (60, 610)) >> (kind[0] == "u")).astype(kind)
        values[:, :300] //= 16
        valid = random.random(values.shape) > 0.02
        path = write("numbers.tif", values, valid)
        for name in ("Median", "Majority", "Minority"):
            for size in (3, 5, 8, 21):
                ours, _ = render("Statistics", "f.tif", f"Raster={path}", f"Type={name}", f"Columns={size}", f"Rows={size}", "--type", "F64")
                rows, columns = random.integers(0, 60, 300), random.integers(0, 610, 300)
                for row, column in zip(rows, columns):
                    if not valid[row, column]: continue
                    before, after = (size - 1) // 2, size // 2 + 1
                    window = np.s_[max(row - before, 0):row + after, max(column - before, 0):column + after]
                    cells = values[window][valid[window]].astype(float)
                    assert ours[row, column] == statistics[name](cells), (kind, name, size)

    wide = random.random((70, 900))  # more than one strip of the kernel
    ours, _ = render("Statistics", "f.tif", f"Raster={write('wide.tif', wide)}", "Columns=31", "Rows=31")
    sums, counts = (ndimage.uniform_filter(cells, 31, mode="constant") for cells in (wide, np.ones(wide.shape)))
    assert np.allclose(ours, sums / counts, 0, 1e-12)


def remapping():
    values = random.normal(0, 300, (200, 300))
    path = write("heights.tif", values)
    lower = np.append(random.normal(0, 300, 500), -1e300)
    upper = np.append(lower[:-1] + random.exponential(4, 500), -200)
    expected = np.zeros(values.shape)
    for i in reversed(range(len(lower))):
        expected[(values >= lower[i]) & (values < upper[i])] = i + 1
    ranges = json.dumps(np.column_stack([lower, upper]).ravel().tolist())
    outputs = json.dumps(list(range(1, len(lower) + 1)))
    ours, valid = render("Remap", "r.tif", f"Raster={path}", f"InputRanges={ranges}", f"OutputValues={outputs}", "AllowUnmatched=false")
    assert (valid == (expected > 0)).all() and (ours[valid] == expected[valid]).all()

    # Two triangles in degrees on a raster in metres.
    corners = [[(15.002, 46.951), (15.02, 46.949), (15.004, 46.938)], [(15.03, 46.952), (15.036, 46.94), (15.015, 46.937)]]
    features = [dict(type="Feature", properties=dict(low=0, high=9999, gives=-1 - i),
                     geometry=dict(type="Polygon", coordinates=[ring + ring[:1]])) for i, ring in enumerate(corners)]
    shapes = f"{FOLDER}/shapes.geojson"
    Path(shapes).write_text(json.dumps(dict(type="FeatureCollection", features=features)))
    burned = gdal.Open(write("burned.tif", np.zeros(values.shape)), gdal.GA_Update)
    gdal.Rasterize(burned, shapes, attribute="gives")
    marks = np.where(values >= 0, burned.ReadAsArray(), 0)
    assert (marks == -1).sum() > 1000 and (marks == -2).sum() > 1000
    ours, _ = render("Remap", "r.tif", f"Raster={path}", "InputRanges=0 9999", "OutputValues=-1", f"Geometries={shapes}")
    assert (ours != np.where(marks < 0, -1, values)).sum() < 10  # edges are slightly curved after projection
    ours, _ = render("Remap", "r.tif", f"Raster={path}", "UseTable=true", f"Table={shapes}", "InputField=low", "InputMaxField=high", "OutputField=gives")
    assert (ours != np.where(marks < 0, marks, values)).sum() < 10


stretches()
plain_percent_clips()
large_scenes()
islands()
thresholds()
focal_statistics()
remapping()
