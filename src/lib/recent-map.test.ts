import { expect, test } from "vitest";
import { RecentMap } from "./recent-map";

test("forgets what was used longest ago, but never the newest", () => {
  const map = new RecentMap<string>(6, (text) => text.length);
  map.set("a", "11");
  map.set("b", "22");
  map.set("c", "33");
  map.get("a");
  map.set("d", "4");
  expect([...map.keys()]).toEqual(["c", "a", "d"]);
  map.set("a", "1");
  map.delete("c");
  map.set("e", "5555");
  expect([...map.keys()]).toEqual(["d", "a", "e"]);
  map.set("f", "much too long");
  expect([...map.keys()]).toEqual(["f"]);
});
