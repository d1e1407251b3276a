import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { patchEvent } from "@/events/items/patch-event";
import { GitServerPool } from "@/git/pool/git-server-pool";
import { type BranchServer, type ChangedFiles, serveBranches } from "../../../world/branch-server";
import { git } from "../../../world/git";
import { type PatchMail, patchMails, publishPatch } from "../../../world/patch-mails";
import { verifyPatchChain } from "./verify-patch-chain";

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 }); // git runs for every step

const lines = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => `line ${from + index}\n`).join("");
const latin1 = (text: string) => Buffer.from(text, "latin1");
const png = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0, 1, 2, 3]);

const before: ChangedFiles = {
  "README.md": "# Garden\n\n- one\n- \n- two\n\nMore.\n",
  "sql/query.sql": `${lines(1, 9)}-- note\n--- old\n${lines(10, 19)}`,
  "long.txt": lines(1, 200),
  "crlf.txt": "one\r\ntwo\r\nthree\r\n",
  "bare.txt": "one\ntwo",
  "café.txt": latin1("café\none\ntwo\nthree\nfour\nfive\n"),
  "dir/only.txt": lines(1, 20),
  "a/x.txt": lines(30, 60),
  "run.sh": "#!/bin/sh\necho run\n",
  link: { mode: "120000", content: "README.md" },
  vendor: { mode: "160000", content: "1".repeat(40) },
  "logo.png": png,
};

/** What a commit does, by what it shows. */
const changes: Record<string, ChangedFiles> = {
  "a changed line": { "long.txt": lines(1, 99) + lines(101, 200) },
  "several hunks": { "long.txt": `new\n${lines(1, 49)}${lines(52, 120)}x\n${lines(121, 199)}` },
  "a list mark taken away": { "README.md": "# Garden\n\n- one\n- two\n\nMore, and more.\n" },
  "comments taken away": { "sql/query.sql": lines(1, 19) },
  "a rename": {
    "long.txt": undefined,
    "docs/longer.txt": lines(1, 200),
  },
  "a rename with changes": {
    "dir/only.txt": undefined,
    "only.txt": `${lines(1, 19)}end\n`,
  },
  "two files that change places": {
    "dir/only.txt": lines(30, 60),
    "a/x.txt": lines(1, 20),
  },
  "a copy": { "dir/copy.txt": lines(1, 20) },
  "a directory that loses its last file": { "dir/only.txt": undefined },
  "a file in place of a directory": {
    "dir/only.txt": undefined,
    dir: "now a file\n",
  },
  "a new script": { "bin/start.sh": { mode: "100755", content: "#!/bin/sh\n" } },
  "a file that may be run": { "run.sh": { mode: "100755", content: "#!/bin/sh\necho run\n" } },
  "another link": { link: { mode: "120000", content: "long.txt" } },
  "a link in place of a file": { "run.sh": { mode: "120000", content: "long.txt" } },
  "another commit of a submodule": { vendor: { mode: "160000", content: "2".repeat(40) } },
  "a new submodule": { tools: { mode: "160000", content: "3".repeat(40) } },
  "other line ends": { "crlf.txt": "one\r\ntwo\nthree\r\nfour\r\n" },
  "no line feed at the end": { "bare.txt": "one\ntwo\nthree" },
  "a line feed at the end": { "bare.txt": "one\ntwo\n" },
  "an empty file": { empty: "" },
  "an odd name": {
    "ü ber/dir name.txt": "text\n",
    "run.sh": undefined,
  },
  "a change near bytes that are no UTF-8": { "café.txt": latin1("café\n1\ntwo\nthree\nfour\nfive\n") },
};

const message =
  "Change something\nin a subject of two lines\n\n  An indented text,\n\n\nand diff --git in it.";
let server: BranchServer;
let repository: string;
let pool: GitServerPool;

beforeAll(async () => {
  const branches = [...Object.values(changes), { "logo.png": Buffer.concat([png, png]) }].map(
    (files, index) => [`${index}<main`, files],
  );
  server = await serveBranches({ main: before, ...Object.fromEntries(branches) }, message);
  repository = server.repository;
  pool = new GitServerPool({ cloneUrls: [server.cloneUrl] });
});
afterAll(async () => {
  pool.dispose();
  await server.close();
});

const publish = (mail: PatchMail) => patchEvent(publishPatch(mail));

async function verdictsOf(...mails: PatchMail[]): Promise<string[]> {
  const verdicts = await verifyPatchChain(mails.map(publish), pool);
  return [...verdicts.values()].map((verdict) =>
    verdict.status === "unavailable" ? verdict.reason : verdict.status,
  );
}

/** The same patch again and again, each time with one letter changed that makes another commit of it. */
function* spoil({ content, tags }: PatchMail): Generator<PatchMail> {
  const lines = content.split("\n");
  const start = lines.findIndex((line) => line.startsWith("diff --git "));
  for (const [index, line] of lines.entries()) {
    const counts = /^(?:[-+ ](?!-- |\+\+ |- $)|@@|\\|new (?:file )?mode|(?:rename|copy) (?:from|to))/.test(
      line,
    );
    if (index < start || !counts) continue;
    const at = line.startsWith("@@") ? "@@ -".length : line.length - (line.startsWith("new") ? 3 : 1);
    const letter = String.fromCharCode(line.charCodeAt(at) + 1);
    const spoilt = line.startsWith("\\") ? [] : [line.slice(0, at) + letter + line.slice(at + 1)];
    yield { content: lines.toSpliced(index, 1, ...spoilt).join("\n"), tags };
  }
}

test.each(Object.keys(changes).map((name, index) => [name, index]))(
  "the patch of %s gives its commit, and no longer does when a letter changes",
  async (_, index) => {
    const range = `main..${index}`;
    const [mail] = await patchMails(repository, range);
    const [otherMail] = await patchMails(repository, range, ["--no-prefix", "--find-copies-harder", "-U1"]);
    if (!mail || !otherMail) throw new Error("git wrote no patch");
    expect(await verdictsOf(mail)).toEqual(["match"]);
    expect(await verdictsOf(otherMail)).toEqual(["match"]);
    for (const spoilt of spoil(mail)) {
      const verdicts = await verdictsOf(spoilt);
      if (verdicts.includes("match")) expect(spoilt.content).toBe("refused");
    }
  },
);

test("the patches of a series build on one another", async () => {
  const people = (author: string, committer = author) =>
    [`author ${author}`, `committer ${committer}`]
      .map((person) => person.replace(/ (\S+)$/, " <ada@x> 1700000000 $1"))
      .join("\n");
  /** With the tree that one of the changes above gave. */
  const commit = async (parent: string, change: string, headers: string, message: string) => {
    const tree = await git(repository, ["rev-parse", `${change}^{tree}`]);
    const input = `tree ${tree}\nparent ${parent}\n${headers}\n\n${message}\n`;
    return git(repository, ["hash-object", "-t", "commit", "-w", "--stdin"], { input });
  };
  const branchOf = (change: string) => String(Object.keys(changes).indexOf(change));
  const signature = "gpgsig -----BEGIN PGP SIGNATURE-----\n \n iQEz=\n -----END PGP SIGNATURE-----";

  const main = await git(repository, ["rev-parse", "main"]);
  const moved = await commit(
    main,
    branchOf("a rename with changes"),
    people("Ada -0330", "Bo +0545"),
    "Move",
  );
  const signedBy = `${people("Ada +0000")}\n${signature}`;
  const signed = await commit(moved, branchOf("several hunks"), signedBy, "Move back\n\nAnd more.");
  const drawn = await commit(signed, `${Object.keys(changes).length}`, people("Ada +0000"), "Draw");
  const last = await commit(drawn, "main", people("Ada +0000"), "End");
  const mails = await patchMails(repository, `${main}..${last}`, ["--signoff"]); // which is in no commit
  expect(await verdictsOf(...mails)).toEqual([
    "match",
    "match",
    "Cannot check the binary change of logo.png",
    "Previous patch in chain failed verification",
  ]);
});

test("a patch that would write among git's own files is refused", async () => {
  const [mail] = await patchMails(repository, `main..${Object.keys(changes).indexOf("a new script")}`);
  if (!mail) throw new Error("git wrote no patch");
  const content = mail.content.replaceAll("bin/start.sh", ".git/hooks/post-checkout");
  expect(await verdictsOf({ ...mail, content })).toEqual([
    "Patch failed to apply for .git/hooks/post-checkout",
  ]);
});

test("who gives up takes the verdict from nobody else", async () => {
  const series = (await patchMails(repository, "main..0")).map(publish);
  const verify = (signal?: AbortSignal) =>
    verifyPatchChain(series, pool, signal).then(
      (verdicts) => [...verdicts.values()].map(({ status }) => status),
      () => "given up",
    );
  const [first, second, third] = [new AbortController(), new AbortController(), new AbortController()];
  const together = [verify(first.signal), verify(second.signal)];
  first.abort();
  expect(await Promise.all(together)).toEqual(["given up", ["match"]]);
  const alone = verify(third.signal);
  third.abort();
  expect(await Promise.all([alone, verify()])).toEqual(["given up", ["match"]]);
});
