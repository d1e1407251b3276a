import type { Filter } from "nostr-tools/filter";
import { naddrEncode, neventEncode, noteEncode } from "nostr-tools/nip19";
import type { NostrEvent } from "nostr-tools/pure";
import { toNevent } from "../src/links/event-reference";
import { person } from "../world/people";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import type { Journeys } from "./journey";

const ada = person("ada");
const hedgerow = { kind: 30617, pubkey: ada.pubkey, identifier: "hedgerow" };

export const journeys: Journeys = {
  "whatever identifier is pasted leads to the page of what it names": async ({ world, visitor }) => {
    const found = (filter: Filter, words: string): NostrEvent => {
      const everywhere = world.relays.flatMap((relay) => relay.stored.query([filter]));
      const event = everywhere.find((event) => JSON.stringify([event.content, event.tags]).includes(words));
      assert(event, `Nothing in the sample says "${words}"`);
      return event;
    };
    const issue = ada.sign({
      kind: 1621,
      content: "It rains in",
      tags: [
        ["a", `30617:${ada.pubkey}:hedgerow`],
        ["a", `30617:${person("ben").pubkey}:hedgerow`],
        ["a", `30617:${person("grace").pubkey}:tidewater`],
        ["subject", "A leak"],
      ],
    });
    const comment = ada.sign({ kind: 1111, content: "Still", tags: [["E", issue.id]] });
    for (const event of [issue, comment]) world.relay("wss://index.brambleport.example").publish(event);
    world.namecoin.register("d/hedges", { nostr: { names: { ada: ada.pubkey } } });
    const [first, second] = ["[PATCH 1/2]", "[PATCH 2/2]"].map((words) => found({ kinds: [1617] }, words));
    const star = found({ kinds: [7], "#k": ["30617"] }, ":hedgerow");
    const release = found({ kinds: [30063], authors: [ada.pubkey] }, "hedgerow@1.1");
    assert(first && second);

    const page = await visitor();
    const profile = page.getByRole("heading", { name: "Ada Quill" });
    const pathEnds = (pattern: RegExp) => page.waitForURL(({ href }) => pattern.test(href));
    const destinations: [string, () => Promise<void>][] = [
      [ada.npub, () => profile.waitFor()],
      [ada.pubkey.toUpperCase(), () => profile.waitFor()],
      ["ada@people.example", () => profile.waitFor()],
      ["ada@hedges.bit", () => profile.waitFor()],
      ["repos?q=hedgerow", () => pathEnds(/\/search\?q=hedgerow$/)], // an address of earlier days
      [naddrEncode(hedgerow), () => page.getByRole("link", { name: "LICENSE" }).waitFor()],
      [
        neventEncode({ id: comment.id }),
        () => pathEnds(new RegExp(`/hedgerow/issues/nevent1\\w+#${comment.id.slice(0, 15)}$`)),
      ],
      [
        neventEncode({ id: second.id, author: second.pubkey }), // only relays of its people have it
        () => pathEnds(new RegExp(`/hedgerow/prs/${toNevent(first.id)}/commit/${toNevent(second.id)}$`)),
      ],
      [
        neventEncode({ id: star.id, author: star.pubkey }),
        () => pathEnds(new RegExp(`/hedgerow\\?stargazer=${star.pubkey}$`)),
      ],
      [
        naddrEncode({ kind: 30063, pubkey: ada.pubkey, identifier: "hedgerow@1.1" }),
        () => pathEnds(new RegExp(`/hedgerow/releases/${toNevent(release.id)}$`)),
      ],
    ];
    for (const [identifier, arrived] of destinations) {
      await page.goto(`/${identifier}`);
      await arrived();
    }
  },

  "a name on the Namecoin chain leads to its holder's repository": async ({ world, visitor }) => {
    world.namecoin.register("d/hedges", { nostr: { names: { ada: ada.pubkey } } });
    const page = await visitor();
    await page.goto("/ada@hedges.bit/hedgerow");
    await page.getByRole("link", { name: "LICENSE" }).waitFor();
    await page.goto("/ada@fences.bit/hedgerow");
    await page.getByRole("heading", { name: "Identity not found" }).waitFor();
  },

  "what leads nowhere says so": async ({ world, visitor }) => {
    const note = ada.sign({ kind: 1, content: `Good morning, nostr:${noteEncode("2".repeat(64))}` });
    world.relay("wss://index.brambleport.example").publish(note);
    const page = await visitor();
    await page.goto(`/${noteEncode(note.id)}`);
    await page.getByText("Good morning").waitFor();
    await page.getByRole("link", { name: "View on njump.me" }).waitFor();
    await page.getByText("Still looking for").waitFor();
    await expectAccessible(page);
    await page.goto(`/${noteEncode("1".repeat(64))}`);
    await page.getByRole("heading", { name: "Event not found on repository relays" }).waitFor();
    await page.goto(`/${naddrEncode({ kind: 30063, pubkey: ada.pubkey, identifier: "lantern@2.0" })}`);
    await page.getByRole("heading", { name: "Event not found on repository relays" }).waitFor();
    await page.goto("/no-such-page");
    await page.getByText("Page not found").waitFor();
    await page.goto(`/${ada.npub}/hedgerow/issues/12`);
    await page.getByRole("heading", { name: "Issue not found" }).waitFor();
  },
};
