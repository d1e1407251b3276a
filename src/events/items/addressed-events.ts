import type { Filter } from "applesauce-core/helpers/filter";
import {
  COMMENT_KIND,
  COVER_NOTE_KIND,
  GIT_REPLY_KIND,
  GIT_ROOT_KINDS,
  ISSUE_KIND,
  PATCH_KIND,
  PR_KIND,
  PR_UPDATE_KIND,
  STATUS_KINDS,
  ZAP_RECEIPT_KIND,
} from "@/events/event-kinds";

const ROOT_KINDS = GIT_ROOT_KINDS.map(String);
const ADDRESSED_KINDS = [
  ISSUE_KIND,
  PR_KIND,
  PATCH_KIND,
  PR_UPDATE_KIND,
  COVER_NOTE_KIND,
  ...STATUS_KINDS,
  GIT_REPLY_KIND,
];

/** What others do about issues, patches and pull requests and send to somebody. Of each at most so many. */
export function filtersOfAddressed(pubkey: string, limit: number): Filter[] {
  return [
    { kinds: [COMMENT_KIND], "#P": [pubkey], "#K": ROOT_KINDS, limit }, // in their threads
    { kinds: [COMMENT_KIND], "#p": [pubkey], "#K": ROOT_KINDS, limit }, // in any, when it answers or mentions them
    { kinds: ADDRESSED_KINDS, "#p": [pubkey], limit },
    { kinds: [ZAP_RECEIPT_KIND], "#p": [pubkey], limit },
  ];
}
