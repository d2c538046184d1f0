#!/usr/bin/python3
"""Simulates two radar images of a hill. The ground beside it has sunk between them, so the expected results are known.

    make-radar-pair.py FOLDER

before.SAFE    Sentinel-1 products of one swath and polarisation, with three short bursts that overlap
after.SAFE
heights.tif    metres above the ellipsoid
sinking.tif    metres by which the ground moved away from the satellite, on the same grid
truth.tif      for each pixel of the first image: column and row of the same place in the second one, and the phase that
               the subsidence causes in first * conj(second)
"""
import os
import sys

import numpy as np
from osgeo import gdal, osr

gdal.UseExceptions()
LIGHT = 299792458.0
FREQUENCY, SAMPLING_RATE = 5405000454.33435, 64345238.12571428
PHASE_OF_METRE = 4 * np.pi * FREQUENCY / LIGHT  # there and back
SPACING = LIGHT / 2 / SAMPLING_RATE  # metres from column to column
INTERVAL = 0.002056  # seconds from line to line
BURSTS, LINES, COLUMNS = 3, 250, 1500
EDGE_LINES, EDGE_COLUMNS = 8, 12  # samples at the edges of a burst are missing
NEAR = 801000.0  # metres from the satellites to the first column
STEERING_RATE = 1.590368784  # degrees per second
# Hz/s, as a polynomial of the echo's time in seconds after the first column
FM_RATE = (-2320.27, 450135.0, -79186114.0)
RADIUS, SQUARED_ECCENTRICITY = 6378137.0, 0.006694379990141381
MIDDLE = np.radians((26.467, 38.293))  # longitude and latitude of the centre of the images
MARGIN = 40  # lines and columns around the images that are simulated as well
random = np.random.default_rng(5)


class Satellite:
    """A satellite on a circular orbit around the rotating earth. Units are seconds, earth-fixed metres and radians.

    `angle` is its position on the orbit at the start, counted from the equator. `node` is the longitude at which the
    orbit then crosses the equator to the north."""

    tilt, speed, earth_speed = np.radians(98.18), 2 * np.pi / 5924.6, 7.2921151467e-5

    def __init__(self, start, radius, angle, node, bursts, centroid):
        self.start, self.radius, self.angle, self.node = np.datetime64(start, "us"), radius, angle, node
        self.bursts = bursts  # first lines of the bursts, counted from the start
        self.centroid = centroid  # Hz, like FM_RATE

    def at(self, time):
        """Returns position and velocity."""
        node = self.node - self.earth_speed * time

        def on_circle(angle):
            x, y = np.cos(angle), np.sin(angle) * np.cos(self.tilt)
            return self.radius * np.array([x * np.cos(node) - y * np.sin(node), x * np.sin(node) + y * np.cos(node),
                                           np.sin(angle) * np.sin(self.tilt)])

        angle = self.angle + self.speed * time
        position = on_circle(angle)
        turning = self.earth_speed * np.array([position[1], -position[0], 0 * position[2]])
        return position, self.speed * on_circle(angle + np.pi / 2) + turning

    def time_of(self, row):
        burst = row // LINES
        return (self.bursts[burst] + row - burst * LINES) * INTERVAL

    def date(self, time):
        return str(self.start + np.timedelta64(round(time * 1e6), "us"))

    def ground(self, time, distance):
        """Returns the points of the terrain that are perpendicular to the path on the right side. The line of sight is
        found with Newton's method."""
        position, velocity = self.at(time)
        right = np.cross(velocity, position, axis=0)
        down = np.cross(velocity, right, axis=0)
        right, down = right / np.linalg.norm(right, axis=0), down / np.linalg.norm(down, axis=0)
        look = np.radians(30)
        for _ in range(12):
            point = position + distance * (np.cos(look) * down + np.sin(look) * right)
            longitude, latitude, height = to_geodetic(point)
            up = np.array([np.cos(longitude) * np.cos(latitude), np.sin(longitude) * np.cos(latitude),
                           np.sin(latitude)])
            rise = np.sum(up * (np.cos(look) * right - np.sin(look) * down), axis=0)
            look = look - (height - terrain(longitude, latitude)) / (distance * rise)
        return point, longitude, latitude, height, np.arcsin(rise), look

    def closest_approach(self, point, time):
        """Returns when the satellite passes a point, searching near the given time, and the distance."""
        for _ in range(5):
            position, velocity = self.at(time)
            line = point - position
            change = np.sum(velocity**2, axis=0) + self.speed**2 * np.sum(position * line, axis=0)
            time = time + np.sum(line * velocity, axis=0) / change
        return time, np.linalg.norm(point - self.at(time)[0], axis=0)

    def ramp(self, burst, time, distance):
        """Returns the phase ramp that the steered antenna causes in a burst. Deramping removes it."""
        echo, middle = 2 / LIGHT * (distance - NEAR), (self.bursts[burst] + LINES / 2) * INTERVAL
        rate, centroid = np.polyval(FM_RATE[::-1], echo), np.polyval(self.centroid[::-1], echo)
        speed = np.linalg.norm(self.at(middle)[1])
        steering = 2 * speed * FREQUENCY / LIGHT * np.radians(STEERING_RATE)
        time = time - middle + centroid / rate - self.centroid[0] / FM_RATE[0]
        return np.pi * rate * steering / (rate - steering) * time**2 + 2 * np.pi * centroid * time


# The second satellite is 50 m higher and 85 m further east, passes half a line later, and has other burst times.
BEFORE = Satellite("2021-04-01T05:26:24", 7071000, 0.66, 0.5, (0, 211, 421), (-9.0, 3565.0, -3.3e6))
AFTER = Satellite("2021-04-13T05:26:24", 7071050, 0.6600012, 0.5000155, (-4, 206, 417), (14.0, 2800.0, -3.0e6))


def to_geodetic(point):
    """Returns longitude and latitude in radians, and the height, with Bowring's formula."""
    x, y, z = point
    ratio, from_axis = np.sqrt(1 - SQUARED_ECCENTRICITY), np.hypot(x, y)
    reduced = np.arctan2(z, ratio * from_axis)
    latitude = np.arctan2(z + SQUARED_ECCENTRICITY / ratio * RADIUS * np.sin(reduced)**3,
                          from_axis - SQUARED_ECCENTRICITY * RADIUS * np.cos(reduced)**3)
    sine = np.sin(latitude)
    height = from_axis * np.cos(latitude) + z * sine - RADIUS * np.sqrt(1 - SQUARED_ECCENTRICITY * sine**2)
    return np.arctan2(y, x), latitude, height


def bump(longitude, latitude, east, north, width):
    """Returns a bump: 1 at this distance in metres from the centre, decreasing around it."""
    x = (longitude - MIDDLE[0]) * RADIUS * np.cos(MIDDLE[1]) - east
    y = (latitude - MIDDLE[1]) * RADIUS - north
    return np.exp(-(x**2 + y**2) / (2 * width**2))


def terrain(longitude, latitude):
    return 150 + 400 * bump(longitude, latitude, -500, 1800, 1500)


def sinking(longitude, latitude):
    return 0.06 * bump(longitude, latitude, 300, -1500, 1200)


class Ground:
    """One scatterer for each line and column of the first image and its margins."""

    def __init__(self):
        line = np.arange(BEFORE.bursts[-1] + LINES + 2 * MARGIN)[:, None] - MARGIN
        self.time, self.distance = line * INTERVAL, NEAR + SPACING * (np.arange(COLUMNS + 2 * MARGIN) - MARGIN)
        self.point, longitude, latitude, *_ = BEFORE.ground(self.time, self.distance)
        self.sinking = sinking(longitude, latitude)
        self.scatterers = noise(longitude.shape)


def noise(shape):
    return random.standard_normal(shape) + 1j * random.standard_normal(shape)


def band_limit(field):
    """Limits the bandwidth, since the radar's resolution is coarser than its pixels."""
    for axis, width in ((0, 327 / 486), (1, 56.5 / 64.3)):  # bandwidth / sampling rate: of lines in Hz, columns in MHz
        frequency = np.fft.fftfreq(field.shape[axis])
        window = np.where(abs(frequency) < width / 2, 0.75 + 0.25 * np.cos(2 * np.pi * frequency / width), 0)
        field = np.fft.ifft(np.fft.fft(field, axis=axis) * np.expand_dims(window, 1 - axis), axis=axis)
    return field


def interpolate(field, places, axis):
    """Interpolates between the samples of a field with a windowed sinc function."""
    half_width, total = 16, 0
    before = np.floor(places).astype(int)
    for index in range(1 - half_width, half_width + 1):
        distance = places - before - index
        weight = np.sinc(distance) * np.cos(np.pi / 2 * distance / half_width)**2
        total = total + weight * np.take_along_axis(field, before + index, axis)
    return total


def simulate(ground, satellite, sinking):
    """Returns an image, and the line and column in which it shows each scatterer.

    The phase of an echo depends on the distance. The scatterers' own phases are chosen so that they cancel this in the
    first image. The ramp of a burst is 0 at the scatterer, and rotates the phase of the samples around it."""
    time, distance = satellite.closest_approach(ground.point, ground.time)
    lines, columns = time / INTERVAL, (distance - NEAR) / SPACING
    echoes = ground.scatterers * np.exp(-1j * PHASE_OF_METRE * (distance - ground.distance + sinking))

    # Positions in the image differ from the indices of the scatterers by offsets that hardly change between neighbours.
    down, right = lines - np.arange(len(lines))[:, None], columns - np.arange(columns.shape[1])
    image = []
    for burst, first in enumerate(satellite.bursts):
        line, column = np.mgrid[first:first + LINES, :COLUMNS]
        row, place = np.rint(line - down.mean()).astype(int), np.rint(column - right.mean()).astype(int)
        field = band_limit(echoes * np.exp(-1j * satellite.ramp(burst, time, distance)))
        field = interpolate(field, line[:, :1] - down[row[:, 0]], 0)
        field = interpolate(field, column - right[row, place], 1)
        ramp = satellite.ramp(burst, line * INTERVAL, NEAR + column * SPACING)
        valid_samples = np.pad(np.ones((LINES - 2 * EDGE_LINES, COLUMNS - 2 * EDGE_COLUMNS)),
                               ((EDGE_LINES, EDGE_LINES), (EDGE_COLUMNS, EDGE_COLUMNS)))
        image.append(valid_samples * (100 * field * np.exp(1j * ramp) + 10 * noise(field.shape)))
    return np.concatenate(image), lines, columns


def element(name, content):
    """Returns an XML element. The content is a text, a dict of inner elements, or a tuple: the name that all inner
    elements have, and a list of their contents."""
    if isinstance(content, dict):
        content = "".join(element(*each) for each in content.items())
    if isinstance(content, tuple):
        of_each, elements = content
        inside = "".join(element(of_each, each) for each in elements)
        return f'<{name} count="{len(elements)}">{inside}</{name}>\n'
    return f"<{name}>{content}</{name}>"


def text(values):
    return " ".join(f"{value:.15e}" for value in values)


def annotation(satellite):
    rows = BURSTS * LINES
    orbit, bursts, rates, centroids, grid = [], [], [], [], []
    for time in range(-60, 71, 10):
        position, velocity = (dict(zip("xyz", map("{:.15e}".format, each))) for each in satellite.at(time))
        orbit.append({"time": satellite.date(time), "frame": "Earth Fixed", "position": position, "velocity": velocity})
    echo = 2 * NEAR / LIGHT
    for first in satellite.bursts:
        begin, middle, end = (satellite.date((first + line) * INTERVAL) for line in (0, LINES / 2, LINES))
        valid = [EDGE_LINES <= line < LINES - EDGE_LINES for line in range(LINES)]
        bursts.append({"azimuthTime": begin, "sensingTime": begin,
                       "firstValidSample": " ".join(str(EDGE_COLUMNS if each else -1) for each in valid),
                       "lastValidSample": " ".join(str(COLUMNS - 1 - EDGE_COLUMNS if each else -1) for each in valid)})
        rates.append({"azimuthTime": middle, "t0": echo, "azimuthFmRatePolynomial": text(FM_RATE)})
        centroids.append({"azimuthTime": middle, "t0": echo, "dataDcPolynomial": text(satellite.centroid),
                          "fineDceAzimuthStartTime": begin, "fineDceAzimuthStopTime": end})
    for row in (*range(0, rows, LINES), rows - 1):
        for column in np.linspace(0, COLUMNS - 1, 11).astype(int):
            time, distance = satellite.time_of(row), NEAR + column * SPACING
            _, longitude, latitude, height, incidence, look = satellite.ground(time, distance)
            grid.append({"azimuthTime": satellite.date(time), "slantRangeTime": 2 * distance / LIGHT, "line": row,
                         "pixel": column, "latitude": np.degrees(latitude), "longitude": np.degrees(longitude),
                         "height": height, "incidenceAngle": np.degrees(incidence), "elevationAngle": np.degrees(look)})
    return element("product", {
        "adsHeader": {"missionId": "S1A", "productType": "SLC", "polarisation": "VV", "mode": "IW", "swath": "IW1"},
        "generalAnnotation": {
            "productInformation": {
                "pass": "Ascending", "projection": "Slant Range", "rangeSamplingRate": SAMPLING_RATE,
                "radarFrequency": FREQUENCY, "azimuthSteeringRate": STEERING_RATE},
            "orbitList": ("orbit", orbit),
            "azimuthFmRateList": ("azimuthFmRate", rates)},
        "imageAnnotation": {
            "imageInformation": {
                "productFirstLineUtcTime": satellite.date(satellite.time_of(0)),
                "productLastLineUtcTime": satellite.date(satellite.time_of(rows - 1)), "slantRangeTime": echo,
                "pixelValue": "Complex", "outputPixels": "16 bit Signed Integer", "rangePixelSpacing": SPACING,
                "azimuthPixelSpacing": 14.0, "azimuthTimeInterval": INTERVAL, "numberOfSamples": COLUMNS,
                "numberOfLines": rows, "incidenceAngleMidSwath": grid[len(grid) // 2]["incidenceAngle"]},
            "processingInformation": {
                "ellipsoidName": "WGS84", "ellipsoidSemiMajorAxis": RADIUS,
                "ellipsoidSemiMinorAxis": RADIUS * np.sqrt(1 - SQUARED_ECCENTRICITY)}},
        "dopplerCentroid": {"dcEstimateList": ("dcEstimate", centroids)},
        "swathTiming": {"linesPerBurst": LINES, "samplesPerBurst": COLUMNS, "burstList": ("burst", bursts)},
        "geolocationGrid": {"geolocationGridPointList": ("geolocationGridPoint", grid)}})


def calibration(satellite):
    """Returns gains: the power of a sample on level ground is divided by their squares."""
    columns, vectors = np.linspace(0, COLUMNS - 1, 11).astype(int), []
    for row in (0, BURSTS * LINES - 1):
        time = satellite.time_of(row)
        incidence = np.array([satellite.ground(time, NEAR + column * SPACING)[4] for column in columns])
        vectors.append({"azimuthTime": satellite.date(time), "line": row, "pixel": " ".join(map(str, columns)),
                        "sigmaNought": text(237 / np.sqrt(np.sin(incidence))), "betaNought": text([237] * len(columns)),
                        "gamma": text(237 / np.sqrt(np.tan(incidence)))})
    return element("calibration", {"calibrationVectorList": ("calibrationVector", vectors)})


MANIFEST = """<?xml version="1.0" encoding="UTF-8"?>
<xfdu:XFDU xmlns:xfdu="urn:ccsds:schema:xfdu:1" xmlns:safe="http://www.esa.int/safe/sentinel-1.0">
<informationPackageMap><xfdu:contentUnit>
<xfdu:contentUnit unitType="Measurement Data Unit" dmdID="annotated calibrated">
<dataObjectPointer dataObjectID="pixels"/></xfdu:contentUnit>
</xfdu:contentUnit></informationPackageMap>
<metadataSection>
<metadataObject ID="annotated"><dataObjectPointer dataObjectID="annotation"/></metadataObject>
<metadataObject ID="calibrated"><dataObjectPointer dataObjectID="calibration"/></metadataObject>
<metadataObject ID="platform"/><metadataObject ID="acquisitionPeriod"/>
<metadataObject ID="processing"/><metadataObject ID="measurementOrbitReference"/>
</metadataSection>
<dataObjectSection>
<dataObject ID="annotation" repID="s1Level1ProductSchema">
<byteStream><fileLocation href="./annotation/{0}.xml"/></byteStream></dataObject>
<dataObject ID="calibration" repID="s1Level1CalibrationSchema">
<byteStream><fileLocation href="./annotation/calibration/calibration-{0}.xml"/></byteStream></dataObject>
<dataObject ID="pixels" repID="s1Level1MeasurementSchema">
<byteStream><fileLocation href="./measurement/{0}.tiff"/></byteStream></dataObject>
</dataObjectSection>
</xfdu:XFDU>
"""


def write_product(folder, satellite, image):
    name = "s1a-iw1-slc-vv"
    os.makedirs(f"{folder}/annotation/calibration", exist_ok=True)
    os.makedirs(f"{folder}/measurement", exist_ok=True)
    for path, content in (("manifest.safe", MANIFEST.format(name)), (f"annotation/{name}.xml", annotation(satellite)),
                          (f"annotation/calibration/calibration-{name}.xml", calibration(satellite))):
        with open(f"{folder}/{path}", "w") as file:
            file.write(content)
    write(f"{folder}/measurement/{name}.tiff", [image], gdal.GDT_CInt16)


def write(path, bands, kind, corner=None, cell=0):
    height, width = bands[0].shape
    data = gdal.GetDriverByName("GTiff").Create(path, width, height, len(bands), kind)
    if corner:
        reference = osr.SpatialReference()
        reference.ImportFromEPSG(4326)
        data.SetSpatialRef(reference)
        data.SetGeoTransform([corner[0], cell, 0, corner[1], 0, -cell])
    for i, band in enumerate(bands):
        data.GetRasterBand(i + 1).WriteArray(band)


def main(folder):
    ground = Ground()
    before, _, _ = simulate(ground, BEFORE, 0)
    after, lines, columns = simulate(ground, AFTER, ground.sinking)
    write_product(f"{folder}/before.SAFE", BEFORE, before)
    write_product(f"{folder}/after.SAFE", AFTER, after)

    truth = []
    for burst in range(BURSTS):
        top = MARGIN + BEFORE.bursts[burst]
        part = np.s_[top:top + LINES, MARGIN:MARGIN + COLUMNS]
        rows = lines[part] - AFTER.bursts[burst] + burst * LINES
        truth.append([columns[part], rows, PHASE_OF_METRE * ground.sinking[part]])
    write(f"{folder}/truth.tif", np.concatenate(truth, axis=1), gdal.GDT_Float64)

    cell, size = 1 / 3600, 500
    left, top = np.degrees(MIDDLE) + np.array((-size, size)) / 2 * cell
    longitude = np.radians(left + (np.arange(size) + 0.5) * cell)
    latitude = np.radians(top - (np.arange(size)[:, None] + 0.5) * cell)
    write(f"{folder}/heights.tif", [terrain(longitude, latitude)], gdal.GDT_Float32, (left, top), cell)
    write(f"{folder}/sinking.tif", [sinking(longitude, latitude)], gdal.GDT_Float32, (left, top), cell)


if __name__ == "__main__":
    main(sys.argv[1] if len(sys.argv) > 1 else ".")
