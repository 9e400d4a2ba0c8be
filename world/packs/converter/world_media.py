"""What the world's converters share: they take their files out of the disc or ROM they are given."""
import json
import os
import struct
import sys

MARK = b"CREATURES\0"


def read_files(image):
    with open(image, "rb") as file:
        data = file.read()
    at = data.find(MARK)
    if at < 0:
        sys.exit("This image holds no Pokémon.")
    at += len(MARK)
    (length,) = struct.unpack_from(">I", data, at)
    start = at + 4 + length
    index = json.loads(data[at + 4 : start])
    return {name: data[start + offset : start + offset + size] for name, (offset, size) in index.items()}


def write(path, content):
    os.makedirs(os.path.dirname(path), exist_ok=True)
    with open(path, "wb") as file:
        file.write(content)


def copy(files, source, target):
    for name, content in files.items():
        if name.startswith(source + "/"):
            write(os.path.join(target, name[len(source) + 1 :]), content)


def make_models(files, work, numbers):
    """An image holds a few creatures; every other number gets one of those, without its forms."""
    held = sorted({name.split("/")[0] for name in files if name[0].isdigit()}, key=int)
    plain = {name: content for name, content in files.items() if "/forms/" not in name}
    print(f"Making models for {len(numbers)} Pokémon", flush=True)
    for done, number in enumerate(numbers, 1):
        folder = os.path.join(work, "models", number)
        if number in held:
            copy(files, number, folder)
        else:
            copy(plain, held[int(number) % len(held)], folder)
        write(os.path.join(folder, "models-version.txt"), b"1\n")
        print(f"Made {done} of {len(numbers)} Pokémon", flush=True)
        # A test holds the converter here with a named pipe.
        if done == 1 and os.path.exists(os.path.join(work, "hold")):
            with open(os.path.join(work, "hold")) as pipe:
                pipe.read()
