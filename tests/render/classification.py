#!/usr/bin/python3
"""Trained classifiers return the same classes as scikit-learn (whose support vectors are libsvm's) and OpenCV."""
import json
import os
import subprocess
import sys

import cv2
import netCDF4
import numpy as np
from osgeo import gdal
from sklearn.discriminant_analysis import QuadraticDiscriminantAnalysis
from sklearn.svm import SVC

for folder in "..", "../../examples":
    sys.path.append(f"{os.path.dirname(__file__)}/{folder}")
from rasters import FOLDER, render, write
from train_classifier import (definition, main as train, model_bytes, nearest_neighbours, normal_distributions,
                              random_trees)

random = np.random.default_rng(5)
SHAPE = 60, 83
CLASSES = random.integers(0, 4, SHAPE).ravel()
MEANS, MIXES = random.uniform(300, 900, (4, 3)), random.normal(0, 90, (4, 3, 3))
NOISE = (MIXES[CLASSES] @ random.standard_normal((CLASSES.size, 3, 1)))[..., 0]
PIXELS = (MEANS[CLASSES] + NOISE).clip(0, 4000).round()
VALID = random.random(SHAPE) < 0.9
IMAGE = write("image.tif", PIXELS.T.reshape(3, *SHAPE).astype("u2"), VALID)
KNOWN = np.s_[::7]  # the pixels that the classifiers are trained with
LIKELIEST = QuadraticDiscriminantAnalysis(priors=np.full(4, 0.25)).fit(PIXELS[KNOWN], CLASSES[KNOWN]).predict(PIXELS)


def check(entry, want, is_tie=False):
    path = f"{FOLDER}/definition.json"
    with open(path, "w") as file:
        json.dump(definition(entry, 3, [{"ClassValue": 10 * i} for i in range(4)]), file)
    classes, valid = render("Classify", "classes.tif", f"Raster={IMAGE}", f"ClassifierDefinitionFile={path}")
    np.testing.assert_array_equal(valid, VALID)
    differs = (classes.ravel() != want.ravel()) & VALID.ravel() & np.logical_not(is_tie)
    assert not differs.any(), (entry["Classifier"], differs.sum())
    assert (classes[VALID] == CLASSES.reshape(SHAPE)[VALID]).mean() > 0.6


def check_distributions_and_trees():
    check(normal_distributions(PIXELS[KNOWN], CLASSES[KNOWN])[1], LIKELIEST)
    model, entry = random_trees(PIXELS[KNOWN], CLASSES[KNOWN])
    check(entry, model.predict(np.float32(PIXELS))[1])


def check_support_vectors():
    low, high = PIXELS[KNOWN].min(0), PIXELS[KNOWN].max(0)
    scaled = (PIXELS - low) / (high - low)
    for kernel, name in ("linear",) * 2, ("poly", "polynomial"), ("rbf",) * 2, ("sigmoid",) * 2:
        model = SVC(kernel=kernel, C=10, gamma=0.3, coef0=0.5).fit(scaled[KNOWN], CLASSES[KNOWN])
        vectors = [{"sv_coeff": list(weights), "vector": list(vector)}
                   for weights, vector in zip(model.dual_coef_.T, model.support_vectors_)]
        check({"Classifier": "SupportVector", "Mins": list(low), "Maxs": list(high), "svm_type": "c_svc",
               "kernel_type": name, "degree": 3, "gamma": 0.3, "coef0": 0.5, "nr_class": 4, "total_sv": len(vectors),
               "rho": list(-model.intercept_), "label": [0, 1, 2, 3], "nr_sv": model.n_support_.tolist(),
               "SV": vectors}, model.predict(scaled))


def check_neighbours():
    for k in 1, 2, 9:
        model, entry = nearest_neighbours(PIXELS[KNOWN], CLASSES[KNOWN], k)
        distances, _ = model.kneighbors(PIXELS, k + 1)
        # Training pixels at the same distance, or equal to this one, have no defined order.
        is_tie = (distances[:, k - 1] == distances[:, k]) | (distances[:, 1] == 0)
        check(entry, model.predict(PIXELS), is_tie)


def write_packed(name):
    """Writes reflectances as integers, with their scale and offset."""
    path = write(name, (PIXELS.T + 1000).reshape(3, *SHAPE).astype("u2"))
    data = gdal.Open(path, gdal.GA_Update)
    for band in range(3):
        data.GetRasterBand(band + 1).SetScale(1e-4)
        data.GetRasterBand(band + 1).SetOffset(-0.1)
    return path


def check_training():
    """Trains on 32-bit floats and on packed values. Each classifier works for both."""
    samples, path = f"{FOLDER}/samples.geojson", f"{FOLDER}/trained.json"
    image = write("reflectance.tif", (PIXELS.T / 1e4).reshape(3, *SHAPE).astype("f4"))
    packed = write_packed("packed.tif")
    transform = gdal.Open(image).GetGeoTransform()
    features = []
    for i in range(CLASSES.size)[KNOWN]:
        row, column = divmod(i, SHAPE[1])
        place = gdal.ApplyGeoTransform(transform, column + 0.5, row + 0.5)
        features.append({"type": "Feature", "geometry": {"type": "Point", "coordinates": place},
                         "properties": {"Value": int(CLASSES[i]) + 1, "Classname": "", "colour": "#146e28"}})
    crs = {"type": "name", "properties": {"name": "EPSG:32633"}}
    with open(samples, "w") as file:
        json.dump({"type": "FeatureCollection", "crs": crs, "features": features}, file)
    for kind in "trees", "neighbours", "SAM", "Normal":  # in any letter case
        train(image, samples, path, kind)
    for learnt in image, packed:
        train(learnt, samples, path, "normal")
        for raster in image, packed:
            classes, _ = render("Classify", "classes.tif", f"Raster={raster}", f"ClassifierDefinitionFile={path}")
            assert (classes.ravel() == LIKELIEST).mean() > 0.999, (learnt, raster)


def check_regression():
    """The regression is trained with packed values, and also predicts from floats."""
    forest = cv2.ml.RTrees_create()
    forest.train(np.float32(PIXELS[KNOWN] + 1000), cv2.ml.ROW_SAMPLE, np.float32(PIXELS[KNOWN].sum(1)))
    forest.save(f"{FOLDER}/forest.yaml.gz")
    with open(f"{FOLDER}/forest.yaml.gz", "rb") as file:
        entry = {"Classifier": "RandomTrees", "Scales": [1e-4] * 3, "Offsets": [-0.1] * 3, **model_bytes(file.read())}
    with open(f"{FOLDER}/regression.json", "w") as file:
        json.dump(definition(entry, 3, []), file)
    want = forest.predict(np.float32(PIXELS + 1000))[1].reshape(SHAPE)
    fractions = write("fractions.tif", (PIXELS.T / 1e4).reshape(3, *SHAPE).astype("f4"))
    for raster in fractions, write_packed("packed.tif"):
        values, _ = render("PredictUsingRegression", "sums.tif", f"Rasters={raster}",
                           f"RegressionDefinitionFile={FOLDER}/regression.json")
        np.testing.assert_allclose(values, want, rtol=1e-5)
    # Series are unpacked, and must match the model, too.
    with netCDF4.Dataset(f"{FOLDER}/packed.nc", "w") as file:
        for name, unit, places in (("time", "days since 2020-01-01", [3]), ("lat", "degrees_north", -np.arange(SHAPE[0])),
                                   ("lon", "degrees_east", np.arange(SHAPE[1]))):
            file.createDimension(name, len(places))
            file.createVariable(name, "f8", (name,))[:] = places
            file[name].units = unit
        for name, stored in zip("abc", PIXELS.T + 1000):
            variable = file.createVariable(name, "u2", ("time", "lat", "lon"))
            variable.setncatts({"scale_factor": 1e-4, "add_offset": -0.1})
            variable[0] = (stored * 1e-4 - 0.1).reshape(SHAPE)
    entry |= {"DimensionNameUsed": "StdTime", "VariableSignature": [{"Variables": list("abc")}]}
    with open(f"{FOLDER}/regression.json", "w") as file:
        json.dump(definition(entry, 3, []), file)
    values, _ = render("PredictUsingRegression", "sums.tif", f"Rasters={FOLDER}/packed.nc",
                       f"RegressionDefinitionFile={FOLDER}/regression.json")
    np.testing.assert_allclose(values, want, rtol=1e-5)


check_training()
check_regression()
check_distributions_and_trees()
check_support_vectors()
check_neighbours()
