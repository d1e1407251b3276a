import { expect, test } from "vitest";
import { isChunkLoadError, reloadAddress } from "./reload-after-deploy";

test("a build reloads the page once, keeping the rest of the address", () => {
  const once = reloadAddress("https://a.example/x?tab=files#L3", "aaaaaaa");
  expect(once).toBe("https://a.example/x?tab=files&brambleport-reload=aaaaaaa#L3");
  expect(reloadAddress(once ?? "", "aaaaaaa")).toBeUndefined();
  expect(reloadAddress(once ?? "", "bbbbbbb")).toContain("brambleport-reload=bbbbbbb");
});

test.each([
  [new TypeError("Failed to fetch dynamically imported module: https://a.example/x.js"), true],
  [new Error("LOADING CHUNK 7 failed"), true],
  [new Error("Unable to preload CSS for /assets/lightbox-x1.css"), true],
  [new Error("x is undefined"), false],
  [new Error(), false],
  ["loading chunk", false],
])("%s is a part that could not be fetched: %s", (error, expected) => {
  expect(isChunkLoadError(error)).toBe(expected);
});
