/*
 * Runs askEarly in a make-believe browser, plays the relay by hand and counts the requests that
 * reach the git server. Where the client's own reader follows, it has to find the early response
 * under the same address and body, or a second request would show. A test opens the page first and
 * then answers, since code is asked for only after both the announcement and the state have
 * arrived.
 */
import { npubEncode } from "nostr-tools/nip19";
import { afterEach, expect, test, vi } from "vitest";
import { HISTORY_BATCH_SIZE } from "@/git/wire/commit-history-walk";
import { USUAL_CAPABILITIES } from "@/git/wire/server-access";
import { fetchCommitsWithTrees, fetchHistory, type UploadPackServer } from "@/git/wire/upload-pack";
import { raceWithAbort } from "@/lib/abort-signals";
import { askEarly } from "./ask-early";

/**
 * Begins with a zero on purpose of the check: as a number the key has only 63 hex digits, and
 * askEarly has to pad it to 64.
 */
const pubkey = "0f".repeat(32);
const npub = npubEncode(pubkey);
/**
 * Of the announced clone addresses, askEarly takes the first that contains the owner's npub.
 */
const cloneUrl = `https://grasp.example/${npub}/garden.git`;
const [main, topic, other] = ["a", "b", "c"].map((digit) => digit.repeat(40)) as [string, string, string];
const server: UploadPackServer = { url: cloneUrl, capabilities: USUAL_CAPABILITIES };

/** A page that has only its head yet; gives the sockets it opened and the requests it sent. */
function openPage(
  path: string,
  { stored = {}, state = null }: { stored?: object; state?: object | null } = {},
) {
  const sockets: { url: string; sent: unknown[]; onopen?: () => void; onmessage?: (m: object) => void }[] =
    [];
  const fetched = vi.fn(
    async (_url: string, _init: { signal: AbortSignal }): Promise<Response> => new Response("no pack"),
  );
  vi.stubGlobal("window", {});
  vi.stubGlobal("location", { pathname: path });
  vi.stubGlobal("history", { state });
  // Reads and writes go to the object that was passed in, so two pages given the same one behave
  // like two visits from one device.
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => Reflect.get(stored, key) ?? null,
    setItem: (key: string, value: string) => Reflect.set(stored, key, value),
  });
  vi.stubGlobal("fetch", fetched);
  vi.stubGlobal(
    "WebSocket",
    class {
      sent: unknown[] = [];
      constructor(readonly url: string) {
        sockets.push(this);
      }
      send(text: string) {
        this.sent.push(JSON.parse(text));
      }
      /**
       * Without its handler a closed socket hears nothing more, whatever answer still sends.
       */
      close() {
        Reflect.deleteProperty(this, "onmessage");
      }
    },
  );
  askEarly(["wss://index.example"]);
  // The handlers are set only after the constructor has returned, so the opening is played once
  // askEarly is done.
  for (const socket of sockets) socket.onopen?.();
  return { sockets, fetched };
}

function answer(page: ReturnType<typeof openPage>) {
  const [socket] = page.sockets;
  const say = (...message: unknown[]) => socket?.onmessage?.({ data: JSON.stringify(message) });
  const tell = ({ kind, tags }: { kind: number; tags: string[][] }, name = "garden") =>
    say("EVENT", "early", { kind, pubkey, tags: [["d", name], ...tags] });
  say("AUTH", "who are you?");
  tell({ kind: 30617, tags: [["clone", "https://elsewhere.example/garden.git", cloneUrl]] });
  // If this state were accepted, it would complete the pair, and the single request for code would
  // go out for the wrong commit.
  tell({ kind: 30618, tags: [["refs/heads/main", "d".repeat(40)]] }, "orchard"); // nobody asked for it
  const branches = [
    ["refs/heads/main", main],
    ["refs/heads/topic/roses", topic],
  ];
  tell({ kind: 30618, tags: [...branches, ["HEAD", "ref: refs/heads/main"]] });
}

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  // askEarly sets this global itself, so taking back the stubs doesn't remove it.
  globalThis.earlyAnswers = undefined;
});

/**
 * The tree depth is one more than the folders below the branch. For /tree/main/src/beds the search
 * shortens main/src/beds to main/src and then to main, which leaves two folders and a depth of 3;
 * topic/roses/src stops at topic/roses and gives 2.
 */
const files = (depth: number) => ({ depth: 1, filter: `combine:tree:${depth}+blob:none` as const });

test.each([
  ["", () => fetchCommitsWithTrees(server, [main], { filter: "combine:tree:2+blob:limit=32k" })],
  ["/tree/main/src/beds", () => fetchCommitsWithTrees(server, [main], files(3))],
  ["/tree/topic/roses/src", () => fetchCommitsWithTrees(server, [topic], files(2))],
  [`/tree/${other}/src`, () => fetchCommitsWithTrees(server, [other], files(2))],
  ["/commits/topic/roses", () => fetchHistory(server, [topic], HISTORY_BATCH_SIZE)],
  [`/commit/${other}`, () => fetchCommitsWithTrees(server, [other], { depth: 2, filter: "blob:none" })],
])("asks for what the client itself would ask for at …/garden%s", async (path, ask) => {
  const page = openPage(`/${npub}/garden${path}`);
  expect(page.sockets[0]?.sent).toEqual([
    ["REQ", "early", { kinds: [30617, 30618], authors: [pubkey], "#d": ["garden"] }],
  ]);
  answer(page);
  expect(page.fetched).toHaveBeenCalledOnce();
  // The reader takes the early response, so the count below stays at one. Had it asked for
  // anything else, it would have fetched by itself.
  await ask().catch(() => {}); // it is no pack
  answer(page); // as another relay, a little later
  expect(page.fetched).toHaveBeenCalledOnce();
});

test("gives up a server that never answers, as the client does with its own requests", async () => {
  vi.useFakeTimers();
  const page = openPage(`/${npub}/garden`);
  // Only the abort signal can end this response.
  page.fetched.mockImplementation((_url, { signal }) => raceWithAbort(new Promise(() => {}), signal));
  answer(page);
  const reading = fetchCommitsWithTrees(server, [main], { filter: "combine:tree:2+blob:limit=32k" });
  // The expectation is attached before the clock moves, so that the rejection is already awaited
  // when it comes. At 25 seconds askEarly's own limit of 30 has not been reached, so it is the
  // client that gives up.
  const failure = expect(reading).rejects.toThrow("the git server stopped answering");
  await vi.advanceTimersByTimeAsync(25_000);
  await failure;
});

test.each([
  ["somebody is signed in", `/${npub}/garden`, { stored: { "active-account": "1" } }],
  ["other relays were chosen", `/${npub}/garden`, { stored: { gitIndexRelays: "[]" } }],
  ["a private repository was open here", `/${npub}/garden`, { state: { private: { key: "default" } } }],
  ["the address names a relay", `/${npub}/relay.example/garden`, {}],
  ["it names no owner's key", "/ada@people.example/garden", {}],
  ["it can't be read", `/${npub}/50%zz`, {}],
])("asks nobody when %s", (_, path, visit) => {
  // The first three cases are turned away by what the browser holds. The next two don't fit the
  // address pattern, and the last one fails to decode; all of that happens before a socket opens.
  expect(openPage(path, visit).sockets).toEqual([]);
});

test("asks no more for code that nobody took, since the device has it", () => {
  vi.useFakeTimers();
  const stored = {};
  const visit = (path: string) => {
    const page = openPage(`/${npub}/garden${path}`, { stored });
    answer(page);
    return page.fetched.mock.calls.length;
  };
  expect(visit(`/commit/${other}`)).toBe(1);
  // This passes the 30 seconds after which an untaken response is dropped and its code noted as
  // being on the device.
  vi.advanceTimersByTime(60_000);
  expect(visit(`/commit/${other}`)).toBe(0);
  // The note covers commit, depth and filter together, so the same commit shown as a tree is asked
  // for again.
  expect(visit(`/tree/${other}`)).toBe(1);
});

test.each([
  ["asks no more for code that the page has taken", 200, 0],
  ["asks again for code that the page didn't get", 500, 1],
])("%s", async (_, status, asked) => {
  vi.useFakeTimers();
  const stored = {};
  const first = openPage(`/${npub}/garden`, { stored });
  first.fetched.mockImplementation(async () => new Response("no pack", { status }));
  answer(first);
  await fetchCommitsWithTrees(server, [main], { filter: "combine:tree:2+blob:limit=32k" }).catch(() => {});
  // Long enough for the note that follows one second after a good response, and too short for the
  // one about untaken responses. Only the status decides here.
  await vi.advanceTimersByTimeAsync(5_000);
  const second = openPage(`/${npub}/garden`, { stored });
  answer(second);
  expect(second.fetched).toHaveBeenCalledTimes(asked);
});

test("asks no server where an address leads to no known branch", () => {
  // Neither gone/src nor gone is a branch, so the search ends without a commit.
  const page = openPage(`/${npub}/garden/tree/gone/src`);
  answer(page);
  expect(page.fetched).not.toHaveBeenCalled();
});
