/*
 * Builds a repository of 5,000 issues and 200 pull requests and loads it straight into one relay
 * of the world. The roots are signed first, because comments and closings point at their ids.
 * Callers get the path of the repository and the id of one issue to open.
 */
import type { NostrEvent } from "nostr-tools/pure";
import { person } from "../world/people";
import type { World } from "../world/world";

export const issueCount = 5000;
export const prCount = 200;
const owner = person("ada");
const people = ["ben", "cleo", "dan"].map(person);

/** Issues and pull requests with a comment or two each, and every third of them closed. */
function repositoryEvents(relay: string): NostrEvent[] {
  const coordinate = `30617:${owner.pubkey}:anthill`;
  const roots = Array.from({ length: issueCount + prCount }, (_, i) =>
    (people[i % people.length] ?? owner).sign({
      kind: i < issueCount ? 1621 : 1618,
      created_at: 1_700_000_000 + i * 100,
      content: "What happens, and what should happen. ".repeat(10),
      tags: [
        ["a", coordinate],
        ["subject", `The ant of tunnel ${i} is lost`],
      ],
    }),
  );
  const activity = roots.flatMap((root, i) => {
    const comment = (by: number) =>
      (people[by % people.length] ?? owner).sign({
        kind: 1111,
        created_at: root.created_at + by + 1,
        content: "It came home by itself.",
        tags: [
          ["E", root.id],
          ["e", root.id],
        ],
      });
    const closing = { kind: 1632, created_at: root.created_at + 50, tags: [["e", root.id, "", "root"]] };
    // Root 3 gets two comments and a closing, root 4 one comment and no closing. The first comment
    // is by the root's own author, the second by the next of the three people.
    return [comment(i), ...(i % 2 ? [comment(i + 1)] : []), ...(i % 3 ? [] : [owner.sign(closing)])];
  });
  const announcement = {
    kind: 30617,
    tags: [
      ["d", "anthill"],
      ["relays", relay],
    ],
  };
  return [owner.sign(announcement), ...roots, ...activity];
}

/** Puts a repository of thousands of issues into the world; gives its path in the client. */
export function addAnthill(world: World): { path: string; issueId: string } {
  const relay = world.relay("wss://anthill.example");
  relay.conduct.maxPage = 500;
  const events = repositoryEvents("wss://anthill.example");
  relay.stored.load(events);
  // The announcement stands first, so index 1 is issue 0, which is also one of the closed ones.
  return { path: `/${owner.npub}/anthill.example/anthill`, issueId: events[1]?.id ?? "" };
}
