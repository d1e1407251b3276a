// People
export const PROFILE_KIND = 0;
export const NOTE_KIND = 1;
export const FOLLOW_LIST_KIND = 3;
export const DELETION_KIND = 5;
export const REACTION_KIND = 7;
/** Somebody asks relays to delete everything of theirs. */
export const VANISH_REQUEST_KIND = 62;
export const COMMENT_KIND = 1111;
export const LABEL_KIND = 1985;
export const ZAP_REQUEST_KIND = 9734;
export const ZAP_RECEIPT_KIND = 9735;

// The lists people keep about themselves: one current event a person
export const RELAY_LIST_KIND = 10002;
export const GIT_AUTHORS_LIST_KIND = 10017;
export const FOLLOWED_REPOSITORIES_KIND = 10018;
export const BLOSSOM_SERVER_LIST_KIND = 10063;
export const GRASP_SERVER_LIST_KIND = 10317;
export const PRIVATE_GIT_RELAY_LIST_KIND = 10318;
export const PINNED_REPOSITORIES_KIND = 10617;

// What applications keep for a person, told apart by the "d" tag
export const APP_DATA_KIND = 30078;
export const PREFERENCES_KIND = APP_DATA_KIND;

// Repositories and their items
export const REPO_ANNOUNCEMENT_KIND = 30617;
export const REPO_STATE_KIND = 30618;
export const PATCH_KIND = 1617;
export const PR_KIND = 1618;
export const PR_UPDATE_KIND = 1619;
export const ISSUE_KIND = 1621;
/** The reply kind of the protocol's early days, still read beside notes. */
export const GIT_REPLY_KIND = 1622;
export const COVER_NOTE_KIND = 1624;
export const STATUS_OPEN_KIND = 1630;
export const STATUS_RESOLVED_KIND = 1631;
export const STATUS_CLOSED_KIND = 1632;
export const STATUS_DRAFT_KIND = 1633;

// Software
export const SOFTWARE_ASSET_KIND = 3063;
export const SOFTWARE_RELEASE_KIND = 30063;
export const SOFTWARE_APPLICATION_KIND = 32267;

// CI
export const CI_REQUEST_KIND = 9840;
export const CI_JOB_RESULT_KIND = 9841;
export const CI_WORKFLOW_RESULT_KIND = 9842;
export const CI_SERVICE_REQUEST_KIND = 9843;
export const CI_SERVICE_CONTROL_KIND = 9844;
export const CI_COORDINATOR_ADVERTISEMENT_KIND = 19843;
export const CI_REQUEST_READINESS_KIND = 19844;
export const CI_PROVIDER_ADVERTISEMENT_KIND = 19845;
/** Ephemeral: relays pass it on and keep no copy. */
export const CI_SECRET_UPDATE_KIND = 29846;
export const CI_RUN_KIND = 39842;
export const CI_REPOSITORY_STATUS_KIND = 39844;

export const PATCH_PR_KINDS = [PATCH_KIND, PR_KIND];
/** The roots of a repository's items. */
export const GIT_ROOT_KINDS = [ISSUE_KIND, PATCH_KIND, PR_KIND];
export const LEGACY_REPLY_KINDS = [NOTE_KIND, GIT_REPLY_KIND];
export const STATUS_KINDS = [STATUS_OPEN_KIND, STATUS_RESOLVED_KIND, STATUS_CLOSED_KIND, STATUS_DRAFT_KIND];
export const STATUS_KIND_SET: ReadonlySet<number> = new Set(STATUS_KINDS);
/** Found by commit ("c" tag) and by item root ("E" tag). */
export const CI_RESULT_KINDS = [CI_JOB_RESULT_KIND, CI_WORKFLOW_RESULT_KIND, CI_RUN_KIND];

/** A person's lists that may be emptied with a deletion request. */
export const DELETABLE_PERSONAL_LIST_KINDS = [
  GIT_AUTHORS_LIST_KIND,
  FOLLOWED_REPOSITORIES_KIND,
  BLOSSOM_SERVER_LIST_KIND,
  GRASP_SERVER_LIST_KIND,
  PRIVATE_GIT_RELAY_LIST_KIND,
  PINNED_REPOSITORIES_KIND,
];
export const PERSONAL_REPLACEABLE_KINDS = [
  PROFILE_KIND,
  FOLLOW_LIST_KIND,
  RELAY_LIST_KIND,
  ...DELETABLE_PERSONAL_LIST_KINDS,
];
/** Personal kinds that strangers look up, so the index relays have to take them. */
export const REQUIRED_INDEX_RELAY_KINDS: ReadonlySet<number> = new Set([
  PROFILE_KIND,
  FOLLOW_LIST_KIND,
  RELAY_LIST_KIND,
  GIT_AUTHORS_LIST_KIND,
  FOLLOWED_REPOSITORIES_KIND,
  GRASP_SERVER_LIST_KIND,
]);
/** Kinds that also go to the relays which index git repositories. */
export const GIT_INDEX_KINDS: ReadonlySet<number> = new Set([REPO_ANNOUNCEMENT_KIND, GRASP_SERVER_LIST_KIND]);

const PERSONAL_LIST_NAMES: ReadonlyMap<number, string> = new Map([
  [PROFILE_KIND, "profile"],
  [FOLLOW_LIST_KIND, "follow list"],
  [RELAY_LIST_KIND, "relay list"],
  [GIT_AUTHORS_LIST_KIND, "git authors list"],
  [FOLLOWED_REPOSITORIES_KIND, "git repositories list"],
  [BLOSSOM_SERVER_LIST_KIND, "Blossom server list"],
  [GRASP_SERVER_LIST_KIND, "grasp server list"],
  [PRIVATE_GIT_RELAY_LIST_KIND, "private Git relay list"],
  [PINNED_REPOSITORIES_KIND, "pinned repositories list"],
]);

/** What messages call the list of this kind. */
export function personalListName(kind: number): string {
  return PERSONAL_LIST_NAMES.get(kind) ?? `kind:${kind} list`;
}
