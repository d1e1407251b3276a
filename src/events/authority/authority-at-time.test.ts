import type { NostrEvent } from "nostr-tools/pure";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import {
  authorisedMembersAt,
  isAuthorisedAt,
  isMaintainerAt,
  maintainerAuthorityAt,
  provenSpans,
} from "./authority-at-time";
import { A, announcement, B, C, D, deletion, E, repositoryOf } from "./test-announcements";

const names = (pubkeys: Iterable<string>) =>
  [...pubkeys]
    .map((p) => p.charAt(0).toUpperCase())
    .sort()
    .join("");

describe("who maintained the repository of A", () => {
  it.each<[string, NostrEvent[], Record<number, string>]>([
    [
      "B for a while",
      [announcement(A, "M A | m B 100 200"), announcement(B, "m B | m A")],
      { 99: "A", 100: "AB", 199: "AB", 200: "A" },
    ],
    [
      "B until its announcement was deleted",
      [
        announcement(A, "M A | m B 100 200", 10),
        announcement(B, "m B | m A", 20),
        deletion(B, 180, ["a", `30617:${B}:docs`]),
      ],
      { 150: "AB", 190: "A" },
    ],
    [
      "B, whose end A left to B's own records",
      [announcement(A, "M A | m B 100 defer"), announcement(B, "m B | m A")],
      { 50: "A", 150: "A" },
    ],
    [
      "A, who leads, whatever B writes of the past",
      [announcement(A, "M A | m B"), announcement(B, "m B | m A 500")],
      { 300: "AB", 500: "AB" },
    ],
    [
      "B never, named twice by A",
      [announcement(A, "M A | m B | m B 100"), announcement(B, "M A | m B")],
      { 150: "A" },
    ],
    [
      "but not D, whom only B brought in, whom A had removed and C kept",
      [
        announcement(A, "M A | m B 10 50 | m C"),
        announcement(B, "M A 10 | m B 10 | m D 60"),
        announcement(C, "M A | m B 10 | m C"),
        announcement(D, "M A 60 | m D 60"),
      ],
      { 70: "AC" },
    ],
    [
      "but not D, who led apart, though they listed C of the team",
      [announcement(A, "M A | m C 20 30 | m D 0 40"), announcement(C, "m A"), announcement(D, "M D | m C")],
      { 30: "A" },
    ],
    [
      "B, who had followed D, whose copy is gone",
      [announcement(A, "M A | m B | m D 10 30"), announcement(B, "M D")],
      { 20: "AB" },
    ],
    [
      "C, who names only D, who came later",
      [announcement(A, "M A | m C | m D"), announcement(C, "M D 30"), announcement(D, "M D 20 | m A")],
      { 10: "AC" },
    ],
    [
      "C, who named B only later, who led then",
      [announcement(A, "M B 0 40 | m C"), announcement(B, ""), announcement(C, "M B 30")],
      { 20: "ABC" },
    ],
    [
      "everybody on lists without roles",
      [announcement(A, "maintainers B"), announcement(B, "maintainers A")],
      { 0: "AB" },
    ],
  ])("%s", (_, events, expected) => {
    const history = repositoryOf(A, ...events).roleHistory;
    // Backwards as well: an answer kept for one time must not serve another.
    const times = Object.keys(expected).map(Number);
    for (const time of [...times, ...times.toReversed()])
      expect(`${time} ${names(maintainerAuthorityAt(history, time))}`).toBe(`${time} ${expected[time]}`);
  });

  it("counts a moderator among the members only", () => {
    const history = repositoryOf(
      A,
      announcement(A, "M A | o C 100"),
      announcement(C, "o C | m A"),
    ).roleHistory;
    expect(names(authorisedMembersAt(history, 50))).toBe("A");
    expect([isAuthorisedAt(history, C, 100), isMaintainerAt(history, C, 100)]).toEqual([true, false]);
    expect(isAuthorisedAt(undefined, A, 100)).toBe(false);
  });
});

it.each(["M B", "M D 50 80 | m B 95", "m B 95"])(
  "whoever led for a while and was removed silences nobody by writing %s",
  (rewritten) => {
    const { roleHistory } = repositoryOf(
      A,
      announcement(A, "M A 0 50 80 | M B 50 80 | m A 50 80 | m B 10 90 | m C 20 | o D 30"),
      announcement(C, "M A 20 50 80 | M B 50 80 | m C 20"),
      announcement(D, "M A 30 50 80 | M B 50 80 | o D 30"),
      announcement(B, rewritten),
    );
    expect(names(authorisedMembersAt(roleHistory, 60))).toMatch(/^AB?CD$/);

    // Nor who was there before today's lead, and has left or doesn't follow yet.
    const later = repositoryOf(
      A,
      announcement(A, "M A 50 | M B 0 50 | m A 10 50 | m B 50 90 | m C 5 30 | o D 5 | m E 5"),
      announcement(E, "M B 5 | m E 5"),
      announcement(C, "M B 5 | m C 5 30"),
      announcement(D, "M A 50 | M B 5 50 | o D 5"),
      announcement(B, rewritten),
    );
    expect(names(authorisedMembersAt(later.roleHistory, 7))).toMatch(/^B?CDE$/);
  },
);

it("goes on counting for their time whom somebody had brought in who was removed since", () => {
  const { roleHistory, historyPubkeys } = repositoryOf(
    A,
    announcement(A, "M A | m B 100 4000"),
    announcement(B, "M A 100 | m B 100 | m C 100 3000"),
    announcement(C, "M A 100 | m B 100 | m C 100"),
  );
  expect([50, 500, 3500, 5000].map((time) => names(authorisedMembersAt(roleHistory, time)))).toEqual([
    ...["A", "ABC", "AB", "A"],
  ]);
  expect(names(historyPubkeys)).toBe("ABC"); // relays are asked what these deleted
});

it("goes on counting in a list without roles whom a maintainer brought in who has left with them", () => {
  const { confirmedMaintainers, roleHistory } = repositoryOf(
    A,
    announcement(A, "maintainers A B C"),
    announcement(B, "M B | m A 0 400 | m C 0 500 | m D 200"),
    announcement(C, "maintainers C A"),
    announcement(D, "M B 300 | m D 300"),
  );
  expect(names(confirmedMaintainers)).toBe("AC");
  expect([100, 350].map((time) => names(authorisedMembersAt(roleHistory, time)))).toEqual(["ABC", "ABCD"]);
});

it("counts the former lead and their moderator in the copy of a later lead whom they removed again", () => {
  const { roleHistory } = repositoryOf(
    B,
    announcement(A, "M A 0 50 80 | M B 50 80 | m A 50 80 | m B 30 90 | o C 10"),
    announcement(B, "M A 0 50 | M B 50 | m B 30 50 | m A 50 | o C 10"),
    announcement(C, "M A 10 | o C 10"),
  );
  expect([20, 40, 60].map((time) => names(authorisedMembersAt(roleHistory, time)))).toEqual([
    ...["AC", "ABC", "ABC"],
  ]);
});

it("goes on counting who named only somebody whom the lead had removed and a colleague kept until later", () => {
  const { roleHistory } = repositoryOf(
    A,
    announcement(A, "M A | m B | m C | m D 0 200"),
    announcement(B, "M A | m B | m D 0 300"),
    announcement(C, "maintainers D"),
    announcement(D, "maintainers A"),
  );
  expect([100, 250, 350].map((time) => names(authorisedMembersAt(roleHistory, time)))).toEqual([
    ...["ABCD", "ABC", "AB"],
  ]);
});

describe("whoever was removed and names a crowd", () => {
  const keys = (count: number) =>
    Array.from({ length: count }, (_, number) => number.toString(16).padStart(64, "1"));
  const naming = (pubkeys: readonly string[], times: (position: number) => string) =>
    pubkeys.map((pubkey, position) => `m ${pubkey} ${times(position)}`).join(" | ");

  it("slows nobody down with thousands", () => {
    const named = naming(keys(20_000), (position) => `${100 + position} ${90_000 + position}`);
    const { roleHistory } = repositoryOf(
      A,
      announcement(A, "M A | m B 100 4000"),
      announcement(B, `M A 100 | m B 100 | ${named}`),
    );
    const start = performance.now();
    expect(provenSpans(roleHistory, "m", B)).toEqual([[100, 4000]]);
    expect(performance.now() - start).toBeLessThan(5_000);
  });

  it("adds few times at which somebody else may have counted, however many these name for each other", () => {
    const crowd = keys(60);
    const short = (start: number) => Array.from({ length: 10 }, (_, number) => start + number).join(" ");
    const { roleHistory } = repositoryOf(
      A,
      announcement(A, "M A | m B 100 4000"),
      announcement(B, `M A 100 | m B 100 | ${naming(crowd, () => "100 3000")}`),
      ...crowd.map((self, place) =>
        announcement(self, `m B 100 | ${naming(crowd, (position) => short(place * 600 + position * 10))}`),
      ),
    );
    const records = roleHistory.authorHistories.flatMap((author) => author.records);
    expect(new Set(records.flatMap(({ boundaries }) => boundaries)).size).toBeLessThan(10_000);
  });

  it("takes nobody’s place whom another one had brought in who has gone", () => {
    const { roleHistory } = repositoryOf(
      A,
      announcement(A, "M A | m B 100 4000 | m C 100 4000"),
      announcement(B, `M A 100 | m B 100 | ${naming(keys(80), () => "100")}`),
      announcement(C, "M A 100 | m C 100 | m D 100"),
      announcement(D, "M A 100 | m C 100 | m D 100"),
    );
    expect(names(authorisedMembersAt(roleHistory, 500))).toBe("ABCD");
  });
});

it("counts nobody in a copy whose lead is gone, until its author carries the repository on", () => {
  const roles = "M A 10 | m B 20 | m C 30";
  const countedAt = (own: string) => {
    const { roleHistory } = repositoryOf(B, announcement(B, own), announcement(C, roles));
    return [15, 25, 500].map((time) => names(authorisedMembersAt(roleHistory, time)));
  };
  expect(countedAt(roles)).toEqual(["", "", ""]);
  expect(countedAt("M B 20 | m C 30 | m A 20 900")).toEqual(["", "B", "BC"]);
});

it("gives nobody a say in the time before the lead came whom the lead has listed since", () => {
  const { roleHistory } = repositoryOf(
    A,
    announcement(A, "M A 10 | m B 500"),
    announcement(B, "maintainers A"),
  );
  expect([5, 15, 500].map((time) => names(authorisedMembersAt(roleHistory, time)))).toEqual(["", "A", "AB"]);
});

it("counts no moderator who has begun to lead a copy of their own, and lists somebody from here", () => {
  const { roleHistory } = repositoryOf(
    A,
    announcement(A, "M A | m B 30 | o C 10"),
    announcement(B, "M A 30 | m B 30"),
    announcement(C, "M A 10 50 | M C 50 | o C 10 | m B 30"),
  );
  expect([40, 60].map((time) => names(authorisedMembersAt(roleHistory, time)))).toEqual(["ABC", "AB"]);
});

it("goes on counting where somebody was before they joined another repository, with no say here for their old colleagues", () => {
  const team = [
    announcement(A, "M A | m B 1000"),
    announcement(B, "M C 40 5000 | M A 5000 | m B 40"),
    announcement(C, "M C | m B 40"),
  ];
  const countedAt = (copy: string, time: number) =>
    names(authorisedMembersAt(repositoryOf(copy, ...team).roleHistory, time));
  expect([countedAt(A, 2000), countedAt(C, 2000), countedAt(A, 500)]).toEqual(["AB", "BC", "A"]);
});

it("gives the old colleagues of somebody invited no say for the time before they accepted, nor one who came on their own", () => {
  const { roleHistory } = repositoryOf(
    A,
    announcement(A, "M A | m B 600"),
    announcement(B, "M A 700 | m B | m C 0 700"), // from a team without role records
    announcement(C, "M C 0 500 | M A 500 | m C 500 | m D"),
    announcement(D, "maintainers C"),
  );
  expect([650, 750].map((time) => names(authorisedMembersAt(roleHistory, time)))).toEqual(["AB", "AB"]);
});

it.each([
  ["B and C, who maintain another repository together", "m B 50 100 | m C 50 100", "M B | m C", "M B | m C"],
  [
    "B, who follows C, who had gone before",
    "m B 50 100 | m C 10 40",
    "M A 10 40 | M C 40 | m B 45 | m C 10 40",
    "M C 45 | m B 45",
  ],
])("gives no say here for the time in which they were only invited to %s", (_, listed, ofB, ofC) => {
  const { roleHistory } = repositoryOf(
    A,
    announcement(A, `M A | ${listed}`),
    announcement(B, ofB),
    announcement(C, ofC),
  );
  expect(names(authorisedMembersAt(roleHistory, 70))).toBe("A");
});

it("counts who belongs to a team without role records through colleagues whom the lead doesn’t list", () => {
  const { confirmedMaintainers, roleHistory } = repositoryOf(
    A,
    announcement(A, "M A | m C | m D | m F 1000"),
    announcement(B, "maintainers B C"),
    announcement(C, "maintainers C A B"),
    announcement(D, "maintainers D B E"), // is found before B, whom alone they name
    announcement(E, "maintainers E D"),
  );
  expect(names(confirmedMaintainers)).toBe("ABCDE");
  expect([500, 1500].map((time) => names(authorisedMembersAt(roleHistory, time)))).toEqual([
    "ABCDE",
    "ABCDE",
  ]);
});

it.each([
  ["keeps", "m B 10", "M A 20 | m C 20", "D"],
  ["kept until they were removed as well", "m B 10 50", "M A 20 | m C 20", ""],
  ["kept for a while, and who leads apart", "m B 10 50", "M C 20 | m A 20", ""],
])(
  "counts a moderator who names only somebody whom the lead has removed, and a colleague %s",
  (_, ofColleague, ofRemoved, today) => {
    const { confirmedModerators, roleHistory } = repositoryOf(
      A,
      announcement(A, `M A | ${ofColleague} | m C 20 30 | o D 20`),
      announcement(B, "M A 10 | m B 10 | m C 20"),
      announcement(C, ofRemoved),
      announcement(D, "M C 20 | o D 20"),
    );
    expect(names(confirmedModerators)).toBe(today);
    expect(names(authorisedMembersAt(roleHistory, 40))).toBe("ABD");
  },
);

describe("resolved records", () => {
  it("prefer the selected maintainer", () => {
    const history = repositoryOf(
      A,
      announcement(A, "M A | m B 100"),
      announcement(B, "M A | m B 300"),
    ).roleHistory;
    expect(history.resolvedRecords.find(({ role, subject }) => role === "m" && subject === B)).toMatchObject({
      author: A,
      boundaries: [100],
    });
  });

  it("leave out what the closest author contradicts itself about", () => {
    const history = repositoryOf(
      A,
      announcement(A, "M A | m B | m B 100"),
      announcement(B, "M A | m B"),
    ).roleHistory;
    expect(history.resolvedRecords.map(({ role, subject }) => role + names([subject]))).toEqual(["MA"]);
  });
});

it("lets no moderator silence a maintainer whom a colleague brought in", () => {
  const { roleHistory } = repositoryOf(
    A,
    announcement(A, "M A | m E 10 | o B 20"),
    announcement(B, "M A 20 | o B 20 | m D 30 40"),
    announcement(D, "M A 30 | m D 30"),
    announcement(E, "M A 10 | m E 10 | m D 30"),
  );
  expect(isMaintainerAt(roleHistory, D, 50)).toBe(true);
});

it("lets nobody whom the lead removed silence the team, though a colleague keeps them", () => {
  const { confirmedMaintainers, roleHistory } = repositoryOf(
    A,
    announcement(A, "M A | m B | m C 0 100"),
    announcement(B, "M A | m B | m C"),
    announcement(C, "maintainers C B"),
  );
  expect(names(confirmedMaintainers)).toBe("ABC");
  expect(names(maintainerAuthorityAt(roleHistory, 200))).toBe("AB");
});

it("gives nobody a say whom the lead invited, and who follows somebody instead who was removed and leads apart", () => {
  const { confirmedMaintainers, roleHistory } = repositoryOf(
    A,
    announcement(A, "M A | m B 0 50 | m C | m E 20"),
    announcement(B, "M A 0 50 | M B 50 | m B 0 50 | m E 20"),
    announcement(C, "M A | m C | m B"),
    announcement(E, "M B 60 | m E 60"),
  );
  expect(names(confirmedMaintainers)).toBe("AC");
  expect(names(authorisedMembersAt(roleHistory, 70))).toBe("AC");
});

it("goes on counting whom a former lead had brought in before today’s lead came, who doesn’t list them", () => {
  const { roleHistory } = repositoryOf(
    A,
    announcement(A, "M B 0 60 | M A 60 | m A 50 60 | m B 60"),
    announcement(B, "M B 0 60 | M A 60 | m B 60 | m A 50 60 | m C 10 30"),
    announcement(C, "M B 10 30 | m C 10 30"),
  );
  expect(names(authorisedMembersAt(roleHistory, 20))).toBe("BC");
});

it("gives everybody a say whom the page names as a maintainer, also through a colleague who leads apart", () => {
  const { confirmedMaintainers, roleHistory } = repositoryOf(
    A,
    announcement(A, "M A | m B | m C"),
    announcement(B, "M B 50 | m C | m D 60"),
    announcement(C, "M A | m C | m B"),
    announcement(D, "M B 60 | m D 60"),
  );
  expect(names(confirmedMaintainers)).toBe("ABCD");
  expect(names(authorisedMembersAt(roleHistory, 500))).toBe("ABCD");
});

it("gives nobody a say for the time before a parting whom only the colleague had invited who led apart", () => {
  const { confirmedMaintainers, roleHistory } = repositoryOf(
    A,
    announcement(A, "M A | m C 10 | m D 5 80"),
    announcement(B, "M D 40 | m B 40 | m A 20"),
    announcement(C, "M A 10 50 | M D 50 | m C 10 | m D 5"),
    announcement(D, "M D 20 | m D 5 20 | m C 10 | m B 40 | m A 20 50"),
  );
  expect(names(confirmedMaintainers)).toBe("A");
  expect([30, 70].map((time) => names(authorisedMembersAt(roleHistory, time)))).toEqual(["ACD", "ACD"]);
});

it("lets nobody whom the lead had only invited bring in others for the time in which the colleague they name was gone", () => {
  const { roleHistory } = repositoryOf(
    B,
    announcement(B, "M B 20 | m E 5 | m A 20 100 200"),
    announcement(E, "M A 10 | m E 10 | m D 15"),
    announcement(D, "M A 30 | m D 30 | m E 5"),
  );
  expect(names(authorisedMembersAt(roleHistory, 150))).not.toContain("D");
});

it("goes on counting who followed a lead that now follows somebody else, and has a say again once they follow as well", () => {
  const { confirmedMaintainers, roleHistory } = repositoryOf(
    B,
    announcement(A, "M A 0 100 | M B 100 | m A 100 | m C 10 100"),
    announcement(B, "M A 0 50 | M B 50 | m B 0 50 | m A 0 60 | m C 10"), // had removed A
    announcement(C, "M A 20 | m C 20 | m D 4000000000"), // a date that is still to come changes nothing
  );
  expect(names(confirmedMaintainers)).toBe("B");
  expect([80, 200].map((time) => names(authorisedMembersAt(roleHistory, time)))).toEqual(["BC", "B"]);
});

it("counts on an open page who followed a former lead as soon as the end of their role has come, which was dated ahead", () => {
  vi.useFakeTimers({ toFake: ["Date"], now: 900_000 });
  onTestFinished(() => void vi.useRealTimers());
  const { roleHistory } = repositoryOf(
    B,
    announcement(A, "M A 0 100 | M B 100 | m A 100 | m C 10 100"),
    announcement(B, "M A 0 50 | M B 50 | m B 0 50 | m A 0 60 | m C 10 1000"),
    announcement(C, "M A 20 | m C 20"),
  );
  expect(names(authorisedMembersAt(roleHistory, 200))).toBe("B");
  vi.setSystemTime(1_000_000);
  expect(names(authorisedMembersAt(roleHistory, 200))).toBe("BC");
});

it("gives a former lead no say who has deleted their copy, and begins anew without naming anybody", () => {
  const { confirmedMaintainers, roleHistory } = repositoryOf(
    A,
    announcement(A, "M A 0 50 | M B 50 | m A 50 | m C"),
    announcement(B, ""),
    announcement(C, "maintainers C A"),
  );
  expect(names(confirmedMaintainers)).toBe("AC");
  expect(names(authorisedMembersAt(roleHistory, 60))).toBe("AC");
});
