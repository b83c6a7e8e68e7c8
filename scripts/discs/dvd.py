"""Video DVDs: dvdauthor writes them, and what it can't write is patched in."""
import re
import struct
import tempfile
from fractions import Fraction
from pathlib import Path

from scenes import encode, ffmpeg, run, sound_arguments

SECTOR = 2048
MPEG2 = ["-c:v", "mpeg2video", "-g", 12, "-bf", 2, "-sc_threshold", 1000000000, "-q:v", 4, "-maxrate", "8M",
         "-bufsize", 1835008]
VOB = ["-f", "dvd", "-muxrate", 10080000, "-packetsize", SECTOR]


def get(data, at, size=4):
    return int.from_bytes(data[at:at + size], "big")


def put(data, at, value, size=4):
    data[at:at + size] = value.to_bytes(size, "big")


def author(folder, work, title_sets, video_format="PAL", manager="<fpc>jump title 1;</fpc>", first_menus=""):
    """Each title set is the XML inside of <titles>."""
    sets = "".join(f"<titleset>{'' if i else first_menus}<titles>{titles}</titles></titleset>"
                   for i, titles in enumerate(title_sets))
    (work / "disc.xml").write_text(f"<dvdauthor><vmgm>{manager}</vmgm>{sets}</dvdauthor>")
    run("dvdauthor", "-o", folder, "-x", work / "disc.xml", video_format=video_format)


def make_image(folder):
    run("genisoimage", "-quiet", "-dvd-video", "-o", folder.with_suffix(".iso"), folder)


def add_box(vob, colour, spu):
    """A subpicture of 80 x 20. spu: its XML, with {} for the picture's file."""
    picture, script, target = vob.with_suffix(".png"), vob.with_suffix(".xml"), vob.with_suffix(".sub.vob")
    ffmpeg("-f", "lavfi", "-i", f"color={colour}:s=80x20,format=rgba", "-frames:v", 1, picture)
    script.write_text(f"<subpictures><stream>{spu.format(picture)}</stream></subpictures>")
    with open(vob, "rb") as source, open(target, "wb") as out:
        run("spumux", script, stdin=source, stdout=out)
    return target


def add_subtitle(vob):
    """An orange box at 100, 200, from 4.4 to 5.2 seconds."""
    return add_box(vob, "0xE08020", '<spu start="4.4" end="5.2" image="{}" xoffset="100" yoffset="200"/>')


def split_vob(first, count):
    data = first.read_bytes()
    size = (len(data) // SECTOR // count + 1) * SECTOR
    for i in range(count):
        first.with_name(first.name.replace("_1.", f"_{i + 1}.")).write_bytes(data[i * size:(i + 1) * size])


# Places in a navigation pack.
PCI_SECTOR, PCI_START, DSI = 0x2D, 0x39, 0x407
DSI_SECTOR, DSI_END, DSI_VOB_ID = DSI + 4, DSI + 8, DSI + 24
SEAMLESS, ANGLES, SEARCH, SYNC = DSI + 32, DSI + 180, DSI + 234, DSI + 402
NO_ADDRESS = 0x3FFFFFFF


class Unit:
    def __init__(self, vob, sector):
        self.count = get(vob, sector * SECTOR + DSI_END) + 1
        self.data = bytearray(vob[sector * SECTOR:(sector + self.count) * SECTOR])
        self.old = self.sector = sector
        self.vob_id = get(self.data, DSI_VOB_ID, 2)

    @property
    def last(self):
        return self.sector + self.count - 1

    def write_addresses(self, moved):
        """moved: the new place of each old sector."""
        put(self.data, PCI_SECTOR, self.sector)
        put(self.data, DSI_SECTOR, self.sector)
        for i in range(42):  # the first half leads forward
            value = get(self.data, SEARCH + 4 * i)
            if value & NO_ADDRESS != NO_ADDRESS:
                target = moved[self.old + (value & NO_ADDRESS) * (1 if i < 21 else -1)]
                put(self.data, SEARCH + 4 * i, value & ~NO_ADDRESS | abs(target - self.sector))
        sound = get(self.data, SYNC, 2)
        if 0 < sound < 0x3FFF:
            put(self.data, SYNC, moved[self.old + sound] - self.sector, 2)


def link_blocks(angles):
    """angles: for each its blocks, which are lists of units."""
    for blocks in angles:
        for i, block in enumerate(blocks):
            for unit in block:
                put(unit.data, SEAMLESS, 0x4000 | (unit is block[0]) << 13 | (unit is block[-1]) << 12, 2)
                put(unit.data, SEAMLESS + 2, block[-1].last - unit.sector)
                for at, following in [(SEAMLESS + 6, blocks), *((ANGLES + 6 * n, b) for n, b in enumerate(angles))]:
                    ahead = following[i + 1] if i + 1 < len(following) else None
                    none = 0xFFFFFFFF if at == SEAMLESS + 6 else 0x7FFFFFFF
                    put(unit.data, at, ahead[0].sector - unit.sector if ahead else none)
                    put(unit.data, at + 4, sum(each.count for each in ahead) if ahead else 0xFFFF, 2)


def pal_time(pictures):
    digits = [pictures // 90000, pictures // 1500 % 60, pictures // 25 % 60, pictures % 25]
    return get(bytes(value // 10 << 4 | value % 10 for value in digits), 0) | 0x40


def write_angle_tables(ifo, cells, angles, pictures):
    chains = get(ifo, 0xCC) * SECTOR
    chain = chains + get(ifo, chains + 12)
    put(ifo, chain + 4, pal_time(pictures))
    for i, blocks in enumerate(angles):
        cell = chain + get(ifo, chain + 0xE8, 2) + 24 * (i + 1)
        ifo[cell] = 0xD7 if i else 0x57
        ifo[cell + 8:cell + 24] = struct.pack(">4I", blocks[0][0].sector, blocks[0][-1].last, blocks[-1][-1].sector,
                                              blocks[-1][-1].last)
    rows = [cells[0], *angles[0], *angles[1], cells[3]]
    table = b"".join(struct.pack(">HBBII", row[0].vob_id, 1, 0, row[0].sector, row[-1].last) for row in rows)
    addresses = get(ifo, 0xE0) * SECTOR
    put(ifo, addresses + 4, 8 + len(table) - 1)
    ifo[addresses + 8:addresses + 8 + len(table)] = table
    for i, sector in enumerate(sorted(unit.sector for cell in cells for unit in cell)):
        put(ifo, get(ifo, 0xE4) * SECTOR + 4 + 4 * i, sector)

    starts, place = [], 0  # of the first angle's units
    for cell in (cells[0], cells[1], cells[3]):
        starts += [(place + get(unit.data, PCI_START) - get(cell[0].data, PCI_START), unit.sector) for unit in cell]
        place += get(cell[-1].data, PCI_START + 4) - get(cell[0].data, PCI_START)
    maps = get(ifo, 0xD4) * SECTOR
    times = maps + get(ifo, maps + 8)
    count = min(get(ifo, times + 2, 2), (place - 1) // 90000 // ifo[times])
    put(ifo, times + 2, count, 2)
    for i in range(count):
        put(ifo, times + 4 + 4 * i, max(start for start in starts if start[0] <= (i + 1) * ifo[times] * 90000)[1])


def patch_tables(path, change):
    data = bytearray(path.read_bytes())
    change(data)
    for suffix in (".IFO", ".BUP"):
        path.with_suffix(suffix).write_bytes(data)


def interleave_angles(video_ts, title, pictures):
    """The title has a set of its own with four cells; the second and third become angles. It then has so many pictures."""
    path = video_ts / f"VTS_{title:02}_1.VOB"
    vob, units = path.read_bytes(), []
    while (sector := units[-1].last + 1 if units else 0) < len(vob) // SECTOR:
        units.append(Unit(vob, sector))
    cells = [[unit for unit in units if unit.vob_id == i + 1] for i in range(4)]
    angles = [[cell[i:i + 2] for i in range(0, len(cell), 2)] for cell in cells[1:3]]
    units = cells[0] + [unit for first, second in zip(*angles, strict=True) for unit in first + second] + cells[3]
    moved = {}
    for unit in units:
        unit.sector = len(moved)
        moved.update({unit.old + i: unit.sector + i for i in range(unit.count)})
    for unit in units:
        unit.write_addresses(moved)
    link_blocks(angles)
    path.write_bytes(b"".join(unit.data for unit in units))
    patch_tables(video_ts / f"VTS_{title:02}_0.IFO", lambda ifo: write_angle_tables(ifo, cells, angles, pictures))
    patch_tables(video_ts / "VIDEO_TS.IFO", lambda ifo: put(ifo, get(ifo, 0xC4) * SECTOR + 12 * title - 3, 2, 1))


def add_pulldown(path):
    """Flags in a stream of 24000/1001 pictures a second that make it one of 60000/1001 fields."""
    data = bytearray(path.read_bytes())
    group = count = place = 0
    for found in re.finditer(b"\0\0\1", bytes(data)):
        at = found.end()
        if data[at] == 0xB3:
            data[at + 4] = data[at + 4] & 0xF0 | 4
        elif data[at] == 0xB8:
            group = count
        elif data[at] == 0:
            place, count = group + (get(data, at + 1, 2) >> 6), count + 1
        elif data[at] == 0xB5 and data[at + 1] >> 4 == 1:
            data[at + 2] &= ~8  # not a progressive sequence
        elif data[at] == 0xB5 and data[at + 1] >> 4 == 8:
            data[at + 4] = data[at + 4] & ~0x82 | (0x82, 0, 2, 0x80)[place % 4]  # top field first, repeat
    path.write_bytes(data)


def make_pal(folder):
    with tempfile.TemporaryDirectory() as name:
        work = Path(name)
        # Chapters begin with groups of pictures, and the first group is shorter.
        film = encode(work / "film.vob", [("red", 46), ("green", 48), ("blue", 56)], "352x288", ["ac3", "ac3"],
                      [*MPEG2, "-aspect", "4:3", *VOB])
        wide = [encode(work / f"{scene}.vob", [(scene, 30)], "720x576", ["pcm_dvd"],
                       [*MPEG2, "-flags", "+ildct+ilme", "-aspect", "16:9", *VOB], 30 * i, filters=",setfield=tff")
                for i, scene in enumerate(["yellow", "cyan"])]
        parts = [encode(work / f"angle-{scene}.vob", [(scene, count)], "352x288", ["ac3"],
                        [*MPEG2, "-aspect", "4:3", *VOB], first)
                 for scene, count, first in [("red", 30, 0), ("green", 46, 30), ("magenta", 46, 30), ("blue", 30, 76)]]
        marks = [' chapters="0"', ' chapters="0"', "", ' chapters="0"']
        author(folder, work, [
            '<audio lang="en"/><audio lang="de"/><subpicture lang="fr"/>'
            f'<pgc><vob file="{add_subtitle(film)}" chapters="0,1.8,3.7"/></pgc>',
            '<video widescreen="nopanscan"/><audio format="pcm" quant="16bps" samplerate="48khz" channels="2"/><pgc>'
            + "".join(f'<vob file="{vob}" chapters="0"/>' for vob in wide) + "</pgc>",
            '<audio lang="en"/><pgc>' + "".join(f'<vob file="{vob}"{mark}/>' for vob, mark in zip(parts, marks)) + "</pgc>",
        ])
    interleave_angles(folder / "VIDEO_TS", 3, 106)
    split_vob(folder / "VIDEO_TS" / "VTS_01_1.VOB", 3)
    make_image(folder)


def make_ntsc(folder, options=(), filters="", make_more=lambda work: []):
    with tempfile.TemporaryDirectory() as name:
        work, scenes, rate = Path(name), [("red", 46), ("green", 48)], Fraction(24000, 1001)
        # The tool gets the time of a stream's last picture wrong, so there are some more, which are cut off.
        pictures = encode(work / "film.m2v", [*scenes, ("blue", 12)], "352x480", [], [*MPEG2, *options, "-aspect", "4:3"],
                          rate=rate, filters=filters)
        add_pulldown(pictures)
        inputs, sound = sound_arguments(pictures, scenes, rate, ["ac3"])
        ffmpeg("-fflags", "+genpts", "-i", pictures, *inputs, "-map", 0, "-c:v", "copy", "-bsf:v",
               r"setts=pts=PTS-STARTPTS:dts=DTS-STARTPTS,noise=drop=gte(n\,94)", *sound, *VOB, work / "film.vob")
        author(folder, work, [f'<audio lang="en"/><pgc><vob file="{work / "film.vob"}" chapters="0,1.9"/></pgc>',
                              *make_more(work)], "NTSC")
    make_image(folder)


def make_home(folder):
    with tempfile.TemporaryDirectory() as name:
        work, rate = Path(name), Fraction(30000, 1001)

        def record(number, scenes, first=0, start=0, lost="0"):
            """Through a file that counts in milliseconds. lost: which packets of pictures are missing."""
            film = encode(work / f"{number}.mkv", scenes, "352x480", ["ac3"], [*MPEG2, "-aspect", "4:3"], first, rate)
            ffmpeg("-i", film, "-map", 0, "-c", "copy", "-bsf:v", f"noise=drop='{lost}'", "-output_ts_offset", start, *VOB,
                   film.with_suffix(".vob"))
            return film.with_suffix(".vob").read_bytes()

        vobs = [record(1, [("red", 46), ("green", 48), ("blue", 56)])]
        first = record(2, [("yellow", 46)])
        vobs += [first + record(3, [("cyan", 60)], 46, start) for start in (0, 3600)]
        # Picture 35 before the second chapter, 61 to 119, and one of the last.
        vobs.append(record(4, [("magenta", 150)], lost="eq(n,36)+between(n,61,117)+between(n,119,120)+eq(n,146)"))
        titles = []
        for i, (vob, chapters) in enumerate(zip(vobs, ["0,1.2,3.6", "0,0.8", "0,0.8", "0,1.2"])):
            (work / f"{i}.vob").write_bytes(vob)
            titles.append(f'<pgc><vob file="{work / f"{i}.vob"}" chapters="{chapters}"/></pgc>')
        author(folder, work, titles, "NTSC")
    make_image(folder)


def wrap(folder, vob):
    with tempfile.TemporaryDirectory() as name:
        author(folder, Path(name), [f'<pgc><vob file="{vob}"/></pgc>'])
