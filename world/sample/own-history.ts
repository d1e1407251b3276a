import { existsSync } from "node:fs";
import { copyFile, mkdir, writeFile } from "node:fs/promises";
import { resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { git } from "../git";

const root = fileURLToPath(new URL("../..", import.meta.url));

/** This project as it was last committed; nothing when it was unpacked from an archive. */
export async function borrowOwnHistory(): Promise<string | undefined> {
  const head = await git(root, ["rev-parse", "HEAD"]).catch(() => undefined);
  if (!head) return undefined;
  const folder = resolve(root, `.cache/repositories/brambleport-${head.slice(0, 12)}.git`);
  if (existsSync(folder)) return folder;
  // It borrows the objects, so that it takes no time and no room.
  const source = resolve(root, await git(root, ["rev-parse", "--git-common-dir"]));
  await mkdir(folder, { recursive: true });
  await git(folder, ["init", "-q", "--bare", "--template=", "--initial-branch=main"]);
  await writeFile(`${folder}/objects/info/alternates`, `${source}/objects\n`);
  if (existsSync(`${source}/shallow`)) await copyFile(`${source}/shallow`, `${folder}/shallow`);
  await git(folder, ["update-ref", "refs/heads/main", head]);
  return folder;
}
