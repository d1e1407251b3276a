import type { EarlyAnswers } from "../../lib/early-answers";

/**
 * Asks for the repository that the address names, and for the code that it shows there, while the client's own code is
 * being fetched. The build puts this function's text into the head of the document, so it can use nothing from outside.
 * What it is told decides only what it asks for next: the client checks all of it before anything shows.
 */
export function askEarly(indexRelays: readonly string[]): void {
  const address = /^\/(npub1[a-z\d]{58})\/([^/]+)(?:\/(tree|commits|commit)(?:\/(.+))?)?$/.exec(
    location.pathname,
  );
  if (!address || history.state?.private || "brambleportShell" in window) return;
  const [, npub = "", , page = "tree"] = address;
  let name = "";
  let segments: string[] = [];
  try {
    // Somebody who is signed in may mean a private repository, whose name no public relay must hear.
    if (localStorage.getItem("active-account") || localStorage.getItem("gitIndexRelays")) return;
    name = decodeURIComponent(address[2] ?? "");
    segments = (address[4] ?? "").split("/").filter(Boolean).map(decodeURIComponent);
  } catch {
    return; // nobody can tell who is signed in, or what exactly is meant
  }
  const letters = "qpzry9x8gf2tvdw0s3jn54khce6mua7l";
  const bits = [...npub.slice(5, 57)].reduce((n, letter) => n * 32n + BigInt(letters.indexOf(letter)), 0n);
  const pubkey = (bits >> 4n).toString(16).padStart(64, "0");
  const question = { kinds: [30617, 30618], authors: [pubkey], "#d": [name] };

  const mostPatienceMs = 30_000;
  /** By then, what the page took lies on the device. */
  const timeToStoreMs = 1_000;
  const answers: EarlyAnswers = { events: [], responses: new Map() };
  globalThis.earlyAnswers = answers;

  const askForCode = (announcement: string[][], state: string[][]) => {
    const refs = new Map(state.map(([ref = "", commit = ""]) => [ref, commit]));
    const isId = (text = "") => /^[\da-f]{40}$/.test(text);
    // A commit id, or else the longest beginning that names a branch; without either, the default branch.
    let named = isId(segments[0]) ? 1 : segments.length;
    const find = () =>
      isId(segments[0]) ? segments[0] : refs.get(`refs/heads/${segments.slice(0, named).join("/")}`);
    while (named > 0 && !find()) named--;
    const commit = segments.length > 0 ? find() : refs.get((refs.get("HEAD") ?? "").slice("ref: ".length));
    const server = announcement.find(([tag]) => tag === "clone")?.find((url) => url.includes(npub));
    if (!isId(commit) || !server?.startsWith("https:")) return;

    const line = (text: string) => `${(text.length + 5).toString(16).padStart(4, "0")}${text}\n`;
    const depth = segments.length - named + 1;
    const [steps, filter] =
      page === "commit"
        ? [2, "blob:none"]
        : page === "commits"
          ? [15, "tree:0"]
          : [1, depth === 1 ? "combine:tree:2+blob:limit=32k" : `combine:tree:${depth}+blob:none`];
    // What earlier visits left on the device is remembered here, so that servers aren't asked for it each time.
    const part = `${commit}:${steps}:${filter}`;
    const atHand = (localStorage.getItem("code-at-hand") ?? "").split(" ");
    if (atHand.includes(part)) return;
    const abilities = "ofs-delta no-progress multi_ack_detailed side-band-64k filter agent=nsa/1.0.0";
    const wanted = `${line(`want ${commit} ${abilities}`)}${line(`deepen ${steps}`)}${line(`filter ${filter}`)}`;
    const body = `${wanted}0000${line("done")}`;
    const url = `${server}/git-upload-pack`;
    const headers = {
      "Content-Type": "application/x-git-upload-pack-request",
      Accept: "application/x-git-upload-pack-result",
    };
    const end = new AbortController();
    const response = fetch(url, { method: "POST", headers, body, signal: end.signal });
    const key = `${url} ${body}`;
    answers.responses.set(key, { response, end });
    const noteAtHand = () => {
      try {
        localStorage.setItem("code-at-hand", [part, ...atHand].slice(0, 50).join(" "));
      } catch {} // it is full
    };
    response.then(
      ({ ok }) => ok && setTimeout(() => !answers.responses.has(key) && noteAtHand(), timeToStoreMs),
      () => {}, // whoever takes it asks again
    );
    setTimeout(() => {
      if (!answers.responses.delete(key)) return;
      // Nobody took it, since the device has the files. An answer that nobody reads holds its connection.
      end.abort();
      noteAtHand();
    }, mostPatienceMs);
  };

  let isCodeAskedFor = false;
  for (const relay of indexRelays) {
    const socket = new WebSocket(relay);
    const tags = new Map<number, string[][]>();
    const hear = ([type, , event]: [string, string, { kind: number; pubkey: string; tags: string[][] }]) => {
      if (type === "EOSE" || type === "CLOSED") socket.close();
      if (type !== "EVENT" || event.pubkey !== pubkey) return;
      if (!event.tags.some(([tag, value]) => tag === "d" && value === name)) return;
      answers.events.push({ relay, event });
      answers.onEvent?.({ relay, event });
      tags.set(event.kind, event.tags);
      const [announcement, state] = [tags.get(30617), tags.get(30618)];
      if (!announcement || !state || isCodeAskedFor) return;
      isCodeAskedFor = true;
      askForCode(announcement, state);
    };
    socket.onopen = () => socket.send(JSON.stringify(["REQ", "early", question]));
    socket.onmessage = ({ data }) => {
      try {
        hear(JSON.parse(data));
      } catch {
        socket.close(); // it doesn't speak as relays do
      }
    };
    setTimeout(() => socket.close(), mostPatienceMs);
  }
}
