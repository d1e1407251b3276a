import type { NostrEvent } from "nostr-tools/pure";
import { describe, expect, it, test } from "vitest";
import { authorisedMembersAt } from "@/events/authority/authority-at-time";
import { resolveCopyOf } from "@/events/authority/resolve-repository";
import {
  leadsToChoose,
  leadToFollow,
  mayBecomeLead,
  membersOnlyThrough,
  otherLeads,
} from "@/events/authority/succession";
import {
  A,
  announcement,
  B,
  C,
  D,
  deletion,
  E,
  F,
  repositoryOf,
} from "@/events/authority/test-announcements";
import { sampleEvent } from "@/events/sample-event";
import { recordsUnderLead } from "./records-under-lead";
import { buildChangedRosterTags, buildRosterRoleTags } from "./roster-role-tags";

const nameOf = (pubkey: string) => pubkey.charAt(0).toUpperCase();
const textOf = (tags: string[][]) =>
  tags.map(([role, subject = "", ...times]) => [role, nameOf(subject), ...times].join(" ")).join(" | ");
const names = (pubkeys: Iterable<string>) => [...pubkeys].map(nameOf).sort().join("");

const deletionOfA = deletion(A, 900, ["a", `30617:${A}:docs`]);
const lead = announcement(A, "M A 100 | m B 150 | m C 180", 200);

/** Relays that honour the deletion no longer have what was deleted. */
describe.each([
  ["the deleted announcement is gone", [deletionOfA], ""],
  ["the deleted announcement is still known", [lead, deletionOfA], "ABC"],
])("after the lead deleted the repository, when %s", (_name, left, counted) => {
  const team = (...lists: [string, string][]) =>
    lists.map(([author, roles]) => announcement(author, roles, 300));
  const follow = (events: NostrEvent[], author: string, newLead: string) => {
    const own = events.find(({ pubkey }) => pubkey === author) ?? announcement(author, "");
    const tags = recordsUnderLead(own, newLead, repositoryOf(author, ...events), 1000);
    const rewritten = sampleEvent({ ...own, created_at: 1000, tags: [["d", "docs"], ...tags] });
    return [...events.filter((event) => event !== own), rewritten];
  };

  it("a colleague carries it on, others follow, and their earlier statuses count again", () => {
    let events = [
      ...left,
      ...team([B, "M A 150 | m B 150 | m C 180 defer"], [C, "M A 180 | m C 180 | m B 150 defer"]),
    ];
    const before = repositoryOf(B, ...events);
    expect(before.confirmedMaintainers).toEqual([]);
    expect(names(authorisedMembersAt(before.roleHistory, 500))).toBe(counted);
    expect([otherLeads(before, B), mayBecomeLead(before, B)]).toEqual([[], true]);

    events = follow(events, B, B);
    expect(otherLeads(repositoryOf(C, ...events), C)).toEqual([B]);
    events = follow(events, C, B);
    for (const copy of [B, C]) {
      const { confirmedMaintainers, leadResolution, roleHistory } = repositoryOf(copy, ...events);
      expect([names(confirmedMaintainers), leadResolution.leadMaintainer]).toEqual(["BC", B]);
      expect(names(authorisedMembersAt(roleHistory, 500))).toContain("BC");
    }
  });
});

test("of two who carried a repository on apart from each other, one joins the other, and both keep their past", () => {
  const apart = [
    announcement(B, "M B 150 | m C 180 | m A 150 900"),
    announcement(C, "M C 180 | m A 180 900"),
  ];
  const [leading, own] = apart;
  if (!leading || !own) throw new Error("nobody is left");
  expect(names(repositoryOf(B, ...apart).confirmedMaintainers)).toBe("B");
  const tags = recordsUnderLead(own, B, repositoryOf(B, ...apart), 1000);
  const joined = repositoryOf(B, leading, sampleEvent({ ...own, tags: [["d", "docs"], ...tags] }));
  expect(names(joined.confirmedMaintainers)).toBe("BC");
  expect(names(authorisedMembersAt(joined.roleHistory, 500))).toBe("BC");
});

test("the lead is handed over twice, each time the new lead first: nobody loses a role, nor their past once a former lead is removed", () => {
  let events = [
    announcement(A, "M A 100 | m B 150 | m C 180"),
    announcement(B, "M A 150 | m B 150 | m C 180 defer"),
    announcement(C, "M A 180 | m C 180 | m B 150 defer"),
  ];
  const membersAt = (copy: string) =>
    [120, 170, 500].map((time) =>
      names(authorisedMembersAt(repositoryOf(copy, ...events).roleHistory, time)),
    );
  const replace = (author: string, rewrite: (own: NostrEvent) => string[][]) => {
    events = events.map((own) =>
      own.pubkey === author ? sampleEvent({ ...own, tags: [["d", "docs"], ...rewrite(own)] }) : own,
    );
  };
  const before = membersAt(A);
  expect(before).toEqual(["A", "AB", "ABC"]);
  const steps: [author: string, lead: string, time: number][] = [
    [B, B, 1000],
    [A, B, 1001],
    [C, C, 2000], // whose list still names the first lead
    [B, C, 2001],
    [A, C, 2002],
  ];
  for (const [author, lead, time] of steps) {
    // Also who comes to the new lead through others can name them.
    if (author !== lead)
      expect(leadsToChoose(repositoryOf(author, ...events), repositoryOf(lead, ...events))).toContain(lead);
    replace(author, (own) => recordsUnderLead(own, lead, repositoryOf(author, ...events), time));
    const { confirmedMaintainers, leadResolution } = repositoryOf(lead, ...events);
    expect([names(confirmedMaintainers), leadResolution.leadMaintainer]).toEqual(["ABC", lead]);
    expect(membersAt(lead)).toEqual(before);
  }
  replace(C, (own) => buildRosterRoleTags(own, [C, A], C, 3000));
  expect(names(repositoryOf(C, ...events).confirmedMaintainers)).toBe("AC");
  expect(membersAt(C)).toEqual(before);
});

test("who has a copy of their own can name the lead also where the page's copy has none", () => {
  const events = [
    announcement(A, "maintainers A B C"), // from before there were roles
    announcement(B, "M B | m A | m C | m D 100"),
    announcement(C, "maintainers C A"),
  ];
  const open = repositoryOf(A, ...events);
  expect(open.leadResolution.leadMaintainer).toBeUndefined();
  expect(leadsToChoose(repositoryOf(D, announcement(D, "")), open)).toEqual([B]);
});

test("who has left isn't brought back by somebody who carries a repository on, and moderators stay", () => {
  const own = announcement(B, "M A 150 | m B 150 | m C 180 defer | m D 180 200 | o E 180 defer");
  const events = [
    own,
    announcement(C, "M A 180 | m C 180 400"),
    announcement(D, "M A 180 | m D 180"),
    announcement(E, "M A 180 | o E 180"),
  ];
  const tags = recordsUnderLead(
    own,
    B,
    resolveCopyOf(repositoryOf(B, ...events), B) ?? repositoryOf(B, own),
    1000,
  );
  expect(tags.map(([role, subject = "", ...times]) => [role, nameOf(subject), ...times].join(" "))).toEqual([
    "M B 150",
    "m C 180 1000",
    "m D 180 200",
    "o E 180",
    "m A 150 1000",
  ]);
});

test("a new lead says who led before, and whoever follows them when they were here themselves", () => {
  const team = [
    announcement(A, "M A | m B 10 | m C 20"),
    announcement(B, "M A 10 | m B 10"),
    announcement(C, "M A 20 | m C 20"),
  ];
  const after = (author: string, lead: string, time: number) => {
    const own = team.find(({ pubkey }) => pubkey === author) ?? announcement(author, "");
    const tags = recordsUnderLead(own, lead, repositoryOf(lead, ...team), time);
    team.splice(team.indexOf(own), 1, sampleEvent({ ...own, tags: [["d", "docs"], ...tags] }));
    return textOf(tags);
  };
  expect(after(B, B, 50)).toBe("M A 0 50 | M B 50 | m B 10 50 | m A 50 | m C 20");
  // The clock of A is behind.
  expect(after(A, B, 45)).toBe("M A 0 50 | M B 50 | m A 50 | m B 10 50 | m C 20 50");
  expect(leadToFollow(repositoryOf(B, ...team), C)).toBe(B);
  expect(membersOnlyThrough(repositoryOf(B, ...team), A)).toEqual([C]);
  expect(after(C, B, 60)).toBe("M A 20 60 | M B 60 | m C 20");
  expect(leadToFollow(repositoryOf(B, ...team), C)).toBeUndefined();
  expect(membersOnlyThrough(repositoryOf(B, ...team), A)).toEqual([]);
});

test.each([
  ["a colleague", "M B | m A | m C 0 50", "M B 0 60 | M C 60 | m C 0 50 | m B | m A"],
  ["the new lead themselves", "M B | m C | m A 0 50", "M B 0 20 | M C 20 | m C 0 20 | m B | m A"],
])(
  "whom the lead had removed, and others kept, keeps what they decided once the lead changes: %s",
  (_, ofLead, ofC) => {
    const own = announcement(A, "maintainers A B C");
    const others = [announcement(B, ofLead), announcement(C, ofC)];
    const roles = recordsUnderLead(own, A, repositoryOf(A, own, ...others), 100);
    const after = repositoryOf(A, sampleEvent({ ...own, tags: [["d", "docs"], ...roles] }), ...others);
    for (const view of [repositoryOf(A, own, ...others), after])
      expect(names(authorisedMembersAt(view.roleHistory, 70))).toBe("ABC");
  },
);

test("whom a colleague had brought in who was removed since keeps what they decided when they go on alone", () => {
  const team = [announcement(A, "M A | m B 10 40"), announcement(B, "M A 10 | m B 10 | m C 20")];
  const own = announcement(C, "M B 20 | m C 20");
  const roles = recordsUnderLead(own, C, repositoryOf(A, ...team, own), 50);
  const { roleHistory } = repositoryOf(A, ...team, sampleEvent({ ...own, tags: [["d", "docs"], ...roles] }));
  expect(names(authorisedMembersAt(roleHistory, 30))).toBe("ABC");
});

test("what was decided before the new lead came still counts, also where the former one’s list is from before there were roles", () => {
  const own = announcement(B, "M A 30 | m B 30");
  const team = [announcement(A, "maintainers A B C"), announcement(C, "maintainers C A")];
  const roles = recordsUnderLead(own, B, repositoryOf(B, ...team, own), 50);
  const { roleHistory } = repositoryOf(A, ...team, sampleEvent({ ...own, tags: [["d", "docs"], ...roles] }));
  expect([10, 40].map((time) => names(authorisedMembersAt(roleHistory, time)))).toEqual(["AC", "ABC"]);
});

test("who was removed for a while and never noticed didn’t count then, also once they lead, or follow the lead again", () => {
  const ofLead = announcement(A, "M A | m B 10 20 30");
  const own = announcement(B, "M A 10 | m B 10");
  for (const lead of [A, B]) {
    const roles = recordsUnderLead(own, lead, repositoryOf(A, ofLead, own), 50);
    const after = sampleEvent({ ...own, tags: [["d", "docs"], ...roles] });
    const { roleHistory } = repositoryOf(lead, ofLead, after);
    const counted = [15, 25, 35].map((time) => names(authorisedMembersAt(roleHistory, time)));
    expect(counted).toEqual(["AB", "A", "AB"]);
  }
});

test("who goes over to a colleague who was removed for a while keeps what they decided without them", () => {
  const team = [announcement(A, "M A | m C 10 | m B 0 20 60"), announcement(B, "M B | m A | m C 10 20 55")];
  const own = announcement(C, "M A 10 | m C 10");
  const roles = recordsUnderLead(own, B, repositoryOf(A, ...team, own), 70);
  const { roleHistory } = repositoryOf(A, ...team, sampleEvent({ ...own, tags: [["d", "docs"], ...roles] }));
  expect(names(authorisedMembersAt(roleHistory, 40))).toBe("AC");
});

test("the lead is given away and taken back by clocks that are apart, and whoever had it leaves: the past stays", () => {
  let team = [
    announcement(A, "M A | m B 1000 | m C 2000"),
    announcement(B, "M A 1000 | m B 1000"),
    announcement(C, "M A 2000 | m C 2000"),
  ];
  const membersAt = (copy: string) =>
    [500, 1500, 3000, 5005, 5500, 7000, 9005, 9500].map((time) =>
      names(authorisedMembersAt(repositoryOf(copy, ...team).roleHistory, time)),
    );
  const before = membersAt(A);
  const steps: [author: string, lead: string, time: number, ownRole?: "ends"][] = [
    [B, B, 5000],
    [A, B, 5800],
    [A, A, 9000],
    [B, A, 8900],
    [B, A, 11_000, "ends"],
  ];
  for (const [author, lead, time, ownRole] of steps) {
    team = team.map((own) => {
      if (own.pubkey !== author) return own;
      const tags = recordsUnderLead(own, lead, repositoryOf(lead, ...team), time, ownRole);
      return sampleEvent({ ...own, tags: [["d", "docs"], ...tags] });
    });
    expect(membersAt(lead)).toEqual(before);
  }
});

test("whoever comes back had listed nobody while they were gone", () => {
  const own = announcement(B, "M A 10 | m B 10 60 | m C 20 | m D 70");
  const view = repositoryOf(A, announcement(A, "M A | m B 10 60 90"), own);
  expect(textOf(recordsUnderLead(own, A, view, 100, "begins"))).toBe(
    "M A 10 | m B 10 60 100 | m C 20 60 | m D 70 70",
  );
});

test("a team from before there were roles gets a lead, whom a colleague named first: the past stays", () => {
  let team = [announcement(A, "maintainers A B"), announcement(B, "maintainers B A")];
  const membersAt = (time: number) => names(authorisedMembersAt(repositoryOf(A, ...team).roleHistory, time));
  expect(membersAt(500)).toBe("AB");
  for (const author of [B, A]) {
    team = team.map((own) => {
      if (own.pubkey !== author) return own;
      const tags = recordsUnderLead(own, A, repositoryOf(A, ...team), 1000);
      return sampleEvent({ ...own, tags: [["d", "docs"], ...tags] });
    });
    expect([500, 2000].map(membersAt)).toEqual(["AB", "AB"]);
  }
});

test("nobody gets a role, or a past, by what a moderator or a colleague writes, when the lead changes or invites them", () => {
  const ofLead = announcement(A, "M A | m B 10 | o C 20 | m E 30");
  const ofNext = announcement(B, "M A 10 | m B 10");
  const view = repositoryOf(
    A,
    ofLead,
    ofNext,
    announcement(C, "M A 20 | o C 20 | m C | m D"),
    announcement(D, "M A | m D"),
    announcement(E, "M A 30 | m E 30 | m F"),
    announcement(F, "M A | m F"),
  );
  expect(textOf(recordsUnderLead(ofNext, B, view, 50))).toBe(
    "M A 0 50 | M B 50 | m B 10 50 | m A 50 | m E 30 | m F 30 | o C 20",
  );
  const whereabouts = { view, announcements: view.discoveredAnnouncements, deletions: [] };
  const change = { addPubkeys: [C, F], removePubkeys: [] };
  const invited = textOf(buildChangedRosterTags(ofLead, change, whereabouts, 50));
  expect(invited).toContain("m C 50 |");
  expect(invited).toContain("m F 30 50 50");
});

test("whom a colleague has removed, or who was in another team, isn't brought in by the old list of a new lead", () => {
  const own = announcement(B, "M A 10 | m B 10 | m D 20 defer | m E 5 defer");
  const team = [
    announcement(A, "M A | m B 10 | m C 10"),
    announcement(C, "M A 10 | m C 10 | m D 20 30"),
    announcement(D, "M A 20 | m D 20"),
    announcement(E, "M B 5 | m E 5"),
  ];
  expect(textOf(recordsUnderLead(own, B, repositoryOf(A, own, ...team), 50))).toBe(
    "M A 0 50 | M B 50 | m B 10 50 | m A 50 | m C 10 | m D 20 30",
  );
});

test("of two who named each other as the lead at once, whoever leads again counts for the time between", () => {
  const own = announcement(A, "M A 0 50 | M B 50 | m A 50");
  const view = repositoryOf(A, own, announcement(B, "M B 0 60 | M A 60 | m B 60 | m A 0 60"));
  expect(textOf(recordsUnderLead(own, A, view, 100))).toContain("M A 0 50 100 | m A 50 100 |");
});

test.each<[next: string, event: NostrEvent, roles: string, counted: string[], until?: number]>([
  [
    "has deleted their copy",
    deletion(B, 2000, ["a", `30617:${B}:docs`]),
    "M A 180 600 | M B 600 | m C 180",
    ["A", "A", "AC", "C"], // what B wrote is gone
  ],
  [
    "has deleted their copy, and the former one claims to lead until the year 2096",
    deletion(B, 2000, ["a", `30617:${B}:docs`]),
    "M A 180 600 | M B 600 | m C 180",
    ["A", "A", "AC", "C"],
    4_000_000_000,
  ],
  [
    "named the former one at the same time",
    announcement(B, "M B 400 600 | M A 0 400 600 | m B 150 400 600 | m A 400 600 | m C 180 600"),
    "M A 180 | m C 180",
    ["A", "AB", "ABC", "C"],
  ],
])(
  "where the next lead %s, a colleague carries on, and what was decided before they came still counts",
  (_, next, roles, counted, until = 500) => {
    const former = announcement(A, `M A 0 ${until} | M B 500 | m A 500 | m B 150 500 | m C 180 500`);
    const own = announcement(C, roles);
    const tags = recordsUnderLead(own, C, repositoryOf(C, former, own, next), 700);
    const carriedOn = sampleEvent({ ...own, tags: [["d", "docs"], ...tags] });
    const { roleHistory } = repositoryOf(C, former, next, carriedOn);
    const countedAt = [120, 170, 250, 800].map((time) => names(authorisedMembersAt(roleHistory, time)));
    expect(countedAt).toEqual(counted);
  },
);

describe("whoever had joined with a repository of their own", () => {
  const other = (roles: string) => announcement(B, `M B 5 | ${roles} | o D 5`, 60);
  const signed = (tags: string[][]) =>
    sampleEvent({ ...announcement(A, ""), tags: [["d", "docs"], ...tags] });
  const join = (roles: string) => {
    const own = announcement(A, roles);
    return signed(recordsUnderLead(own, B, repositoryOf(B, own, other("m A 50")), 60, "begins"));
  };

  it.each([
    ["has left", "M A 10", true, "M A 10 | M B 60 90 | m A 60 90"],
    ["has left, by a list from before there were roles", "", true, "M A | M B 60 90 | m A 60 90"],
    ["was removed", "M A 10", false, "M A 10 | M B 60 100 | m A 60 100"],
  ])("leads it again as it was once they %s", (_, roles, hasLeft, expected) => {
    const joined = join(roles);
    expect(mayBecomeLead(repositoryOf(B, joined, other("m A 50")), A)).toBe(true); // of both together
    const now = hasLeft ? other("m A 50") : other("m A 50 90");
    const left = hasLeft
      ? signed(recordsUnderLead(joined, B, repositoryOf(B, joined, now), 90, "ends"))
      : joined;
    const view = repositoryOf(B, left, now);
    expect(mayBecomeLead(view, A)).toBe(true);
    const tags = recordsUnderLead(left, A, view, 100);
    expect(textOf(tags)).toBe(expected);

    // What the other lead decided meanwhile counts for their own repository only; there, both had a say.
    const events = [signed(tags), now];
    const countedIn = (owner: string) =>
      names(authorisedMembersAt(repositoryOf(owner, ...events).roleHistory, 70));
    expect([countedIn(A), countedIn(B)]).toEqual(["A", "AB"]);
    expect(repositoryOf(A, ...events)).toMatchObject({
      coordinateStatus: "active",
      confirmedMaintainers: [A],
    });
  });
});

it.each([
  ["never led", "M A 20 | m C 20 90"],
  ["has handed over the lead to a colleague", "M C 0 50 | M A 50 | m A 10 50 | m C 50 90"],
  ["whose successor has handed over in turn", "M C 0 50 | M B 50 70 | M A 70 | m B 10 50 | m C 50 90"],
])("whoever has left and %s can't declare themselves the lead", (_, roles) => {
  const view = repositoryOf(A, announcement(A, "M A 50 | M C 0 50 | m C 50"), announcement(C, roles));
  expect(mayBecomeLead(view, C)).toBe(false);
});

test("who belongs to a team by an old list that names only a colleague led no repository of their own", () => {
  const own = announcement(B, "maintainers C");
  const view = repositoryOf(A, announcement(A, "M A | m B | m C"), own, announcement(C, "maintainers A"));
  expect(textOf(recordsUnderLead(own, A, view, 50))).toBe("M A 50 | m B | m C 0 50");
});

test("who asked to join, and takes the lead before anybody listed them, gets no right for the time before", () => {
  const own = announcement(B, "M A 20 | m B"); // once a fork
  const team = [announcement(A, "M A | m C 10"), announcement(C, "M A 10 | m C 10")];
  expect(textOf(recordsUnderLead(own, B, repositoryOf(A, own, ...team), 50))).toBe(
    "M A 0 50 | M B 50 | m A 50 | m C 10",
  );
});

test("who was removed and leads on their own doesn’t list who removed them, whom a colleague would bring along", () => {
  const own = announcement(B, "M A 60 | m B 10 | m C 20");
  const others = [announcement(A, "M A | m B 10 80 | m C 20"), announcement(C, "M B 40 | m C 40")];
  const tags = recordsUnderLead(own, B, repositoryOf(B, own, ...others), 90);
  const leading = sampleEvent({ ...own, tags: [["d", "docs"], ...tags] });
  expect(repositoryOf(B, leading, ...others).confirmedMaintainers).toEqual([B, C]);
});

test("whoever gives the lead back keeps nobody on their list whom the other one has removed meanwhile", () => {
  const own = announcement(B, "M A 10 30 | M B 30 | m B 10 30 | m A 30 | m C 20");
  const team = [announcement(A, "M A | m B 10 | m C 20 50"), announcement(C, "M A 20 | m C 20")];
  expect(textOf(recordsUnderLead(own, A, repositoryOf(B, own, ...team), 60))).toContain("m C 20 60");
});

test("whoever takes the lead takes over from the team that they belong to, also where their own copy leads to none of it", () => {
  const own = announcement(C, "maintainers C A"); // but only B lists them
  const team = [announcement(A, "M A | m B 10"), announcement(B, "M A 10 | m B 10 | m C 20"), own];
  expect(names(repositoryOf(A, ...team).confirmedMaintainers)).toBe("ABC");
  expect(names(repositoryOf(C, ...team).confirmedMaintainers)).toBe("C");
  expect(textOf(recordsUnderLead(own, C, repositoryOf(A, ...team), 50))).toBe(
    "M A 0 50 | M C 50 | m C 20 50 | m A | m B 10",
  );
});

test("who was removed, and leads apart with a list of old, isn’t back by an invitation that they haven’t heard of", () => {
  const own = announcement(B, "maintainers B A");
  const colleague = announcement(C, "maintainers C A");
  const removed = repositoryOf(A, announcement(A, "M A | m C | m B 0 30"), colleague, own);
  const leading = sampleEvent({ ...own, tags: [["d", "docs"], ...recordsUnderLead(own, B, removed, 50)] });
  const inviting = announcement(A, "M A | m C | m B 0 30 40");
  expect(names(repositoryOf(A, inviting, colleague, leading).confirmedMaintainers)).toBe("AC");
});

test("who declares themselves the lead of a fork takes over nothing from the repository on the page", () => {
  const fork = announcement(B, "");
  const open = repositoryOf(A, announcement(A, "M A | m C 10"), announcement(C, "M A 10 | m C 10"));
  expect(textOf(recordsUnderLead(fork, B, open, 50))).toBe("M B");
});

test("whom a colleague had brought in who was removed since keeps that time when the lead invites them", () => {
  const ofLead = announcement(A, "M A | m B 10 40");
  const view = repositoryOf(
    A,
    ofLead,
    announcement(B, "M A 10 | m B 10 | m C 20"),
    announcement(C, "M A 20 | m C 20"),
  );
  const whereabouts = { view, announcements: view.discoveredAnnouncements, deletions: [] };
  const change = { addPubkeys: [C], removePubkeys: [] };
  expect(textOf(buildChangedRosterTags(ofLead, change, whereabouts, 50))).toContain("m C 20 40 50");
});

test.each([
  ["", "M B | m A | m C 10"],
  [", also where its owner led before", "M A 0 5 | M B 5 | m A | m C 10"],
])(
  "a copy from before there were roles stays with the team when a colleague whom it lists follows another lead%s",
  (_, roles) => {
    const old = announcement(A, "maintainers A B");
    const own = announcement(B, roles);
    const next = announcement(C, "M B 10 50 | M C 50 | m C 10 50 | m B | m A");
    const tags = recordsUnderLead(own, C, repositoryOf(C, old, own, next), 60);
    const followed = sampleEvent({ ...own, tags: [["d", "docs"], ...tags] });
    expect(names(repositoryOf(A, old, followed, next).confirmedMaintainers)).toBe("ABC");
  },
);

test("whoever follows the lead no longer keeps whom the lead has removed, also where that one’s list of old names nobody else", () => {
  const own = announcement(B, "maintainers B A C");
  const others = [announcement(A, "M A | m B | m C 0 50"), announcement(C, "maintainers C B")];
  const tags = recordsUnderLead(own, A, repositoryOf(A, own, ...others), 60);
  const followed = sampleEvent({ ...own, tags: [["d", "docs"], ...tags] });
  expect(names(repositoryOf(A, own, ...others).confirmedMaintainers)).toBe("ABC");
  expect(names(repositoryOf(A, followed, ...others).confirmedMaintainers)).toBe("AB");
});

// A has removed B, who carries the repository on alone.
const apart = [
  announcement(A, "M A | m C 200 | m D 200 | m B 100 300"),
  announcement(D, "M A 200 | m D 200"),
  announcement(B, "M B 300 | m A 300 | m C 200"),
];
test.each([
  ["goes over to somebody removed", "M A 200 | m C 200 | m D 200", apart, [B]],
  ["leads that one’s repository from then on", "M A 200 | m C 200", apart, [B, C]],
  [
    "had offered to lead, and finds nobody of the team on the other page",
    "M C 400 | m A 400 | m D 200",
    [],
    [B],
  ],
])("whoever %s brings no other branches into the team that they leave", (_, roles, known, leads) => {
  let own = announcement(C, roles);
  for (const [place, lead] of leads.entries()) {
    const view = repositoryOf(B, announcement(B, "M B 300 | m A 300 | m C 200"), ...known, own);
    own = sampleEvent({ ...own, tags: [["d", "docs"], ...recordsUnderLead(own, lead, view, 1000 + place)] });
  }
  expect(names(repositoryOf(A, ...apart, own).confirmedMaintainers)).toBe("AD");
});
