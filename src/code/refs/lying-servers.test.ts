/*
 * Runs the real pool and both ways of measuring branches against imitation git servers that may be
 * late, ahead, lying or flaky. Each seed makes a small history in memory, a set of signed refs and
 * one to three servers. The replaced fetch finds the case by the seed in the address. Once the
 * pool has concluded, its claims are compared with the truth, which is computed from all objects.
 * Not knowing is accepted throughout; a false claim is not.
 */
import { afterAll, expect, test, vi } from "vitest";
import { encodeCommitObject, readCommitParents } from "@/git/objects/commit-objects";
import { type GitObjectType, makePackableObject, type PackableObject } from "@/git/objects/git-objects";
import { writePackfile } from "@/git/objects/packfile-writer";
import { encodeTreeEntries, parseTreeEntries } from "@/git/objects/tree-objects";
import { BranchDivergences } from "@/git/pool/branch-divergences";
import { commitOn } from "@/git/pool/clone-url-tracker";
import { GitServerPool } from "@/git/pool/git-server-pool";
import { comparedCommit } from "@/git/pool/history-queries";
import { isConcluded } from "@/git/pool/pool-state";
import { encodePktLine, FLUSH } from "@/git/wire/pkt-lines";
import type { RefName } from "@/lib/ref-name";
import { slicesOf } from "@/lib/slices";
import { measureBranch } from "./use-branch-divergence";

// A single test goes through all the cases, which takes longer than the usual limit allows.
vi.setConfig({ testTimeout: 60_000 });

/** A small generator of random numbers, so that a failure can be repeated. */
function dice(seed: number) {
  let now = Math.imul(seed, 0x9e3779b1);
  return () => {
    now = Math.imul(now ^ (now >>> 15), 0x2c1b3c6d) + 0x6d2b79f5;
    // The shift by 0 makes the number unsigned, so the result is at least 0 and below 1. The picks
    // below rely on that to stay within their lists.
    return ((now ^ (now >>> 13)) >>> 0) / 2 ** 32;
  };
}

const bytes = (text: string) => new TextEncoder().encode(text);
const text = (data: Uint8Array) => new TextDecoder().decode(data);

/** All objects that exist; servers differ in what they say of them. */
class Objects extends Map<string, PackableObject> {
  async put(type: GitObjectType, data: Uint8Array): Promise<string> {
    const object = await makePackableObject(type, data);
    // Kept under its own hash, so putting the same content twice leaves one object.
    this.set(object.hash, object);
    return object.hash;
  }

  async commit(message: string, time: number | undefined, parentHashes: string[]): Promise<string> {
    // The message is also the content of the only file, so commits with different messages have
    // different trees.
    const file = await this.put("blob", bytes(message));
    const treeHash = await this.put("tree", encodeTreeEntries([{ mode: "100644", name: "a", hash: file }]));
    const who = { name: "Ada", email: "", timestamp: time, timezone: "+0000" };
    const fields = { treeHash, parentHashes, author: who, committer: who, message };
    return this.put("commit", encodeCommitObject(fields));
  }

  tag(commitId: string, message: string): Promise<string> {
    const tagger = "tagger Ada <> 1700000000 +0000";
    // The server later finds the tagged commit by the "object" line, so that line has to come
    // first.
    return this.put("tag", bytes(`object ${commitId}\ntype commit\ntag v1\n${tagger}\n\n${message}\n`));
  }

  parents(id: string): string[] {
    const data = this.get(id)?.data;
    // An unknown id, such as one cut short by a liar, has no parents rather than being an error.
    return data ? readCommitParents(data) : [];
  }

  /** The commit itself and all that lies behind it. */
  ancestors(id: string): Set<string> {
    const found = new Set([id]);
    // A set that grows while it is walked also visits what was added, and takes nothing twice, so
    // this reaches the roots and ends.
    for (const next of found) for (const parent of this.parents(next)) found.add(parent);
    return found;
  }
}

interface Server {
  refs: [name: string, id: string][];
  hidden: Set<string>;
  isFlaky: boolean;
  /** It sends nothing to whoever asks for a whole history. */
  isEmptyHanded: boolean;
}

/** Answers as git does, but leaves out what the server hides. */
async function answer(objects: Objects, server: Server, url: string, body: string): Promise<Response> {
  if (url.includes("/info/refs")) {
    const capabilities =
      "multi_ack_detailed side-band-64k ofs-delta shallow filter object-format=sha1 symref=HEAD:refs/heads/main";
    // Git expects the capabilities after a zero byte in the first line only.
    const lines = server.refs.map(([name, id], i) => `${id} ${name}${i === 0 ? `\0${capabilities}` : ""}\n`);
    return new Response(["# service=git-upload-pack\n", "", ...lines, ""].map(encodePktLine).join(""));
  }
  const wanted = [...body.matchAll(/want (\w{40})/g)].map(([, id = ""]) => id);
  // A hidden commit isn't acknowledged, as that would admit that the server has it.
  const common = [...body.matchAll(/have (\w{40})/g)].flatMap(([, id = ""]) =>
    server.hidden.has(id) ? [] : id,
  );
  // Whoever has a commit is taken to have all that lies behind it, so none of that is sent.
  const leftOut = new Set(common.flatMap((id) => [...objects.ancestors(id)]));
  // Without a "deepen" the whole history is asked for.
  const depth = Number(/deepen (\d+)/.exec(body)?.[1] ?? Number.POSITIVE_INFINITY);
  const sent = new Map<string, PackableObject>();
  // Gives back nothing for what is hidden or doesn't exist, which lets the callers refuse or stop
  // there.
  const send = (id: string) => {
    const object = server.hidden.has(id) ? undefined : objects.get(id);
    if (object) sent.set(id, object);
    return object;
  };
  if (!wanted.every(send)) return new Response(encodePktLine("ERR upload-pack: not our ref"));
  // A wanted tag is followed to its commit. The text of a commit starts with "tree", so it doesn't
  // match and its own id stays.
  let ring = wanted.map((id) => /^object (\w+)/.exec(text(objects.get(id)?.data ?? bytes("")))?.[1] ?? id);
  // The wanted objects were put in only to check them. With common commits they may be known to
  // the asker already, and the walk puts back those commits that aren't.
  if (common.length > 0) sent.clear();
  // Each round is one generation: a depth of 1 sends the wanted commits without their parents.
  for (let step = 0; step < depth && ring.length > 0; step++) {
    ring = ring.filter((id) => !leftOut.has(id));
    // A hidden commit falls out here, so its parents are not reached by way of it.
    const commits = ring.flatMap((id) => (objects.get(id)?.type === "commit" ? (send(id) ?? []) : []));
    for (const { data } of body.includes("filter tree:0") ? [] : commits) {
      // A commit starts with "tree " and 40 hex digits, which are the characters from 5 up to 45.
      const tree = send(text(data).slice(5, 45));
      for (const { hash } of tree && !body.includes("blob:none") ? parseTreeEntries(tree.data) : [])
        send(hash);
    }
    // Two children may share a parent, and a merge may lead back to what was sent already; both
    // would otherwise be walked twice.
    ring = [...new Set(commits.flatMap(({ hash }) => objects.parents(hash)))].filter((id) => !sent.has(id));
  }
  if (server.isEmptyHanded && depth === Number.POSITIVE_INFINITY && common.length === 0) sent.clear();
  const pack = Buffer.from(await writePackfile([...sent.values()]));
  // The length counts its own four digits and the band byte too: a pack of 100 bytes gives 105,
  // written "0069".
  const length = (pack.length + 5).toString(16).padStart(4, "0");
  const negotiation =
    common.map((id) => encodePktLine(`ACK ${id} common\n`)).join("") || encodePktLine("NAK\n");
  // Band 1 carries the pack. The history is small enough for it to fit into one line.
  return new Response(Buffer.concat([bytes(negotiation), bytes(`${length}\x01`), pack, bytes(FLUSH)]));
}

/** A small history, what was signed of it, and servers that are up to date, late, ahead or lying. */
async function makeCase(seed: number) {
  const roll = dice(seed);
  const pick = <T>(list: readonly T[]): T => list[Math.floor(roll() * list.length)] as T;
  const objects = new Objects();
  const commits: string[] = [];
  for (let i = 0; i < 14; i++) {
    const isRoot = i === 0 || roll() < 0.05;
    // The first parent is one of the latest two commits, which makes lines that fork. About a
    // third of the commits draw a second parent from anywhere before them, which makes merges.
    const parents = isRoot ? [] : [pick(commits.slice(-2)), ...(roll() < 0.3 ? [pick(commits)] : [])];
    commits.push(
      await objects.commit(`${seed} ${i}`, roll() < 0.1 ? pick([undefined, 0, -1]) : 1_700_000_000 + i, [
        ...new Set(parents),
      ]),
    );
  }
  // Drawn independently, so the two branches may be equal, one ahead of the other, apart or
  // unrelated.
  const signed = new Map<RefName, string>([
    ["refs/heads/main", pick(commits)],
    ["refs/heads/dev", pick(commits)],
    ["refs/tags/v1", pick(commits)],
  ]);
  const tagId = await objects.tag(signed.get("refs/tags/v1") ?? "", `First ${seed}`);
  const makeServer = async (kind: "honest" | "late" | "ahead" | "liar"): Promise<Server> => {
    const refs: Server["refs"] = [];
    for (const [name, commit] of signed) {
      // Dated later than the real commits. About half stand on the signed commit and so look like
      // honest progress.
      const forged = await objects.commit(
        `Forged ${roll()}`,
        1_800_000_000,
        roll() < 0.5 ? [commit] : [pick(commits)],
      );
      // The signed commit is among its own ancestors, so this list is never empty.
      const later = commits.filter((id) => objects.ancestors(id).has(commit));
      const id = {
        honest: commit,
        late: pick([...objects.ancestors(commit)]),
        ahead: pick(later),
        liar: forged,
      }[kind];
      // An honest server always lists the tag object for the tag, the others about half the time.
      const plain = name === "refs/tags/v1" && (kind === "honest" || roll() < 0.5) ? tagId : id;
      // A liar may also tell the truth, cut the id to seven digits or name some other real commit.
      refs.push([name, pick(kind === "liar" ? [plain, commit, id.slice(0, 7), pick(commits)] : [plain])]);
      // Git tells the commit behind a tag in such an extra line. A liar adds one to branches as
      // well.
      if (plain === tagId || kind === "liar") refs.push([`${name}^{}`, id]);
    }
    const hidden = new Set(kind === "liar" ? [...objects.keys()].filter(() => roll() < 0.1) : []);
    return { refs, hidden, isFlaky: roll() < 0.3, isEmptyHanded: kind === "liar" && roll() < 0.5 };
  };
  // A liar is drawn two times in five. No honest server has to be among those of a case.
  const kinds = ["honest", "late", "ahead", "liar", "liar"] as const;
  const count = 1 + Math.floor(roll() * 3);
  const servers = await Promise.all(Array.from({ length: count }, () => makeServer(pick(kinds))));
  return { roll, objects, signed, tagId, servers };
}

afterAll(() => vi.unstubAllGlobals());

const CASES = 250;
const AT_ONCE = 10;

test("whatever servers say, nothing is called signed, ahead, missing, merged or orphaned that isn't", async () => {
  const cases = new Map<string, Awaited<ReturnType<typeof makeCase>>>();
  vi.stubGlobal("fetch", async (url: string, init?: RequestInit) => {
    const [, position, seed = ""] = /server(\d)\/(\d+)/.exec(url) ?? [];
    const made = cases.get(seed);
    const server = made?.servers[Number(position)];
    if (!server || (server.isFlaky && made.roll() < 0.3)) return new Response("busy", { status: 503 });
    return answer(made.objects, server, url, String(init?.body));
  });

  async function check(seed: number) {
    const made = await makeCase(seed);
    // Has to happen before the pool is made, since requests for an unknown seed are answered as
    // busy.
    cases.set(`${seed}`, made);
    const { objects, signed, tagId, servers } = made;
    const pool = new GitServerPool({ cloneUrls: servers.map((_, i) => `http://server${i}/${seed}.git`) });
    const refs = [...signed].map(([name, id]) => ({
      name,
      commitId: name === "refs/tags/v1" ? tagId : id,
      // Whoever signs may write a commit twice, and in capitals.
      ...(name !== "refs/tags/v1" && seed % 5 === 0 && { tagId: id.toUpperCase() }),
    }));
    pool.setAuthoritativeStateEvent({ refs, headRef: "refs/heads/main", createdAt: 0 });
    pool.subscribe(() => {});
    await vi.waitUntil(() => isConcluded(pool.getState()), { timeout: 20_000, interval: 2 });
    for (const name of signed.keys()) await pool.resolveRef(name);

    const { effectiveRefs, authoritativeHead: head, urls } = pool.getState();
    for (const [name, commit] of signed) {
      const about = `seed ${seed}, ${name}`;
      const shown = effectiveRefs.get(name);
      // A branch may be shown further on than what was signed, as long as it contains that commit.
      // A tag may not move.
      const isFollower = name !== "refs/tags/v1" && objects.ancestors(shown?.commitId ?? "").has(commit);
      // A substitute is allowed only when no server would give out the signed commit.
      const isLost = shown?.isSubstitute && servers.every(({ hidden }) => hidden.has(commit));
      // Until a signed tag could be read, it stands for itself.
      expect([commit, tagId].includes(shown?.commitId ?? "") || isFollower || isLost, about).toBe(true);
      for (const id of shown?.ahead ?? []) expect(objects.ancestors(id).has(commit), about).toBe(true);
      // A server that is said to match must really list the signed commit or the tag object that
      // stands for it.
      for (const server of urls.values())
        if (server.refStatus.get(name) === "match")
          expect([commit, tagId], about).toContain(commitOn(server, name));
    }
    if (head?.isLost)
      expect(
        servers.every(({ hidden }) => hidden.has(head.signed?.commitId ?? "")),
        `seed ${seed}`,
      ).toBe(true);

    const [main, dev] = (["refs/heads/main", "refs/heads/dev"] as const).map(
      (name) => effectiveRefs.get(name)?.commitId ?? "",
    );
    const { signal } = new AbortController();
    // The same two branches are measured singly and then as part of a joint reading, and both
    // answers are held against one truth.
    const measured = await measureBranch(
      comparedCommit(pool, main ?? ""),
      comparedCommit(pool, dev ?? ""),
      signal,
    );
    const told = await new BranchDivergences(pool).measure(main ?? "", [dev ?? ""], signal);
    const [inMain, inDev] = [objects.ancestors(main ?? ""), objects.ancestors(dev ?? "")];
    const countOnly = (a: Set<string>, b: Set<string>) => [...a].filter((id) => !b.has(id)).length;
    const [ahead, behind] = [countOnly(inDev, inMain), countOnly(inMain, inDev)];
    // When all of the branch's commits are missing from the main one, nothing is shared. Equal
    // tips give 0 ahead, but a branch has at least its own tip, so they don't count as unrelated.
    const truth = ahead === inDev.size ? { kind: "unrelated" } : { kind: "apart", ahead, behind };
    const answers = [truth, { kind: "unknown" }, undefined];
    expect(answers, `seed ${seed}`).toContainEqual(measured);
    expect(answers, `seed ${seed}`).toContainEqual(told?.get(dev ?? ""));
    pool.dispose();
  }
  const seeds = Array.from({ length: CASES }, (_, index) => index + 1);
  // Each slice is finished before the next starts, so at most ten pools are busy at once.
  for (const some of slicesOf(seeds, AT_ONCE)) await Promise.all(some.map(check));
});
