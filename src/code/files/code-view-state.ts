import type { GitCommit } from "@/git/objects/commit-objects";
import type { CodeUnavailableDetail } from "../servers/code-unavailable";
import type { TreeListingEntry } from "./tree-listing";

/** What the code page shows of one path at one commit. */
export interface CodeViewState {
  loading: boolean;
  error: string | undefined;
  /** Tells more of some errors. */
  errorDetail: CodeUnavailableDetail | undefined;
  headCommit: GitCommit | undefined;
  /** The directory that is shown. */
  fileTree: readonly TreeListingEntry[] | undefined;
  /** The directory of the file that is shown. */
  parentFileTree: readonly TreeListingEntry[] | undefined;
  /** The file as text; characters that are not UTF-8 are replaced. */
  fileContent: string | undefined;
  fileBytes: Uint8Array | undefined;
  /** No server supplied the file, though it exists. */
  contentUnavailable: boolean;
  isDirectory: boolean;
  pathExists: boolean;
}

export const EMPTY_CODE_VIEW: CodeViewState = {
  loading: false,
  error: undefined,
  errorDetail: undefined,
  headCommit: undefined,
  fileTree: undefined,
  parentFileTree: undefined,
  fileContent: undefined,
  fileBytes: undefined,
  contentUnavailable: false,
  isDirectory: true,
  pathExists: true,
};
