/*
 * Feeds announcements and deletions to resolveRepositoryView and checks what the copy of one
 * person then shows. The first table squeezes each view into a line of text; the tests after it
 * look at single fields, at moving from one copy to another, and at when the same object comes
 * back. The last ones bring in crowds of keys that name each other, to check who gets in and how
 * long it takes. Announcements are written in a short form: tags are separated by "|", and people
 * are single letters.
 */
import type { NostrEvent } from "nostr-tools/pure";
import { describe, expect, it } from "vitest";
import { isAuthorisedAt } from "./authority-at-time";
import { certainLead } from "./lead-maintainer";
import { groupMaintainerInvitations } from "./maintainer-invitations";
import type { RepositoryView } from "./repository-view";
import { resolveCopyOf, resolveOwnCopy, resolveRepositoryView } from "./resolve-repository";
import { A, announcement, B, C, D, deletion, E } from "./test-announcements";

const nameOf = (pubkey: string) => pubkey.charAt(0).toUpperCase();
const names = (pubkeys: Iterable<string>) => [...pubkeys].map(nameOf).join("");
/**
 * A deletion request that names a coordinate instead of an id covers the versions up to its own
 * date. So one dated 1500 leaves an announcement from 2000 alone.
 */
const address = (pubkey: string) => ["a", `30617:${pubkey}:docs`];

/** "active lead=A(explicit) m=AB o=C invited=D departed=": what the page of one person's copy is about. */
function summary(view: RepositoryView | undefined): string {
  // There is no view at all for somebody who has no announcement under this identifier, even if
  // others name them.
  if (!view) return "nothing";
  const { coordinateStatus, coordinateStatusChangedAt = "", leadResolution } = view;
  // Both kinds of invitation are joined under one name. Departed moderators have no entry here, so
  // a row can't check them.
  const lists = {
    m: view.confirmedMaintainers,
    o: view.confirmedModerators,
    invited: [...view.invitedMaintainers, ...view.invitedModerators],
    left: view.departedMaintainers,
  };
  // Empty lists are left out, so a row without "invited=" also claims that nobody is invited.
  const shown = Object.entries(lists).filter(([, list]) => list.length > 0);
  // The time follows the status without a space, and a missing lead becomes "-": "archived200
  // -:explicit_none left=B" is a copy archived at 200 that has no lead.
  return [
    coordinateStatus + coordinateStatusChangedAt,
    `${nameOf(leadResolution.leadMaintainer ?? "-")}:${leadResolution.source}`,
    ...shown.map(([name, list]) => `${name}=${names(list)}`),
  ].join(" ");
}

describe("the repository that each copy belongs to", () => {
  // Each row holds a title, the events, and the expected text by person. Only the people named
  // there are checked, so a row may leave out copies that its events contain. Times after a letter
  // are start, end and new start: "M A 100 200 300" gives "restarted300", and "m B 100 200" gives
  // "archived200" for B's own copy.
  it.each<[string, NostrEvent[], Record<string, string>]>([
    ["one announcement", [announcement(A, "")], { A: "active A:implicit_sole m=A", B: "nothing" }],
    [
      "two who list each other, before there were roles",
      [announcement(A, "maintainers B"), announcement(B, "maintainers A")],
      { A: "active -:none m=AB", B: "active -:none m=AB" },
    ],
    [
      "B confirmed, C reached through B, D hasn't answered",
      [
        announcement(A, "M A | m B"),
        announcement(B, "M A | m B | m C | m D"),
        announcement(C, "M A | m C | m B"),
      ],
      {
        A: "active A:explicit m=ABC invited=D",
        B: "active A:explicit m=ABC invited=D",
        C: "active A:explicit m=ABC invited=D",
        D: "nothing",
      },
    ],
    [
      "B points to a lead that doesn't list it",
      [announcement(A, "M A"), announcement(B, "M A | m B")],
      { A: "active A:explicit m=A", B: "redirect A:explicit m=A" },
    ],
    [
      "B points to somebody who is no lead",
      [announcement(A, "m A"), announcement(B, "M A | m B")],
      { A: "active -:explicit_none m=A", B: "unresolved -:pending" },
    ],
    [
      "two who each call the other the lead",
      [announcement(A, "M B"), announcement(B, "M A")],
      { A: "unresolved -:conflict" },
    ],
    [
      "B ended its role",
      [announcement(A, "M A | m B"), announcement(B, "m B 100 200")],
      { A: "active A:explicit m=A left=B", B: "archived200 -:explicit_none left=B" },
    ],
    [
      "B leads again what was its own before it joined",
      [announcement(A, "M A | m B"), announcement(B, "M B | M A 100 200 | m B 100 200")],
      { A: "active A:explicit m=A left=B", B: "active B:explicit m=B" },
    ],
    [
      "B ended its role and was asked again",
      [announcement(A, "M A | m B 50 150 300"), announcement(B, "m B 100 200")],
      { A: "active A:explicit m=A invited=B left=B" },
    ],
    ["A came back as the lead", [announcement(A, "M A 100 200 300")], { A: "restarted300 A:explicit m=A" }],
    [
      "B deleted its copy",
      [announcement(A, "M A | m B"), announcement(B, "M A | m B"), deletion(B, 5000, address(B))],
      { A: "active A:explicit m=A left=B", B: "deleted5000 -:pending left=B" },
    ],
    [
      "deletions that don't count: by somebody else, or of an older version",
      [
        announcement(A, "M A | m B"),
        announcement(B, "M A | m B", 2000),
        deletion(A, 5000, address(B)),
        deletion(B, 1500, address(B)),
      ],
      { A: "active A:explicit m=AB" },
    ],
    [
      "C moderates, D was asked to and names nobody else",
      [announcement(A, "M A | o C | o D"), announcement(C, "o C | M A"), announcement(D, "o D")],
      {
        A: "active A:explicit m=A o=C invited=D left=CD",
        C: "active A:explicit m=A o=C invited=D left=CD",
        D: "unresolved -:none left=D",
      },
    ],
    [
      "A, whom most list, from before there were roles",
      [
        announcement(A, "maintainers B C"),
        announcement(B, "maintainers A"),
        announcement(C, "maintainers A"),
      ],
      { B: "active A:legacy_inferred m=ABC" },
    ],
    [
      "A names no lead, and whom most list has handed over to D",
      [
        announcement(A, "maintainers A B C"),
        announcement(B, "maintainers B A"),
        announcement(C, "M D 50 | m C | m A | m B"),
        announcement(D, "M D 50 | m C | m A | m B | m E"),
        announcement(E, "M C 10 | m E 10"),
      ],
      { A: "active D:legacy_inferred m=ABCDE" },
    ],
    [
      "C, named by A, names two who name each other, and hasn't accepted",
      [announcement(A, "M A | m C"), announcement(C, "M C | m D"), announcement(D, "M C | m D")],
      { A: "active A:explicit m=A invited=C", C: "active C:explicit m=CD" },
    ],
    [
      "C moderates, and names the lead as a maintainer only",
      [announcement(A, "M A | m B | o C"), announcement(B, "M A | m B"), announcement(C, "o C | m A")],
      { C: "active -:explicit_none m=AB o=C left=C" },
    ],
    [
      "D, removed, and the moderator C can't come in through B, who hasn't accepted",
      [
        announcement(A, "M A | m B | o C | m D 100 200"),
        announcement(B, "m B | m D"),
        announcement(C, "M A | o C | m C | m D"),
        announcement(D, "maintainers B C"),
      ],
      { A: "active A:explicit m=A o=C invited=B" },
    ],
    [
      "C moderates one of two repositories, not both",
      [announcement(A, "M A | o C"), announcement(D, "M D | o C"), announcement(C, "o C | M A | m D")],
      { A: "active A:explicit m=A o=C left=C", D: "active D:explicit m=D left=C" },
    ],
    [
      "strangers who use the same name",
      [announcement(A, "M A | m B"), announcement(B, "M A | m B"), announcement(D, "")],
      { B: "active A:explicit m=AB", D: "active D:implicit_sole m=D" },
    ],
  ])("%s", (_, events, expected) => {
    // E writes in one row but isn't in this map. A row that expects something for E would look up
    // an empty key and get "nothing", so add E here first.
    const people: Record<string, string> = { A, B, C, D };
    // The copies of a row are resolved from the same event objects, one after the other. A later
    // one may therefore take the grouping that an earlier one left behind, and must still come out
    // right.
    const found = Object.keys(expected).map((name) => [
      name,
      summary(resolveRepositoryView(events, people[name] ?? "", "docs")),
    ]);
    expect(Object.fromEntries(found)).toEqual(expected);
  });
});

describe("what the combined view shows", () => {
  // Puts tags behind those that the short form made. The copy keeps the id of the event, and the
  // original stays as it was.
  const about = (event: NostrEvent, ...tags: string[][]) => ({ ...event, tags: [...event.tags, ...tags] });
  const relay = "wss://relay.example.com";
  // The relay ends in a slash here and has none in the newer announcement. Likewise the first
  // clone address comes back there with capitals in its host and a slash at its end. Both pairs
  // must count as one address each.
  const older = about(
    announcement(A, "M A | m B", 1000),
    ["name", "Old name"],
    ["clone", "https://git.example.com/docs.git", "https://other.example.com/docs"],
    ["relays", `${relay}/`],
  );
  const newer = about(
    announcement(B, "M A | m B", 2000),
    ["name", "New name"],
    ["t", "bramble"],
    ["t", ""],
    ["clone", "https://GIT.example.com/docs.git/"],
    ["relays", relay, "wss://second.example.com"],
  );

  it("takes texts from the newest announcement and joins addresses in the order of the members", () => {
    // Name, label and date come from B's announcement of 2000. Addresses start with A, the lead,
    // although B's event is handed in first and B's copy is asked for. What both name is credited
    // to A alone, so B is left with just its second relay. The component goes by its members,
    // while the selected coordinate stays that of the copy.
    expect(resolveRepositoryView([newer, older], B, "docs")).toMatchObject({
      componentId: JSON.stringify(["docs", [A, B]]),
      selectedCoordinate: `30617:${B}:docs`,
      name: "New name",
      labels: ["bramble"],
      updatedAt: 2000,
      cloneUrls: ["https://git.example.com/docs.git", "https://other.example.com/docs"],
      relayProvenance: [
        { pubkey: A, createdAt: 1000, value: relay },
        { pubkey: B, createdAt: 2000, value: "wss://second.example.com" },
      ],
    });
  });

  it("lets a moderator lend servers, but neither speak for the repository nor close it", () => {
    const moderated = about(announcement(A, "M A | m B | o C", 1000), ["name", "Docs"]);
    // The newest of the three, so its name and its private tag would win if moderators had a say
    // in them.
    const moderator = about(
      announcement(C, "o C | M A", 3000),
      ["name", "Renamed"],
      ["private", "true"],
      ["clone", "https://spare.example.com/docs.git"],
    );
    const closing = about(announcement(B, "M A | m B", 2000), ["name", "Handbook"], ["private", "true"]);
    // "Handbook" from 2000 beats the lead's "Docs" from 1000, for any maintainer may rename. B's
    // private tag has no effect, since the lead's announcement has none. The only clone address is
    // the moderator's.
    expect(resolveRepositoryView([moderated, moderator, closing], A, "docs")).toMatchObject({
      name: "Handbook",
      isPrivate: false, // the lead decides
      cloneUrls: ["https://spare.example.com/docs.git"],
    });
  });

  it("has room for everybody's relays and servers, however many somebody names", () => {
    const addresses = (scheme: string, name: string, count: number) =>
      Array.from({ length: count }, (_, i) => `${scheme}://${name}${i}.example.com`);
    const by = (author: string, tags: string, count: number) =>
      about(
        announcement(author, tags),
        ["relays", ...addresses("wss", nameOf(author), count)],
        ["clone", ...addresses("https", nameOf(author), count)],
      );
    const view = resolveRepositoryView(
      [by(A, "M A | m B | o C", 3), by(B, "M A | m B", 2), by(C, "o C | M A", 400)],
      A,
      "docs",
    );
    // C names 400 of each and keeps 10, while A's three and B's two all stay: 15 entries in the
    // order of the members. A missing view fails too, because undefined is not this text.
    for (const provenance of [view?.relayProvenance, view?.cloneUrlProvenance])
      expect(provenance?.map(({ pubkey }) => nameOf(pubkey)).join("")).toBe(`AAABB${"C".repeat(10)}`);
  });

  it("takes no texts from an announcement dated far ahead", () => {
    // This date lies in the year 2096. If it counted as the newest, no announcement with a present
    // date could change the name until then.
    const pinned = about(announcement(B, "M A | m B", 4_000_000_000), ["name", "Pinned"]);
    expect(resolveRepositoryView([older, pinned], A, "docs")?.name).toBe("Old name");
  });

  it("shows a copy whose lead is gone by itself", () => {
    const left = about(announcement(B, "M A | m B"), ["clone", "https://git.example.com/docs.git"]);
    // The deletion at 3000 covers A's announcement from 1000, so B points to a lead that is no
    // longer there. The view has no members and falls back on B's own copy: the second clone
    // address, which only A named, must not appear.
    expect(resolveRepositoryView([left, older, deletion(A, 3000, address(A))], B, "docs")).toMatchObject({
      coordinateStatus: "unresolved",
      confirmedMembers: [],
      cloneUrls: ["https://git.example.com/docs.git"],
    });
  });

  it("gives every copy the lead's role history", () => {
    // C says something else about B than the lead does: it defers from 100 on. The history of C's
    // copy must not show that, or the same person would have different rights depending on the
    // copy that is open.
    const events = [
      announcement(A, "M A | m B 100"),
      announcement(B, "M A | m B"),
      announcement(C, "M A | m C | m B 100 defer"),
    ];
    const [ofLead, ofCopy] = [A, C].map(
      (pubkey) => resolveRepositoryView(events, pubkey, "docs")?.roleHistory,
    );
    expect(ofCopy).toEqual(ofLead);
  });

  it("is the same for every maintainer's copy, also after one of them deleted theirs", () => {
    // B and C each name A as the lead and themselves as maintainers, but not each other. What
    // holds them together is A's list.
    const events = [B, C].map((member) => announcement(member, `M A | m ${member === B ? "B" : "C"}`));
    const before = [announcement(A, "M A | m B | m C"), ...events];
    // B's deletion takes B out of the members. The view is A's, and the copies below are reached
    // from it without handing in the events again.
    const view = resolveRepositoryView([...before, deletion(B, 3000, address(B))], A, "docs");
    expect(view && resolveCopyOf(view, C)?.confirmedMaintainers).toEqual([A, C]);
    // Taken for invited there, they couldn't be invited again.
    expect(view && resolveCopyOf(view, A)?.invitedMaintainers).toEqual([]);
  });

  it("still shows a deleted copy, and calls a nameless one by its identifier", () => {
    const nameless = about(announcement(A, ""), ["name", ""], ["clone", "https://git.example.com/docs.git"]);
    // An empty name counts as none, so the identifier "docs" takes its place. The clone address
    // outlives the deletion, so the page still has something to show.
    expect(resolveRepositoryView([nameless, deletion(A, 3000, address(A))], A, "docs")).toMatchObject({
      coordinateStatus: "deleted",
      name: "docs",
      cloneUrls: ["https://git.example.com/docs.git"],
    });
  });

  it("stays the same object until something that concerns the repository changes", () => {
    const events = [older, newer];
    const view = resolveRepositoryView(events, A, "docs");
    // None of these matters: nobody names D, and B is a member but can't delete A's announcement,
    // as only the author of an announcement can.
    const unrelated = [announcement(D, ""), deletion(D, 9000, address(D)), deletion(B, 9000, address(A))];
    // The events also come in reverse. The view is kept by the announcement objects and the
    // deletion times that count, not by the list or its order, so it has to be the very same
    // object.
    expect(resolveRepositoryView([...unrelated, ...events.toReversed()], A, "docs")).toBe(view);
    // Two simulated versions of one announcement have the same id.
    const simulated = { ...newer, created_at: 5000 };
    // A's announcement, under which the last view is kept, is the same object as before. Only the
    // comparison of all announcements by object notices that B's was replaced; a comparison by id
    // would return the old view with 2000.
    expect(resolveRepositoryView([older, simulated], A, "docs")?.updatedAt).toBe(5000);
    // B's own deletion at 9000 covers its announcement from 2000, so B is no longer a member and
    // the former view would be wrong.
    expect(resolveRepositoryView([...events, deletion(B, 9000, address(B))], A, "docs")).not.toBe(view);
  });
});

it("groups invited people who already maintain a repository of that name together", () => {
  // A invites B, C and D. B and C already share a repository that B leads, while D has announced
  // nothing.
  const view = resolveRepositoryView(
    [announcement(A, "M A | m B | m C | m D"), announcement(B, "M B | m C"), announcement(C, "M B | m C")],
    A,
    "docs",
  );
  // B and C make one entry with B as its lead, so they are asked together. D stands alone and has
  // no lead to name.
  expect(view && groupMaintainerInvitations(view)).toEqual([
    {
      members: [B, C],
      referencedMaintainers: [B, C],
      leadMaintainer: B,
      hasAnnouncement: true,
      requestingMaintainers: [A],
      recipientMaintainers: [B, C],
    },
    {
      members: [D],
      referencedMaintainers: [D],
      hasAnnouncement: false,
      requestingMaintainers: [A],
      recipientMaintainers: [D],
    },
  ]);
});

/**
 * A key made from a number: 10 becomes 63 zeros and an "a". Padding to one length makes text order
 * the same as the order of the numbers.
 */
const stranger = (number: number) => number.toString(16).padStart(64, "0");

it("doesn't send visitors to somebody whom only keys of their own call the lead", () => {
  const ownKeys = [1, 2, 3].map(stranger);
  // B and C both list A, who is therefore taken for the lead although nobody names one.
  const before = [
    announcement(A, "maintainers B C"),
    announcement(B, "maintainers A"),
    announcement(C, "maintainers A"),
  ];
  // C now lists three keys that list it back. By mere count C would have four voices, A and the
  // three keys, against the two that A has from B and C.
  const takeover = [
    ...before.slice(0, 2),
    announcement(C, `maintainers A ${ownKeys.join(" ")}`),
    ...ownKeys.map((key) => announcement(key, "maintainers C")),
  ];
  const leadOf = (events: NostrEvent[]) => {
    const view = resolveRepositoryView(events, A, "docs");
    return view && certainLead(view.leadResolution);
  };
  expect(leadOf(before)).toBe(A);
  // It is enough that C doesn't win. Whether A stays the lead or none is certain is left open
  // here.
  expect(leadOf(takeover)).not.toBe(C);
});

const crowd = Array.from({ length: 300 }, (_, number) => stranger(number));
/**
 * 300 maintainer tags in one announcement, far more than the 64 people that a repository has room
 * for.
 */
const namingCrowd = crowd.map((member) => `m ${member}`).join(" | ");

it("lets no key that a maintainer brings in close the repository or take somebody's role", () => {
  const [key] = crowd; // it comes first in text order
  // C brings the key in, and the key accepts. Its announcement then calls itself the lead, says
  // that the roles of A and B ended at 1, and marks the repository as private.
  const view = resolveRepositoryView(
    [
      announcement(A, "M A | m B | m C"),
      announcement(B, "M A | m B"),
      announcement(C, `M A | m C | m ${key}`),
      announcement(key ?? "", `M ${key} | m C | m A 0 1 | m B 0 1 | private true`),
    ],
    A,
    "docs",
  );
  // The key is a proper maintainer, and A still stands first as the lead. The others follow in
  // text order, which puts the key before B and C.
  expect(view?.confirmedMaintainers).toEqual([A, key, B, C]);
  // The key's private tag is there, but the lead's announcement has none, and that one decides.
  expect(view?.isPrivate).toBe(false);
  // 5000 lies long after the end that the key wrote down for B. If its word counted against the
  // lead's, B could no longer act.
  expect(view && isAuthorisedAt(view.roleHistory, B, 5000)).toBe(true);
});

// In each row A lists C, but C holds no role now: it never took one up, ended it at 200, or
// deleted its announcement. Each time the announcement names the whole crowd.
it.each<[string, NostrEvent[]]>([
  ["was only asked", [announcement(C, namingCrowd)]],
  ["left", [announcement(C, `m C 100 200 | M A | ${namingCrowd}`)]],
  ["deleted it", [announcement(C, `M A | m C | ${namingCrowd}`), deletion(C, 5000, address(C))]],
])("takes no names from the announcement of somebody who %s", (_, announced) => {
  const view = resolveRepositoryView(
    [
      announcement(A, "M A | m C | m B"),
      announcement(B, "M A | m B | m D"),
      announcement(D, "M A | m D"),
      ...announced,
    ],
    A,
    "docs",
  );
  // D is known only through B, who comes after C in A's list. If C's names were followed first,
  // they would fill the 64 places and D would be lost.
  expect(view?.confirmedMaintainers).toEqual([A, B, D]);
  // C itself is still looked up, since A lists it. Nobody from the crowd may follow.
  expect(view?.discoveryPubkeys.toSorted()).toEqual([A, B, C, D]);
});

it("finds the copy that somebody has made anew where only the deletion of their former one is known", () => {
  const former = [announcement(B, "M A | m B"), deletion(B, 2000, address(B))];
  const view = resolveRepositoryView([announcement(A, "M A | m B"), ...former], A, "docs");
  // The new announcement isn't among the events that the view was made from; it is handed in
  // separately. Its date, 3000, is after the deletion at 2000, so that deletion doesn't cover it.
  // It names nobody, so B is alone in its repository, and no longer a member of A's.
  const copy = view && resolveOwnCopy(view, announcement(B, "", 3000));
  expect(copy?.confirmedMaintainers).toEqual([B]);
});

it("puts a crowd together that names each other, or itself again and again, without a pause", () => {
  // Each of 300 people lists all 300, themselves included: 90,000 names in all.
  const events = crowd.map((member) => announcement(member, `maintainers ${crowd.join(" ")}`));
  // 8000 tags about one person in a single announcement, a deferral and a new start by turns, with
  // starts from 200 to 4199.
  const claims = Array.from({ length: 4000 }, (_, time) => `m A 100 defer | m A ${200 + time}`).join(" | ");
  const start = performance.now();
  for (const member of crowd.slice(0, 20)) {
    const view = resolveRepositoryView(events, member, "docs");
    // The crowd is cut at 64 people, whichever of the first 20 copies is asked for.
    expect(view?.confirmedMaintainers).toHaveLength(64);
  }
  resolveRepositoryView([announcement(A, claims)], A, "docs");
  // In milliseconds, for all 21 calls together: 20 copies from the crowd and the one with the many
  // claims. Work that grows steeply with the number of names or tags would break this limit.
  expect(performance.now() - start).toBeLessThan(12_000);
});
