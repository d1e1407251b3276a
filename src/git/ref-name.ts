/** Git's own rules for the name of a branch or tag. */
export function isValidGitRefName(name: string): boolean {
  if (name === "" || name === "@") return false;
  if (/^[-/]|[/.]$/.test(name)) return false;
  if (/\.\.|\/\/|@\{/.test(name)) return false;
  if (/[\0-\x20\x7f~^:?*[\\]/.test(name)) return false;
  return name.split("/").every((part) => !part.startsWith(".") && !part.endsWith(".lock"));
}
