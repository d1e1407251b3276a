import type { GitObjectType } from "../objects/git-objects";
import { packObjectType } from "../objects/packfile-reader";
import { type GitTag, parseTagObject } from "../objects/tag-objects";
import type { GitServer } from "./server-access";
import { commitsIn, fetchHistory, findAmong } from "./upload-pack";

/** An annotated tag, or what else an id turned out to name. */
export type TagOrType = GitTag | Exclude<GitObjectType, "tag">;

/** Those of the objects that the server has, in as few requests as possible. The cache keeps the tags and their commits. */
export async function readTags(
  server: GitServer,
  ids: readonly string[],
  signal: AbortSignal,
): Promise<Map<string, TagOrType>> {
  const { access } = server;
  const read = async (some: readonly string[]) => {
    const found = await access.sendTimed(server, signal, (to) => fetchHistory(to, some, 1, signal));
    access.cache.putCommits(commitsIn(found));
    return some.flatMap((id) => found.get(id) ?? []);
  };
  const objects = await findAmong(ids, read, () => access.listRefTargets(server.url));
  const found = new Map<string, TagOrType>();
  const tags: [id: string, tag: GitTag][] = [];
  for (const object of objects) {
    const type = packObjectType(object);
    if (type === "tag") tags.push([object.hash, parseTagObject(object.data)]);
    else if (type) found.set(object.hash, type);
  }
  access.cache.tags.put(tags);
  for (const [id, tag] of tags) found.set(id, tag);
  return found;
}
