import { expect, it } from "vitest";
import { isInReadersNetwork, parseSafeHttpUrl, sanitizeLinkUrl } from "./safe-url";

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

it.each([
  ["http://192.168.0.1/reboot", true],
  ["http://0x7f.1:8080/off.png", true],
  ["http://172.20.1.1/a.png", true],
  ["http://[::1]/a.png", true],
  ["http://[::ffff:10.0.0.1]/a.png", true],
  ["http://router/a.png", true],
  ["//192.168.0.1/reboot", true],
  ["https://printer.local./a.png", true],
  ["https://10.example.org/a.png", false],
  ["https://172.32.1.1/a.png", false],
  ["https://[2001:db8::1]/a.png", false],
  ["a.png", false],
])("%s lies in the reader's own network: %s", (url, isOwn) => {
  expect(isInReadersNetwork(url, "brambleport.example")).toBe(isOwn);
  expect(isInReadersNetwork(url, "localhost")).toBe(false);
});
