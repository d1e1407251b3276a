/** Why a change of a repository's members stopped. Screens show the code before the message. */
export type MembershipRefusalCode =
  | "history_conflict"
  | "membership_side_effect"
  | "invitation_withdrawal"
  | "unsupported_lead_transition"
  | "unsupported_role_effect_import"
  | "unsupported_existing_announcement"
  | "unsupported_existing_state"
  | "unsupported_component_join"
  | "unsupported_immediate_confirmation"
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

export class RepositoryMembershipMutationRefusal extends Error {
  override readonly name = "RepositoryMembershipMutationRefusal";

  constructor(
    readonly code: MembershipRefusalCode,
    message: string,
  ) {
    super(message);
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
    `The maintainer change stopped unexpectedly${text && ` (${text})`}. Review the current repository state and pending delivery status before retrying.`,
  );
}

/** `reason` is a whole sentence. */
export function publicationPendingRefusal(reason: string): RepositoryMembershipMutationRefusal {
  return new RepositoryMembershipMutationRefusal(
    "publication_pending",
    `${reason} The signed replacement remains queued for delivery. Do not retry this membership change; wait for delivery or use the recovery workflow.`,
  );
}
