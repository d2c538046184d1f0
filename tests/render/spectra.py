#!/usr/bin/python3
"""Spectral classifiers compute similarity according to the published formulas, and assign the nearest class."""
import json
import os
import sys

import numpy as np

for folder in "..", "../../examples":
    sys.path.append(f"{os.path.dirname(__file__)}/{folder}")
from rasters import FOLDER, render, write
from train_classifier import definition, reference_spectra

BANDS, SHAPE, COUNT = 7, (50, 61), 50 * 61
FLOOR = 0.0001
BETWEEN = 1 + 1e-9  # avoids distances that are exactly at a threshold
CLASSES = [{"ClassValue": i, "ClassName": name} for i, name in enumerate(("Oak", "other", "Lake", "Rock"))]
KNOWN = [0, 2, 3]  # the classes with a band of scores

random = np.random.default_rng(7)
SPECTRA = random.uniform(-0.02, 0.8, (6, BANDS))
CLASSES_OF_SPECTRA = np.array([0, 2, 3, 3, 0, 2])
MIXED = random.dirichlet(np.full(6, 0.3), COUNT) @ SPECTRA * random.uniform(0.5, 2, (COUNT, 1))
PIXELS = np.float32(MIXED + random.normal(0, 0.02, MIXED.shape)).astype("f8")
VALID = random.random(SHAPE) < 0.9
IMAGE = write("image.tif", PIXELS.T.reshape(BANDS, *SHAPE).astype("f4"), VALID)


def angle(x, r):
    x, r = np.maximum(x, 0), np.maximum(r, 0)
    return np.arccos(np.clip(x @ r / np.sqrt((x**2).sum(1) * (r**2).sum()), -1, 1))


def divergence(x, r):
    def stretch(v):
        v = np.maximum(v, FLOOR)
        low, high = v.min(-1, keepdims=True), v.max(-1, keepdims=True)
        return np.clip((v - low) / np.maximum(FLOOR, high - low) * (1 - FLOOR) + FLOOR, FLOOR, 1)

    p, q = stretch(x), stretch(r)
    return np.abs((p * np.log(p / q) + q * np.log(q / p)).sum(1))


def similarity_score(x, r):
    x, r = np.maximum(x, 0), np.maximum(r, 0)
    return np.sqrt((1 - np.cos(angle(x, r)))**2 + ((x - r)**2).mean(1))


def likeness(distances):
    return 1 / (1 + distances)


COMPARISONS = {
    "SAM": (angle, lambda a: (np.cos(a) + 1) / 2),
    "SID": (divergence, likeness),
    "SIDSAM": (lambda x, r: divergence(x, r) * np.tan(angle(x, r)), likeness),
    "NS3": (similarity_score, likeness),
}


def classify(entry, *words):
    path = f"{FOLDER}/definition.json"
    with open(path, "w") as file:
        json.dump(definition(entry, BANDS, CLASSES), file)
    values, valid = render("Classify", "out.tif", f"Raster={IMAGE}", f"ClassifierDefinitionFile={path}", *words)
    np.testing.assert_array_equal(valid, VALID)
    return values[..., VALID]


def check(kind, classes, spectra, distances, scores, *words):
    """Distances and scores have a column for each reference."""
    entry = reference_spectra(spectra, classes, kind)
    distances, scores = distances[VALID.ravel()], scores[VALID.ravel()]
    np.testing.assert_array_equal(classify(entry, *words), classes[distances.argmin(1)], kind)
    best = [scores[:, classes == index].max(1) for index in KNOWN]
    np.testing.assert_allclose(classify(entry, "ComputeScores=1", *words), best, rtol=0, atol=2e-7, err_msg=kind)

    nearest = distances.min(1)
    limit = np.median(nearest) * BETWEEN
    expected = np.where(nearest <= limit, classes[distances.argmin(1)], 1)
    np.testing.assert_array_equal(classify({**entry, "Thresholds": [limit]}, *words), expected, kind)
    # the last class has no threshold, since Other comes before it
    limits = np.quantile(distances, [0.2, 0, 0.3]) * BETWEEN
    within = np.where(distances <= np.append(limits, -1)[classes], distances, np.inf)
    expected = np.where(within.min(1) < np.inf, classes[within.argmin(1)], 1)
    np.testing.assert_array_equal(classify({**entry, "Thresholds": list(limits)}, *words), expected, kind)


def check_comparisons():
    for kind, (measure, score) in COMPARISONS.items():
        distances = np.column_stack([measure(PIXELS, reference) for reference in SPECTRA])
        check(kind, CLASSES_OF_SPECTRA, SPECTRA, distances, score(distances))


def check_detectors():
    mean, covariance = PIXELS.mean(0), np.cov(PIXELS.T)
    covariance[5] = covariance[4]  # two equal bands, so the matrix cannot be inverted
    covariance[:, 5] = covariance[:, 4]
    classes = np.array([3, 0, 1, 2])
    counts = np.ones((4, BANDS), int)
    counts[0, 2] = counts[2, :3] = 0
    weights = random.normal(0, 3, (4, BANDS))
    known = dict(BandWeights=weights, BandIsValid=counts, BackgroundCovariance=covariance, BackgroundMean=mean)
    words = [f"{name}={' '.join(map(repr, values.ravel().tolist()))}" for name, values in known.items()]

    def detect(kind, index):
        used = counts[index] > 0
        w, mu, sigma = weights[index, used], mean[used], covariance[np.ix_(used, used)]
        d = PIXELS[:, used] - mu
        if kind == "ACE":
            return (d @ w)**2 / (w @ sigma @ w) / ((d @ np.linalg.pinv(sigma, 1e-12, True)) * d).sum(1)
        r = sigma + np.outer(mu, mu) if kind == "CEM" else sigma
        return 1 / (1 + np.exp(-(d @ w) / np.sqrt(w @ r @ w)))

    for kind in "CEM", "ACE", "MF":
        found = np.column_stack([detect(kind, index) for index in classes]).clip(0, 1)
        # These detectors use BandWeights instead of the spectra.
        check(kind, classes, np.zeros((4, BANDS)), 1 - found, found, *words)


check_comparisons()
check_detectors()
