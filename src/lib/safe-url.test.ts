import { expect, it } from "vitest";
import { parseSafeHttpUrl, sanitizeLinkUrl } from "./safe-url";

it.each([
  ["HTTPS://example.org/a", true],
  ["nostr:npub1abc", true],
  ["commit:0123abc", true],
  ["data:image/png;base64,AA", true],
  ["#section", true],
  ["../docs/a.md", true],
  ["data:text/html,<script>", false],
  ["javascript:alert(1)", false],
  [" javascript:alert(1)", false],
  ["ftp://example.org/a", false],
  ["docs/a:b.md", false],
])("of %s as a link target keeps: %s", (url, kept) => {
  expect(sanitizeLinkUrl(url)).toBe(kept ? url : "");
});

it("takes no address with a user name, which can pass for a host", () => {
  expect(parseSafeHttpUrl("https://example.org@evil.example/")).toBeNull();
  expect(parseSafeHttpUrl("https://example.org/@evil")?.hostname).toBe("example.org");
  expect(parseSafeHttpUrl("javascript:alert(1)")).toBeNull();
});
