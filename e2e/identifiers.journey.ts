import { naddrEncode, noteEncode } from "nostr-tools/nip19";
import { person } from "../world/people";
import { expectAccessible } from "./accessibility";
import type { Journeys } from "./journey";

const ada = person("ada");
const hedgerow = { kind: 30617, pubkey: ada.pubkey, identifier: "hedgerow" };

export const journeys: Journeys = {
  "pasted identifiers lead to the repository that they belong to": async ({ world, visitor }) => {
    const index = world.relay("wss://index.brambleport.example");
    const issue = ada.sign({
      kind: 1621,
      content: "It rains in",
      tags: [
        ["a", `30617:${ada.pubkey}:hedgerow`],
        ["a", `30617:${person("ben").pubkey}:hedgerow`],
        ["subject", "A leak"],
      ],
    });
    const comment = ada.sign({ kind: 1111, content: "Still", tags: [["E", issue.id]] });
    for (const event of [issue, comment]) index.publish(event);

    const page = await visitor();
    await page.goto(`/${naddrEncode(hedgerow)}`);
    await page.getByRole("link", { name: "LICENSE" }).waitFor();
    await page.goto(`/${noteEncode(comment.id)}`);
    await page.waitForURL(
      (url) =>
        /\/hedgerow\/issues\/nevent1\w+$/.test(url.pathname) && url.hash === `#${comment.id.slice(0, 15)}`,
    );
  },

  "the address of a release leads to it in its repository, and one that nobody has says so": async ({
    world,
    visitor,
  }) => {
    const index = world.relay("wss://index.brambleport.example");
    const application = [
      ["d", "lantern"],
      ["name", "Lantern"],
      ["a", `30617:${ada.pubkey}:hedgerow`],
    ];
    const release = [
      ["d", "lantern@1.0"],
      ["i", "lantern"],
      ["version", "1.0"],
      ["c", "main"],
      ["e", "1".repeat(64)],
    ];
    index.publish(ada.sign({ kind: 32267, tags: application }));
    index.publish(ada.sign({ kind: 30063, tags: release }));

    const page = await visitor();
    const address = { kind: 30063, pubkey: ada.pubkey, identifier: "lantern@1.0" };
    await page.goto(`/${naddrEncode(address)}`);
    await page.waitForURL(/\/hedgerow\/releases\/nevent1\w+$/);
    await page.goto(`/${naddrEncode({ ...address, identifier: "lantern@2.0" })}`);
    await page.getByRole("heading", { name: "Event not found on repository relays" }).waitFor();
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
    const note = ada.sign({ kind: 1, content: "Good morning" });
    world.relay("wss://index.brambleport.example").publish(note);
    const page = await visitor();
    await page.goto(`/${noteEncode(note.id)}`);
    await page.getByText("Good morning").waitFor();
    await page.getByRole("link", { name: "View on njump.me" }).waitFor();
    await expectAccessible(page);
    await page.goto(`/${noteEncode("1".repeat(64))}`);
    await page.getByRole("heading", { name: "Event not found on repository relays" }).waitFor();
    await page.goto("/no-such-page");
    await page.getByText("Page not found").waitFor();
    await page.goto(`/${ada.npub}/hedgerow/issues/12`);
    await page.getByRole("heading", { name: "Issue not found" }).waitFor();
  },
};
