import { expect, it } from "vitest";
import { asItLooks } from "./plain-letters";

it.each([
  ["Ada Quill", "\u0410d\u0430 Quill"], // Cyrillic
  ["Ada Quill", "ada  qui1I \u2713"],
  ["Ada Quill", "Ada\u200b\u00a0Quill\u2060"],
  ["Ada Quill", "𝐀𝐝𝐚 𝐐𝐮𝐢𝐥𝐥"],
  ["Bernd Voß", "Bemd Voss"],
  ["Nils Quill", "\u039dils Quill"], // Greek
  ["Ada Quill", "Aԁɑ Quιll"],
  ["Котёл", "котел"],
  ["Νίκος", "ΝΙΚΟΣ"],
])("%s looks like %s", (name, other) => {
  expect(asItLooks(other)).toBe(asItLooks(name));
});

it.each([
  ["Ada", "Ida"],
  ["Ада", "Іда"],
  ["🌱", "🌲"],
])("%s doesn't look like %s", (name, other) => {
  expect(asItLooks(other)).not.toBe(asItLooks(name));
});
