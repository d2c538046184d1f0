"""Checks classes that users write in Python, and explains mistakes to their authors.

The text of this file is compiled into the bridge, which runs it in its module `quarnel`.
"""
import ast
import atexit
import difflib
import dis
import functools
import gc
import importlib.util
import inspect
import json
import numbers
import sys
import textwrap
import threading
import traceback
import warnings

import numpy

# The methods that the library calls, and their arguments.
METHODS = {
    "initialize": ["arguments"],
    "function_info": [],
    "parameter_info": [],
    "configuration": ["arguments"],
    "update_raster_info": ["arguments", "inputs", "output"],
    "select_rasters": ["top_left", "properties", "shape"],
    "update_pixels": ["inputs", "top_left", "properties", "configuration", "output"],
    "update_key_metadata": ["names", "band", "values"],
    "fields": [],
    "geometry_type": [],
    "vectorize": ["inputs", "configuration"],
}

# How each of these methods returns its results, for messages.
RESULTS = {
    "initialize": "Keep what you need in self",
    "update_raster_info": 'Change output, as in output["pixel_type"] = "float32"',
    "update_pixels": "Write into the arrays, as in output.pixels[0][:] = values",
    "update_key_metadata": 'Change values, as in values["Unit"] = "m"',
}

# Advice that is added to messages of Python and numpy that contain one of these texts.
ADVICE = [
    ("quarnel.PixelBlock'", "The arrays of a block are in .pixels, one for each band."),
    ("'Bands'", "pixels has one array for each band. Write pixels[0] for the first."),
    ("'Named' object has no attribute", 'Write entries in brackets, as in inputs["Raster"].'),
    ("tuple index out of range", "Bands count from 0."),
    ("read-only", "Inputs cannot be changed. Change a copy()."),
    ("could not broadcast", "The array of a band has rows and columns. Arrays of inputs also have Padding on each side."),
    ("casting rule 'same_kind'", 'Set another pixel type in update_raster_info: output["pixel_type"] = "float32".'),
    ("'float' object cannot be interpreted", "Numbers among the arguments are floats. Convert them with int()."),
    ("cannot convert float NaN", "Write 0 into output.masks for pixels without a value."),
    ("'builtin_function_or_method' object is not sub", "The blocks are in inputs. input is a function of Python."),
    ("No module named", f"Functions can import the packages of {sys.executable} and the files beside their module."),
]


# ---- kinds of values

def is_number(value):
    return isinstance(value, numbers.Real)


def is_whole(value):
    return is_number(value) and value == value // 1


def is_size(value):
    return is_whole(value) and value > 0


def is_text(value):
    return isinstance(value, str)


def is_truth(value):
    return isinstance(value, (bool, numpy.bool_)) or is_number(value) and value in (0, 1)


def is_list_of(check, length=None):
    return lambda value: (isinstance(value, (list, tuple, numpy.ndarray)) and length in (None, len(value))
                          and all(map(check, value)))


def is_pixel_type(value):
    if is_whole(value) or is_text(value) and value.upper() in OWN_PIXEL_TYPES:
        return True
    try:
        return value is not None and numpy.dtype(value).name in PIXEL_TYPES
    except TypeError:
        return False


# The library's names of pixel types. PIXEL_TYPES has those of numpy.
OWN_PIXEL_TYPES = ["U1", "U2", "U4", "U8", "S8", "U16", "S16", "U32", "S32", "F32", "F64", "CF32", "CF64"]
FIELD_TYPES = ["int16", "int32", "float", "double", "text", "date", "oid", "geometry", "blob", "raster"]
PIXEL_TYPES = ["uint8", "int8", "uint16", "int16", "uint32", "int32", "float32", "float64", "complex64", "complex128"]
DATA_TYPES = ["Raster", "Rasters", "Numeric", "Boolean", "String"]

WHOLE = is_whole, "a whole number"
SIZE = is_size, "a whole number above 0"
NUMBER = is_number, "a number"
TEXT = is_text, "a text"
TRUTH = is_truth, "True or False"

PARAMETER = {
    "Name": TEXT,
    "DataType": (lambda value: is_text(value) and value.lower() in map(str.lower, DATA_TYPES),
                 "one of " + ", ".join(DATA_TYPES)),
    "Value": (lambda value: True, ""),
    "Required": TRUTH,
    "PreloadPixels": TRUTH,
}
CONFIGURATION = {
    "Padding": WHOLE, "SamplingFactor": NUMBER, "tx": WHOLE, "ty": WHOLE, "fixedTileSize": TRUTH, "byRef": TRUTH,
    "ExtractBands": (is_list_of(lambda band: is_whole(band) or is_text(band)), "a list of numbers or names of bands"),
    "DataRange": (is_list_of(is_number, 2), "a list of two numbers"),
    "KeyMetadata": (is_list_of(is_text), "a list of names"),
    "CompositeRasters": TRUTH, "SupportsBandSelection": TRUTH, "Resampling": TRUTH, "ResamplingType": WHOLE,
    "InheritProperties": WHOLE, "InvalidateProperties": WHOLE, "_noUpdatePixels": TRUTH,
    "CropSizeFixed": WHOLE, "BlackenAroundFeature": WHOLE, "batch_size": WHOLE,
}
RASTER_INFO = {
    "band_count": SIZE,
    "pixel_type": (is_pixel_type, "one of " + ", ".join(PIXEL_TYPES)),
    "width": SIZE,
    "height": SIZE,
    "extent": (is_list_of(is_number, 4), "(xmin, ymin, xmax, ymax)"),
    "cell_size": (is_list_of(is_number, 2), "(width, height)"),
    "spatial_reference": (lambda value: value is None or is_text(value), "a text, as EPSG:32633"),
    "nodata": (lambda value: value is None or is_number(value) or is_list_of(is_number)(value),
               "a number, or a list with one for each band"),
    "maximum_pyramid_level": WHOLE,
}
FIELD = {
    "name": TEXT,
    "type": (lambda value: is_whole(value) or is_text(value) and value.lower() in FIELD_TYPES,
             "one of " + ", ".join(FIELD_TYPES)),
}
FEATURE = {
    "attributes": (lambda value: isinstance(value, dict), 'a dict, as {"Height": 5.0}'),
    "geometry": (lambda value: value is None or isinstance(value, dict), 'a dict, as {"x": 1.5, "y": 0.5}'),
}

# Other common names of these entries.
OTHER_WORDS = {"default": "Value", "defaultvalue": "Value", "properties": "attributes", "crs": "spatial_reference",
               "dtype": "pixel_type"}


# ---- mistakes

def placed(error, culprit, *fragments):
    """Returns the error with a place: the last line of the culprit with one of the fragments, or its first line."""
    try:
        lines, first = inspect.getsourcelines(culprit)
        found = [index for index, line in enumerate(lines) if any(fragment in line for fragment in fragments)]
        error.place = inspect.getsourcefile(culprit), first + (found[-1] if found else 0)
    except (OSError, TypeError):  # there is no source, or the method is not written in Python
        pass
    return error


def mistake(culprit, text, *fragments):
    return placed(TypeError(text), culprit, *fragments)


def place_answer(error, method):
    """Sets the place of an error of the library to the line that returned the wrong value."""
    placed(error, method, *[name for name in RASTER_INFO if name in str(error)] or ["return"])


def resembling(name, names):
    """Returns the name that is spelt almost like this one, or None."""
    def plain(text):
        return text.lower().replace("_", "").removeprefix("get")

    if OTHER_WORDS.get(plain(name)) in names:
        return OTHER_WORDS[plain(name)]
    meant = difflib.get_close_matches(plain(name), map(plain, names), n=1, cutoff=0.84)
    return next((known for known in names if meant and plain(known) == meant[0]), None)


def check_entry(method, what, name, value, known):
    """Refuses entries with a wrong value or a misspelt name. Other unknown entries may be the author's own."""
    entry = next((other for other in known if other.lower() == name.lower()), None)
    if entry and not known[entry][0](value):
        raise mistake(method, f"{entry} is {known[entry][1]}, not {value!r:.60}.", f'"{name}"', f"'{name}'")
    if not entry and (meant := resembling(name, known)):
        raise mistake(method, f"{what} has no entry {name}. Is it {meant}?", name)


def class_named(module, name):
    """Returns the class with this name. The name may come from a document, so it must not select a function."""
    found = getattr(module, name, None)
    if isinstance(found, type):
        try:
            inspect.signature(found).bind()
        except TypeError:
            raise mistake(found, f"{name} is created without arguments: def __init__(self). The arguments of the function are "
                                 "passed to initialize(self, arguments).", "def __init__") from None
        except ValueError:  # its arguments are unknown
            pass
        return found
    error = TypeError(f"The module has no class {name}. There is " + (", ".join(
        name for name, value in vars(module).items()
        if isinstance(value, type) and value.__module__ == module.__name__) or "none") + ".")
    error.place = module.__file__, 1
    raise error


def check_class(function):
    """Refuses methods that are never called, and methods with wrong arguments."""
    names = [name for name in dir(type(function)) if name[0] != "_" and callable(getattr(type(function), name))]
    for name in names:
        method = getattr(function, name)
        if name not in METHODS:
            if meant := resembling(name, [other for other in METHODS if other not in names]):
                raise mistake(method, f"{name} is never called. Is it {meant}? If it is a helper, call it _{name}.")
            continue
        try:
            inspect.signature(method).bind(*METHODS[name])
        except TypeError:
            raise mistake(method, f"{name} has the wrong arguments. Write def {signature_of(name)}.") from None
        except ValueError:  # its arguments are unknown
            continue
        target = {"update_raster_info": "output", "update_key_metadata": "values"}.get(name)
        steps = dis.get_instructions(method) if target and hasattr(method, "__code__") else ()
        if any(step.opname == "STORE_FAST" and step.argval == target for step in steps):
            raise mistake(method, f"A new {target} is not used. {RESULTS[name]}.", f"{target} =")


def signature_of(name):
    return f"{name}({', '.join(['self', *METHODS[name]])})"


def check_parameters(method, records):
    if not isinstance(records, (list, tuple)) or not all(isinstance(record, dict) for record in records):
        raise mistake(method, 'parameter_info returns a list with a dict for each parameter, as '
                              '[{"Name": "Raster", "DataType": "Raster"}].', "return")
    for record in records:
        for name, value in record.items():
            if value is not None:
                check_entry(method, "A parameter", name, value, PARAMETER)
        for entry in ("Name", "DataType"):
            if entry.lower() not in map(str.lower, record):
                raise mistake(method, f"A parameter lacks its {entry}: {record!r:.80}", *map(repr, record.values()))


def check_configuration(method, values):
    if values is None:
        return
    if not isinstance(values, dict):
        raise mistake(method, f"configuration returns a dict, not {values!r:.60}.", "return")
    for name, value in values.items():
        if value is not None:
            check_entry(method, "The configuration", name, value,
                        {name: CONFIGURATION["ExtractBands"]} if name.endswith("_ExtractBands") else CONFIGURATION)


def check_dict(method, answer):
    if answer is not None and not isinstance(answer, dict):
        raise mistake(method, f"{method.__name__} returns a dict, not {answer!r:.60}.", "return")


def fields_of(function):
    """Returns the fields of the features that a class finds, as JSON."""
    if not hasattr(function, "fields"):
        if hasattr(function, "vectorize"):
            raise mistake(function.vectorize, "A class with vectorize also has the method fields, which returns "
                                              '{"fields": [{"name": "Shape", "type": "geometry"}]}.')
        return None
    return table_of(function.fields, function.fields(), "fields", "A field", FIELD)


def geometry_type_of(method):
    answer = method()
    if not is_whole(answer) or not 1 <= answer <= 5:  # 5: envelopes
        raise mistake(method, "geometry_type returns 1 for points, 2 for multipoints, 3 for lines or 4 for polygons, "
                              f"not {answer!r:.60}.", "return")
    return int(answer)


def features_of(method, answer):
    return table_of(method, answer, "features", "A feature", FEATURE)


def table_of(method, answer, name, what, known):
    """Returns fields or features as JSON. Classes may also return JSON."""
    if answer is None and "return" in source_of(method) or isinstance(answer, str):
        return answer
    records = answer.get(name) if isinstance(answer, dict) else None
    if not is_list_of(lambda record: isinstance(record, dict))(records):
        raise mistake(method, f'{method.__name__} returns {{"{name}": […]}} with a dict for each, not {answer!r:.60}.',
                      "return")
    for record in records:
        for entry, value in record.items():
            check_entry(method, what, entry, value, known)
    def plain(value):
        if hasattr(value, "tolist"):  # a value of numpy
            return value.tolist()
        raise mistake(method, f"{method.__name__} returns numbers, texts, lists and dicts, not {value!r:.60}.",
                      "return")

    return json.dumps(answer, default=plain)


def source_of(method):
    try:
        return inspect.getsource(method)
    except (OSError, TypeError):
        return "return"  # the source is unknown, so it may return something


def check_raster_info(method, changes):
    for name, value in changes.items():
        check_entry(method, "The output", name, value, RASTER_INFO)
        if name not in RASTER_INFO:
            raise mistake(method, f"The output has no entry {name}. It has {', '.join(RASTER_INFO)}.", name)


def check_answer(name, method, answer):
    """Refuses the results of methods that must not return anything."""
    if answer is None or name == "update_pixels" and isinstance(answer, (bool, numpy.bool_)):
        return
    raise mistake(method, f"{name} returns a {type(answer).__name__}, which is not used. {RESULTS[name]}, and return "
                          "nothing.", "return")


@functools.lru_cache
def overwritten_array(code):
    """Finds the line of update_pixels that assigns to the name of an output array, as in `out = values`; or None."""
    try:
        lines, first = inspect.getsourcelines(code)
        method = ast.parse(textwrap.dedent("".join(lines))).body[0]
        pixels = method.args.args[-1].arg + ".pixels"
    except (OSError, SyntaxError, AttributeError, IndexError):  # there is no source, or no ordinary method
        return None
    arrays = set()
    assignments = [node for node in ast.walk(method) if isinstance(node, ast.Assign)]
    for node in assignments:
        if isinstance(node.value, ast.Subscript) and ast.unparse(node.value.value) == pixels:
            arrays.add(ast.unparse(node.targets[0]))
    for node in ast.walk(method):
        if isinstance(node, ast.For):  # as in: for values, out in zip(…, output.pixels)
            sources = node.iter.args if isinstance(node.iter, ast.Call) else [node.iter]
            names = node.target.elts if isinstance(node.target, ast.Tuple) else [node.target]
            arrays |= {ast.unparse(name) for source, name in zip(reversed(sources), reversed(names))
                       if ast.unparse(source) == pixels}
    for node in assignments:
        name, used = ast.unparse(node.targets[0]), set(map(ast.unparse, ast.walk(node.value)))
        if name in arrays and not used & {name, pixels}:
            return name, first + node.lineno - 1
    return None


def check_written(method, output, is_used):
    """Refuses an output into which nothing was written."""
    if not is_used:
        raise mistake(method, f"update_pixels has written nothing. {RESULTS['update_pixels']}.")
    overwritten = overwritten_array(method.__code__) if hasattr(method, "__code__") else None
    if overwritten and not any(band.any() for band in output.pixels):
        error = TypeError(f"Write into the array, as in {overwritten[0]}[:] = values.")
        error.place = inspect.getsourcefile(method), overwritten[1]
        raise error
    for band, pixels in enumerate(output.pixels):
        lost = getattr(pixels, "lost", None)
        if lost is not None and (lost & (output.masks[band] != 0)).any():
            low, high = numpy.iinfo(pixels.dtype).min, numpy.iinfo(pixels.dtype).max
            warnings.warn_explicit(
                f"Pixels of type {pixels.dtype} can be {low} to {high}, but some values are not. Set another "
                'output["pixel_type"] in update_raster_info, or clip the values.', UserWarning, *pixels.place,
                registry=shown_warnings)


def check_purpose(function):
    """Refuses a class that neither computes pixels nor finds features. Its output would be a copy of its input."""
    if not hasattr(function, "vectorize"):
        raise mistake(type(function), f"{type(function).__name__} has no method {signature_of('update_pixels')}. It "
                      'needs none when its configuration has {"_noUpdatePixels": True}.')


def place_of(error, trace, is_own):
    """Returns the place in the author's files where an exception comes from, or None."""
    if isinstance(error, SyntaxError) and error.filename and is_own(error.filename):
        return error.filename, error.lineno
    own = [(frame.filename, frame.lineno) for frame in traceback.extract_tb(trace) if is_own(frame.filename)]
    return getattr(error, "place", own[-1] if own else None)


def text_of(error):
    """Returns the last line of an exception, with advice."""
    text = traceback.format_exception_only(error)[-1].strip()
    if isinstance(error, NameError) and (error.name == "np" or error.name and importlib.util.find_spec(error.name)):
        text += f". Begin the file with import {'numpy as np' if error.name == 'np' else error.name}"
    return ". ".join([text, *(advice for part, advice in ADVICE if part in text)])


# ---- objects that are passed to classes

def changes(before, after):
    """Returns the entries that a class has changed."""
    plain = {name: value.tolist() if isinstance(value, (numpy.ndarray, numpy.generic)) else value
             for name, value in after.items()}
    return {name: value for name, value in plain.items() if name not in before or before[name] != value}


class KeyError(KeyError):
    """Shows its text without quotes."""
    __module__ = "builtins"

    def __str__(self):
        return self.args[0]


class Named(dict):
    """A dict that lists its entries if an entry is missing."""

    def __init__(self, what, values):
        super().__init__(values)
        self.what = what

    def __missing__(self, name):
        raise KeyError(f"There is no {self.what} {name!r}. There " + (
            f"are {', '.join(map(str, self))}." if len(self) > 1 else f"is {', '.join(map(str, self)) or 'none'}."))

    def __reduce__(self):  # pickled as a dict, because processes that Python starts do not know this class
        return dict, (dict(self),)


def with_defaults(arguments, records):
    """Returns the arguments of a function. Missing ones get the default values that its class declares."""
    given = set(map(str.lower, arguments))
    for record in records:
        entries = {name.lower(): value for name, value in record.items()}
        name, value = entries["name"], entries.get("value")
        if value is not None and name.lower() not in given:
            is_numeric = entries["datatype"].lower() == "numeric" and is_number(value)
            arguments[name] = float(value) if is_numeric else value  # given numbers are floats, too
    return Named("argument", arguments)


class Bands(tuple):
    """The arrays of a block."""

    def __setitem__(self, band, values):
        if values is not self[band]:  # pixels[0] += 1 ends with such an assignment, after it has written its results
            raise TypeError("Write into the array, as in pixels[0][:] = values.")

    def __mul__(self, other):  # would only repeat the arrays
        raise TypeError("pixels has one array for each band. Write pixels[0] for the first.")

    __rmul__ = __mul__

    def __reduce__(self):
        return tuple, (tuple(self),)


shown_warnings = {}  # the warnings that were shown, in the form in which Python stores them for each module


class IntegerPixels(numpy.ndarray):
    """An array of integers that detects assigned values which numpy would change silently."""

    def __setitem__(self, place, values):
        given = numpy.asarray(values)
        if given.dtype.kind == "f" and self.dtype.kind in "iu":
            sample = given.flat[::31]  # a part of the values, to save time
            with numpy.errstate(invalid="ignore"):  # for NaN, which stands for NoData
                has_fractions = (abs(sample - numpy.rint(sample)) > 1e-3).any()
            if has_fractions:
                warnings.warn(f"Pixels of type {self.dtype} have no fractions, and these values do. Choose "
                              'output["pixel_type"] = "float32" in update_raster_info, or round them.', stacklevel=2)
        self.note_lost(place, given)
        with numpy.errstate(invalid="ignore"):  # note_lost has recorded such values
            super().__setitem__(place, values)

    def note_lost(self, place, given):
        """Records where values outside the range of the type were assigned. check_written reports those that remain."""
        lost = getattr(self, "lost", None)
        outside = False
        if given.dtype != self.dtype and given.dtype.kind in "fiu" and given.size:
            limits = numpy.iinfo(self.dtype)
            if not (given.min() > limits.min - 1 and given.max() < limits.max + 1):
                outside = ~((given > limits.min - 1) & (given < limits.max + 1))
                if lost is None:
                    lost = self.lost = numpy.zeros(self.shape, bool)
                caller = sys._getframe(2)  # the line that assigns the values
                self.place = caller.f_code.co_filename, caller.f_lineno
        if lost is not None:
            lost[place] = outside

    def __reduce__(self):
        return numpy.asarray(self).__reduce__()


def forget(names):
    """Clears the names of a module, as Python does when it ends. Without this, the garbage collector could close a file
    before its buffered text is written."""
    for name in [name for name in names if name != "__builtins__"]:
        names[name] = None


class Ending:
    """Clears the names of a module that is garbage. It is the first object in the module, because the garbage collector
    finalizes the oldest objects first."""
    def __init__(self, names):
        self.names = names

    def __del__(self):
        forget(self.names)


def end(drop_classes, is_own):
    """Does what Python does when it ends, but keeps the interpreter, because the library may still hold its objects."""
    def join_threads():
        for thread in threading.enumerate():
            if not thread.daemon and thread not in (threading.main_thread(), threading.current_thread()):
                thread.join()

    def drop_modules():
        own = [sys.modules.pop(name) for name, module in list(sys.modules.items())
               if is_own(getattr(module, "__file__", None) or "")]
        for module in reversed(own):
            forget(vars(module))

    # The first steps end pools of processes. Files are closed when nothing refers to them any more.
    for step in (*reversed(threading._threading_atexits), join_threads, atexit._run_exitfuncs, drop_classes,
                 drop_modules, gc.collect, *(stream.flush for stream in (sys.stdout, sys.stderr) if stream)):
        try:
            step()
        except Exception:  # the other steps still have to run
            traceback.print_exc()
