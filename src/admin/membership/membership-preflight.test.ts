import { npubEncode } from "nostr-tools/nip19";
import type { NostrEvent } from "nostr-tools/pure";
import { assert, describe, expect, it, test } from "vitest";
import { maintainersProjection } from "@/events/authority/announcement-roles";
import { authorisedMembersAt } from "@/events/authority/authority-at-time";
import { RepositoryMembershipMutationRefusal } from "@/events/authority/membership-refusal";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { textsWithout } from "@/events/authority/speaking-announcement";
import { canLeadOwnAgain } from "@/events/authority/succession";
import {
  A,
  B,
  announcement as bareAnnouncement,
  C,
  D,
  deletion,
  E,
  F,
  repositoryOf,
  signedMain,
} from "@/events/authority/test-announcements";
import { getRepoName } from "@/events/repository/announcement";
import { refsBeforeJoining, withTextsBeforeJoining } from "@/events/repository/before-joining";
import { sampleEvent } from "@/events/sample-event";
import type { MembershipIntent } from "./membership-intent";
import { matchesMembershipExpectation } from "./membership-outcome";
import { type MembershipPlan, preflightMembershipIntent } from "./membership-preflight";
import { copyToChange } from "./own-list";
import { recordsUnderLead } from "./records-under-lead";
import { branchesToSign } from "./take-over-branches";
import { inviting, removing } from "./test-intents";

const nameOf = (text: string) => (/^([a-f])\1{63}$/.test(text) ? text.charAt(0).toUpperCase() : text);
const roleTagsOf = ({ tags }: { tags: readonly string[][] }) =>
  tags
    .filter(([name = ""]) => ["M", "m", "o", "maintainers"].includes(name))
    .map((tag) => tag.map(nameOf).join(" "))
    .join(" | ");

/** An announcement as this client writes them, with its list for readers that know no roles. */
function announcement(author: string, tags: string, created_at?: number): NostrEvent {
  const event = bareAnnouncement(author, tags, created_at);
  if (tags && !tags.includes("maintainers"))
    event.tags.push(["maintainers", ...maintainersProjection(event.tags)]);
  return event;
}

/** The announcements of one repository, as its relays hold them. */
class Announcements {
  constructor(
    public events: NostrEvent[],
    private readonly states: readonly NostrEvent[] = [],
  ) {}

  plan(actor: string, intent: MembershipIntent, now: number, selected = A): MembershipPlan {
    return preflightMembershipIntent(
      {
        view: repositoryOf(selected, ...this.events),
        announcements: this.events,
        states: this.states,
        deletions: [],
      },
      { actor, intent, now, graspServers: [] },
    );
  }

  change(actor: string, intent: MembershipIntent, now: number, selected = A): string {
    const plan = this.plan(actor, intent, now, selected);
    const replacement = sampleEvent({ ...plan.template, pubkey: actor });
    this.events = [...this.events.filter(({ pubkey }) => pubkey !== actor), replacement];
    expect(matchesMembershipExpectation(plan.expectation, repositoryOf(selected, ...this.events))).toBe(true);
    return roleTagsOf(replacement);
  }
}

test("a change is judged where it is made: in the person's own copy, or that of the lead whom they join", () => {
  const repository = new Announcements([
    announcement(A, "maintainers A B C"),
    announcement(B, "M B | m A | m C | m E 2000"),
    announcement(C, "M C | m A | m B | m D 3000"),
    announcement(E, "M B 2500 | m E 2500"),
  ]);
  const accept = { type: "accept" } as const;
  const copy = copyToChange(repositoryOf(A, ...repository.events), D, accept);
  expect(repository.change(D, accept, 5000, copy.selectedMaintainer)).toContain("M C 5000 | m D 5000");
});

test("whoever accepts keeps their copy where it was: it may have branches that are nowhere else", () => {
  const clone = ["clone", `https://own.example/${npubEncode(B)}/docs.git`];
  const own = announcement(B, `M B | ${clone.join(" ")}`);
  const { template } = new Announcements([announcement(A, "M A | m B"), own]).plan(
    B,
    { type: "accept" },
    5000,
  );
  expect(template.tags).toContainEqual(clone);
});

test.each([
  ["", "M B"],
  [" by an old list", "maintainers B"],
  [" by an old list of people who never answered", "maintainers B D"],
])(
  "whoever joins with a repository that they led%s can have it back as it was, also when they join twice",
  (_, list) => {
    const states = [signedMain(A, "of A", 1500), signedMain(B, "own", 900)];
    const repository = new Announcements(
      [announcement(A, "M A | m B"), announcement(B, `${list} | name kettle | u upstream`)],
      states,
    );
    repository.change(B, { type: "accept" }, 2000);
    repository.change(B, { type: "leave" }, 3000);
    expect(canLeadOwnAgain(repositoryOf(B, ...repository.events))).toBe(true);
    repository.change(A, removing(B), 4000);
    repository.change(A, inviting(B), 5000);
    repository.change(B, { type: "accept" }, 6000);
    const [own] = repository.events.filter(({ pubkey }) => pubkey === B);
    assert(own);
    expect(getRepoName(own)).toBe("docs");
    expect(getRepoName(withTextsBeforeJoining(own))).toBe("kettle");
    expect(withTextsBeforeJoining(own).tags).toContainEqual(["u", "upstream"]);
    expect(refsBeforeJoining(own)).toEqual([["refs/heads/main", "own"]]);
  },
);

test("who has left one lead accepts the invitation of another, though the first one still lists them", () => {
  const view = repositoryOf(
    A,
    announcement(A, "maintainers A B C"),
    announcement(B, "M B | m A | m C | m E 3000 3000 3000"),
    announcement(C, "M C | m A | m B | m E 1000"),
    announcement(E, "M C 1000 | m E 1000 2000"),
  );
  expect(copyToChange(view, E, { type: "accept" }).selectedMaintainer).toBe(B);
});

test("whose list is from before there were roles names the lead when they take somebody off it", () => {
  const repository = new Announcements([
    announcement(A, "maintainers A B C"),
    announcement(B, "M B | m A 0 4000 | m C | m E 2000"),
    announcement(C, "maintainers C A"),
    announcement(E, "M B 2500 | m E 2500"),
  ]);
  repository.change(C, removing(A), 5000, C);
  expect(repositoryOf(C, ...repository.events).confirmedMaintainers).toEqual([B, C, E]);
});

test("a moderator of another repository joins by naming the lead first, then accepts", () => {
  const repository = new Announcements([
    announcement(A, "M A | m D 10 20 30"),
    announcement(B, "M B | o D"),
    announcement(D, "M B | o D"),
  ]);
  const accept = () => repository.change(D, { type: "accept" }, 5000);
  expect(accept).toThrow(new RegExp(`moderate .* with ${B}.* choose ${A} as the lead .* then accept`));
  repository.events = repository.events.map((own) => {
    if (own.pubkey !== D) return own;
    const tags = recordsUnderLead(own, A, repositoryOf(A, ...repository.events), 4000);
    return sampleEvent({ ...own, tags: [["d", "docs"], ...tags, ["maintainers", A]] });
  });
  expect(accept()).toContain("m D 5000");
  expect(maintainersOf(repository.events)).toBe("AD");
});

const maintainersOf = (events: NostrEvent[]) =>
  resolveRepositoryView(events, A, "docs")?.confirmedMaintainers.map(nameOf).join("");

test("five people accept one by one, while one of them is removed and one leaves", () => {
  const repository = new Announcements([announcement(A, "")]);
  for (const [position, invitee] of [B, C, D, E, F].entries()) {
    const now = 10_000 * (position + 1);
    repository.change(A, inviting(invitee), now);
    repository.change(invitee, { type: "accept" }, now + 100);
    if (invitee === C) repository.change(A, removing(B), now + 200);
    if (invitee === D) repository.change(C, { type: "leave" }, now + 200);
  }
  expect(maintainersOf(repository.events)).toBe("ADEF");
});

test("a repository keeps what its newest announcement calls it, whoever changes its members next", () => {
  const repository = new Announcements([
    announcement(A, "M A | m B 100 | name Old | t old | colour green", 1000),
    announcement(B, "M A 100 | m B 100 | name New | description Better | web https://new.example", 2000),
  ]);
  const texts = () => {
    const { name, description, webUrls, labels } = repositoryOf(A, ...repository.events);
    return { name, description, webUrls, labels };
  };
  const before = texts();
  expect(before).toEqual({
    name: "New",
    description: "Better",
    webUrls: ["https://new.example"],
    labels: [],
  });
  const nameWithoutB = () => textsWithout(B, repositoryOf(A, ...repository.events))?.name;
  expect(nameWithoutB()).toBe("Old");
  repository.change(A, inviting(C), 3000);
  expect(nameWithoutB()).toBe("New");
  expect(texts()).toEqual(before);
  repository.change(C, { type: "accept" }, 4000);
  expect(texts()).toEqual(before);
  expect(repository.events.find(({ pubkey }) => pubkey === A)?.tags).toContainEqual(["colour", "green"]);
});

test("whoever accepts takes no role from people whom colleagues brought in", () => {
  const repository = new Announcements([
    announcement(A, "M A | m D 10000 | m B 90000"),
    announcement(C, "M D 20000 | m C 20000"),
    announcement(D, "M A 10000 | m D 10000 | m C 20000"),
  ]);
  const membersAt = (time: number) =>
    [...authorisedMembersAt(repositoryOf(A, ...repository.events).roleHistory, time)]
      .map(nameOf)
      .sort()
      .join("");
  expect(membersAt(50_000)).toBe("ACD");
  repository.change(B, { type: "accept" }, 100_000);
  expect([50_000, 110_000].map(membersAt)).toEqual(["ACD", "ABCD"]);
});

describe("what each change writes", () => {
  it.each<[string, NostrEvent[], string, MembershipIntent, expected: string]>([
    [
      "the first invitation makes its sender the lead",
      [announcement(A, "")],
      A,
      inviting(B),
      "M A | m B 5000 | maintainers A B",
    ],
    [
      "a removal ends the role",
      [announcement(A, "M A | m B | o D 10"), announcement(B, "M A | m B")],
      A,
      removing(B),
      "M A | m B 0 5000 | o D 10 | maintainers A",
    ],
    [
      "an invitation to somebody removed earlier",
      [announcement(A, "M A | m B 10 20")],
      A,
      inviting(B),
      "M A | m B 10 20 5000 | maintainers A B",
    ],
    [
      "an acceptance leaves others' roles to their own records",
      [announcement(A, "M A | m B 10 | m C 20"), announcement(C, "M A 30 | m C 30 | m B 10 defer")],
      B,
      { type: "accept" },
      "m C 20 defer | M A 5000 | m B 5000 | maintainers A B",
    ],
    [
      "a moderator begins to maintain",
      [announcement(A, "M A | o B 10 | m B 20 20 20"), announcement(B, "M A 10 | o B 10")],
      B,
      { type: "accept" },
      "M A 10 | m B 5000 | o B 10 | maintainers A B",
    ],
    [
      "somebody accepts whose old announcement merely lists people of another team",
      [announcement(A, "M A | m B 10"), announcement(B, "maintainers B D")],
      B,
      { type: "accept" },
      "M B 0 5000 | M A 5000 | m B 5000 | m D 0 5000 | maintainers A B",
    ],
    [
      "somebody accepts who has a repository of their own",
      [announcement(A, "M A | m B 10"), announcement(B, "M B | m D 20")],
      B,
      { type: "accept" },
      "M B 0 5000 | M A 5000 | m B 5000 | m D 20 5000 | maintainers A B",
    ],
    [
      "somebody accepts who had followed somebody else meanwhile",
      [
        announcement(A, "M A | m B 20 | m C 50"),
        announcement(C, "M C | m B 1000 4000"),
        announcement(B, "M C 40 | m B 40"),
      ],
      B,
      { type: "accept" },
      "M C 40 5000 | M A 5000 | m B 40 | maintainers A B",
    ],
    [
      "somebody accepts late who had followed the lead of another repository until now",
      [
        announcement(A, "M A | m B 1000"),
        announcement(C, "M C | m B 40 4000"),
        announcement(B, "M C 40 | m B 40"),
      ],
      B,
      { type: "accept" },
      "M C 40 5000 | M A 5000 | m B 40 | maintainers A B",
    ],
    [
      "an invitation to somebody who left, and whom only a colleague had listed",
      [
        announcement(A, "M A | m C 10"),
        announcement(C, "M A 10 | m C 10 | m B 20 30"),
        announcement(B, "M A 20 | m B 20 30"),
      ],
      A,
      inviting(B),
      "M A | m C 10 | m B 20 30 5000 | maintainers A C B",
    ],
    [
      "an invitation to somebody with a repository of their own",
      [announcement(A, "M A"), announcement(B, "M B")],
      A,
      inviting(B),
      "M A | m B 5000 | maintainers A B",
    ],
    [
      "an invitation to somebody who has gone back to their own repository, and is still listed",
      [announcement(A, "M A | m B 10"), announcement(B, "M B | M A 10 20 | m B 10 20")],
      A,
      inviting(B),
      "M A | m B 10 5000 5000 | maintainers A B",
    ],
    [
      "an acceptance that ends an own role left in defer",
      [announcement(A, "M A | m B 10"), announcement(B, "M A 10 | m B 10 defer")],
      B,
      { type: "accept" },
      "M A 10 | m B 10 5000 5000 | maintainers A B",
    ],
    [
      "a departure",
      [announcement(A, "M A | m B"), announcement(B, "M A 10 | m B 10")],
      B,
      { type: "leave" },
      "M A 10 | m B 10 5000 | maintainers A",
    ],
    [
      "an own role that ended in defer, continued",
      [announcement(A, "M A | m B"), announcement(B, "M A 10 | m B 10 defer")],
      B,
      { type: "repair-self-defer", role: "m", repair: { action: "continue" } },
      "M A 10 | m B 10 | maintainers A B",
    ],
  ])("%s", (_name, events, actor, intent, expected) => {
    expect(new Announcements(events).change(actor, intent, 5000)).toBe(expected);
  });
});

const crowd = Array.from({ length: 70 }, (_, number) => `${number}`.padStart(64, "0"));

describe("whatever others announce, the lead can remove one of them and invite others", () => {
  const team = announcement(A, "M A | m B 10 | m C 10");
  const member = (author: string, ...listed: string[]) =>
    announcement(author, ["M A 10", `m ${author} 10`, ...listed.map((other) => `m ${other} 10`)].join(" | "));
  it.each<[string, NostrEvent[], after: string]>([
    ["B names a key that nobody holds", [team, member(B, D), member(C)], "AC"],
    ["B has brought in a second key", [team, member(B, D), announcement(D, "m B | m D"), member(C)], "AC"],
    ["a colleague lists B too", [team, member(B, C), member(C, B)], "ABC"],
    ["B names a crowd", [team, member(B, ...crowd), member(C)], "AC"],
  ])("%s", (_name, events, after) => {
    const repository = new Announcements(events);
    repository.change(A, inviting(E), 4000);
    expect(repositoryOf(A, ...repository.events).invitedMaintainers).toContain(E);
    repository.change(A, removing(B), 5000);
    expect(maintainersOf(repository.events)).toBe(after);
    if (!after.includes("B")) return;
    // The colleague follows, and everybody else is still there.
    repository.change(C, removing(B), 6000);
    expect(maintainersOf(repository.events)).toBe("AC");
  });
});

test("who left or was removed comes back, and nobody's past changes", () => {
  const repository = new Announcements([announcement(A, "")]);
  for (const [position, person] of [B, C].entries()) {
    repository.change(A, inviting(person), 1000 + position * 200);
    repository.change(person, { type: "accept" }, 1100 + position * 200);
  }
  const membersAt = (time: number) =>
    [...authorisedMembersAt(repositoryOf(A, ...repository.events).roleHistory, time)]
      .map(nameOf)
      .sort()
      .join("");
  const past = () => [1050, 1150, 1350, 2050, 2550, 3500].map(membersAt);

  repository.change(B, { type: "leave" }, 2000);
  repository.change(A, removing(C), 2500);
  const before = past();
  expect(before).toEqual(["A", "AB", "ABC", "AC", "A", "A"]);
  repository.change(A, { type: "update-roster", addPubkeys: [B, C], removePubkeys: [] }, 4000);
  // C never laid the role down.
  expect(repositoryOf(A, ...repository.events)).toMatchObject({
    confirmedMaintainers: [A, C],
    invitedMaintainers: [B],
  });
  repository.change(B, { type: "accept" }, 5000);
  expect(maintainersOf(repository.events)).toBe("ABC");
  expect([...past(), membersAt(6000)]).toEqual([...before, "ABC"]);
});

test("somebody who left another lead's team, or deleted their copy, is invited like anybody else", () => {
  const events = [announcement(A, "M A"), announcement(B, "M D 10 20 | m B 10 20"), announcement(C, "")];
  const plan = preflightMembershipIntent(
    {
      view: repositoryOf(A, ...events),
      announcements: events.slice(0, 2),
      states: [],
      deletions: [deletion(C, 5200, ["a", `30617:${C}:docs`])], // on a fast clock
    },
    {
      actor: A,
      intent: { type: "update-roster", addPubkeys: [B, C], removePubkeys: [] },
      now: 5000,
      graspServers: [],
    },
  );
  expect(plan.expectation.expectedInvitations).toEqual([B, C]);
});

test("whoever came back once and then deletes their copy isn't invited before somebody invites them again", () => {
  const deletionOfB = deletion(B, 600, ["a", `30617:${B}:docs`]); // on a fast clock
  const lead = announcement(A, "M A | m B 100 200 300", 1000);
  const view = repositoryOf(A, lead, announcement(B, "M A 100 | m B 100 200 300", 300), deletionOfB);
  expect(view.invitedMaintainers).toEqual([]);
  const plan = preflightMembershipIntent(
    { view, announcements: [lead], states: [], deletions: [deletionOfB] },
    { actor: A, intent: inviting(B), now: 500, graspServers: [] },
  );
  expect(plan.expectation.expectedInvitations).toEqual([B]);
});

test("a new lead takes onto their own list whom a former lead brought in, who lose nothing by it", () => {
  const repository = new Announcements([
    announcement(A, "M A 0 1000 | M B 1000 | m A 1000 | m B 150 | m C 180", 1000),
    announcement(B, "M A 150 1000 | M B 1000 | m A 1000 | m B 150 | m C 180 defer", 1000),
    announcement(C, "M A 180 | m C 180"),
  ]);
  repository.change(B, inviting(C), 2000, B);
  const { confirmedMaintainers, roleHistory } = repositoryOf(B, ...repository.events);
  expect(confirmedMaintainers).toContain(C);
  expect([500, 1500, 2500].map((time) => authorisedMembersAt(roleHistory, time).has(C))).toEqual([
    true,
    true,
    true,
  ]);
});

test("whom the next lead invites before the former one has followed stays when that one is removed", () => {
  const repository = new Announcements([
    announcement(A, "M A | m B 100"),
    announcement(B, "M A 0 500 | M B 500 | m B 100 500 | m A 500"),
  ]);
  repository.change(B, inviting(C), 1000, B);
  expect(repository.change(C, { type: "accept" }, 2000)).toContain("M B 2000 | m C 2000");
  repository.change(B, removing(A), 3000, B);
  expect(repositoryOf(B, ...repository.events).confirmedMaintainers.map(nameOf)).toEqual(["B", "C"]);
});

test("whoever accepts the invitation of a colleague who carries on what the lead deleted keeps their past", () => {
  const repository = new Announcements([
    announcement(B, "M B 150 | m C 180 | m A 150 900"),
    announcement(C, "M A 180 | m C 180"),
  ]);
  const change = repository.change(C, { type: "accept" }, 2000, B);
  expect(change).toBe("M A 180 2000 | M B 2000 | m C 180 | maintainers B C");
  const { roleHistory } = repositoryOf(B, ...repository.events);
  expect([...authorisedMembersAt(roleHistory, 500)].map(nameOf)).toEqual(["B", "C"]);
});

test("colleagues who were here before whoever carries a repository on accept, and keep their past", () => {
  const repository = new Announcements([
    announcement(B, "M B 3000 | m C 1000 | m D 1100 | m A 3000 4000"),
    announcement(C, "M A 1000 | m C 1000"),
    announcement(D, "M A 1100 | m D 1100"),
  ]);
  for (const colleague of [C, D]) repository.change(colleague, { type: "accept" }, 5000, B);
  const { roleHistory } = repositoryOf(B, ...repository.events);
  expect([...authorisedMembersAt(roleHistory, 2000)].map(nameOf)).toEqual(["C", "D"]);
});

test("the branches stay where they are, whoever joins or goes", () => {
  const signed = (pubkey: string, created_at: number, commit = pubkey) =>
    signedMain(pubkey, commit, created_at);
  const plan = (
    actor: string,
    intent: MembershipIntent,
    announcements: NostrEvent[],
    ...states: NostrEvent[]
  ) => {
    const plan = preflightMembershipIntent(
      { view: repositoryOf(A, ...announcements), announcements, states, deletions: [] },
      { actor, intent, now: 5000, graspServers: [] },
    );
    return { ...plan, toSign: branchesToSign(plan) };
  };
  const back = [announcement(A, "M A | m B 10 20 30"), announcement(B, "M A 10 | m B 10 20")];
  const accept = { type: "accept" } as const;
  const ofTeam = signed(A, 900);
  const ofOwn = signed(B, 950);
  expect(plan(B, accept, back, ofTeam, ofOwn).toSign).toMatchObject({ state: ofTeam, rival: ofOwn });
  expect(plan(B, accept, back, signed(A, 900), signed(B, 15)).expectation.expectedMaintainers).toEqual([
    A,
    B,
  ]);

  const team = [announcement(A, "M A | m B 10 | m C 10"), announcement(B, "M A 10 | m B 10")];
  const remove = removing(B);
  const states = [signed(A, 900), signed(B, 950)];
  const others = [...team, announcement(C, "M A 10 | m C 10")];
  expect(plan(A, remove, others, ...states).toSign?.state).toEqual(states[1]); // A signs the same first
  expect(plan(A, remove, others, signed(B, 900), signed(A, 950)).toSign).toBeUndefined();
  const leave = { type: "leave" } as const;
  expect(() => plan(B, leave, others, ...states)).toThrow(/would go back to an older state/);
  expect(plan(B, leave, others, signed(A, 900, "1"), signed(B, 950, "1")).toSign).toBeUndefined();
  const listing = announcement(C, "M A 10 | m C 10 | m B 10");
  expect(plan(A, remove, [...team, listing], ...states).expectation.expectedMaintainers).toEqual([A, B, C]);
});

test("the lead invites somebody back whose own list is from before there were roles, whatever branches they go by", () => {
  const announcements = [
    announcement(A, "maintainers A B C"),
    announcement(B, "M B | m C | m E 2000 | m A 0 3000"),
    announcement(C, "maintainers C A"),
    announcement(E, "M B 2500 | m E 2500"),
  ];
  const states = [B, C].map((pubkey, age) =>
    sampleEvent({ kind: 30618, pubkey, created_at: 900 + age, tags: [["d", "docs"]] }),
  );
  const { expectation } = preflightMembershipIntent(
    { view: repositoryOf(B, ...announcements), announcements, states, deletions: [] },
    { actor: B, intent: inviting(A), now: 5000, graspServers: [] },
  );
  expect(expectation.expectedLead).toBe(B);
});

describe("the lead can remove whoever", () => {
  const lead = announcement(A, "M A | m B");
  const ofRoot = (event: NostrEvent, commit: string) => {
    event.tags.push(["r", commit, "euc"]);
    return event;
  };
  it.each<[string, NostrEvent[], states?: NostrEvent[]]>([
    ["has records that can't be read", [lead, announcement(B, "M A | m B | m C 1 2 x")]],
    ["has another repository of that name", [lead, announcement(B, "M B")]],
    [
      "names another first commit",
      [ofRoot(announcement(A, "M A | m B"), "1"), ofRoot(announcement(B, "M A | m B"), "2")],
    ],
    [
      "signs branches without having accepted",
      [lead],
      [sampleEvent({ kind: 30618, pubkey: B, tags: [["d", "docs"]] })],
    ],
    [
      "signed branches that somebody else has signed since",
      [lead, announcement(B, "M A | m B")],
      [A, B].map((pubkey, age) =>
        sampleEvent({ kind: 30618, pubkey, created_at: 900 - age, tags: [["d", "docs"]] }),
      ),
    ],
  ])("%s", (_name, announcements, states = []) => {
    const { expectation } = preflightMembershipIntent(
      { view: repositoryOf(A, ...announcements), announcements, states, deletions: [] },
      { actor: A, intent: removing(B), now: 5000, graspServers: [] },
    );
    expect(expectation).toMatchObject({ expectedMaintainers: [A], expectedInvitations: [] });
  });
});

describe("refusals, before anything is signed", () => {
  const lead = announcement(A, "M A | m B | m C 10");
  const member = announcement(B, "M A | m B");
  it.each<[string, NostrEvent[], string, MembershipIntent, code: string]>([
    ["a stranger", [lead], D, inviting(E), "membership_side_effect"],
    ["a maintainer who isn't the lead", [lead, member], B, inviting(D), "unsupported_lead_transition"],
    [
      "somebody twice",
      [lead],
      A,
      { type: "update-roster", addPubkeys: [D, D], removePubkeys: [] },
      "membership_side_effect",
    ],
    ["somebody invited already", [lead], A, inviting(C), "membership_side_effect"],
    ["the lead leaves", [lead, member], A, { type: "leave" }, "unsupported_lead_transition"],
    ["nobody invited this person", [lead], D, { type: "accept" }, "membership_side_effect"],
    [
      "the lead of another team of that name",
      [lead, announcement(C, "M C | m D"), announcement(D, "M C | m D")],
      C,
      { type: "accept" },
      "unsupported_existing_announcement",
    ],
    [
      "somebody whose own list would bring in others",
      [
        announcement(A, "M A | m B 10 20"),
        announcement(B, "M A | m B 10 | m C"),
        announcement(C, "m B | m C"),
      ],
      A,
      inviting(B),
      "membership_side_effect",
    ],
    [
      "a departure that would take another's role",
      [announcement(A, "M A | m B"), announcement(B, "M A | m B | m C"), announcement(C, "m B | m C")],
      B,
      { type: "leave" },
      "membership_side_effect",
    ],
    [
      "a departure that would take the role of somebody invited anew, whom the lead had removed before",
      [
        announcement(A, "M A | m B | m C 0 100"),
        announcement(B, "M A | m B | m C 0 100 200"),
        announcement(C, "M A | m C"),
      ],
      B,
      { type: "leave" },
      "membership_side_effect",
    ],
    [
      "a departure that would leave another a moderator",
      [
        announcement(A, "M A | m B | o C"),
        announcement(B, "M A | m B | m C"),
        announcement(C, "M A | m C | o C"),
      ],
      B,
      { type: "leave" },
      "membership_side_effect",
    ],
    [
      "a maintainer who takes off their list whom the lead lists",
      [announcement(A, "M A | m B | m C"), announcement(B, "M A | m B | m C"), announcement(C, "M A | m C")],
      B,
      removing(C),
      "unsupported_lead_transition",
    ],
    ["a record that can't be read", [announcement(A, "M A | m B 1 2 x")], A, inviting(C), "history_conflict"],
  ])("%s", (_name, events, actor, intent, code) => {
    let refusal: unknown;
    try {
      new Announcements(events).plan(actor, intent, 5000);
    } catch (error) {
      refusal = error;
    }
    expect(refusal).toBeInstanceOf(RepositoryMembershipMutationRefusal);
    expect(refusal).toMatchObject({ code });
  });
});

test("somebody whose clock runs behind accepts at the time of the invitation", () => {
  const repository = new Announcements([announcement(A, "")]);
  repository.change(A, inviting(B), 5000);
  expect(repository.change(B, { type: "accept" }, 4900)).toBe("M A 5000 | m B 5000 | maintainers A B");
});

test.each([
  ["the lead takes somebody back at once", A, "M A 10 | m B 10 | m C 10 20", inviting(C), [B, C, A]],
  ["somebody accepts", C, "M A 10 | m B 10 | m C 10 20 40", { type: "accept" }, [B, C, A]],
  ["two others have signed since", C, "M A 10 | m B 10 | m C 10 20 40", { type: "accept" }, [B, A, C]],
] as const)("branches that somebody signed while away never count: %s", (_, actor, lead, intent, signers) => {
  const announcements = [
    announcement(A, lead),
    announcement(B, "M A 10 | m B 10"),
    announcement(C, actor === C ? "M A 10 | m C 10 20" : "M A 10 | m C 10"),
  ];
  const states = signers.map((pubkey, age) =>
    sampleEvent({ kind: 30618, pubkey, created_at: 900 - age, tags: [["d", "docs"]] }),
  );
  const situation = { view: repositoryOf(A, ...announcements), announcements, states, deletions: [] };
  const plan = preflightMembershipIntent(situation, { actor, intent, now: 5000, graspServers: [] });
  expect(branchesToSign(plan)).toMatchObject({ state: states[0], older: undefined });
});

test("an invitation that was taken back before it was answered can be given again", () => {
  const repository = new Announcements([announcement(A, "")]);
  repository.change(A, inviting(B), 5000);
  repository.change(A, removing(B), 6000);
  repository.change(A, inviting(B), 7000);
  repository.change(B, { type: "accept" }, 8000);
  expect(maintainersOf(repository.events)).toBe("AB");
  repository.change(B, { type: "leave" }, 9000);
  expect(repositoryOf(A, ...repository.events)).toMatchObject({
    confirmedMaintainers: [A],
    invitedMaintainers: [],
  });
});

test("whoever leaves is gone, also where the lead had ended their role before and a colleague had them back", () => {
  const repository = new Announcements([
    announcement(A, "M A | m B | m C 0 100"),
    announcement(B, "M A | m B | m C 500"),
    announcement(C, "M A 500 | m C 500", 500),
  ]);
  repository.change(C, { type: "leave" }, 5000);
  expect(maintainersOf(repository.events)).toBe("AB");
});

test("whoever kept somebody whom the lead has removed can leave, and they go as well", () => {
  const repository = new Announcements([
    announcement(A, "M A | m B | m C 0 100"),
    announcement(B, "M A | m B | m C"),
    announcement(C, "M A | m C"),
  ]);
  expect(repositoryOf(A, ...repository.events).confirmedMaintainers).toEqual([A, B, C]);
  repository.change(B, { type: "leave" }, 5000);
  expect(repositoryOf(A, ...repository.events).confirmedMaintainers).toEqual([A]);
});

test("whoever links two who lead apart can leave one of them: the other one’s team loses nothing by it", () => {
  const repository = new Announcements([
    announcement(A, "M A | m B | m C | m D"),
    announcement(B, "M A 10 | m B 10 | m D 10"),
    announcement(C, "M C 100 | m B | m D | m A 0 100"),
    announcement(D, "M C 200 | m D 10"),
  ]);
  repository.change(D, { type: "leave" }, 5000, C);
  expect(maintainersOf(repository.events)).toBe("ABC");
  expect(repositoryOf(C, ...repository.events).confirmedMaintainers).toEqual([C]);
});

test("whoever links two who lead apart can leave also where one of these was in the other one’s team only through them", () => {
  const repository = new Announcements([
    announcement(A, "M A | m C | m B 0 50"),
    announcement(B, "M B | m A | m C"),
    announcement(C, "M B 60 | m C"),
  ]);
  expect(repositoryOf(B, ...repository.events).confirmedMaintainers).toContain(A);
  repository.change(C, { type: "leave" }, 5000, B);
  expect(repositoryOf(A, ...repository.events).confirmedMaintainers).toEqual([A]);
  expect(repositoryOf(B, ...repository.events).confirmedMaintainers).toEqual([B]);
});

test("a lead removes whoever offers to take over the lead, though a colleague still lists them, who can follow then", () => {
  const repository = new Announcements([
    announcement(A, "M A | m B 10 | m C 20"),
    announcement(B, "M B | m A 10"),
    announcement(C, "M A 20 | m C 20 | m B 10"),
  ]);
  const removal = removing(B);
  repository.change(A, removal, 5000);
  repository.change(C, removal, 5100, C);
  expect(repositoryOf(A, ...repository.events).confirmedMaintainers).toEqual([A, C]);
});

describe("a new lead removes the former one", () => {
  const removal = (...removePubkeys: string[]) =>
    ({ type: "update-roster", addPubkeys: [], removePubkeys }) as const;
  const leads = [
    announcement(A, "M A | m B 10 | m C 20"),
    announcement(C, "M A 0 50 | M C 50 | m C 20 50 | m A 50 | m B 10"),
  ];
  const remaining = announcement(B, "M A 10 | m B 10");
  it("not while a colleague would leave them in both repositories", () => {
    const repository = new Announcements([...leads, remaining]);
    expect(() => repository.change(C, removal(A), 5000, C)).toThrow(
      new RegExp(`Ask ${B} .* to choose you as the lead .* or take them off your list`),
    );
  });
  it.each([
    ["once the colleague has followed", announcement(B, "M A 10 60 | M C 60 | m B 10"), removal(A), [C, B]],
    ["together with a colleague who is gone as well", remaining, removal(A, B), [C]],
  ])("%s", (_name, colleague, intent, team) => {
    const repository = new Announcements([...leads, colleague]);
    repository.change(C, intent, 5000, C);
    expect(repositoryOf(C, ...repository.events).confirmedMaintainers).toEqual(team);
    expect(repositoryOf(A, ...repository.events).confirmedMaintainers).not.toContain(C);
  });
});

test("nobody leaves through whom alone somebody is here who offers to take over the lead", () => {
  const repository = new Announcements([
    announcement(A, "M A | m B 10"),
    announcement(B, "M A 10 | m B 10 | m D 20"),
    announcement(D, "M A 30 50 | M D 50 | m D 30 50 | m A 50 | m B 10"),
  ]);
  expect(() => repository.plan(B, { type: "leave" }, 5000)).toThrow(/^d+ would lose their role with you/);
});

test("nobody leaves while somebody who names only the former lead belongs to either team through them", () => {
  const repository = new Announcements([
    announcement(A, "M A | m B 10 | m C 20"),
    announcement(B, "M A 0 50 | M B 50 | m B 10 50 | m A 50 | m C 20"),
    announcement(C, "M B 60 | m C 20 | m D 30"),
    announcement(D, "M A 40 | m D 40"),
  ]);
  expect(() => repository.plan(C, { type: "leave" }, 5000, C)).toThrow(/^d+ would lose their role with you/);
});

test("whoever has handed over the lead can leave once the others follow as well, and is told so", () => {
  const repository = new Announcements([
    announcement(A, "M A 0 60 | M B 60 | m A 60 | m B 10 60 | m C 20 60"),
    announcement(B, "M A 0 50 | M B 50 | m B 10 50 | m A 50 | m C 20"),
    announcement(C, "M A 20 | m C 20"),
  ]);
  const leave = () => repository.change(A, { type: "leave" }, 5000);
  expect(leave).toThrow(new RegExp(`^${C} would lose .* Ask them to choose ${B} as the lead`));
  repository.events = repository.events.map((own) => {
    if (own.pubkey !== C) return own;
    const tags = recordsUnderLead(own, B, repositoryOf(B, ...repository.events), 4000);
    return sampleEvent({ ...own, tags: [["d", "docs"], ...tags, ["maintainers", B, C]] });
  });
  leave();
  expect(repositoryOf(B, ...repository.events).confirmedMaintainers).toEqual([B, C]);
});

test("a moderator who names only the former lead comes back with them", () => {
  const repository = new Announcements([
    announcement(A, "M A 2000 | m B 0 2000 | o C 10"),
    announcement(B, "M B 0 2000 | M A 2000 | m B 0 4000 8000"),
    announcement(C, "M B 10 | o C 10"),
  ]);
  repository.change(A, inviting(B), 9000);
  expect(repositoryOf(A, ...repository.events).confirmedModerators).toEqual([C]);
});

describe("a refusal names what helps", () => {
  const state = (pubkey: string, created_at: number) =>
    sampleEvent({ kind: 30618, pubkey, created_at, tags: [["d", "docs"]] });
  it.each<[string, NostrEvent[], NostrEvent[], actor: string, MembershipIntent, text: RegExp]>([
    [
      "whoever has a repository of their own can't join one without a lead, however they go about it",
      [announcement(A, "maintainers A B C"), announcement(B, "maintainers A B"), announcement(C, "")],
      [],
      C,
      { type: "accept" },
      /has no lead .* Ask .* to choose “You lead”/,
    ],
    [
      "who comes back after leading reads who leads now, where a colleague still names them",
      [announcement(A, "M B | m A | m C"), announcement(B, ""), announcement(C, "M C | m A | m B 10 50")],
      [],
      B,
      { type: "accept" },
      new RegExp(`^${C} leads this repository now, and hasn’t invited you`),
    ],
    [
      "no merge outdoes branches that are dated far ahead",
      [announcement(A, "M A | m B 100 200")],
      [state(A, 300), state(B, 4_000_000_000)],
      A,
      inviting(B),
      /Once they have deleted their copy/,
    ],
    [
      "whoever lists a member of another team that invites them joins that one, and its branches go",
      [announcement(A, "M A"), announcement(B, "M B | m A | m C"), announcement(C, "M B | m C")],
      [],
      A,
      inviting(C),
      new RegExp(`^${C} would belong to another team as well.* Ask ${C} .* to choose you as the lead`),
    ],
    [
      "whoever leads a repository of their own, and lists somebody here, would belong to both at once",
      [announcement(A, "M A | m B"), announcement(B, "maintainers A B"), announcement(C, "M C | m B 10")],
      [],
      A,
      inviting(C),
      new RegExp(`${C} leads a repository of their own.* Ask ${C} .* to choose ${A} as the lead`),
    ],
    [
      "the same where that team has no lead",
      [announcement(A, "M A"), announcement(B, "maintainers B A C"), announcement(C, "maintainers C B")],
      [],
      A,
      inviting(C),
      new RegExp(`^${C} would belong to another team as well.* Ask ${C} .* to choose you as the lead`),
    ],
    [
      "whoever leads apart, and belongs to another team through a colleague, would bring their branches there",
      [announcement(A, "M A | m C"), announcement(B, "M B | m C | m A 2000"), announcement(C, "M B | m C")],
      [state(A, 200), state(B, 300)],
      A,
      inviting(B),
      new RegExp(`^${B} leads a repository of their own.* Ask ${B} .* to choose ${A} as the lead`),
    ],
    [
      "whoever leads alone by a list from before there were roles would make one repository of two as well",
      [announcement(A, "maintainers A"), announcement(B, "M B | m A 10")],
      [],
      A,
      inviting(B),
      new RegExp(`^${B} would belong to another team as well`),
    ],
    [
      "whoever has moderators in a repository of their own reads how to bring them along",
      [announcement(A, "M A | m B"), announcement(B, "M B | o D"), announcement(D, "M B | o D")],
      [],
      B,
      { type: "accept" },
      new RegExp(`separate repository of this name with ${D}.* choose ${A} as the lead`),
    ],
    [
      "whoever accepts reads who else would come, through a colleague who leads apart",
      [
        announcement(A, "M A | m B 10 | m C 10 | m D 10 20"),
        announcement(C, "M C | m B 10 | m D 10"),
        announcement(D, "M A 10 | m D 10"),
      ],
      [],
      B,
      { type: "accept" },
      new RegExp(
        `^${C} leads a repository of their own.* to choose ${A} as the lead .*, or ${A} to remove them`,
      ),
    ],
    [
      "whoever accepts reads whom they would bring along as their moderator",
      [
        announcement(A, "M A | m B 10"),
        announcement(B, "M C 10 | m B 10 | o C 10"),
        announcement(C, "M A 20 | o C 10"),
      ],
      [],
      B,
      { type: "accept" },
      new RegExp(`${C} would belong .* remove the record with the role o about them`),
    ],
    [
      "nobody brings along who leads a repository of their own",
      [
        announcement(A, "M A | m B 100 200 | m C | m D"),
        announcement(B, "M A | m B 100 200 300"),
        announcement(C, "M C | m B"),
        announcement(D, "M A | m D | m C"),
      ],
      [],
      A,
      inviting(B),
      new RegExp(`^${C} leads a repository of their own.*, or ${A} and ${D} to remove them`),
    ],
    [
      "whoever follows somebody else can't remove them, and reads whom to follow",
      [
        announcement(A, "M A | m B 100 | m D"),
        announcement(C, "M C | m B"),
        announcement(D, "M C | m D | m A"),
      ],
      [],
      B,
      { type: "accept" },
      new RegExp(`^${C} leads a repository of their own.*, or ${D} to choose ${A} as the lead`),
    ],
  ])("%s", (_name, announcements, states, actor, intent, text) => {
    const situation = { view: repositoryOf(A, ...announcements), announcements, states, deletions: [] };
    expect(() =>
      preflightMembershipIntent(situation, { actor, intent, now: 5000, graspServers: [] }),
    ).toThrow(text);
  });
});
