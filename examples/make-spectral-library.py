#!/usr/bin/python3
"""Makes a library of spectra, which the function SpectralUnmixing reads, from a table.

    make-spectral-library.py TABLE LIBRARY [SCALE]

TABLE is a CSV file. Its first row has the wavelengths, in nanometres or micrometres, from the second column on; each
other row has a name and the reflectance at these. SCALE converts other numbers to reflectance: 0.01 for percent. Empty
cells are missing measurements. Rows with the same name are averaged.
"""
import csv
import json
import sys

import numpy as np

table, library, *scale = sys.argv[1:]
with open(table, newline="") as file:
    head, *rows = csv.reader(file)
wavelengths = np.array(head[1:], float)
spectra = {}
for name, *cells in rows:
    spectra.setdefault(name, []).append([float(cell or "nan") for cell in cells])

known = {name: np.mean(values, 0) for name, values in spectra.items()}
with open(library, "w") as file:
    json.dump({"FileType": "TOVI Spectral Library", "WavelengthUnit": "nm" if wavelengths.max() > 100 else "um",
               "Spectra": [{"Name": name, "ScaleFactor": float(*scale or [1]),
                            "Wavelengths": list(wavelengths[np.isfinite(values)]),
                            "Values": list(values[np.isfinite(values)])} for name, values in known.items()]},
              file, indent=1)
