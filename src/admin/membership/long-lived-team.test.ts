import type { NostrEvent } from "nostr-tools/pure";
import { expect, test } from "vitest";
import { authorisedMembersAt } from "@/events/authority/authority-at-time";
import type { RepositoryView } from "@/events/authority/repository-view";
import { A, announcement, B, C, D, repositoryOf } from "@/events/authority/test-announcements";
import { sampleEvent } from "@/events/sample-event";
import { seededRandom } from "@/lib/seeded-random";
import type { MembershipIntent } from "./membership-intent";
import { preflightMembershipIntent } from "./membership-preflight";
import { invitedOrPresent } from "./own-list";
import { inviting, removing } from "./test-intents";

/** What can be done about this person now, by the lead or by themselves. */
function nextSteps(view: RepositoryView, person: string): readonly [actor: string, MembershipIntent][] {
  if (!invitedOrPresent(view, A).includes(person)) return [[A, inviting(person)]];
  return [
    [A, removing(person)],
    [person, { type: view.confirmedMaintainers.includes(person) ? "leave" : "accept" }],
  ];
}

test("however often people are invited, come, go and are removed, nothing is refused, and the past stays", {
  timeout: 120_000, // it plays twelve long stories
}, () => {
  for (let seed = 1; seed <= 12; seed++) {
    const random = seededRandom(seed);
    const pick = (below: number) => Math.floor(random() * below);
    let events: NostrEvent[] = [announcement(A, "")];
    const history = () => {
      const { roleHistory } = repositoryOf(A, ...events);
      return (until: number) =>
        Array.from({ length: until / 100 }, (_, step) =>
          [...authorisedMembersAt(roleHistory, 50 + step * 100)].sort().join(),
        );
    };
    for (let now = 1000; now < 4000; now += 100) {
      const view = repositoryOf(A, ...events);
      const steps = nextSteps(view, [B, C, D][pick(3)] ?? B);
      const [actor, intent] = steps[pick(steps.length)] ?? steps[0] ?? [A, { type: "leave" }];
      const { template } = preflightMembershipIntent(
        { view, announcements: events, states: [], deletions: [] },
        { actor, intent, now, graspServers: [] },
      );
      const before = history()(now);
      const changed = sampleEvent({ ...template, pubkey: actor });
      events = [...events.filter(({ pubkey }) => pubkey !== actor), changed];
      expect(history()(now), `seed ${seed}, ${now}`).toEqual(before);
    }
  }
});
