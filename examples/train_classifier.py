#!/usr/bin/python3
"""Trains a classifier on an image and writes its definition, which the Classify function reads.

    train_classifier.py IMAGE SAMPLES DEFINITION [trees]

SAMPLES is a raster on the image's grid with the class of each pixel that is known, and 0 elsewhere; its category names
and colour table describe the classes. The classifier has a normal distribution for each class, or with `trees` a forest
of decision trees."""
import base64
import json
import sys
import tempfile

import numpy as np
from osgeo import gdal

gdal.UseExceptions()


def normal_distributions(values, places):
    """What maximum likelihood needs, by scikit-learn. Classes are equally frequent."""
    from sklearn.discriminant_analysis import QuadraticDiscriminantAnalysis

    count = places.max() + 1
    model = QuadraticDiscriminantAnalysis(priors=np.full(count, 1 / count)).fit(values, places)
    triangle = np.triu_indices(values.shape[1])  # the matrices are symmetric, so half of each is stored
    return model, {
        "Classifier": "MaximumLikelihood",
        "MLC_Stats": [
            {"LnDet": np.log(s).sum(), "Means": list(mean), "InvCovarMat": list((r / s @ r.T)[triangle])}
            for s, r, mean in zip(model.scalings_, model.rotations_, model.means_)
        ],
    }


def random_trees(values, places, trees=50, depth=12):
    """A forest by OpenCV, whose file travels inside the definition."""
    import cv2

    model = cv2.ml.RTrees_create()
    model.setMaxDepth(depth)
    model.setTermCriteria((cv2.TERM_CRITERIA_COUNT, trees, 0))
    model.train(np.float32(values), cv2.ml.ROW_SAMPLE, np.int32(places))
    with tempfile.NamedTemporaryFile(suffix=".yaml.gz") as file:
        model.save(file.name)
        return model, {"Classifier": "RandomTrees", **model_bytes(file.read())}


def model_bytes(data):
    """Bytes as texts in the alphabet for file names, four characters for three bytes."""
    text = base64.urlsafe_b64encode(data + bytes(-len(data) % 3)).decode()
    texts = [text[i : i + 4096] for i in range(0, len(text), 4096)]
    return {"SizeOfByteArray": len(data), "MaxStringSizeUsed": 4096, "NumberOfStrings": len(texts),
            "ByteArrayAsArrayOfStrings": texts}


def definition(entry, bands, classes):
    """`classes` are dictionaries with a "ClassValue" and, if they like, "ClassName", "Red", "Green" and "Blue"."""
    return {"FileVersion": 3, "Definitions": [{"RasterIsSegmented": False, "NumberBands": bands, "Classes": classes,
                                               **entry}]}


def main(image, samples, path, kind=""):
    file = gdal.Open(samples)
    known = file.ReadAsArray()
    values = gdal.Open(image).ReadAsArray().reshape(-1, *known.shape)[:, known > 0].T
    present, places = np.unique(known[known > 0], return_inverse=True)
    names, colours = file.GetRasterBand(1).GetCategoryNames(), file.GetRasterBand(1).GetColorTable()
    classes = []
    for value in map(int, present):
        classes.append({"ClassValue": value})
        if names:
            classes[-1]["ClassName"] = names[value]
        if colours:
            classes[-1].update(zip(("Red", "Green", "Blue"), colours.GetColorEntry(value)))
    _, entry = (random_trees if kind == "trees" else normal_distributions)(values, places)
    with open(path, "w") as out:
        json.dump(definition(entry, values.shape[1], classes), out, indent=1)


if __name__ == "__main__":
    main(*sys.argv[1:])
