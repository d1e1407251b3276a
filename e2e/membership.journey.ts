import type { NostrEvent } from "nostr-tools/pure";
import { person } from "../world/people";
import type { World } from "../world/world";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import type { Journeys } from "./journey";
import { signIn } from "./sign-in";

const ada = person("ada");
const elif = person("elif");
const path = `/${ada.npub}/hedgerow`;

/** The newest announcement that any relay has of this person's copy. */
function announcementOf(world: World, author: typeof ada): NostrEvent | undefined {
  const filter = { kinds: [30617], authors: [author.pubkey], "#d": ["hedgerow"] };
  const events = world.relays.flatMap((relay) => relay.stored.query([filter]));
  return events.sort((a, b) => b.created_at - a.created_at)[0];
}

/** Ada names Elif a maintainer, from another device. */
function invite(world: World): NostrEvent {
  const current = announcementOf(world, ada);
  assert(current);
  const now = Math.floor(Date.now() / 1000);
  const { content, tags } = current;
  const invitation = ada.sign({
    kind: 30617,
    content,
    created_at: now - 60,
    tags: tags.flatMap((tag) => {
      if (tag[0] === "maintainers")
        return [
          ["m", elif.pubkey, `${now - 60}`],
          [...tag, elif.pubkey],
        ];
      return [tag];
    }),
  });
  for (const relay of world.relays)
    if (relay.stored.query([{ ids: [current.id] }]).length > 0) relay.publish(invitation);
  return invitation;
}

export const journeys: Journeys = {
  "somebody accepts an invitation, and the repository's relays and their git servers know": async ({
    world,
    visitor,
  }) => {
    invite(world);
    const page = await visitor({ extension: new ExtensionSigner(elif) });
    await signIn(page);
    await page.goto(path);
    await page.getByText("You’re invited to maintain hedgerow").waitFor();
    await page.getByRole("button", { name: "Accept invitation" }).click();
    await page.getByText("You’re invited to maintain hedgerow").waitFor({ state: "detached" });

    const accepted = announcementOf(world, elif);
    assert(accepted);
    const roles = accepted.tags.filter(([name = ""]) => ["M", "m"].includes(name));
    assert(roles.some(([role, subject]) => role === "M" && subject === ada.pubkey));
    assert(
      roles.some(([role, subject, , end]) => role === "m" && subject === elif.pubkey && end === undefined),
    );
    await page.goto(`${path}/about`);
    await page
      .getByRole("listitem")
      .filter({ has: page.getByRole("link", { name: "Elif" }) })
      .first()
      .waitFor();
  },
};
