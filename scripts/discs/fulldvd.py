"""DVDs with all that a copy has to keep and an analysis has to find."""
import tempfile
from pathlib import Path

from dvd import (MPEG2, SECTOR, VOB, Unit, add_box, add_subtitle, author, get, interleave_angles, make_image, make_ntsc,
                 patch_tables, put)
from scenes import encode, ffmpeg

FINE = ["-qmin", 1, "-q:v", 2, "-aspect", "4:3"]
FIELDS = ["-flags", "+ildct+ilme"]
FORBIDDEN = 0x100000  # changing the sound
PCI_FORBIDDEN = 0x35


def grain(height=288):
    return f",scale=176:{height // 2},noise=alls=9:allf=t,scale=352:{height}"


def bars(left, top, right, bottom):
    return f",scale={352 - left - right}:{288 - top - bottom},pad=352:288:{left}:{top}"


def moving(path, seconds, height, rate, filters):
    """Stripes that move sideways, so that fields from different times show."""
    stripes = f"color=s=352x{height}:r={rate}:d={seconds},format=yuv420p,geq='128+80*sin((X+6*N)/9+Y/40)':128:128"
    ffmpeg("-f", "lavfi", "-i", stripes, "-vf", filters, "-threads", 1, *MPEG2, *FINE, *FIELDS, *VOB, path)
    return f'<vob file="{path}" chapters="0"/>'


def make_menu(work, scene, entry, command):
    """A still with one button."""
    vob = encode(work / f"menu-{scene}.vob", [(scene, 12)], "720x576", ["ac3"], [*MPEG2, "-aspect", "4:3", *VOB])
    target = add_box(vob, "white", '<spu start="0" force="yes" highlight="{}"><button x0="0" y0="0" x1="80" y1="20"/></spu>')
    return f'<menus><pgc entry="{entry}"><vob file="{target}" pause="inf"/><button>{command}</button></pgc></menus>'


def restrict_film(video_ts):
    def change(ifo):
        chains = get(ifo, 0xCC) * SECTOR
        chain = chains + get(ifo, chains + 12)
        put(ifo, chain + 8, FORBIDDEN)
        ifo[chain + get(ifo, chain + 0xE8, 2) + 24] &= ~8  # the second cell isn't seamless

    def forbid_searches(ifo):
        ifo[get(ifo, 0xC4) * SECTOR + 8] |= 3

    patch_tables(video_ts / "VTS_01_0.IFO", change)
    patch_tables(video_ts / "VIDEO_TS.IFO", forbid_searches)
    path = video_ts / "VTS_01_1.VOB"
    vob, sector = bytearray(path.read_bytes()), 0
    while sector < len(vob) // SECTOR:
        put(vob, sector * SECTOR + PCI_FORBIDDEN, FORBIDDEN)
        sector += Unit(vob, sector).count
    path.write_bytes(vob)


def make_full(folder):
    with tempfile.TemporaryDirectory() as name:
        work, options = Path(name), [*MPEG2, *FINE, "-b:a", "64k", *VOB]
        # The first chapter has a wider bar at the top, and the last is longer than a fast analysis looks.
        film = encode(work / "film.vob", [("yellow", 46), ("green", 48), ("cyan", 158)], "352x288", ["ac3"], options,
                      filters=grain() + bars(8, 32, 16, 48) + ",drawbox=h=64:t=fill:enable='lt(n,46)'")
        woven = [moving(work / f"{order}.vob", seconds, 288, 50, f"null{grain()},interlace={order}:lowpass=0")
                 for order, seconds in [("tff", 1), ("bff", 2)]]
        parts = [encode(work / f"angle-{scene}.vob", [(scene, count)], "352x288", ["ac3"], options, first, filters=grain())
                 for scene, count, first in [("red", 30, 0), ("green", 46, 30), ("magenta", 46, 30), ("blue", 30, 76)]]
        marks = [' chapters="0"', ' chapters="0"', "", ' chapters="0"']
        author(folder, work, [
            f'<subpicture lang="fr"/><pgc><vob file="{add_subtitle(film)}" chapters="0,1.8,3.7"/><post>call menu;</post></pgc>',
            "<pgc>" + "".join(woven) + "</pgc>",
            "<pgc>" + "".join(f'<vob file="{vob}"{mark}/>' for vob, mark in zip(parts, marks)) + "</pgc>",
        ], manager="<fpc>jump menu 1;</fpc>" + make_menu(work, "blue", "title", "jump title 1;"),
            first_menus=make_menu(work, "red", "root", "jump title 1 chapter 2;"))
    interleave_angles(folder / "VIDEO_TS", 3, 106)
    restrict_film(folder / "VIDEO_TS")
    make_image(folder)


def make_cinema(folder):
    def make_telecined(work):
        return ["<pgc>" + moving(work / "telecined.vob", 2, 480, "24000/1001", "telecine,setfield=tff") + "</pgc>"]

    make_ntsc(folder, FINE, grain(480), make_telecined)
