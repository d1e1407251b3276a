/** Why a file cannot be merged. */
export interface MergeConflict {
  path: string;
  reason: string;
  /** The place of its patch in the series, from 0; 0 when two branches are merged. */
  patchIndex: number;
}

/** Why nothing was merged. It is told from a result by its reason. */
export interface PatchApplyFailure {
  reason: string;
  conflicts: readonly MergeConflict[];
}
