export interface GitFailureKind {
  errorClass: "permanent" | "transient";
  kind:
    | "unauthorized"
    | "http-error"
    | "network"
    | "transient"
    | "not-git"
    | "proxy-error"
    | "cors-blocked"
    | "packfile-error"
    | "not-http";
}

/** A git server answered with an HTTP status that means failure. */
export class GitStatusError extends Error {
  override name = "GitStatusError";

  constructor(
    message: string,
    readonly status: number,
    readonly statusText: string,
  ) {
    super(message);
  }
}

/** A failed request for a server's refs. */
export class GitNaturalHttpError extends GitStatusError {
  override name = "GitNaturalHttpError";

  constructor(status: number, statusText: string) {
    super(`HTTP ${status} from Git info/refs: ${statusText}`, status, statusText);
  }
}

/** A failed request of a push; its message is shown to the user. */
export class GitHttpError extends GitStatusError {
  override name = "GitHttpError";

  constructor(
    message: string,
    status: number,
    statusText: string,
    readonly requestUrl: string,
    readonly responseBody?: string,
  ) {
    super(message, status, statusText);
  }
}

/** A read failure that will stay, and whose kind is known already. */
export class GitFetchError extends Error {
  override name = "GitFetchError";

  constructor(
    message: string,
    readonly kind: GitFailureKind["kind"],
  ) {
    super(message);
  }
}

/** The server does not have, or will not serve, the wanted object. */
export class MissingRefError extends Error {
  override name = "MissingRefError";

  constructor() {
    super("missing ref");
  }
}

/** The server understood the request and won't answer it; the message is its own. */
export class RefusedRequestError extends Error {
  override name = "RefusedRequestError";
}

export class InvalidObjectIdError extends Error {
  override name = "InvalidObjectIdError";

  constructor(id: string) {
    super(`invalid commit '${id}', must be 20 byte hex`);
  }
}

export function failureMessage(failure: unknown): string {
  return failure instanceof Error ? failure.message : String(failure);
}

function isAbort(failure: unknown): boolean {
  return failure instanceof Error && failure.name === "AbortError";
}

function isPermanentStatus(status: number): boolean {
  return status >= 400 && status < 500 && status !== 429;
}

const TRANSIENT: GitFailureKind = { errorClass: "transient", kind: "transient" };

/** Tells failures that will stay from those worth another try. */
export function classifyGitError(failure: unknown): GitFailureKind {
  if (failure instanceof GitFetchError) return { errorClass: "permanent", kind: failure.kind };
  if (failure instanceof GitStatusError) {
    const { status } = failure;
    if (status === 401 || status === 403) return { errorClass: "permanent", kind: "unauthorized" };
    return isPermanentStatus(status) ? { errorClass: "permanent", kind: "http-error" } : TRANSIENT;
  }
  const message = failureMessage(failure);
  if (/address.?unreachable|connection.?refused|err_failed|err_name_not_resolved/i.test(message)) {
    return { errorClass: "permanent", kind: "network" };
  }
  return TRANSIENT;
}

type ObjectFetchFailure = { missing: true } | { missing: false; kind: GitFailureKind["kind"] };

/** Why a server did not supply an object, for the page that explains it. */
export function classifyObjectFetchFailure(failure: unknown): ObjectFetchFailure {
  if (failure instanceof MissingRefError) return { missing: true };
  if (isAbort(failure)) return { missing: false, kind: "transient" };
  if (failure instanceof GitFetchError) return { missing: false, kind: failure.kind };
  const { kind } = classifyGitError(failure);
  return { missing: false, kind: kind === "transient" ? "packfile-error" : kind };
}
