/*
 * Plays a handover of the lead from A to B, and asks between the steps what B has missed. `copies`
 * holds the newest announcement of each signer, and `write` replaces it. Both `follow` and
 * `change` build on it, so the order of the calls matters.
 */
import type { NostrEvent } from "nostr-tools/pure";
import { expect, test } from "vitest";
import { listedMaintainerPubkeys } from "@/events/authority/announcement-roles";
import { A, announcement, B, C, D, repositoryOf } from "@/events/authority/test-announcements";
import { sampleEvent } from "@/events/sample-event";
import { missedChanges, predecessorsOf, successorsOf } from "./lead-handover";
import { recordsUnderLead } from "./records-under-lead";
import { buildChangedRosterTags, type RosterChange } from "./roster-role-tags";

// The second case signs at 45, before B's copy of 50. It still counts, as `missedChanges` reaches
// back MOST_CLOCK_LEAD_SECONDS before that copy.
test.each([
  ["", 60],
  [", by a clock that is behind", 45],
])(
  "the new lead learns whom the former one invited and removed until they followed%s, and only of that",
  (_, changedAt) => {
    const copies = new Map(
      [A, B, C].map((each) => [each, announcement(each, "M A 10 | m B 10 | m C 10", 10)]),
    );
    const copyOf = (pubkey: string) => repositoryOf(pubkey, ...copies.values());
    const write = (pubkey: string, time: number, roles: (own: NostrEvent) => string[][]) => {
      const own = copies.get(pubkey) ?? announcement(pubkey, "");
      const next = sampleEvent({ ...own, created_at: time, tags: [["d", "docs"], ...roles(own)] });
      // Read from the new role tags, so that both name the same people.
      const listed = ["maintainers", ...listedMaintainerPubkeys(next)];
      copies.set(pubkey, { ...next, tags: [...next.tags, listed] });
    };
    const follow = (pubkey: string, lead: string, time: number) =>
      write(pubkey, time, (own) => recordsUnderLead(own, lead, copyOf(pubkey), time));
    const change = (pubkey: string, time: number, roster: RosterChange) =>
      write(pubkey, time, (own) =>
        buildChangedRosterTags(own, roster, { view: copyOf(pubkey), announcements: [], deletions: [] }, time),
      );
    const missed = { addPubkeys: [D], removePubkeys: [C] };

    follow(B, B, 50);
    expect([successorsOf(copyOf(A), A), successorsOf(copyOf(B), B)]).toEqual([[B], []]);
    expect([predecessorsOf(copyOf(A), A), predecessorsOf(copyOf(B), B)]).toEqual([[], [A]]);
    expect([missedChanges(copyOf(A)), missedChanges(copyOf(B))]).toEqual([[], []]);
    change(A, changedAt, missed);
    follow(A, B, 70);
    expect(missedChanges(copyOf(B))).toEqual([{ by: A, ...missed }]);
    change(B, 80, missed);
    expect(missedChanges(copyOf(B))).toEqual([]);
    // B decides the opposite of A: 90 is later than A's 60 or 45, so A's word doesn't come up
    // again.
    change(B, 90, { addPubkeys: [C], removePubkeys: [D] });
    expect(missedChanges(copyOf(B))).toEqual([]);
  },
);

test("a maintainer who claims to have led for longer changes nothing for the lead", () => {
  // B claims the lead since 5, before A's 10. But A's own list gives the role M to nobody except
  // A, so B is no predecessor, and D isn't offered.
  const repo = repositoryOf(
    A,
    announcement(A, "M A 10 | m B 10", 10),
    announcement(B, "M B 5 | m A 5 | m D 60", 60),
  );
  expect([repo.confirmedMaintainers, repo.leadResolution.leadMaintainer]).toEqual([[A, B], A]);
  expect(missedChanges(repo)).toEqual([]);
});
