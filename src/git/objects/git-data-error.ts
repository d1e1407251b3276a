/**
 * Data from a git server that can't be what it claims to be. Other failures are judged by their texts, where
 * an offset such as 412 would pass for an HTTP status.
 */
export class GitDataError extends Error {
  override name = "GitDataError";
}

/** An answer that is larger than anything that was asked for: asking for less may help. */
export class TooMuchDataError extends GitDataError {
  constructor(what = "packfile") {
    super(`${what} holds too much data`);
  }
}
