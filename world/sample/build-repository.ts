import { createHash, randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { git } from "../git";

/** Built once and used by every world from then on; safe to delete. */
const cache = fileURLToPath(new URL("../../.cache/repositories", import.meta.url));

export interface Identity {
  name: string;
  email: string;
}

export interface CommitDraft {
  /** Full name of the ref that moves, such as "refs/heads/main". */
  ref: string;
  /** Marks of the parents; none for a root. */
  parents: number[];
  author: Identity;
  /** Unix seconds. */
  time: number;
  message: string;
  /** Everything in the commit, or only what changed since the first parent. */
  tree: "whole" | "changes";
  /** By path; undefined takes the file away. */
  files: Iterable<[path: string, file: string | Buffer | SpecialFile | undefined]>;
}

export interface SpecialFile {
  mode: "100755" | "120000" | "160000";
  /** The text, the link's target, or the commit of a submodule. */
  content: string;
}

/** Writes a history in the language of `git fast-import`. */
export class HistoryWriter {
  readonly parts: (string | Buffer)[] = [];
  private lastMark = 0;

  private data(content: string | Buffer): void {
    this.parts.push(`data ${Buffer.byteLength(content)}\n`, content, "\n");
  }

  private person(role: string, { name, email }: Identity, time: number): void {
    this.parts.push(`${role} ${name} <${email}> ${time} +0000\n`);
  }

  /** Gives the mark by which later commits and tags name this one. */
  commit({ ref, parents, author, time, message, tree, files }: CommitDraft): number {
    const mark = ++this.lastMark;
    if (parents.length === 0) this.parts.push(`reset ${ref}\n`); // else it would continue what the ref held
    this.parts.push(`commit ${ref}\nmark :${mark}\n`);
    this.person("author", author, time);
    this.person("committer", author, time);
    this.data(`${message}\n`);
    parents.forEach((parent, i) => {
      this.parts.push(`${i === 0 ? "from" : "merge"} :${parent}\n`);
    });
    if (tree === "whole") this.parts.push("deleteall\n");
    for (const [path, file] of files) {
      if (file === undefined) this.parts.push(`D ${path}\n`);
      else if (typeof file === "string" || Buffer.isBuffer(file)) {
        this.parts.push(`M 100644 inline ${path}\n`);
        this.data(file);
      } else if (file.mode === "160000") this.parts.push(`M 160000 ${file.content} ${path}\n`);
      else {
        this.parts.push(`M ${file.mode} inline ${path}\n`);
        this.data(file.content);
      }
    }
    return mark;
  }

  /** Points a ref at a commit: a branch, or a tag without a text of its own. */
  point(ref: string, mark: number): void {
    this.parts.push(`reset ${ref}\nfrom :${mark}\n\n`);
  }

  annotatedTag(name: string, mark: number, tagger: Identity, time: number, message: string): void {
    this.parts.push(`tag ${name}\nfrom :${mark}\n`);
    this.person("tagger", tagger, time);
    this.data(`${message}\n`);
  }
}

/** The folder of a bare repository with that history. The key changes when the history does. */
export async function buildRepository(
  name: string,
  key: string,
  write: (history: HistoryWriter) => void,
): Promise<string> {
  const folder = join(cache, `${name}-${createHash("sha256").update(key).digest("hex").slice(0, 12)}.git`);
  if (existsSync(folder)) return folder;
  const draft = `${folder}.${randomUUID()}`; // another process may be building the same one
  await mkdir(draft, { recursive: true });
  await git(draft, ["init", "-q", "--bare", "--template=", "--initial-branch=main"]);
  const history = new HistoryWriter();
  write(history);
  const input = Buffer.concat(
    history.parts.map((part) => (typeof part === "string" ? Buffer.from(part) : part)),
  );
  await git(draft, ["fast-import", "--quiet", "--date-format=raw"], { input });
  await git(draft, ["pack-refs", "--all"]); // as servers do in time: thousands of files take a while to read
  await rename(draft, folder).catch(() => rm(draft, { recursive: true }));
  return folder;
}
