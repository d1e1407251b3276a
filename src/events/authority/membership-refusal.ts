/** Why a change of a repository's members stopped. */
export type MembershipRefusalCode =
  | "history_conflict"
  | "membership_side_effect"
  | "unsupported_lead_transition"
  | "unsupported_role_effect_import"
  | "unsupported_existing_announcement"
  | "unsupported_existing_state"
  | "identity_conflict"
  | "state_conflict"
  | "missing_private_relay_hint"
  | "incomplete_relay_view"
  | "unavailable_git_object"
  | "concurrent_change"
  | "signing_rejected"
  | "signing_failed"
  | "publication_pending"
  | "publication_verification_failed"
  | "unexpected_failure";

/** What may be over a moment later. All else stays as it is until somebody does what the message says. */
const PASSING: ReadonlySet<MembershipRefusalCode> = new Set([
  "incomplete_relay_view",
  "unavailable_git_object",
  "concurrent_change",
  "signing_rejected",
  "signing_failed",
  "unexpected_failure",
]);

/** Its message is for people: it says what they can do next, and names others by their public keys. */
export class RepositoryMembershipMutationRefusal extends Error {
  override readonly name = "RepositoryMembershipMutationRefusal";

  constructor(
    readonly code: MembershipRefusalCode,
    message: string,
  ) {
    super(message);
  }

  get mayPass(): boolean {
    return PASSING.has(this.code);
  }
}

export function refuseMembershipMutation(code: MembershipRefusalCode, message: string): never {
  throw new RepositoryMembershipMutationRefusal(code, message);
}

/** Every failure of a membership change reaches the screen as a refusal; one that already is stays itself. */
export function toMembershipRefusal(failure: unknown): RepositoryMembershipMutationRefusal {
  if (failure instanceof RepositoryMembershipMutationRefusal) return failure;
  const text = (
    failure instanceof Error ? failure.message : typeof failure === "string" ? failure : ""
  ).trim();
  return new RepositoryMembershipMutationRefusal(
    "unexpected_failure",
    `The maintainers could not be changed${text && ` (${text})`}. Look whether the repository is as you expect before you try again.`,
  );
}

export function publicationPendingRefusal(): RepositoryMembershipMutationRefusal {
  return new RepositoryMembershipMutationRefusal(
    "publication_pending",
    "Your last change of the maintainers is signed and on its way: no relay of the repository has it yet. It is sent again by itself, and you can go on once it has arrived.",
  );
}

/** Relays have the change, but the repository isn't as it was meant to be. */
export function mistakenChangeRefusal(): RepositoryMembershipMutationRefusal {
  return new RepositoryMembershipMutationRefusal(
    "publication_verification_failed",
    "Your last change of the maintainers is published, but had another effect than you asked for, since others changed the repository too. Look at the maintainers, and put right in advanced repair what is wrong.",
  );
}
