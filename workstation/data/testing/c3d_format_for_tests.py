#!/usr/bin/env python3
"""Reads C3D files as their published description has them, so that tests have somebody to ask who isn't the program
itself.

  c3d_format_for_tests.py FILE FRAME...    prints what the file says about itself and the points of these frames,
                                           counted from 0; it fails when the file contradicts itself
"""
import struct
import sys

BLOCK = 512
FORMS = {-1: "c", 1: "b", 2: "h", 4: "f"}


def read_parameters(data, first_block):
    """All parameters as {"GROUP:NAME": (dimensions, values)}; texts keep their padding."""
    position = (first_block - 1) * BLOCK
    block_count, processor = data[position + 2], data[position + 3]
    assert processor == 84, "not little-endian"
    end = position + block_count * BLOCK
    position += 4
    groups, parameters = {}, []
    while position < end and data[position] != 0:
        name_length, group = struct.unpack_from("<bb", data, position)
        position += 2
        name = data[position:position + abs(name_length)].decode("ascii")
        position += abs(name_length)
        next_record = position + struct.unpack_from("<h", data, position)[0]
        if group < 0:
            groups[-group] = name
        else:
            kind, dimension_count = struct.unpack_from("<bB", data, position + 2)
            dimensions = data[position + 4:position + 4 + dimension_count]
            count = 1
            for dimension in dimensions:
                count *= dimension
            begin = position + 4 + dimension_count
            form = FORMS[kind]
            size = count * struct.calcsize(form)
            values = struct.unpack_from(f"<{count}{form}", data, begin)
            assert begin + size + 1 + data[begin + size] == next_record, f"{name} isn't as long as it says"
            parameters.append((group, name, tuple(dimensions), b"".join(values) if kind == -1 else values))
        position = next_record
    assert position < end, "the parameters run into the points"
    return {f"{groups[group]}:{name}": (dimensions, values) for group, name, dimensions, values in parameters}, end


def read_labels(parameters):
    labels = []
    for part in range(1, 256):
        entry = parameters.get("POINT:LABELS" + (str(part) if part > 1 else ""))
        if not entry:
            return labels
        (length, count), text = entry
        labels += [text[i * length:(i + 1) * length].decode("cp1252") for i in range(count)]


def main(path, shown_frames):
    with open(path, "rb") as file:
        data = file.read()
    parameter_block, key, point_count, analog, first, last, _, scale, data_block, _, rate = struct.unpack_from(
        "<BBHHHHHfHHf", data)
    assert key == 0x50, "not a C3D file"
    assert scale < 0 and analog == 0, "not only floating-point points"
    parameters, parameter_end = read_parameters(data, parameter_block)
    frame_count = last - first + 1

    def value(name):
        return parameters[name][1][0]

    assert value("POINT:USED") & 0xFFFF == point_count
    # Integers have a sign, so a long take says its length in a float, and in two words for each end.
    is_long = frame_count > 0x7FFF
    assert value("POINT:FRAMES") == frame_count and isinstance(value("POINT:FRAMES"), float) == is_long
    if is_long:
        ends = [parameters[f"TRIAL:ACTUAL_{end}_FIELD"] for end in ("START", "END")]
        assert [dimensions for dimensions, _ in ends] == [(2,), (2,)]
        assert [(low & 0xFFFF) + (high << 16) for _, (low, high) in ends] == [first, last]
    assert value("POINT:DATA_START") == data_block and (data_block - 1) * BLOCK == parameter_end
    assert value("POINT:RATE") == rate and value("POINT:SCALE") == scale
    labels = read_labels(parameters)
    assert len(labels) == point_count, f"{len(labels)} labels for {point_count} points"
    frame_size = 16 * point_count
    points_end = parameter_end + frame_count * frame_size
    assert len(data) % BLOCK == 0 and 0 < len(data) - points_end <= BLOCK, "the points don't fill the file"

    print(f"{frame_count} frames, {rate:g} a second, {parameters['POINT:UNITS'][1].decode()}")
    if "TIMECODE:TIMECODES" in parameters:
        print("timecode", *parameters["TIMECODE:TIMECODES"][1])
    print(*(f"[{label}]" for label in labels), sep="")
    for frame in shown_frames:
        points = struct.iter_unpack("<4f", data[parameter_end + frame * frame_size:][:frame_size])
        print(f"{frame}:", *(",".join(f"{value:.6g}" for value in point) for point in points))


if __name__ == "__main__":
    main(sys.argv[1], [int(frame) for frame in sys.argv[2:]])
