import type { Filter } from "applesauce-core/helpers/filter";
import { isRepoCoordinate } from "@/events/coordinates";
import { APP_DATA_KIND } from "@/events/event-kinds";
import { isRecord } from "@/lib/is-record";

export const REPO_SELECTIONS_D_TAG = "brambleport-repo-selections-v1";

/** What one device knows of one repository: its score in hundredths, and the unix second when it was last opened. */
export type SelectionEntry = readonly [hundredths: number, at: number];

/** How often somebody opens which repository: by its coordinate and by device, so that none overwrites another. */
export interface RepoSelectionDocument {
  readonly v: 3;
  readonly r: Readonly<Record<string, Readonly<Record<string, SelectionEntry>>>>;
}

export const EMPTY_SELECTIONS: RepoSelectionDocument = { v: 3, r: {} };

export const isDeviceId = (text: string) => /^[0-9a-f]{24}$/.test(text);

function isEntry(value: unknown): value is SelectionEntry {
  return (
    Array.isArray(value) &&
    value.length === 2 &&
    value.every((number) => Number.isSafeInteger(number) && number >= 0)
  );
}

function isDocument(value: unknown): value is RepoSelectionDocument {
  return (
    isRecord(value) &&
    value.v === 3 &&
    Object.keys(value).length === 2 &&
    isRecord(value.r) &&
    Object.entries(value.r).every(
      ([coordinate, devices]) =>
        isRepoCoordinate(coordinate) &&
        isRecord(devices) &&
        Object.entries(devices).every(([device, entry]) => isDeviceId(device) && isEntry(entry)),
    )
  );
}

/** Fails when it is something else, so that nobody overwrites what they could not read. */
export function parseRepoSelectionDocument(value: unknown): RepoSelectionDocument {
  if (isDocument(value)) return value;
  if (isRecord(value) && value.v === 2) return EMPTY_SELECTIONS; // it counted in another way
  throw new Error("The repository ordering has an unknown form.");
}

export function repoSelectionsFilter(keyPubkey: string): Filter {
  return { kinds: [APP_DATA_KIND], authors: [keyPubkey], "#d": [REPO_SELECTIONS_D_TAG] };
}
