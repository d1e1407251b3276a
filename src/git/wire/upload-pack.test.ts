/*
 * Plays git servers by stubbing the global `fetch`, and checks what the client sends and how it
 * takes the answers. Most tests of ref lists hand bytes straight to the parser; those of
 * `fetchObjects` go through the negotiation of capabilities, the request text, the side-band lines
 * and, if an answer gets that far, the pack. Answers are put together by hand from pkt-lines, so
 * the lengths and offsets in expected messages can be worked out from their pieces. Slow servers
 * run on fake timers, which must be in place before a request begins.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { makeBlobObject } from "../objects/git-objects";
import { writePackfile } from "../objects/packfile-writer";
import { encodePktLine, FLUSH } from "./pkt-lines";
import { fetchUploadPackRefs, parseRefAdvertisement } from "./ref-advertisement";
import { buildWantRequest, fetchObjects, negotiateCapabilities } from "./upload-pack";

const id = "a".repeat(40);
const other = "b".repeat(40);
/**
 * Holds all that `negotiateCapabilities` insists on, its two optional names, and `filter`, with
 * which `fetchObjects` asks for `tree:0`. Tests of a lacking capability take a single name out.
 */
const capabilities = [
  "multi_ack_detailed",
  "side-band-64k",
  "no-progress",
  "ofs-delta",
  "shallow",
  "filter",
  "object-format=sha1",
];
const bytes = (text: string) => new TextEncoder().encode(text);

/**
 * Gives the same answer whatever the URL. A stream as the body serves one request only, since it
 * can be read once. The mock is returned so that a test can tell whether anything was sent.
 */
function answerWith(body: BodyInit, status = 200) {
  const fetch = vi.fn(async (_url: string, _init?: RequestInit) => new Response(body, { status }));
  vi.stubGlobal("fetch", fetch);
  return fetch;
}
afterEach(() => vi.unstubAllGlobals());

describe("a list of refs", () => {
  // Without any lines this leaves two flushes in a row, one of the two forms of an empty
  // repository tested below.
  const advertisement = (...lines: string[]) =>
    encodePktLine("# service=git-upload-pack\n") + FLUSH + lines.map(encodePktLine).join("") + FLUSH;

  // The tag's own id becomes `tagId`, and the `^{}` line after it supplies the commit. "größe" has
  // five characters but seven bytes in UTF-8, so line lengths counted in characters would cut
  // these lines in the wrong place.
  test("is read with its capabilities, peeled tags and symbolic refs", () => {
    const text = advertisement(
      `${id} HEAD\0shallow symref=HEAD:refs/heads/größe filter\n`,
      `${id} refs/heads/größe\n`,
      `${other} refs/tags/v1\n`,
      `${id} refs/tags/v1^{}\n`,
    );
    expect(parseRefAdvertisement(bytes(text))).toEqual({
      refs: new Map([
        ["HEAD", { commitId: id }],
        ["refs/heads/größe", { commitId: id }],
        ["refs/tags/v1", { commitId: id, tagId: other }],
      ]),
      capabilities: ["shallow", "symref=HEAD:refs/heads/größe", "filter"],
      symrefs: new Map([["HEAD", "refs/heads/größe"]]),
    });
  });

  test("of an empty repository is told from an answer that is something else", () => {
    for (const text of ["", "<!doctype html>", `${id}\trefs/heads/main\n`])
      expect(parseRefAdvertisement(bytes(text))).toBeUndefined();
    // Either no ref line at all, or a zero id that only carries the capabilities: both give a list
    // with no refs, where the texts above give undefined.
    for (const text of [advertisement(), advertisement(`${"0".repeat(40)} capabilities^{}\0shallow\n`)])
      expect(parseRefAdvertisement(bytes(text))?.refs.size).toBe(0);
  });

  // A peeled line counts only for a tag that was listed before it. The one for `main` and the
  // early one for `v2` are dropped; the last names the id that `v2` has already, so no `tagId`
  // comes of it.
  test("lets no server say of a branch that it points at another commit", () => {
    const text = advertisement(
      `${id} refs/heads/main\n`,
      `${other} refs/heads/main^{}\n`,
      `${other} refs/tags/v2^{}\n`,
      `${id} refs/tags/v2\n`,
      `${id} refs/tags/v2^{}\n`,
    );
    const plain = { commitId: id };
    expect([...(parseRefAdvertisement(bytes(text))?.refs ?? [])]).toEqual([
      ["refs/heads/main", plain],
      ["refs/tags/v2", plain],
    ]);
  });

  test("with ids of another kind doesn't pass for that of an empty repository", () => {
    const text = advertisement(`${"5".repeat(64)} refs/heads/main\0shallow object-format=sha256\n`);
    expect(() => parseRefAdvertisement(bytes(text))).toThrow("can't be read");
  });

  test("is refused when it is cut short, at the end of a line as well", () => {
    const text = advertisement(`${id} refs/heads/main\0shallow\n`, `${id} refs/heads/next\n`);
    // 4 takes off just the closing flush, 5 the last newline too, and 30 reaches into the last
    // line's id, of which nine digits are lost.
    for (const cut of [4, 5, 30]) {
      expect(() => parseRefAdvertisement(bytes(text.slice(0, -cut)))).toThrow(/cut short|truncated/);
    }
  });

  test("is not read any further once it is larger than any real one", async () => {
    const chunk = bytes(encodePktLine(`${id} refs/heads/${"x".repeat(60_000)}\n`));
    let sent = 0;
    const endless = new ReadableStream({
      pull(controller) {
        sent += chunk.length;
        // Ends the stream after 100 MiB, so that a reader without a limit fails the test instead
        // of running for ever.
        if (sent > 100 * 1024 ** 2) controller.close();
        else controller.enqueue(chunk);
      },
    });
    answerWith(endless);
    await expect(fetchUploadPackRefs("https://git.example/a.git")).rejects.toThrow("too much data");
    // The error alone could also come after everything was read; the count of bytes pulled shows
    // that reading stopped early.
    expect(sent).toBeLessThan(40 * 1024 ** 2);
  });
});

test("asks in the words that git servers expect", () => {
  const requested = negotiateCapabilities(capabilities);
  // The order is the client's own, not the server's. `shallow` and `object-format=sha1` are
  // demanded of the server but not asked for.
  expect(requested).toEqual(["ofs-delta", "no-progress", "multi_ack_detailed", "side-band-64k"]);
  // Each length is in hex and counts its own four digits: `deepen 3` with its newline is 9 bytes,
  // so 13 or `000d`. The `filter` capability is absent from the first line because
  // `requestObjects` adds it, not this function.
  expect(buildWantRequest([id], requested, { depth: 3, filter: "tree:0" })).toBe(
    `0079want ${id} ofs-delta no-progress multi_ack_detailed side-band-64k agent=nsa/1.0.0\n` +
      "000ddeepen 3\n0012filter tree:0\n00000009done\n",
  );
  expect(buildWantRequest([id, other], [], { have: [other] })).toBe(
    `0042want ${id} agent=nsa/1.0.0\n0032want ${other}\n00000032have ${other}\n0009done\n`,
  );
  expect(() => buildWantRequest([], [])).toThrow("at least one object is required");
  expect(() => buildWantRequest(["abc"], [])).toThrow("invalid commit 'abc', must be 20 byte hex");
});

test("refuses servers without what it needs before asking them", async () => {
  const fetch = answerWith("");
  const url = "https://git.example/a.git";
  const without = (name: string) => ({ url, capabilities: capabilities.filter((one) => one !== name) });
  await expect(fetchObjects(without("side-band-64k"), [id])).rejects.toThrow(
    "git server missing required capability: side-band-64k",
  );
  await expect(fetchObjects(without("object-format=sha1"), [id])).rejects.toThrow("object-format=sha1");
  expect(fetch).not.toHaveBeenCalled();
});

describe("an answer", () => {
  const server = { url: "https://git.example/a.git", capabilities };
  const nak = encodePktLine("NAK\n");
  // One side-band line: the length covers its four digits, the band byte and the data, hence 5
  // more than the data. Band 1 carries the pack, 2 progress and 3 a fatal error.
  const band = (number: number, data: Uint8Array) =>
    Buffer.concat([
      Buffer.from((data.length + 5).toString(16).padStart(4, "0")),
      Buffer.of(number),
      Buffer.from(data),
    ]);

  test("holds a pack in pieces, with progress between them", async () => {
    const blob = await makeBlobObject(bytes("hedge"));
    // The cut after 9 bytes falls within the pack's 12-byte header, so the pieces must be joined
    // before parsing. The pack lacks `id`, which is asked for too and is simply left out of the
    // result.
    const pack = await writePackfile([blob]);
    const shallow = encodePktLine(`shallow ${id}\n`) + FLUSH;
    const body = Buffer.concat([
      Buffer.from(shallow + nak),
      band(2, bytes("Counting objects")),
      band(1, pack.subarray(0, 9)),
      band(1, pack.subarray(9)),
      Buffer.from(FLUSH),
    ]);
    answerWith(body);
    const found = await fetchObjects(server, [blob.hash, id]);
    expect(found.map(({ hash }) => hash)).toEqual([blob.hash]);
  });

  describe("that takes long", () => {
    /** Sends the piece every `seconds`, for ever or so many times. */
    function trickle(piece: Uint8Array, seconds: number, times = Number.POSITIVE_INFINITY) {
      // The body never closes by itself: once the pieces are used up the connection stays open and
      // silent, and only an abort ends it.
      vi.stubGlobal("fetch", async (_: string, { signal }: { signal: AbortSignal }) => {
        const body = new ReadableStream({
          start(controller) {
            // Infinity less one is still Infinity, so the default never runs out.
            let left = times;
            const timer = setInterval(() => {
              if (left-- > 0) controller.enqueue(piece);
            }, seconds * 1000);
            // A real `fetch` breaks off its body on abort; a hand-made stream has to do so itself,
            // or the reader would wait on.
            signal.addEventListener("abort", () => {
              clearInterval(timer);
              controller.error(signal.reason);
            });
          },
        });
        return new Response(body);
      });
    }
    beforeEach(() => void vi.useFakeTimers());
    afterEach(() => void vi.useRealTimers());

    // The columns are the piece, the seconds between pieces, how many come, and when things
    // happen. The first server is given up at 21 seconds, 20 after its only piece; the last at
    // 220, again 20 after its 200th. The two between are never silent that long, yet bring next to
    // nothing of a pack and end at 60.
    test.each<[string, Uint8Array, number, number, { slowAfter: number; endsAfter: number }]>([
      ["sends nothing more", band(2, bytes("Counting")), 1, 1, { slowAfter: 3, endsAfter: 21 }],
      ["only tells how far it is", band(2, bytes("Counting")), 5, 99, { slowAfter: 3, endsAfter: 60 }],
      ["sends a byte now and then", band(1, bytes("P")), 2, 99, { slowAfter: 3, endsAfter: 60 }],
      [
        "sends enough, but never ends",
        band(1, new Uint8Array(40_000)),
        1,
        200,
        { slowAfter: 15, endsAfter: 220 },
      ],
    ])("lets another server try when it %s, and is given up", async (_, piece, seconds, times, expected) => {
      trickle(piece, seconds, times);
      const start = performance.now();
      const since = () => Math.floor((performance.now() - start) / 1000);
      let slowAfter: number | undefined;
      let endsAfter: number | undefined;
      const onSlow = () => {
        // Keeps the first call's time, should more follow.
        slowAfter ??= since();
      };
      // The handler is attached before the clock moves, since the request fails while the timers
      // are being advanced and would otherwise count as an unhandled rejection.
      const reading = fetchObjects({ ...server, onSlow }, [id]).catch((failure: Error) => {
        endsAfter = since();
        return failure.message;
      });
      // Longer than the slowest case, which ends at 220 seconds.
      await vi.advanceTimersByTimeAsync(300_000);
      expect(await reading).toBe("the git server stopped answering");
      expect({ slowAfter, endsAfter }).toEqual(expected);
    });

    test("is not kept for what a server says beside the pack", async () => {
      // A piece each millisecond makes at most 60 MB in the second that passes, far below the 256
      // MiB allowed for a pack, so it is another limit that ends this.
      trickle(band(2, new Uint8Array(60_000)), 0.001);
      const reading = expect(fetchObjects(server, [id])).rejects.toThrow("too much data");
      await vi.advanceTimersByTimeAsync(1000);
      await reading;
    });
  });

  // Offsets count from the start of the body: a band line with "PACK" takes 9 bytes and one with
  // "P" takes 6, so the broken line begins there. For 403 the message is made from the status, for
  // 500 from the body.
  test.each<[string, BodyInit, number, string]>([
    ["is empty", "", 200, "empty response"],
    ["ends with the negotiation", nak, 200, "invalid packfile header: "],
    ["denies the object", encodePktLine(`ERR upload-pack: not our ref ${id}`), 200, "missing ref"],
    ["brings another error", encodePktLine("ERR access denied\n"), 200, "ERR access denied"],
    ["brings an error in its own band", band(3, bytes("out of memory\n")), 200, "out of memory"],
    ["is cut within a line", band(1, bytes("PACK")).subarray(0, 7), 200, "invalid pkt-line at offset 0"],
    [
      "is cut within the pack",
      Buffer.concat([band(1, bytes("PACK")), Buffer.from("00")]),
      200,
      "invalid side-band pkt-line at offset 9",
    ],
    [
      "has a line without a band",
      Buffer.concat([band(1, bytes("P")), Buffer.from("0004")]),
      200,
      "invalid side-band pkt-line at offset 6",
    ],
    ["is a page", "<html>", 200, "invalid pkt-line length at offset 0"],
    ["refuses", "", 403, "HTTP 403"],
    ["fails", "disk full", 500, "failed to call git-upload-pack: disk full"],
  ])("is an error when it %s", async (_, body, status, message) => {
    answerWith(body, status);
    await expect(fetchObjects(server, [id])).rejects.toThrow(message);
  });
});
