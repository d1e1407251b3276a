/** The name of a ref in full, as git and state events write it. "main" alone may mean a branch or a tag. */
export type RefName = "HEAD" | `refs/${string}`;

export function isRefName(text: string): text is RefName {
  return text === "HEAD" || text.startsWith("refs/");
}

export const branchRef = (name: string) => `refs/heads/${name}` as const;
export const tagRef = (name: string) => `refs/tags/${name}` as const;

/** Undefined for all that is no branch. */
export function branchName(ref: string | undefined): string | undefined {
  return ref?.startsWith("refs/heads/") ? ref.slice("refs/heads/".length) : undefined;
}

/** Undefined for all that is no tag. */
export function tagName(ref: string | undefined): string | undefined {
  return ref?.startsWith("refs/tags/") ? ref.slice("refs/tags/".length) : undefined;
}

export function isBranchOrTag(ref: string): boolean {
  return (branchName(ref) ?? tagName(ref)) !== undefined;
}

/** As people write it. */
export function shortRefName(ref: string): string {
  return branchName(ref) ?? tagName(ref) ?? ref;
}

/** Git's own rules for the name of a branch or tag. */
export function isValidGitRefName(name: string): boolean {
  if (name === "" || name === "@") return false;
  if (/^[-/]|[/.]$/.test(name)) return false;
  if (/\.\.|\/\/|@\{/.test(name)) return false;
  if (/[\0-\x20\x7f~^:?*[\\]/.test(name)) return false;
  return name.split("/").every((part) => !part.startsWith(".") && !part.endsWith(".lock"));
}
