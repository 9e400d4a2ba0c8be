#!/usr/bin/env python3
"""Installs an HD texture pack, or only its patch when the pack itself is there already.

install-textures.py DIRECTORY URL SHA256 SIZE FOLDER [URL SHA256 SIZE]... [--patch URL SHA256 SIZE]

Each archive is a zip file. The pack is put together beside DIRECTORY/FOLDER and takes its place whole; the
file .release in it, written last, names the pack and the patch, and .files all that was unpacked into it.
"""

import contextlib
import errno
import hashlib
import http.client
import json
import os
import shutil
import sys
import time
import urllib.error
import urllib.request
import zipfile
import zlib
from pathlib import Path, PurePosixPath

TRIES = 3
SILENCE_SECONDS = 30
CHUNK = 1 << 20
STARTED = time.strftime("%Y-%m-%d %H.%M.%S")
LIST = ".files"
MARK = ".release"
NOT_OWN = {LIST, f"{LIST}.new", MARK, f"{MARK}.new", ".DS_Store", "Thumbs.db", "desktop.ini"}
COPYING_SECONDS = 3600


class Refused(Exception):
    """A failure with a sentence for the player."""


class Archive:
    def __init__(self, url, sha256, size):
        self.url = url
        self.sha256 = sha256.lower()
        self.size = int(size)


def say(line):
    print(line, flush=True)


def move(source, target):
    """Renames into place, waiting out the virus scanners that Windows lets hold files just written."""
    for attempt in range(1, 41):
        try:
            os.replace(source, target)
            return
        except PermissionError:
            if os.name != "nt" or attempt == 40:
                raise
            time.sleep(min(0.25 * attempt, 2))


class Progress:
    """Tells how much of all archives has arrived, at most once a percent."""

    def __init__(self, total):
        self.total = total
        self.done = 0
        self.percent = None

    def show(self, part):
        now = min(self.done + part, self.total)
        percent = now * 100 // self.total if self.total else 0
        if percent != self.percent:
            self.percent = percent
            say(f"Texture download: {now}/{self.total} bytes")


def fetch(archive, part, progress):
    """Downloads into `part`, going on where an earlier try stopped; gives the digest."""
    digest = hashlib.sha256()
    have = 0
    if part.exists():
        with part.open("rb") as file:
            while chunk := file.read(CHUNK):
                digest.update(chunk)
                have += len(chunk)
    if have < archive.size:
        headers = {"User-Agent": "teko-launcher"}
        if have:
            headers["Range"] = f"bytes={have}-"
        request = urllib.request.Request(archive.url, headers=headers)
        with urllib.request.urlopen(request, timeout=SILENCE_SECONDS) as answer:
            if have and answer.status != 206:
                digest = hashlib.sha256()
                have = 0
            with part.open("ab" if have else "wb") as file:
                # One byte more than it should have tells another file.
                while chunk := answer.read(min(CHUNK, archive.size - have + 1)):
                    file.write(chunk)
                    digest.update(chunk)
                    have += len(chunk)
                    if have > archive.size:
                        break
                    progress.show(have)
    if have < archive.size:
        raise ConnectionError(f"the download stopped at {have} of {archive.size} bytes")
    return digest.hexdigest() if have == archive.size else None


def download(archive, file, progress):
    part = file.with_suffix(".part")
    for attempt in range(1, TRIES + 1):
        advice = "Try again later"
        try:
            if fetch(archive, part, progress) == archive.sha256:
                move(part, file)
                progress.done += archive.size
                return
            part.unlink()
            problem = "the file is not the one this launcher expects"
        except urllib.error.HTTPError as error:
            if error.code not in (408, 429) and error.code < 500:
                raise Refused(f"The HD texture download returned HTTP {error.code}.") from error
            problem = f"the server answered HTTP {error.code}"
        except (urllib.error.URLError, http.client.HTTPException, ConnectionError, TimeoutError) as error:
            problem = str(getattr(error, "reason", error)) or "the connection broke"
            advice = "Check your internet connection"
        if attempt == TRIES:
            raise Refused(f"{advice}: the HD textures couldn't be downloaded ({problem}).")
        say(f"The texture download starts again: {problem}.")
        time.sleep(2 * attempt)


def place(name, folder):
    """Where an archive's entry goes in the pack; its names may start with the pack's own folder."""
    path = PurePosixPath(name)
    parts = path.parts[1:] if path.parts and path.parts[0] == folder else path.parts
    unsafe = path.is_absolute() or ".." in parts or any("\\" in part or ":" in part for part in parts)
    if unsafe or not parts:
        raise Refused(f"The HD texture pack has a file outside its folder ({name}).")
    return Path(*parts)


def own_folder(pack):
    return pack.with_name(f"{pack.name} (yours, {STARTED})")


def changed(file):
    times = file.stat()
    return max(times.st_mtime, times.st_ctime)


def unpacked_into(folder):
    """The checksum and name of all that a launcher has unpacked into a folder."""
    if (folder / LIST).exists():
        return set((folder / LIST).read_text("utf-8", "replace").split("\n"))
    # Older launchers kept no list. Theirs is what hasn't changed since the pack was whole, or copied to its place.
    mark = folder / MARK
    until = changed(mark) + COPYING_SECONDS if mark.exists() else float("inf")
    unpacked = set()
    for file in folder.rglob("*"):
        with contextlib.suppress(OSError):
            if file.is_file() and changed(file) <= until:
                unpacked.add(f"{checksum(file)} {file.relative_to(folder).as_posix()}")
    return unpacked


def write_whole(file, text):
    fresh = file.with_name(f"{file.name}.new")
    with fresh.open("w", encoding="utf-8", errors="replace", newline="\n") as out:
        out.write(text)
    move(fresh, file)


def keep_own(folder, pack, name, unpacked):
    """Puts a file beside the pack when the player has added it there, or changed it."""
    file = folder / name
    half = file.name.startswith(".") and any(
        file.name == f".{PurePosixPath(line[9:]).name}.new" for line in unpacked
    )
    if file.is_file() and not half and file.name not in NOT_OWN and f"{checksum(file)} {name}" not in unpacked:
        own = own_folder(pack) / name
        while own.exists():
            own = own.with_name(f"other {own.name}")
        own.parent.mkdir(parents=True, exist_ok=True)
        try:
            move(file, own)
        except OSError as error:
            if error.errno != errno.EXDEV:
                raise
            # The player has linked the pack to another drive. What takes the image's place there comes next.
            shutil.copy2(file, own)


def checksum(file):
    value = 0
    with file.open("rb") as content:
        while chunk := content.read(CHUNK):
            value = zlib.crc32(chunk, value)
    return f"{value:08x}"


def unpack(files, target, folder):
    archives = [zipfile.ZipFile(file) for file in files]
    try:
        entries = [(archive, entry) for archive in archives for entry in archive.infolist() if not entry.is_dir()]
        places = [place(entry.filename, folder) for _, entry in entries]
        unpacked = unpacked_into(target)
        unpacked.update(f"{entry.CRC:08x} {path.as_posix()}" for (_, entry), path in zip(entries, places))
        write_whole(target / LIST, "\n".join(sorted(unpacked)) + "\n")
        for count, ((archive, entry), path) in enumerate(zip(entries, places), 1):
            file = target / path
            file.parent.mkdir(parents=True, exist_ok=True)
            # A whole file or none: a patch is unpacked over images in use.
            fresh = file.with_name(f".{file.name}.new")
            with archive.open(entry) as source, fresh.open("wb") as out:
                shutil.copyfileobj(source, out, CHUNK)
            keep_own(target, target, path.as_posix(), unpacked)
            move(fresh, file)
            if count % 100 == 0 or count == len(entries):
                say(f"Installing HD textures: {count}/{len(entries)}")
        return len(entries)
    finally:
        for archive in archives:
            archive.close()


def marker(pack):
    try:
        release = json.loads((pack / MARK).read_text("utf-8"))
        return release if isinstance(release, dict) else {}
    except (OSError, ValueError):
        return {}


def write_marker(pack, archives, patch):
    release = {"sha256": archives[0].sha256}
    if patch:
        release["patch"] = patch.sha256
    write_whole(pack / MARK, json.dumps(release) + "\n")


def clear(old, pack):
    """Removes a replaced or half unpacked pack, but for what the player has in it and what a program still saves there."""
    if old.is_symlink():
        old.unlink()
        return
    unpacked = unpacked_into(old)
    # These tell the launcher's images from the player's, and go once nothing else is left. Each folder comes after what
    # is in it.
    told = [old / MARK, old / LIST]
    for path in sorted(old.rglob("*"), reverse=True):
        with contextlib.suppress(OSError):
            if path.is_dir() and not path.is_symlink():
                path.rmdir()
            elif path not in told:
                keep_own(old, pack, path.relative_to(old).as_posix(), unpacked)
                path.unlink(missing_ok=True)
    with contextlib.suppress(OSError):
        if all(path in told for path in old.iterdir()):
            for path in told:
                path.unlink(missing_ok=True)
            old.rmdir()


def replace_folder(fresh, pack):
    """The old pack goes only once the new one has its place; a folder without a mark is the player's, and is kept."""
    old = pack.with_name(f".{pack.name}-old")
    clear(old, pack)
    if pack.exists() and not (pack / MARK).exists():
        move(pack, own_folder(pack))
    if pack.exists():
        move(pack, old)
    try:
        move(fresh, pack)
    except OSError:
        if old.exists():
            move(old, pack)
        raise
    clear(old, pack)


def remove_arrived(directory, folder, wanted=()):
    for left in directory.glob(f".{folder}-{'[0-9a-f]' * 16}.*"):
        # One that is in use goes another time.
        if left.with_suffix(".zip") not in wanted:
            with contextlib.suppress(OSError):
                left.unlink()


def install(directory, folder, archives, patch):
    pack = directory / folder
    installed = marker(pack)
    whole = installed.get("sha256") == archives[0].sha256
    if whole and (not patch or installed.get("patch") == patch.sha256):
        say("HD textures are installed already.")
        return
    if os.path.lexists(directory) and not directory.exists():
        directory.unlink()  # A link into a game version that is gone.
    directory.mkdir(parents=True, exist_ok=True)
    wanted = ([] if whole else archives) + ([patch] if patch else [])
    progress = Progress(sum(archive.size for archive in wanted))
    # Named for their content, so that a try after a failure takes what has arrived already.
    files = [directory / f".{folder}-{archive.sha256[:16]}.zip" for archive in wanted]
    # Gigabytes of another release's pack, whose download never ended.
    remove_arrived(directory, folder, files)
    for archive, file in zip(wanted, files):
        if file.exists():
            # Checked again: the power may have gone before all of it was on the drive.
            move(file, file.with_suffix(".part"))
        download(archive, file, progress)

    say("Checking the HD textures")
    if whole:
        # The mark names the patch only once all of it is in, so an interrupted one is unpacked again.
        count = unpack(files, pack, folder)
    else:
        fresh = directory / f".{folder}-new"
        clear(fresh, pack)
        fresh.mkdir(exist_ok=True)
        count = unpack(files, fresh, folder)
        write_marker(fresh, archives, patch)
        replace_folder(fresh, pack)
    write_marker(pack, archives, patch)
    if own_folder(pack).exists():
        say(f"Your own textures are kept in {own_folder(pack)}.")
    for file in files:
        file.unlink()
    say(f"Installed {count} textures")


def read_words(words):
    if "--patch" in words:
        at = words.index("--patch")
        words, patch = words[:at], Archive(*words[at + 1 :])
    else:
        patch = None
    directory, url, sha256, size, folder, *others = words
    archives = [Archive(url, sha256, size)]
    archives += [Archive(*others[at : at + 3]) for at in range(0, len(others), 3)]
    return Path(directory), folder, archives, patch


def main():
    try:
        words = read_words(sys.argv[1:])
    except (TypeError, ValueError):
        sys.exit(__doc__)
    try:
        install(*words)
    except Refused as error:
        sys.exit(f"error: {error}")
    except (OSError, zipfile.BadZipFile) as error:
        if getattr(error, "errno", None) in (errno.ENOSPC, errno.EDQUOT):
            # On a full drive no program could save.
            directory, folder, *_ = words
            remove_arrived(directory, folder)
            shutil.rmtree(directory / f".{folder}-new", ignore_errors=True)
        sys.exit(f"error: Could not install the HD textures: {error}")


if __name__ == "__main__":
    main()
