import { packObjectType } from "../objects/packfile-reader";
import { type GitTag, parseTagObject } from "../objects/tag-objects";
import type { GitServer } from "./server-access";
import { fetchObjects, fetchSingleObject } from "./upload-pack";

const MOST_NESTED_TAGS = 5;

/** The content of a file; undefined when the server lacks it. */
export async function readBlob(
  server: GitServer,
  id: string,
  signal: AbortSignal,
): Promise<Uint8Array | undefined> {
  const { access } = server;
  const blob = await access.sendTimed(server, signal, (to) => fetchSingleObject(to, id, signal));
  if (blob) access.cache.putBlob(id, blob.data);
  return blob?.data;
}

/** Those that the server has, in one request; undefined when it has none of them. */
export async function readBlobs(
  server: GitServer,
  ids: readonly string[],
  signal: AbortSignal,
): Promise<Map<string, Uint8Array> | undefined> {
  const { access } = server;
  const objects = await access.send(server, signal, (to) => fetchObjects(to, ids, signal));
  const blobs = [...objects.values()].filter((object) => packObjectType(object) === "blob");
  access.cache.putBlobs(blobs);
  return blobs.length > 0 ? new Map(blobs.map(({ hash, data }) => [hash, data])) : undefined;
}

/** Undefined when the server lacks it. Fails for anything that is no annotated tag. */
export async function readTag(
  server: GitServer,
  id: string,
  signal: AbortSignal,
): Promise<GitTag | undefined> {
  const { access } = server;
  const tag = await access.sendTimed(server, signal, (to) => fetchSingleObject(to, id, signal));
  if (!tag) return undefined;
  if (packObjectType(tag) !== "tag") throw new Error("The selected object is not an annotated tag.");
  access.cache.putBlob(id, tag.data);
  return parseTagObject(tag.data);
}

/** The commit that a tag stands for, though other tags may lie between; a commit stands for itself. */
export async function readTaggedCommit(
  server: GitServer,
  objectId: string,
  signal: AbortSignal,
): Promise<string | undefined> {
  const { access } = server;
  let id = objectId;
  for (let step = 0; step < MOST_NESTED_TAGS; step++) {
    let data = access.cache.peekBlob(id);
    if (!data) {
      const object = await access.sendTimed(server, signal, (to) => fetchSingleObject(to, id, signal));
      const type = object && packObjectType(object);
      if (type === "commit") return id;
      if (!object || type !== "tag") return undefined;
      data = object.data;
      access.cache.putBlob(id, data);
    }
    const { targetId, targetType } = parseTagObject(data);
    if (targetType === "commit") return targetId;
    id = targetId;
  }
  return undefined;
}

/** Puts the annotated tags that the server has into the cache, in one request. */
export async function readTags(
  server: GitServer,
  ids: readonly string[],
  signal: AbortSignal,
): Promise<void> {
  const { access } = server;
  const objects = await access.sendTimed(server, signal, (to) => fetchObjects(to, ids, signal));
  access.cache.putBlobs([...objects.values()].filter((object) => packObjectType(object) === "tag"));
}
