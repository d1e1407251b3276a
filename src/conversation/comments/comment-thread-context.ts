import type { NostrEvent } from "applesauce-core/helpers/event";
import { createContext, useContext } from "react";
import type { Judge } from "@/events/authority/who-may-change-items";
import type { RepoCoordinate } from "@/events/coordinates";

/** One of the lines that a comment is about, or beside them. */
export interface InlineSnippetLine {
  prefix: "+" | "-" | " ";
  content: string;
  /** In the text that the comment is about: the old one for removed lines, otherwise the new one. */
  lineNum: number;
  isInRange: boolean;
}

/** The few lines of a diff that show above a comment on them. */
export type InlineCommentDiffSnippet = readonly InlineSnippetLine[];

/** Gives the lines that a comment is about; undefined when they can't be shown. */
export type ReadDiffSnippet = (
  filePath: string,
  lineRange: readonly [first: number, last: number],
  lineSide?: "del",
  commitId?: string,
) => Promise<InlineCommentDiffSnippet | undefined>;

/** What the page of an item, or a thread within a diff, tells all comments inside it. */
export interface CommentThreadContextValue {
  /** The item that everything written here belongs to. */
  readonly rootEvent: NostrEvent;
  readonly repoCoords: readonly RepoCoordinate[];
  /** Offered first when somebody is mentioned in a reply. */
  readonly priorityPubkeys?: readonly string[] | undefined;
  /** Tells whose word closes a thread. */
  readonly judge: Judge;
  /** Set where the comments only show, with nothing to do about them. */
  readonly isReadOnly?: boolean | undefined;
  /** False where comments have no composers of their own. */
  readonly canReply?: boolean | undefined;
  /** Takes replies instead of the comments' own composers. */
  readonly onReply?: ((comment: NostrEvent) => void) | undefined;
  /** The comment that is being answered there. */
  readonly activeReplyId?: string | undefined;
  /** The page of the pull request or patch, to link to its changed files. */
  readonly prBasePath?: string | undefined;
  /** The last commit of the newest version there. */
  readonly tipCommitId?: string | undefined;
  readonly getDiffSnippet?: ReadDiffSnippet | undefined;
  /** Set where the lines that a comment is about stand above it anyway. */
  readonly hideInlineCommentBanner?: boolean | undefined;
}

export const CommentThreadContext = createContext<CommentThreadContextValue | undefined>(undefined);

export function useCommentThread(): CommentThreadContextValue | undefined {
  return useContext(CommentThreadContext);
}
