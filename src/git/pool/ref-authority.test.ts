/*
 * Checks how one commit is settled for each ref from signed state and from servers that may
 * disagree, be lost or lie. Small builders make server answers in wire form and a signed state,
 * and evidence() joins them with canned proofs of descent and of tag contents. The derive
 * functions then run on that bundle, and some tests also compare the single servers with the
 * signed refs. Hand-made cases come first; the last test runs seeded random ones. Server names
 * matter throughout, as "two" is the preferred server in all evidence.
 */
import { expect, test } from "vitest";
import { branchRef, type RefName, tagRef } from "@/lib/ref-name";
import { isAbbreviationOf } from "../objects/commit-ids";
import { encodePktLine } from "../wire/pkt-lines";
import { parseRefAdvertisement } from "../wire/ref-advertisement";
import { serversWithRefs } from "./answering-servers";
import { type CloneUrlState, commitOn } from "./clone-url-tracker";
import { compareServers, reflectsSignedRefs } from "./compare-servers";
import {
  type DescentVerdict,
  deriveAuthoritativeRefs,
  deriveEffectiveRefs,
  headRefOf,
  type RefEvidence,
} from "./ref-authority";
import type { KnownState } from "./repository-state-tracker";
import { resolveSignedRefs } from "./signed-refs";

/**
 * Repeating one letter gives an id of full length that is still easy to tell apart in a failure:
 * id("a") is forty times "a". The letters must be hex digits.
 */
const id = (letter: string) => letter.repeat(40);
const [a, b, c, d, tag] = ["a", "b", "c", "d", "e"].map(id) as [string, string, string, string, string];
const main = "refs/heads/main";

/** A server that says it has these refs, and whatever follows from how its answer is read. */
function server(
  url: string,
  refs: Record<string, string> | readonly (readonly [name: string, id: string])[],
  status: CloneUrlState["status"] = "ok",
): CloneUrlState {
  // The list form lets a case set the exact order of lines, such as a peeled line before its tag,
  // which the random cases use.
  const lines = (Array.isArray(refs) ? refs : Object.entries(refs)).map(
    ([name, value]) => `${value} ${name}\n`,
  );
  // The refs go through the real encoder and parser rather than straight into a map, so that
  // peeled "^{}" lines and malformed ids are treated as in a real answer.
  const text = ["# service=git-upload-pack\n", "", ...lines, ""].map(encodePktLine).join("");
  const infoRefs = parseRefAdvertisement(new TextEncoder().encode(text));
  return { url, status, usesProxy: false, infoRefs, refStatus: new Map() };
}

/**
 * The order of the entries is kept, and matters: without a better hint, the first signed branch
 * becomes the default one.
 */
function state(refs: Readonly<Record<string, string>>, headRef?: string): KnownState {
  const list = Object.entries(refs).map(([name, commitId]) => ({ name: name as RefName, commitId }));
  return { refs: list, headRef, createdAt: 1 };
}

/**
 * What reading objects would have told. What is left out counts as not known yet: no commit is
 * lost, descent is pending and tags are unread.
 */
interface Proofs {
  lostCommit?: string;
  /**
   * By the server's commit. A set holds the ids from that commit back, itself included, as the
   * choice of the newest looks for each follower's own id in it.
   */
  verdicts?: Record<string, DescentVerdict>;
  /**
   * From the id of a tag object to that of the commit it names.
   */
  tags?: Record<string, string>;
}

function evidence(
  urls: CloneUrlState[],
  signed: KnownState,
  { lostCommit, verdicts = {}, tags = {} }: Proofs = {},
) {
  // The status of each URL decides here whether its refs count as current or only as what a lost
  // server once told.
  const { servers, lostServers } = serversWithRefs(urls);
  const taggedObjectOf = (id: string) => {
    const commitId = tags[id];
    return commitId === undefined ? undefined : ({ id: commitId, type: "commit" } as const);
  };
  const found: RefEvidence = {
    servers,
    lostServers,
    // Only the commit is compared, so one lost commit is lost under every name and whatever
    // servers are passed.
    isLost: (_, commitId) => commitId === lostCommit,
    signed: resolveSignedRefs(signed, servers, taggedObjectOf),
    signedHeadRef: signed?.headRef,
    winnerUrl: "two",
    // A set is handed out only if it reaches the ancestor asked for. With b leading to {b, a},
    // asking about a gives the set and asking about d gives "unrelated". The comparison is by
    // prefix because a signed commit may be abbreviated.
    descentOf: (ancestor, commitId) => {
      const verdict = verdicts[commitId] ?? "pending";
      const leadsTo = (ids: ReadonlySet<string>) => [...ids].some((one) => one.startsWith(ancestor));
      return typeof verdict === "string" || leadsTo(verdict) ? verdict : "unrelated";
    },
    taggedObjectOf,
  };
  return found;
}

/**
 * The position gives the name: servers(b, c) is "one" with b and "two" with c. Positions without a
 * commit give no server at all.
 */
const servers = (...commits: string[]) =>
  ["one", "two", "three"].flatMap((url, i) => (commits[i] ? [server(url, { [main]: commits[i] })] : []));

// Columns are the name, the servers, the verdicts, the expected commit and its server; no server
// means that the signed state decides. In the one-line case, c's history holds both b and c while
// b's lacks c, so c wins. In the split case neither history holds the other commit, so a stays.
test.each<[string, CloneUrlState[], Record<string, DescentVerdict>, string, string?]>([
  ["stands while all servers have it", servers(a, a), {}, a],
  ["stands when no server has the ref", [server("one", {})], {}, a],
  ["stands while a newer commit is being verified", servers(a, b), {}, a],
  ["gives way to a descendant", servers(a, b), { [b]: new Set([b, a]) }, b, "two"],
  [
    "gives way to the newest of one line",
    servers(b, a, c),
    { [b]: new Set([b, a]), [c]: new Set([c, b, a]) },
    c,
    "three",
  ],
  [
    "stands when two went on in different directions",
    servers(b, c),
    { [b]: new Set([b, a]), [c]: new Set([c, a]) },
    a,
  ],
  [
    "ignores commits that lie aside or can't be read",
    servers(b, c, d),
    { [b]: new Set([b, a]), [c]: "unrelated", [d]: "unavailable" },
    b,
    "one",
  ],
  ["waits for all verdicts", servers(b, c), { [b]: new Set([b, a]) }, a],
  ["names the preferred server of several", servers(b, b), { [b]: new Set([b, a]) }, b, "two"],
])("a signed branch %s", (_name, urls, verdicts, commitId, sourceUrl) => {
  const ref = deriveAuthoritativeRefs(evidence(urls, state({ [main]: a }), { verdicts })).get(main);
  expect([ref?.commitId, ref?.source, ref?.sourceUrl]).toEqual([
    commitId,
    sourceUrl ? "git" : "state",
    sourceUrl,
  ]);
});

test("a signed tag that names the tag object stands for the commit that this object names, once it was read", () => {
  const v1 = "refs/tags/v1";
  const urls = [
    server("liar", { [v1]: tag, [`${v1}^{}`]: c }),
    server("two", { [v1]: tag, [`${v1}^{}`]: b }),
  ];
  // Without a proof the tag object is unread rather than unavailable, hence still pending, and the
  // differing peeled commits of the servers settle nothing.
  const unread = evidence(urls, state({ [v1]: tag }));
  expect(deriveAuthoritativeRefs(unread).get(v1)).toMatchObject({ commitId: tag, isPending: true });
  expect(compareServers(urls, unread.signed).statuses.get("liar")?.get(v1)).toBe("connected");
  // Now the object itself names b, so the server that peels the same tag to c is found to be
  // behind.
  const read = evidence(urls, state({ [v1]: tag }), { tags: { [tag]: b } });
  expect(deriveAuthoritativeRefs(read).get(v1)).toMatchObject({ commitId: b, tagId: tag, source: "state" });
  const { statuses } = compareServers(urls, read.signed);
  expect([statuses.get("liar")?.get(v1), statuses.get("two")?.get(v1)]).toEqual(["behind", "match"]);
});

test("nobody can hang a message of their own on a signed commit that others tag without one", () => {
  const v1 = "refs/tags/v1";
  const annotated = (url: string, tagId: string) => server(url, { [v1]: tagId, [`${v1}^{}`]: a });
  const tagOf = (...urls: CloneUrlState[]) =>
    deriveAuthoritativeRefs(evidence(urls, state({ [v1]: a }))).get(v1)?.tagId;
  // Server "three" lacks the tag and so has no say. In the next two cases a server has the signed
  // commit with another tag object or with none, and either is enough to drop the annotation.
  expect(tagOf(annotated("one", tag), annotated("two", tag), server("three", {}))).toBe(tag);
  expect(tagOf(annotated("one", tag), annotated("liar", d))).toBeUndefined();
  expect(tagOf(annotated("liar", d), server("two", { [v1]: a }))).toBeUndefined();
});

test("what nobody signed is what most servers have, then what the preferred one has", () => {
  // For refs/x, b has two servers against one. For refs/y it is one against one, and the half
  // point for the preferred "two" makes a win by 1.5 to 1.
  const urls = [
    server("one", { "refs/x": a, "refs/y": b }),
    server("two", { "refs/x": b, "refs/y": a }),
    server("three", { "refs/x": b }),
    server("four", { "refs/x": c, "refs/z": c }, "error"),
  ];
  const refs = deriveAuthoritativeRefs(evidence(urls, null));
  expect([...refs].map(([name, { commitId, sourceUrl }]) => [name, commitId, sourceUrl])).toEqual([
    ["refs/x", b, "two"],
    ["refs/y", a, "two"],
    // The fourth server is lost, but what it told stays.
    ["refs/z", c, "four"],
  ]);
  // Without signed refs this comparison measures against what "one" has, not against the majority:
  // a is expected for refs/x, and two of three servers differ. The one in error isn't counted, and
  // "three" lacks refs/y, which leaves two there.
  const { statuses, discrepancies } = compareServers([...urls, server("five", {}, "untested")], undefined);
  expect(["one", "two", "four", "five"].map((url) => statuses.get(url)?.get("refs/x"))).toEqual([
    "match",
    "behind",
    "error",
    "unknown",
  ]);
  expect(discrepancies).toMatchObject([
    { refName: "refs/x", expectedCommit: a, disagreeCount: 2, totalServers: 3 },
    { refName: "refs/y", expectedCommit: b, disagreeCount: 1, totalServers: 2 },
  ]);
});

// A substitute needs more than half of all servers. Two of three have b, and 2 * 2 > 3; with one
// each of two, 2 * 1 > 2 fails and the lost commit stays as it is.
test.each([
  ["what most servers have", [b, c, b], b],
  ["what the only server has", [b], b],
  ["nothing while servers differ", [b, c], undefined],
  ["nothing while no server has the branch", [], undefined],
])("in place of a signed commit that no server has, all get %s", (_, commits, substitute) => {
  const found = evidence(servers(...commits), state({ [main]: a }), {
    lostCommit: a,
    verdicts: { [b]: "unrelated", [c]: "unrelated" },
  });
  const refs = deriveAuthoritativeRefs(found);
  // The signed view must show the substitute as well, since going back to the signed commit would
  // name one that can't be read.
  const shown = ["default", "nostr"].map((view) => deriveEffectiveRefs(view, refs, found).get(main));
  const expected = { commitId: substitute ?? a, signed: { commitId: a } };
  for (const ref of [refs.get(main), ...shown]) {
    expect(ref).toMatchObject(expected);
    // Gives true where a substitute is expected and undefined otherwise, as the flag is left out
    // rather than set to false.
    expect(ref?.isSubstitute).toBe(substitute && true);
  }
});

test("a signed commit that no server had is back once two went on from it in different directions", () => {
  const verdicts = { [b]: new Set([b, a]), [c]: new Set([c, a]) };
  // Two of three servers have b, which would do for a substitute. But both b and c lead back to a,
  // so their servers must have it: it no longer counts as lost, and neither follower is newest.
  const found = evidence(servers(b, c, b), state({ [main]: a }), { lostCommit: a, verdicts });
  const ref = deriveAuthoritativeRefs(found).get(main);
  expect([ref?.commitId, ref?.isLost, ref?.isSubstitute]).toEqual([a, undefined, undefined]);
});

test("a server is up to date when it has the signed branches and tags, and no others", () => {
  const signed = resolveSignedRefs(state({ [main]: a, "refs/tags/v1": b }), [], () => undefined);
  // What is passed in comes last and so replaces the matching tag or adds a name. HEAD and pull
  // refs lie outside branches and tags and don't count.
  const reflects = (more: Record<string, string>) =>
    serversWithRefs([server("one", { [main]: a, "refs/tags/v1": b, ...more })]).servers.map(
      (one) => signed && reflectsSignedRefs(one, signed),
    );
  expect(reflects({ HEAD: a, "refs/pull/1/head": c })).toEqual([true]);
  expect(reflects({ "refs/heads/deleted": a })).toEqual([false]);
  expect(reflects({ "refs/tags/v1": c })).toEqual([false]);
});

// In the second case the server's HEAD, main, is signed and so beats dev, though dev is listed
// first. In the fourth main isn't signed, and the first signed branch takes its place.
test.each([
  ["a signed HEAD", state({ [main]: a, "refs/heads/dev": b }, "refs/heads/dev"), "refs/heads/dev"],
  ["no signed HEAD", state({ "refs/heads/dev": b, [main]: a }), main],
  ["a signed HEAD that the state doesn't list", state({ [main]: a }, "refs/heads/evil"), main],
  ["servers whose HEAD nobody signed", state({ "refs/heads/dev": b }), "refs/heads/dev"],
  ["no signed state", null, main],
])("HEAD stands for a signed branch where there is one: %s", (_, signed, headRef) => {
  const honest = server("one", { [main]: a, "refs/heads/evil": c });
  // Leaves the HEAD pointer as all that the server tells, so the result can't come from the
  // branches it listed.
  honest.infoRefs = {
    ...honest.infoRefs,
    refs: new Map(),
    capabilities: [],
    symrefs: new Map([["HEAD", main]]),
  };
  expect(headRefOf(evidence([honest], signed))).toBe(headRef);
});

test("no server makes a branch the default one that nobody has, nor anything else", () => {
  const pointing = (url: string, head: RefName, refs: Record<string, string>) => {
    const one = server(url, refs);
    if (one.infoRefs)
      one.infoRefs = { ...one.infoRefs, symrefs: new Map<RefName, RefName>([["HEAD", head]]) };
    return one;
  };
  // The HEAD of "two" is asked first, as it is preferred. It is passed over when no server has
  // that branch, and also when it is no branch, even though "one" does serve that pull ref.
  const headOf = (...heads: [RefName, RefName]) =>
    headRefOf(
      evidence(
        [
          pointing("one", heads[0], { [main]: a, "refs/pull/1/head": b }),
          pointing("two", heads[1], { [main]: a }),
        ],
        null,
      ),
    );
  expect(headOf(main, "refs/heads/nowhere")).toBe(main);
  expect(headOf(main, "refs/pull/1/head")).toBe(main);
  expect(headRefOf(evidence([pointing("one", main, {})], null))).toBe(main); // nothing was pushed yet
});

/** A small generator of random numbers, so that a failure can be repeated. */
function dice(seed: number) {
  let now = Math.imul(seed, 0x9e3779b1);
  // The unsigned shift keeps the result from being negative, so it lies between 0 and below - 1.
  // Each call moves the state on: a roll added, dropped or moved changes the rest of the case for
  // the same seed.
  return (below: number) => {
    now = Math.imul(now ^ (now >>> 15), 0x2c1b3c6d) + 0x6d2b79f5;
    return ((now ^ (now >>> 13)) >>> 4) % below;
  };
}

/**
 * One server lies among honest ones. It may put any commit under any name, add peeled lines and cut ids; some of its
 * commits stand on signed ones, and some begin like them.
 */
function makeCase(seed: number) {
  const roll = dice(seed);
  const pick = <T>(list: readonly T[]): T => list[roll(list.length)] as T;
  const hex = (length: number) => Array.from({ length }, () => roll(16).toString(16)).join("");
  const names = [...["main", "dev"].map(branchRef), ...["v1", "v2", "v3"].map(tagRef)];
  const truth = new Map<RefName, string>(names.map((name) => [name, hex(40)]));
  const tags = new Map<RefName, string | undefined>(
    names.map((name) => [name, name.startsWith("refs/tags/") && roll(2) ? hex(40) : undefined]),
  );
  // An annotated tag takes two lines, the tag object under the name and the commit under the
  // peeled name; all else takes one.
  const honestLines = names.flatMap((name) => {
    const tagId = tags.get(name);
    const commit = truth.get(name) ?? "";
    return tagId ? [[name, tagId] as const, [`${name}^{}`, commit] as const] : [[name, commit] as const];
  });
  // Signs the tag object or the commit, and in about a quarter of the cases only the first 7 to 26
  // characters of it.
  const signedText = (name: RefName) => {
    const full = (roll(2) && tags.get(name)) || (truth.get(name) ?? "");
    return roll(4) === 0 ? full.slice(0, 7 + roll(20)) : full;
  };
  const signed = Object.fromEntries(names.map((name) => [name, signedText(name)]));

  // One real descendant for each name, from its id to the true commit. Only these may be shown in
  // place of a signed branch.
  const children = new Map(names.map((name) => [hex(40), truth.get(name) ?? ""]));
  // These share 7 to 16 leading characters with the signed id, or fewer than 16 if that was cut
  // shorter, and go on at random to the full length. They catch code that takes a common beginning
  // for the same commit.
  const alike = names.map((name) => `${signed[name]?.slice(0, 7 + roll(10))}${hex(40)}`.slice(0, 40));
  // The children are in here too. In the verdicts below they are first called unrelated and then
  // given their set, so the spread of the children must stay last.
  const forged = [...children.keys(), ...alike, hex(40), hex(40), "0", "", hex(7)];
  const known = [...truth.values(), ...[...tags.values()].flatMap((tagId) => tagId ?? [])];
  const lies = names.flatMap((name) => {
    const value = pick([...forged, ...known]);
    // Mixes in the true tag object or commit, so that a false peeled line often hangs on a true
    // id.
    const plain = pick([value, tags.get(name) ?? value, truth.get(name) ?? value]);
    const lines = [
      [name, plain] as const,
      ...(roll(2) ? [[`${name}^{}`, pick(forged)] as const] : []),
      ...(roll(4) === 0 ? [[`${name}/docs`, pick(forged)] as const] : []),
    ];
    return roll(8) === 0 ? lines.toReversed() : lines;
  });
  const urls = ["one", "two", "three"].map((url) => server(url, honestLines));
  // The position runs from first to last, because order decides some ties. Three honest servers,
  // the preferred one among them, always stand against this one.
  urls.splice(roll(4), 0, server("liar", lies));

  // What reading objects proves, whoever sends them: their ids are hashes of their content.
  const proofs: Proofs = {
    verdicts: Object.fromEntries([
      ...forged.map((commit) => [commit, "unrelated"] as const),
      ...[...children].map(([child, parent]) => [child, new Set([child, parent])] as const),
    ]),
    tags: Object.fromEntries([
      ...[...truth.values()].map((commit) => [commit, commit]),
      ...names.flatMap((name) => (tags.get(name) ? [[tags.get(name), truth.get(name)]] : [])),
    ]),
  };
  return { names, truth, tags, signed, urls, children, proofs, isRead: roll(2) === 1 };
}

test("among honest servers, one that lies never has an unsigned commit shown, or called signed or newer", () => {
  for (let seed = 1; seed <= 500; seed++) {
    const { names, truth, tags, signed, urls, children, proofs, isRead } = makeCase(seed);
    // Without the tag proofs, a signed tag object stays unread. Verdicts are given either way, or
    // branches would stay pending and followers never be tried.
    const found = evidence(urls, state(signed), isRead ? proofs : { verdicts: proofs.verdicts });
    const refs = deriveAuthoritativeRefs(found);
    const { statuses } = compareServers(urls, found.signed);
    for (const name of names) {
      const commit = truth.get(name) ?? "";
      const about = `seed ${seed}, ${name}, signed as ${signed[name]}`;
      for (const view of ["default", "nostr"]) {
        const shown = deriveEffectiveRefs(view, refs, found).get(name);
        // The only permitted step away from the signed commit: a branch, in the default view, on
        // the child made for that very name.
        const isFollower =
          view === "default" &&
          name.startsWith("refs/heads/") &&
          children.get(shown?.commitId ?? "") === commit;
        // Until the signed tag was read it stands for itself, and an abbreviation that fits two commits for neither.
        const isShort = [commit, tags.get(name) ?? ""].some((one) =>
          isAbbreviationOf(shown?.commitId ?? "", one),
        );
        const isUndecided = shown?.commitId === shown?.tagId || isShort;
        expect(shown?.commitId === commit || isFollower || isUndecided, about).toBe(true);
        // For a follower this compares the source with itself and so demands nothing. All else
        // must come from the signed state, and a ref that is missing fails here.
        expect(isFollower ? shown?.source : "state", about).toBe(shown?.source);
      }
      const ahead = refs.get(name)?.ahead ?? [];
      // Each commit called newer must be a child of this name's commit. A made-up id has no parent
      // in the map, puts undefined into the first set and fails; with nothing ahead both sets are
      // empty.
      expect(new Set(ahead.map((id) => children.get(id))), about).toEqual(new Set(ahead.map(() => commit)));
      // Includes the lying server: it may be called a match, but only where it really has the true
      // commit or tag object.
      for (const one of urls)
        if (statuses.get(one.url)?.get(name) === "match")
          expect([commit, tags.get(name)], about).toContain(commitOn(one, name));
    }
  }
});
