/*
 * Turns a relative link in a repository's text into a route to that file's page at the given ref.
 * The path is resolved against the file that holds the link, while query and fragment are carried
 * over untouched. Outside a repository there is no base path to build on, so the address opens as
 * it is in a new tab.
 */
import type { ComponentProps } from "react";
import { Link } from "react-router";
import { encodePathSegment } from "@/links/path-segments";
import { InsideLinkContext } from "./blossom-media";
import { useRepoMarkdownContext } from "./repository-markdown-context";
import { resolveRepoRelativePath } from "./repository-relative-path";
import { NewTabLink } from "./text-link";

const encodePath = (path: string) => path.split("/").map(encodePathSegment).join("/");

/** A link from one file of a repository to another. */
export function RepoRelativeLink({
  href,
  gitRef,
  filePath,
  children,
  ...attributes
}: ComponentProps<"a"> & { href: string; gitRef: string; filePath: string }) {
  const repository = useRepoMarkdownContext();
  if (!repository) {
    return (
      <NewTabLink {...attributes} href={href}>
        {children}
      </NewTabLink>
    );
  }
  // The pattern also matches the end, so search never gives -1: both "setup.md#install" and
  // "setup.md" yield 8.
  const pathEnd = href.search(/[?#]|$/);
  const path = resolveRepoRelativePath(filePath, href.slice(0, pathEnd));
  const target = `${repository.basePath}/tree/${encodePath(gitRef)}/${encodePath(path)}${href.slice(pathEnd)}`;
  return (
    <Link {...attributes} to={target}>
      <InsideLinkContext value={true}>{children}</InsideLinkContext>
    </Link>
  );
}
