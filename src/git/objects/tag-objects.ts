import { isFullCommitId } from "./commit-ids";
import { GitDataError } from "./git-data-error";
import { GIT_OBJECT_TYPES, type GitObjectType } from "./git-objects";

/** An annotated tag. */
export interface GitTag {
  /** What it tags: nearly always a commit, sometimes another tag. */
  targetId: string;
  targetType: GitObjectType;
  /** With the signature, if it has one. */
  message: string;
}

export function parseTagObject(data: Uint8Array): GitTag {
  const text = new TextDecoder().decode(data);
  const [, targetId, typeName] = /^object (\S+)\ntype (\S+)\n/.exec(text) ?? [];
  const targetType = GIT_OBJECT_TYPES.find((type) => type === typeName);
  const headerEnd = text.indexOf("\n\n");
  if (!isFullCommitId(targetId) || targetType === undefined || headerEnd < 0) {
    throw new GitDataError("The annotated tag has an invalid header.");
  }
  return { targetId, targetType, message: text.slice(headerEnd + 2) };
}
