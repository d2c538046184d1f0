"""Classification of six bands into eight classes."""
import json
import pickle
import sys
from pathlib import Path

import numpy as np
from common import Row, data, data_path
from osgeo import gdal

SIDE = 4000
KNOWN = np.s_[::40, ::40]  # pixels for training


def classes_of_fields():
    """Fields of 50 x 50 pixels."""
    return np.kron(np.random.default_rng(4).integers(0, 8, (SIDE // 50, SIDE // 50)), np.ones((50, 50), "i8"))


@data("six-bands.tif")
def fields(path):
    """Each class has its own mean colour, with variations that are correlated between bands."""
    random = np.random.default_rng(3)
    means, mixes = random.uniform(500, 4000, (8, 6)), random.normal(0, 150, (8, 6, 6))
    classes = classes_of_fields()
    file = gdal.GetDriverByName("GTiff").Create(str(path), SIDE, SIDE, 6, gdal.GDT_UInt16, ["TILED=YES"])
    for row in range(0, SIDE, 50):
        strip = classes[row : row + 50]
        noise = random.standard_normal((*strip.shape, 6, 1))
        values = means[strip] + (mixes[strip] @ noise)[..., 0]
        file.WriteArray(np.moveaxis(values, -1, 0).clip(1, 65535).astype("u2"), 0, row)


def train(path, trainer):
    sys.path.append(str(Path(__file__).resolve().parents[2] / "examples"))
    import train_classifier

    values = gdal.Open(str(data_path("six-bands.tif"))).ReadAsArray()[:, *KNOWN].reshape(6, -1).T
    model, entry = getattr(train_classifier, trainer)(values, classes_of_fields()[KNOWN].ravel())
    definition = train_classifier.definition(entry, 6, [{"ClassValue": i} for i in range(8)])
    path.write_text(json.dumps(definition))
    return model


@data("normal.json")
def normal_distributions(path):
    path.with_suffix(".pickle").write_bytes(pickle.dumps(train(path, "normal_distributions")))


@data("trees.json")
def random_trees(path):
    train(path, "random_trees").save(str(path.with_suffix(".yaml")))


@data("neighbours.json")
def nearest_neighbours(path):
    model = train(path, "nearest_neighbours")
    # As much work as the function of train_classifier, which PREDICT could not unpickle without that module.
    model.weights = "distance"
    path.with_suffix(".pickle").write_bytes(pickle.dumps(model))


# Processes the image in strips, because the other tools need memory for all their intermediate values.
PREDICT = """import pickle, sys, cv2, numpy as np
from osgeo import gdal
image, result = gdal.Open(sys.argv[1]), gdal.GetDriverByName("GTiff").Create(sys.argv[3], 4000, 4000, 1)
model = sys.argv[2].removesuffix(".json")
if model.endswith("trees"):
    cv2.setNumThreads(1)
    trees = cv2.ml.RTrees_load(model + ".yaml")
    predict = lambda values: trees.predict(np.float32(values))[1]
else:
    predict = pickle.load(open(model + ".pickle", "rb")).predict
for row in range(0, int(sys.argv[4]), 250):
    strip = image.ReadAsArray(0, row, 4000, 250).reshape(6, -1).T
    result.WriteArray(predict(strip).reshape(250, 4000).astype("u1"), 0, row)"""


def row(what, definition, max_cpu_ratio, rows=SIDE):
    return Row(
        what,
        f"render Classify Raster=$DATA/six-bands.tif ClassifierDefinitionFile=$DATA/{definition} "
        f"--window 0 0 {SIDE} {rows} -o $OUT",
        f"/usr/bin/python3 -c '{PREDICT}' $DATA/six-bands.tif $DATA/{definition} $OUT {rows}",
        max_cpu_ratio,
    )


rows = [
    row("Maximum likelihood | scikit-learn", "normal.json", 0.2),
    row("Random trees | OpenCV on one thread", "trees.json", 0.2),
    row("Nearest neighbours among 10,000, 4000 x 250 | scikit-learn", "neighbours.json", 0.3, rows=250),
]
