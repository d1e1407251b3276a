import type { Filter } from "applesauce-core/helpers/filter";
import type { RepoCoordinate } from "@/events/coordinates";
import {
  CI_REQUEST_KIND,
  CI_RESULT_KINDS,
  CI_SERVICE_CONTROL_KIND,
  CI_SERVICE_REQUEST_KIND,
  COMMENT_KIND,
  COVER_NOTE_KIND,
  DELETION_KIND,
  FOLLOWED_REPOSITORIES_KIND,
  GIT_REPLY_KIND,
  GIT_ROOT_KINDS,
  LABEL_KIND,
  PR_UPDATE_KIND,
  REACTION_KIND,
  REPO_ANNOUNCEMENT_KIND,
  SOFTWARE_APPLICATION_KIND,
  SOFTWARE_ASSET_KIND,
  SOFTWARE_RELEASE_KIND,
  STATUS_KINDS,
  ZAP_RECEIPT_KIND,
} from "@/events/event-kinds";
import { ITEM_EVENT_KINDS } from "@/events/items/item-events";

/** Relays give no more for one question. */
export const MOST_AT_ONCE = 500;

const CI_REQUEST_KINDS = [CI_REQUEST_KIND, CI_SERVICE_REQUEST_KIND, CI_SERVICE_CONTROL_KIND];

/** What people signed for repositories. Most of it names nobody, so only their own relays are certain to have it. */
export function filtersOfSigned(pubkey: string): Filter[] {
  const items = [
    ...GIT_ROOT_KINDS,
    PR_UPDATE_KIND,
    ...STATUS_KINDS,
    LABEL_KIND,
    COVER_NOTE_KIND,
    GIT_REPLY_KIND,
    DELETION_KIND, // or what they took back would count again
  ];
  const software = [SOFTWARE_APPLICATION_KIND, SOFTWARE_RELEASE_KIND, SOFTWARE_ASSET_KIND];
  return [
    { kinds: [...items, ...software, ...CI_REQUEST_KINDS], authors: [pubkey] },
    { kinds: [COMMENT_KIND], authors: [pubkey], "#K": GIT_ROOT_KINDS.map(String) },
    { kinds: [REACTION_KIND], authors: [pubkey], "#k": [String(REPO_ANNOUNCEMENT_KIND)] }, // their stars
  ];
}

export function filtersOfItems(copies: readonly RepoCoordinate[]): Filter[] {
  return [{ kinds: GIT_ROOT_KINDS, "#a": [...copies] }];
}

/** What counts for a repository as a whole. */
export function filtersOfRepository(copies: readonly RepoCoordinate[]): Filter[] {
  const social = [REACTION_KIND, FOLLOWED_REPOSITORIES_KIND, ZAP_RECEIPT_KIND];
  return [{ kinds: [...social, SOFTWARE_APPLICATION_KIND, ...CI_REQUEST_KINDS], "#a": [...copies] }];
}

/** There may be a hundred thousand of them, and pages show the newest. */
export function filtersOfNewestRuns(copies: readonly RepoCoordinate[]): Filter[] {
  return CI_RESULT_KINDS.map((kind) => ({ kinds: [kind], "#a": [...copies], limit: MOST_AT_ONCE }));
}

/** What was said about these items and done to them. */
export function filtersOfActivity(items: readonly string[]): Filter[] {
  const kinds = [...ITEM_EVENT_KINDS.keys()];
  return [
    { kinds, "#e": [...items] },
    { kinds, "#E": [...items] },
  ];
}
