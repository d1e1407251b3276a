import type { ComponentProps, MouseEvent } from "react";
import { InsideLinkContext } from "./blossom-media";
import { CommitChip } from "./commit-chip";
import { scrollToFragment } from "./fragment-target";
import { NostrReference } from "./nostr-reference";

/** A link out of the application, which never learns where the reader came from. */
export function NewTabLink({ children, ...attributes }: ComponentProps<"a">) {
  return (
    <a {...attributes} target="_blank" rel="noopener noreferrer">
      <InsideLinkContext value={true}>{children}</InsideLinkContext>
    </a>
  );
}

const opensElsewhere = ({ ctrlKey, metaKey, shiftKey }: MouseEvent) => ctrlKey || metaKey || shiftKey;

/** What a link in Markdown leads to. Some are only places for others to lead to. */
export function TextLink({ href, children, ...attributes }: ComponentProps<"a"> & { href: string }) {
  if (href === "") return <span id={attributes.id}>{children}</span>; // or its address is not opened from here
  if (href.startsWith("commit:")) return <CommitChip hash={href.slice("commit:".length)} />;
  if (href.startsWith("nostr:")) return <NostrReference identifier={href.slice("nostr:".length)} />;
  if (href.startsWith("#")) {
    return (
      <a
        {...attributes}
        href={href}
        onClick={(event) => opensElsewhere(event) || scrollToFragment(event.currentTarget)}
      >
        <InsideLinkContext value={true}>{children}</InsideLinkContext>
      </a>
    );
  }
  return (
    <NewTabLink {...attributes} href={href}>
      {children}
    </NewTabLink>
  );
}
