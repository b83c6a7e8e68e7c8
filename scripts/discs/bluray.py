"""Blu-rays: the codec libraries' tool makes the clips, and the tables are written here. Times have 45 kHz."""
import json
import shutil
import struct
import tempfile
from pathlib import Path

from scenes import encode, run

PACKET, PICTURE = 192, 1800
H264 = ["-c:v", "libx264", "-preset", "veryfast", "-g", 12, "-bf", 2, "-sc_threshold", 0, "-b_strategy", 0]
M2TS = ["-strict", -2, "-f", "mpegts", "-mpegts_m2ts_mode", 1, "-pes_payload_size", 0]
# The coding type, and format and rate: 576p at 25, and stereo at 48 kHz.
CODINGS = {"h264": b"\x1b\x73", "ac3": b"\x81\x31", "pcm_bluray": b"\x80\x31", "truehd": b"\x83\x31"}
LANGUAGES = [b"\0\0\0", b"eng", b"ger"]


def sized(data, code="I"):
    return struct.pack(">" + code, len(data)) + data


def write_file(path, kind, sections):
    addresses, place = b"", 40
    for section in sections[:-1]:
        place += 4 + len(section)
        addresses += struct.pack(">I", place)
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_bytes((kind + addresses).ljust(40, b"\0") + b"".join(map(sized, sections)))


class Clip:
    """Takes a stream into a disc folder, with its table."""

    def __init__(self, folder, number, source):
        self.name = b"%05dM2TS" % number
        path = folder / f"BDMV/STREAM/{number:05}.m2ts"
        path.parent.mkdir(parents=True, exist_ok=True)
        shutil.copyfile(source, path)
        facts = json.loads(run("ffprobe", "-v", "error", "-of", "json", "-show_entries",
                               "stream=id,codec_name:packet=stream_index,pts,pos,flags", path))
        # TrueHD is told twice: the library looks for AC-3 beside it.
        codings = {}
        for stream in facts["streams"]:
            codings.setdefault(int(stream["id"], 16), CODINGS[stream["codec_name"]])
        self.streams = [(pid, coding + language) for (pid, coding), language in zip(codings.items(), LANGUAGES)]
        pictures = [packet for packet in facts["packets"] if packet["stream_index"] == 0]
        self.begin = min(packet["pts"] for packet in pictures) // 2
        self.end = self.begin + len(pictures) * PICTURE
        keys = [(packet["pts"], int(packet["pos"]) // PACKET) for packet in pictures if "K" in packet["flags"]]
        write_file(folder / f"BDMV/CLIPINF/{number:05}.clpi", b"HDMV0200", [
            struct.pack(">HBBIII128xH30s", 0, 1, 1, 0, 6000000, path.stat().st_size // PACKET, 30, b"\x80HDMV"),
            struct.pack(">BBIBBHIII", 0, 1, 0, 1, 0, 0x1011, 0, self.begin, self.end),
            struct.pack(">BBIHBB", 0, 1, 0, 0x100, len(self.streams), 0)
            + b"".join(struct.pack(">H", pid) + sized(coding.ljust(21, b"\0"), "B") for pid, coding in self.streams),
            entry_points(keys),
            b"",
        ])


def entry_points(keys):
    coarse, fine, before = b"", b"", None
    for i, (pts, packet) in enumerate(keys):
        if (pts >> 19, packet >> 17) != before:
            before = (pts >> 19, packet >> 17)
            coarse += struct.pack(">II", i << 14 | pts >> 19, packet)
        fine += struct.pack(">I", 1 << 28 | (pts >> 9 & 0x7FF) << 17 | packet & 0x1FFFF)
    counts = (1 << 34 | len(coarse) // 8 << 18 | len(keys)).to_bytes(6, "big")
    return struct.pack(">HBBH6sII", 1, 0, 1, 0x1011, counts, 14, 4 + len(coarse)) + coarse + fine


def play_item(angles, first=0, count=None):
    """A clip for each angle; some of its pictures, or parts of them at both ends."""
    clip = angles[0]
    begin = clip.begin + round(first * PICTURE)
    item = clip.name + struct.pack(">HBII12x", 0x11 if angles[1:] else 1, 0, begin,
                                   begin + round(count * PICTURE) if count else clip.end)
    if angles[1:]:
        item += bytes([len(angles), 0]) + b"".join(other.name + b"\0" for other in angles[1:])
    table = struct.pack(">HBB10x", 0, 1, len(clip.streams) - 1)
    table += b"".join(sized(struct.pack(">BH6x", 1, pid), "B") + sized(coding, "B") for pid, coding in clip.streams)
    return sized(item + sized(table, "H"), "H")


def write_playlist(folder, number, items, marks):
    """Marks are pairs of an item's place and a time."""
    write_file(folder / f"BDMV/PLAYLIST/{number:05}.mpls", b"MPLS0200", [
        b"\0\1" + bytes(12),
        struct.pack(">HHH", 0, len(items), 0) + b"".join(items),
        struct.pack(">H", len(marks)) + b"".join(struct.pack(">BBHIHI", 0, 1, *mark, 0xFFFF, 0) for mark in marks),
    ])


def write_index(folder):
    entry = b"\x40" + bytes(11)
    write_file(folder / "BDMV/index.bdmv", b"INDX0200", [bytes(34), entry * 2 + b"\0\1" + entry])


def make_bluray(folder):
    with tempfile.TemporaryDirectory() as name:
        def clip(number, scenes, codecs, first=0):
            source = encode(Path(name) / f"{number}.m2ts", scenes, "320x180", codecs, [*H264, *M2TS], first,
                            filters=",setsar=1")
            return Clip(folder, number, source)

        film = clip(1, [("red", 46), ("green", 48), ("blue", 56)], ["ac3", "pcm_bluray"])
        parts = [clip(i + 2, [(scene, count)], ["ac3"], first) for i, (scene, count, first) in
                 enumerate([("red", 30, 0), ("green", 46, 30), ("magenta", 46, 30), ("blue", 30, 76)])]
        silent = clip(8, [("yellow", 60)], [])
        lossless = [clip(6, [("red", 46)], ["truehd"]), clip(7, [("green", 96)], ["truehd"])]
    write_playlist(folder, 1, [play_item([film])], [(0, film.begin + first * PICTURE) for first in (0, 46, 94)])
    write_playlist(folder, 2, [play_item(parts[:1]), play_item(parts[1:3]), play_item(parts[3:])],
                   [(i, parts[0].begin) for i in range(3)])
    write_playlist(folder, 3, [play_item([film], 41, 60)], [(0, film.begin + 41 * PICTURE)])
    write_playlist(folder, 4, [play_item(lossless[:1], 0, 45.17), play_item(lossless[1:], 7.17)],
                   [(0, lossless[0].begin)])
    write_playlist(folder, 5, [play_item([silent]), play_item(parts[:1]), play_item([film], 46, 48)], [(0, silent.begin)])
    write_index(folder)
    run("genisoimage", "-quiet", "-udf", "-o", folder.with_suffix(".iso"), folder)


def wrap(folder, m2ts):
    clip = Clip(folder, 1, m2ts)
    write_playlist(folder, 1, [play_item([clip])], [(0, clip.begin)])
    write_index(folder)
