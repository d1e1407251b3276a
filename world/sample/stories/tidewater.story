a1 380 grace main: Predict a tide from two constituents
a2 377 grace main: Read stations from a file
a3 365 jonas main: Print the day's high and low waters
a4 350 grace main: Explain where the numbers come from
a5 340 hiro main: Add Lerwick and Cobh
a6 301 grace main: Test against a printed table
a7 288 jonas main: Find turning points by the slope, not by sampling
  Sampling every ten minutes missed the true high water by up to four
  minutes, and twice a month named a low water that wasn't one.
a8 240 ines main: Let the user pick the unit
a9 180 grace main: Correct for the moon's nodes
a10 122 jonas main: Draw the day as a line of blocks
a11 75 grace main: Read stations once
a12 40 ines main: Name the time zone beside each time
a13 18 grace main: Release 2.3
b1 15 hiro wind<a13: Warn when wind may raise the water
c1 8 ines harbour-names<a13: Find a station by part of its name

=== README.md a1
# tidewater

-a4| Predicts tides.
a4| High and low water for a few harbours, worked out on your own machine. No account,
a4| no signal needed: it fits in a sailing bag.
a4| 
a4| **Not for navigation.** Wind and air pressure move the water, too.
a3| 
a3| ```console
a3-a12| $ tidewater lerwick
a3-a12| 03:12  low   0.61 m
a3-a12| 09:24  high  2.04 m
a12| $ tidewater lerwick
a12| 03:12 UTC  low   0.61 m
a12| 09:24 UTC  high  2.04 m
a10| ▂▁▁▂▃▅▆▇█▇▆▄▃▂▁▁▁▂▄▅▇▇▇▆
a3| ```
a4| 
a4| ## How it works
a4| 
a4| The sea rises and falls as a sum of simple waves, each with the beat of something in
a4| the sky. The two largest:
a4| 
a4| | name | what beats | hours |
a4| | --- | --- | ---: |
a4| | M2 | the moon, twice a day | 12.4206 |
a4| | S2 | the sun, twice a day | 12.0000 |
a4| 
a4| A harbour is told by how strongly it answers to each, and how late. Those numbers are
a4| in [`data/stations.json`](data/stations.json), measured by people with patience.

=== pyproject.toml a1
[project]
name = "tidewater"
-a13| version = "2.2.0"
a13| version = "2.3.0"
requires-python = ">=3.10"

[project.scripts]
tidewater = "tidewater.cli:main"

=== tidewater/__init__.py a1
"""Tides of a few harbours, from their harmonic constituents."""

=== tidewater/harmonics.py a1
"""Height of the sea as a sum of waves."""

from dataclasses import dataclass
from datetime import datetime, timezone
from math import cos, radians

#: Degrees per hour.
SPEEDS = {
    "M2": 28.9841042,
    "S2": 30.0,
a2|     "N2": 28.4397295,
a2|     "K1": 15.0410686,
a2|     "O1": 13.9430356,
}

EPOCH = datetime(2000, 1, 1, tzinfo=timezone.utc)


@dataclass(frozen=True)
class Constituent:
    name: str
    amplitude: float
    phase: float


a9| def node_factor(name: str, hours: float) -> float:
a9|     """How much the moon's slow nodding, over 18.6 years, strengthens a wave."""
a9|     swing = {"M2": -0.037, "N2": -0.037, "K1": 0.115, "O1": 0.187}.get(name, 0.0)
a9|     return 1 + swing * cos(radians(125.04 - 0.002206414 * hours))
a9| 
a9| 
def height(constituents: list[Constituent], mean: float, when: datetime) -> float:
    hours = (when - EPOCH).total_seconds() / 3600
    return mean + sum(
-a9|         c.amplitude * cos(radians(SPEEDS[c.name] * hours - c.phase))
a9|         node_factor(c.name, hours) * c.amplitude * cos(radians(SPEEDS[c.name] * hours - c.phase))
        for c in constituents
    )

=== tidewater/turning_points.py a3
"""High and low waters between two times."""

from datetime import datetime, timedelta
from typing import Callable, Iterator


-a7| def turning_points(at: Callable[[datetime], float], start: datetime, end: datetime) -> Iterator[tuple[datetime, str]]:
-a7|     step = timedelta(minutes=10)
-a7|     when = start + step
-a7|     while when < end:
-a7|         before, now, after = at(when - step), at(when), at(when + step)
-a7|         if now > before and now > after:
-a7|             yield when, "high"
-a7|         elif now < before and now < after:
-a7|             yield when, "low"
-a7|         when += step
a7| def _zero_of_slope(slope: Callable[[datetime], float], left: datetime, right: datetime) -> datetime:
a7|     while right - left > timedelta(seconds=20):
a7|         middle = left + (right - left) / 2
a7|         if (slope(left) > 0) == (slope(middle) > 0):
a7|             left = middle
a7|         else:
a7|             right = middle
a7|     return left
a7| 
a7| 
a7| def turning_points(at: Callable[[datetime], float], start: datetime, end: datetime) -> Iterator[tuple[datetime, str]]:
a7|     second, step = timedelta(seconds=1), timedelta(minutes=30)
a7| 
a7|     def slope(when: datetime) -> float:
a7|         return at(when + second) - at(when - second)
a7| 
a7|     when = start
a7|     while when < end:
a7|         rising, still_rising = slope(when) > 0, slope(when + step) > 0
a7|         if rising != still_rising:
a7|             yield _zero_of_slope(slope, when, when + step), "high" if rising else "low"
a7|         when += step

=== tidewater/stations.py a2
"""Harbours and how they answer to the sky."""

import json
a11| from functools import cache
from pathlib import Path

from .harmonics import Constituent

DATA = Path(__file__).parent.parent / "data" / "stations.json"


a11| @cache
def stations() -> dict[str, dict]:
    return json.loads(DATA.read_text())


def constituents(name: str) -> list[Constituent]:
    return [Constituent(wave, *numbers) for wave, numbers in stations()[name]["waves"].items()]
c1| 
c1| 
c1| def find(part: str) -> str:
c1|     """The one station whose name holds the text; a whole name always wins."""
c1|     names = [name for name in stations() if part.lower() in name]
c1|     if part.lower() in names or len(names) == 1:
c1|         return part.lower() if part.lower() in names else names[0]
c1|     raise LookupError(f"{part}: {' or '.join(names) or 'no such harbour'}?")

=== tidewater/cli.py a3
"""tidewater <harbour>"""

import sys
from datetime import datetime, timedelta, timezone

from .harmonics import height
-c1| from .stations import constituents, stations
c1| from .stations import constituents, find, stations
from .turning_points import turning_points
a10| 
a10| BLOCKS = "▁▂▃▄▅▆▇█"
a10| 
a10| 
a10| def sketch(heights: list[float]) -> str:
a10|     low, high = min(heights), max(heights)
a10|     return "".join(BLOCKS[round((h - low) / (high - low) * (len(BLOCKS) - 1))] for h in heights)


def main() -> None:
-a8|     name = sys.argv[1]
a8|     words = [word for word in sys.argv[1:] if not word.startswith("--")]
a8|     feet = "--feet" in sys.argv
a8-c1|     name = words[0]
c1|     name = find(words[0])
    waves, mean = constituents(name), stations()[name]["mean"]
    start = datetime.now(timezone.utc).replace(hour=0, minute=0, second=0, microsecond=0)

    def at(when: datetime) -> float:
        return height(waves, mean, when)

    for when, kind in turning_points(at, start, start + timedelta(days=1)):
-a8|         print(f"{when:%H:%M}  {kind:<5} {at(when):.2f} m")
a8-a12|         level = f"{at(when) / 0.3048:.1f} ft" if feet else f"{at(when):.2f} m"
a8-a12|         print(f"{when:%H:%M}  {kind:<5} {level}")
a12|         level = f"{at(when) / 0.3048:.1f} ft" if feet else f"{at(when):.2f} m"
a12|         print(f"{when:%H:%M %Z}  {kind:<5} {level}")
a10|     print(sketch([at(start + timedelta(hours=hour)) for hour in range(24)]))
b1|     print("Strong wind onto the shore can add half a metre.")

=== tests/test_printed_table.py a6
"""The week of 4 March 2024 at Lerwick, against the table on the harbour office's wall."""

from datetime import datetime, timedelta, timezone

import pytest

from tidewater.harmonics import height
from tidewater.stations import constituents, stations
from tidewater.turning_points import turning_points

TABLE = [("04 03:40", 1.62), ("05 04:59", 1.66), ("06 06:24", 1.78), ("07 07:30", 1.94)]


@pytest.mark.parametrize("printed, metres", TABLE)
def test_high_water(printed: str, metres: float) -> None:
    when = datetime.strptime(f"2024-03-{printed}", "%Y-%m-%d %H:%M").replace(tzinfo=timezone.utc)
    waves, mean = constituents("lerwick"), stations()["lerwick"]["mean"]
    near = turning_points(lambda t: height(waves, mean, t), when - timedelta(hours=2), when + timedelta(hours=2))
    found = next(t for t, kind in near if kind == "high")
-a7|     assert abs(found - when) < timedelta(minutes=15)
a7|     assert abs(found - when) < timedelta(minutes=8)
    assert height(waves, mean, found) == pytest.approx(metres, abs=0.15)

=== data/stations.json a2
{
a5|   "lerwick": {
a5|     "mean": 1.29,
a5|     "waves": { "M2": [0.581, 312.1], "S2": [0.21, 346.9], "N2": [0.12, 288.6], "K1": [0.075, 160.2], "O1": [0.078, 31.5] }
a5|   },
a5|   "cobh": {
a5|     "mean": 2.27,
a5|     "waves": { "M2": [1.41, 136.8], "S2": [0.44, 179.4], "N2": [0.28, 117.3], "K1": [0.03, 121.0], "O1": [0.03, 11.9] }
a5|   },
  "aberdeen": {
    "mean": 2.55,
    "waves": { "M2": [1.305, 25.4], "S2": [0.44, 62.3], "N2": [0.256, 2.1], "K1": [0.111, 207.9], "O1": [0.129, 51.6] }
  }
}
