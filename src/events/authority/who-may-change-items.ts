import type { NostrEvent } from "applesauce-core/helpers/event";
import { isDatedAhead, isDatedBeyondError } from "@/lib/newest-first";
import { isAuthorisedAt, isMaintainerAt } from "./authority-at-time";
import type { RoleHistory } from "./role-history";

/** Who wrote something, and when. */
type Written = Pick<NostrEvent, "pubkey" | "created_at">;

/** Whether what an event says about an issue, patch or pull request counts. */
export type Judge = (event: Written, item: Written) => boolean;

/** Who had which role in a repository; nothing is known of it before the repository is. */
interface KnownRoles {
  readonly roleHistory?: RoleHistory | undefined;
}

/**
 * The item's author always counts; others do when they had a role at the time they wrote. Nobody speaks of an item
 * before it is there: former members who date an event back to their time would otherwise decide about items that were
 * opened long after it. What members date ahead counts, since this clock may as well be the one that is wrong.
 */
function judgeBy(
  hadRole: (history: RoleHistory | undefined, pubkey: string, time: number) => boolean,
  { roleHistory }: KnownRoles,
  isAuthorTooEarly: (event: Written) => boolean,
): Judge {
  return (event, item) =>
    (event.pubkey === item.pubkey && !isAuthorTooEarly(event)) ||
    (hadRole(roleHistory, event.pubkey, Math.max(event.created_at, item.created_at)) &&
      !isDatedBeyondError(event));
}

/**
 * Judges what is said about an item: statuses, titles, labels, notes and closed threads. All members may say it. Authors
 * who date theirs ahead wait: few relays would take the later date that overrules them.
 */
export function judgeOf(repository: KnownRoles = {}): Judge {
  return judgeBy(isAuthorisedAt, repository, isDatedAhead);
}

/**
 * Judges what adds to, or replaces, the code that an item proposes. Anybody can reply to a patch; what is merged under
 * its title is its author's and the maintainers' only. On a slow clock, an old version would be merged if theirs waited.
 */
export function judgeOfCode(repository: KnownRoles = {}): Judge {
  return judgeBy(isMaintainerAt, repository, isDatedBeyondError);
}
