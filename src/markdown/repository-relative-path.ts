import { encodeText } from "@/links/path-segments";

/** Places in the page, other sites and paths from the root of the site are no files of the repository. */
export function isRepoRelativeHref(href: string): boolean {
  return href !== "" && !/^(?:[#?/]|[a-z][a-z\d+.-]*:)/i.test(href);
}

/** For images a leading slash means the root of the repository. */
export function isRepoRelativeSrc(src: string): boolean {
  return !/^(?:https?:\/\/|data:|\/\/)/.test(src);
}

/** The path in the repository that a file's link or image means. */
export function resolveRepoRelativePath(filePath: string, target: string): string {
  const base = `https://repository.invalid/${filePath.split("/").map(encodeText).join("/")}`;
  try {
    return decodeURIComponent(new URL(target, base).pathname.slice(1));
  } catch {
    return target;
  }
}
