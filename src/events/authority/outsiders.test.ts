/*
 * Builds random repositories among six owners, adds announcements and deletions by people whom no
 * member lists, and expects the same page before and after. randomNumbers drives
 * randomAnnouncement, and pageOf reduces the resolved view to what must not change. All draws
 * share one generator, so adding or moving a draw changes every case after it.
 */
import type { NostrEvent } from "nostr-tools/pure";
import { expect, it } from "vitest";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { sampleEvent } from "@/events/sample-event";
import { listedMemberPubkeys } from "./announcement-roles";
import { isAuthorisedAt } from "./authority-at-time";
import { certainLead } from "./lead-maintainer";
import { deletion, repositoryOf } from "./test-announcements";

/** The same numbers in every run. */
function randomNumbers(seed: number) {
  let state = seed;
  return () => {
    // Stays exact: the state is below 2 ** 32, so the product is below 7.2e15, less than 2 ** 53.
    state = (state * 1664525 + 1013904223) % 2 ** 32;
    return state / 2 ** 32;
  };
}

const everybody = [..."0123456789abcdef"].map((digit) => digit.repeat(64));
/**
 * The digits 5 to a: in text order there are other keys on both sides of the owners.
 */
const owners = everybody.slice(5, 11);
const [owner = ""] = owners;

/** Role tags of all kinds, or a list from before there were any. */
function randomAnnouncement(random: () => number, author: string, named: readonly string[], lead?: string) {
  const some = (share: number) => named.filter((pubkey) => pubkey !== author && random() < share);
  const role = () => (random() < 0.75 ? "m" : "o");
  // The slice starts at 0, 1 or 2, which leaves three times, two, or "300" alone.
  const times = () => (random() < 0.65 ? [] : ["100", "200", "300"].slice(Math.floor(random() * 3)));
  const roles =
    random() < 0.3
      ? [["maintainers", author, ...some(0.4)]]
      : [[role(), author, ...times()], ...some(0.4).map((pubkey) => [role(), pubkey, ...times()])];
  return sampleEvent({
    kind: REPO_ANNOUNCEMENT_KIND,
    pubkey: author,
    created_at: 1000 + Math.floor(random() * 100),
    tags: [
      ["d", "docs"],
      ["name", `as ${author.slice(0, 1)} calls it`],
      ...(random() < 0.3 ? [["private", "true"]] : []),
      ...(lead && random() < 0.8 ? [["M", lead]] : []),
      ...roles,
    ],
  });
}

function pageOf(events: NostrEvent[]) {
  const { roleHistory, leadResolution, ...repo } = repositoryOf(owner, ...events);
  return {
    maintainers: repo.confirmedMaintainers,
    mayAct: everybody.filter((pubkey) => isAuthorisedAt(roleHistory, pubkey, 5000)),
    lead: certainLead(leadResolution),
    name: repo.name,
    isPrivate: repo.isPrivate,
  };
}

it("whatever people write whom no member lists, the repository stays as it is", () => {
  const random = randomNumbers(7);
  const pick = <Value>(values: readonly Value[]) => values[Math.floor(random() * values.length)];
  for (let round = 0; round < 600; round++) {
    const lead = random() < 0.6 ? owner : undefined;
    const own = owners.map((author) => randomAnnouncement(random, author, owners, lead));
    const before = pageOf(own);
    const insiders = own.filter(({ pubkey }) =>
      [owner, ...before.maintainers, ...before.mayAct].includes(pubkey),
    );
    // Whoever an insider lists is no outsider, even without having accepted.
    const listed = new Set([owner, ...insiders.flatMap((event) => listedMemberPubkeys(event))]);

    const outsiders = everybody.filter((pubkey) => !listed.has(pubkey));
    // This date is far beyond the owners' 1000 to 1099, so these announcements would win wherever
    // the newest counts. The deletions name coordinates and ids of owners, not of their own
    // author.
    const written = outsiders.flatMap((author) => [
      { ...randomAnnouncement(random, author, everybody, pick(everybody)), created_at: 4_000_000_000 },
      deletion(author, 5000, ["a", `30617:${pick(owners)}:docs`], ["e", pick(own)?.id ?? ""]),
    ]);
    // Owners whom no insider lists lose their first announcement here and write a new one as
    // outsiders. The page before was made with the first, so neither may matter.
    const others = own.filter(({ pubkey }) => listed.has(pubkey));
    // The round stands on both sides, so a failure shows which one it was.
    expect({ round, ...pageOf([...others, ...written]) }).toEqual({ round, ...before });
  }
});
