/** Whether two commit ids name the same commit; either may be an abbreviation of the other. */
export function commitIdsMatch(a: string, b: string): boolean {
  return a.startsWith(b) || b.startsWith(a);
}

export const COMMIT_ID_PATTERN = /^[0-9a-f]{40}$/i;

export function isFullCommitId(text: string | null | undefined): text is string {
  return typeof text === "string" && COMMIT_ID_PATTERN.test(text);
}
