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
  try {
    // Somebody who is signed in may mean a private repository, whose name no public relay must hear.
    if (localStorage.getItem("active-account") || localStorage.getItem("gitIndexRelays")) return;
  } catch {
    return; // nobody can tell who is signed in
  }
  const [, npub = "", name = "", page = "tree", place = ""] = address;
  const letters = "qpzry9x8gf2tvdw0s3jn54khce6mua7l";
  const bits = [...npub.slice(5, 57)].reduce((n, letter) => n * 32n + BigInt(letters.indexOf(letter)), 0n);
  const pubkey = (bits >> 4n).toString(16).padStart(64, "0");
  const question = { kinds: [30617, 30618], authors: [pubkey], "#d": [decodeURIComponent(name)] };

  const answers: EarlyAnswers = { events: [], responses: new Map() };
  globalThis.earlyAnswers = answers;

  const askForCode = (announcement: string[][], state: string[][]) => {
    const refs = new Map(state.map(([ref = "", commit = ""]) => [ref, commit]));
    const segments = place.split("/").filter(Boolean).map(decodeURIComponent);
    const isId = (text = "") => /^[\da-f]{40}$/.test(text);
    // A commit id, or else the longest beginning that names a branch; without either, the default branch.
    let named = isId(segments[0]) ? 1 : segments.length;
    const find = () =>
      isId(segments[0]) ? segments[0] : refs.get(`refs/heads/${segments.slice(0, named).join("/")}`);
    while (named > 0 && !find()) named--;
    const commit = place ? find() : refs.get((refs.get("HEAD") ?? "").slice("ref: ".length));
    const server = announcement.find(([tag]) => tag === "clone")?.find((url) => url.includes(npub));
    if (!isId(commit) || !server?.startsWith("https:")) return;

    const line = (text: string) => `${(text.length + 5).toString(16).padStart(4, "0")}${text}\n`;
    const depth = segments.length - named + 2;
    const [steps, filter] =
      page === "commit"
        ? [2, "blob:none"]
        : page === "commits"
          ? [15, "tree:0"]
          : [1, `combine:tree:${depth}+blob:${depth === 2 ? "limit=32k" : "none"}`];
    const abilities = "ofs-delta no-progress multi_ack_detailed side-band-64k filter agent=nsa/1.0.0";
    const wanted = `${line(`want ${commit} ${abilities}`)}${line(`deepen ${steps}`)}${line(`filter ${filter}`)}`;
    const body = `${wanted}0000${line("done")}`;
    const url = `${server}/git-upload-pack`;
    const headers = {
      "Content-Type": "application/x-git-upload-pack-request",
      Accept: "application/x-git-upload-pack-result",
    };
    const response = fetch(url, { method: "POST", headers, body });
    response.catch(() => {}); // whoever takes it asks again
    answers.responses.set(`${url} ${body}`, response);
  };

  for (const relay of indexRelays) {
    const socket = new WebSocket(relay);
    const tags = new Map<number, string[][]>();
    socket.onopen = () => socket.send(JSON.stringify(["REQ", "early", question]));
    socket.onmessage = ({ data }) => {
      const [type, , event] = JSON.parse(data);
      if (type !== "EVENT") return socket.close();
      answers.events.push({ relay, event });
      answers.onEvent?.({ relay, event });
      tags.set(event.kind, event.tags);
      const [announcement, state] = [tags.get(30617), tags.get(30618)];
      if (announcement && state && answers.responses.size === 0) askForCode(announcement, state);
    };
  }
  setTimeout(() => new Intl.Collator().compare("a", "b")); // the first one takes browsers some 10 ms
}
