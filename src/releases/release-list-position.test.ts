/*
 * Checks which card counts as being read for several scroll distances, using made-up rectangles
 * instead of a rendered page.
 */
import { expect, it } from "vitest";
import { cardInReading } from "./release-list-position";

/**
 * Cards are 184px high and start every 200px. Scrolled by 100, "a" ends at 84, above the reading
 * line at 96, so "b" is read.
 */
const cards = ["a", "b", "c", "d"].map((id, i) => ({ id, top: 200 * i, bottom: 200 * i + 184 }));
const scrolledBy = (distance: number) =>
  cards.map(({ id, top, bottom }) => ({ id, top: top - distance, bottom: bottom - distance }));

it.each([
  ["the first card below the header", 100, false, undefined, "b"],
  ["not the chosen one, while the page can be scrolled on", 100, false, "d", "b"],
  ["the chosen one at the end of the page, which it can't leave upwards", 400, true, "d", "d"],
  ["not a chosen one out of view", 400, true, "a", "c"],
  ["the last card above everything else", 2000, false, undefined, "d"],
])("people read %s", (_, distance, isAtEnd, chosen, expected) => {
  expect(cardInReading(scrolledBy(distance), { height: 500, isAtEnd }, chosen)).toBe(expected);
});
