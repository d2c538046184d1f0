#!/usr/bin/python3
"""Trains a classifier on an image and writes its definition, which the function Classify reads.

    train_classifier.py IMAGE SAMPLES DEFINITION [trees | neighbours | SAM]

SAMPLES has polygons with known land cover, and the fields "Value" (a number above 0), "Classname" and "colour"
("#146e28"). Pixels that are missing in one of the image's bands are not used. The default classifier is a normal distribution for each class. "trees"
is a random forest (needs python3-opencv), "neighbours" a vote of the nearest samples (needs python3-sklearn), and "SAM"
the mean spectrum of each class.
"""
import base64
import json
import sys
import tempfile

import numpy as np
from osgeo import gdal

gdal.UseExceptions()


def normal_distributions(values, labels):
    """Returns the statistics for maximum likelihood. Classes are equally frequent."""
    triangle = np.triu_indices(values.shape[1])  # the matrices are symmetric, so only half of each is stored
    classes = []
    for i in range(labels.max() + 1):
        samples = values[labels == i]
        variances, axes = np.linalg.eigh(np.atleast_2d(np.cov(samples.T, bias=len(samples) == 1)))
        variances = np.maximum(variances, 1e-6 * values.var())  # a class with equal pixels, like still water, has none
        classes.append({"LnDet": np.log(variances).sum(), "Means": list(samples.mean(0)),
                        "InvCovarMat": list((axes / variances @ axes.T)[triangle])})
    return None, {"Classifier": "MaximumLikelihood", "MLC_Stats": classes}


def random_trees(values, labels, trees=50, depth=12):
    """Returns a random forest, trained by OpenCV. Its file is stored in the definition."""
    import cv2

    model = cv2.ml.RTrees_create()
    model.setMaxDepth(depth)
    model.setTermCriteria((cv2.TERM_CRITERIA_COUNT, trees, 0))
    model.train(np.float32(values), cv2.ml.ROW_SAMPLE, np.int32(labels))
    with tempfile.NamedTemporaryFile(suffix=".yaml.gz") as file:
        model.save(file.name)
        return model, {"Classifier": "RandomTrees", **model_bytes(file.read())}


def nearest_neighbours(values, labels, count=5):
    """Returns the samples themselves, each followed by the index of its class. Near samples have more weight."""
    from sklearn.neighbors import KNeighborsClassifier

    cells = np.column_stack([values, labels]).astype("<f8")
    return KNeighborsClassifier(count, weights=inverse_squares).fit(values, labels), {
        "Classifier": "kNN", "kNN_Param": count, "kNN_NumSamples": len(cells), "kNN_BlockWidth": len(cells),
        "kNN_BlockHeight": 1, "kNN_BlockDepth": cells.shape[1], **model_bytes(cells.tobytes())}


def inverse_squares(distances):
    return 1 / np.maximum(distances, 1e-100) ** 2


def model_bytes(data):
    """Returns the bytes as Base64 texts with the URL-safe alphabet."""
    text = base64.urlsafe_b64encode(data + bytes(-len(data) % 3)).decode()
    texts = [text[i : i + 4096] for i in range(0, len(text), 4096)]
    return {"SizeOfByteArray": len(data), "MaxStringSizeUsed": 4096, "NumberOfStrings": len(texts),
            "ByteArrayAsArrayOfStrings": texts}


def reference_spectra(spectra, labels, kind="SAM"):
    """Returns the reference spectra for the spectral classifiers, each followed by the index of its class."""
    cells = np.column_stack([spectra, labels]).astype("<f8")
    return {"Classifier": kind, "BlockWidth": len(cells), "BlockHeight": 1, "BlockDepth": cells.shape[1],
            **model_bytes(cells.tobytes())}


def mean_spectra(values, labels):
    classes = range(labels.max() + 1)
    return None, reference_spectra([values[labels == i].mean(0) for i in classes], classes)


TRAINERS = {"trees": random_trees, "normal": normal_distributions, "neighbours": nearest_neighbours,
            "sam": mean_spectra}


def definition(entry, bands, classes):
    """Returns a definition. Classes have a "ClassValue", and optionally "ClassName", "Red", "Green" and "Blue"."""
    return {"FileVersion": 3, "Definitions": [{"RasterIsSegmented": False, "NumberBands": bands, "Classes": classes,
                                               **entry}]}


def packing(image):
    """Returns scale and offset. The classifier learns from stored values, so Classify needs them to convert measured
    values, like those of a time series. Empty for integers without a scale, because their packing is unknown."""
    bands = [image.GetRasterBand(band + 1) for band in range(image.RasterCount)]
    has_fractions = bands[0].DataType in (gdal.GDT_Float32, gdal.GDT_Float64)
    if not has_fractions and all(band.GetScale() in (None, 1) for band in bands):  # a VRT has a scale of 1 by default
        return {}
    return {"Scales": [band.GetScale() or 1.0 for band in bands],
            "Offsets": [band.GetOffset() or 0.0 for band in bands]}


def read_samples(path, image):
    """Returns the class of each pixel, or 0 if it is unknown, and the description of the classes."""
    file = gdal.OpenEx(path)
    layer, classes = file.GetLayer(), {}
    missing = [name for name in ("Value", "Classname", "colour") if layer.GetLayerDefn().GetFieldIndex(name) < 0]
    if missing:
        sys.exit(f"{path} needs the fields Value (a number above 0), Classname (a text) and colour (like #146e28). "
                 f"It lacks {' and '.join(missing)}.")
    for feature in layer:
        colour = zip(("Red", "Green", "Blue"), bytes.fromhex(feature["colour"][1:]))
        classes[feature["Value"]] = {"ClassValue": feature["Value"], "ClassName": feature["Classname"], **dict(colour)}
    known = gdal.GetDriverByName("MEM").Create("", image.RasterXSize, image.RasterYSize, 1, gdal.GDT_Int32)
    known.SetGeoTransform(image.GetGeoTransform())
    known.SetSpatialRef(image.GetSpatialRef())
    gdal.RasterizeLayer(known, [1], layer, options=["ATTRIBUTE=Value"])
    return known.ReadAsArray(), classes


def where_valid(image, pixels):
    """Returns where all bands have valid pixels, according to NoData, masks and NaN."""
    masks = [image.GetRasterBand(band + 1).GetMaskBand().ReadAsArray() for band in range(image.RasterCount)]
    return np.all(masks, axis=0) & np.isfinite(pixels).all(axis=0)


def main(image, samples, path, kind="normal"):
    if kind.lower() not in TRAINERS:
        sys.exit(f"{kind} is no classifier. There are {', '.join(TRAINERS)}.")
    image = gdal.Open(image)
    known, classes = read_samples(samples, image)
    pixels = image.ReadAsArray().reshape(-1, *known.shape)
    known[~where_valid(image, pixels)] = 0
    if not known.any():
        sys.exit(f"The image has no valid pixel in the polygons of {samples}.")
    values = pixels[:, known > 0].T.astype(float)  # json cannot write numpy's 32-bit floats
    present, labels = np.unique(known[known > 0], return_inverse=True)
    _, entry = TRAINERS[kind.lower()](values, labels)
    entry.update(packing(image))
    text = json.dumps(definition(entry, values.shape[1], [classes[value] for value in present]), indent=1)
    with open(path, "w") as file:  # opened late, because it may replace an earlier classifier
        file.write(text)


if __name__ == "__main__":
    if len(sys.argv) not in (4, 5):
        sys.exit(__doc__)
    main(*sys.argv[1:])
