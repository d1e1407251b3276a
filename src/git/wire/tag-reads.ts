import { packObjectType } from "../objects/packfile-reader";
import { type GitTag, parseTagObject } from "../objects/tag-objects";
import type { GitServer } from "./server-access";
import { fetchHistory, findAmong } from "./upload-pack";

/** Those of the annotated tags that the server has, in as few requests as possible. The cache keeps them. */
export async function readTags(
  server: GitServer,
  ids: readonly string[],
  signal: AbortSignal,
): Promise<Map<string, GitTag | "commit">> {
  const { access } = server;
  const objects = await findAmong(ids, async (some) => {
    const found = await access.sendTimed(server, signal, (to) => fetchHistory(to, some, 1, signal));
    return some.flatMap((id) => found.get(id) ?? []);
  });
  const ofType = (type: string) => objects.filter((object) => packObjectType(object) === type);
  const tags = ofType("tag").map(({ hash, data }) => ({ hash, tag: parseTagObject(data) }));
  access.cache.putTags(tags);
  return new Map<string, GitTag | "commit">([
    ...tags.map(({ hash, tag }) => [hash, tag] as const),
    // Nothing else tells whether an id that should name a tag names its commit.
    ...ofType("commit").map(({ hash }) => [hash, "commit"] as const),
  ]);
}
