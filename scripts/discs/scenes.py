"""Pictures and sounds that tell where they come from."""
import math
import os
import struct
import subprocess
import sys
from fractions import Fraction

# Colour and tone in Hz.
SCENES = {
    "red": ((200, 0, 0), 400),
    "green": ((0, 200, 0), 600),
    "blue": ((0, 0, 200), 800),
    "yellow": ((200, 200, 0), 1000),
    "cyan": ((0, 200, 200), 1200),
    "magenta": ((200, 0, 200), 1400),
}
SAMPLE_RATE = 48000
AC3_DELAY = 256  # samples that the encoder puts in front
BLACK, WHITE = bytes(3), bytes([255] * 3)


def run(*command, video_format="PAL", **options):
    done = subprocess.run([str(word) for word in command], stderr=subprocess.PIPE,
                          env={**os.environ, "VIDEO_FORMAT": video_format}, **{"stdout": subprocess.PIPE, **options})
    if done.returncode:
        sys.exit(f"{command[0]} failed:\n{done.stderr.decode(errors='replace')}")
    return done.stdout


def ffmpeg(*arguments):
    run("ffmpeg", "-nostdin", "-v", "error", "-y", *arguments)


def is_flash(place):
    return place % 24 in (3, 4)


def write_pictures(path, scenes, first_number):
    """Scenes are pairs of a name and a count of pictures. Returns the tool's arguments, but for the rate."""
    number = first_number
    with open(path, "wb") as file:
        for name, count in scenes:
            for place in range(count):
                bits = b"".join(WHITE if number >> bit & 1 else BLACK for bit in range(8))
                file.write(bits + bytes(SCENES[name][0]) * 4 + (WHITE if is_flash(place) else BLACK) * 4)
                number += 1
    return ["-f", "rawvideo", "-pix_fmt", "rgb24", "-s", "8x2", "-i", path]


def write_sound(path, scenes, rate, language, skip):
    samples, pictures = [], 0
    for name, count in scenes:
        step = 2 * math.pi * (SCENES[name][1] + 100 * language) / SAMPLE_RATE
        for place in range(count):
            pictures += 1
            level = 16000 if is_flash(place) else 1500
            end = round(pictures * SAMPLE_RATE / rate)
            samples += [int(level * math.sin(step * i)) for i in range(len(samples), end)]
    path.write_bytes(struct.pack(f"<{len(samples) - skip}h", *samples[skip:]))
    return ["-f", "s16le", "-ar", SAMPLE_RATE, "-ac", 1, "-i", path]


def sound_arguments(path, scenes, rate, codecs):
    """The tool's inputs, and its options for them as inputs 1, 2, ... No sound begins before the pictures."""
    inputs, options = [], ["-ac", 2]
    for i, codec in enumerate(codecs):
        delay = AC3_DELAY if codec == "ac3" else 0
        inputs += ["-itsoffset", delay / SAMPLE_RATE, *write_sound(path.with_suffix(f".{i}.pcm"), scenes, rate, i, delay)]
        options += ["-map", i + 1, f"-c:a:{i}", codec]
    return inputs, options


def encode(path, scenes, size, codecs, options, first_number=0, rate=Fraction(25), filters=""):
    pictures = write_pictures(path.with_suffix(".rgb"), scenes, first_number)
    inputs, sound = sound_arguments(path, scenes, rate, codecs)
    ffmpeg("-framerate", rate, *pictures, *inputs, "-map", 0, *(sound if codecs else []), "-threads", 1,
           "-vf", f"scale={size}:flags=neighbor,format=yuv420p{filters}", *options, path)
    return path
