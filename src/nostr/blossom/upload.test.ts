// @vitest-environment jsdom
import { createHash } from "node:crypto";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BlossomServer } from "../../../world/blossom-server";
import { type Door, openDoor } from "../../../world/doors";
import { reachThrough } from "../../../world/outside-request";
import { person } from "../../../world/people";
import { parseBlossomUploadResponse, uploadToBlossom } from "./upload";

const ada = person("ada");
const signer = { signEvent: (template: Parameters<typeof ada.sign>[0]) => ada.sign(template) };
const text = "Notes in any script";
const hash = createHash("sha256").update(text).digest("hex");
const notes = () =>
  Object.assign(new File([text], "設計図.PDF", { type: "application/pdf" }), {
    arrayBuffer: async () => new TextEncoder().encode(text).buffer, // missing in jsdom
  });

let door: Door;
let servers: Map<string, BlossomServer>;
let urls: string[];
const server = (i: number) => [...servers.values()][i] ?? expect.unreachable();

beforeEach(async () => {
  servers = new Map();
  door = await openDoor("plain", (name) => servers.get(name));
  for (const name of ["localhost", "127.0.0.1", "0.0.0.0"]) {
    servers.set(name, new BlossomServer(`http://${name}:${door.port}`, reachThrough(door)));
  }
  urls = [...servers.keys()].map((name) => `http://${name}:${door.port}/`);
});
afterEach(() => door.close());

test("the first server that takes the file gives its address, and the others copy it", async () => {
  server(0).conduct.stalls = true;
  server(2).conduct.delay = 200;
  const seen: (number | boolean)[] = [];
  const tell = (value: number | boolean) => seen.push(value);
  const tags = await uploadToBlossom(notes(), urls, signer, { onProgress: tell, onStalled: tell });
  expect(tags).toEqual([
    ["url", `${urls[1]}${hash}.pdf`],
    ["x", hash],
    ["size", String(text.length)],
  ]);
  expect([seen[0], seen.at(-1)]).toEqual([0, 100]);
  await vi.waitFor(() => expect(server(2).blobs.has(hash) && server(0).blobs.has(hash)).toBe(true));
});

test("a server that names another file than the one it was sent doesn't count", async () => {
  server(0).conduct.namesWrongHash = true;
  server(1).conduct.delay = 100;
  const tags = await uploadToBlossom(notes(), urls.slice(0, 2), signer);
  expect(tags[0]?.[1]).toContain(urls[1]);
  await expect(uploadToBlossom(notes(), urls.slice(0, 1), signer)).rejects.toThrow("stored another file");
});

test("when nobody takes it, each says why; when it is cancelled, that is all there is to say", async () => {
  server(0).conduct.refuses = "Only for members";
  server(1).down = true;
  await expect(uploadToBlossom(notes(), urls.slice(0, 2), signer)).rejects.toThrow(
    /^No media server took the file\. localhost:\d+: Only for members\. 127\.0\.0\.1:\d+: can't be reached\.$/,
  );
  server(2).conduct.stalls = true;
  const controller = new AbortController();
  const upload = uploadToBlossom(notes(), urls.slice(2), signer, { signal: controller.signal });
  setTimeout(() => controller.abort(), 50);
  await expect(upload).rejects.toMatchObject({ name: "AbortError", message: "Upload cancelled" });
  await expect(uploadToBlossom(notes(), [], signer)).rejects.toThrow("No Blossom servers configured");
});

test.each([
  [null, "response is not an object"],
  [{ sha256: hash, size: 1 }, "missing url"],
  [{ url: "x", size: 1 }, "missing sha256"],
  [{ url: "x", sha256: hash, size: "1" }, "missing size"],
])("an answer %o is refused", (answer, message) => {
  expect(() => parseBlossomUploadResponse(answer)).toThrow(message);
});
