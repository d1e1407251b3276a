import { packObjectType } from "../objects/packfile-reader";
import type { GitServer } from "./server-access";
import { fetchObjects, findAmong } from "./upload-pack";

/** The contents of those files that the server has, in as few requests as possible. The cache keeps them. */
export async function readBlobs(
  server: GitServer,
  ids: readonly string[],
  signal: AbortSignal,
): Promise<Map<string, Uint8Array>> {
  const { access } = server;
  const objects = await findAmong(ids, (some) =>
    access.send(server, signal, (to) => fetchObjects(to, some, signal)),
  );
  const blobs = objects.filter((object) => packObjectType(object) === "blob");
  access.cache.putBlobs(blobs);
  return new Map(blobs.map(({ hash, data }) => [hash, data]));
}
