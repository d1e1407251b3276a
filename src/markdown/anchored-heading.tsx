/*
 * Renders headings with an id made from their text and a link icon that copies the address of the
 * section. The slug serves as the id, the link's target and the end of the copied address, so all
 * three agree.
 */
import { Check, Link } from "lucide-react";
import { type ComponentProps, type MouseEvent, useState } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { useCopiedMark } from "@/ui/feedback/use-copied-mark";
import { useCopyWithRecovery } from "@/ui/feedback/use-copy-with-recovery";
import { nodeToText } from "@/ui/node-text";

/**
 * Spaces turn into hyphens before other signs are removed, and runs are merged last: "A & B" goes
 * through "a-&-b" and "a--b" to "a-b". Text of signs alone gives an empty slug, and equal headings
 * give equal ones.
 */
export function headingSlug(text: string): string {
  return text
    .toLowerCase()
    .replace(/\s+/g, "-")
    .replace(/[^\p{L}\p{N}_-]/gu, "")
    .replace(/-+/g, "-")
    .replace(/^-|-$/g, "");
}

/** A heading that can be linked to, also by the id that its text gives it. */
export function AnchoredHeading({
  level,
  id: givenId,
  children,
  className,
  ...attributes
}: ComponentProps<"h1"> & { level: 1 | 2 | 3 | 4 | 5 | 6 }) {
  // `as const` keeps the type to "h1" through "h6", which JSX needs to accept it as a tag.
  const Heading = `h${level}` as const;
  const text = nodeToText(children);
  const id = headingSlug(text);
  return (
    <Heading {...attributes} id={id} className={mergeClassNames("group/heading", className)}>
      {givenId === undefined ? children : <span id={givenId}>{children}</span>}
      <HeadingAnchor id={id} text={text} />
    </Heading>
  );
}

function HeadingAnchor({ id, text }: { id: string; text: string }) {
  const copy = useCopyWithRecovery();
  const { copied, markCopied } = useCopiedMark();
  // Kept apart from `copied`, so that the tooltip stays open with its confirmation even when the
  // pointer leaves.
  const [pointedAt, setPointedAt] = useState(false);

  const copyAddress = (event: MouseEvent) => {
    // Otherwise the click would also follow the link, jumping to the section and changing the
    // address.
    event.preventDefault();
    // An earlier fragment is cut off first, or the address would end in two.
    copy(`${window.location.href.replace(/#.*/, "")}#${id}`, markCopied);
  };
  const Icon = copied ? Check : Link;
  return (
    <Tooltip open={copied || pointedAt} onOpenChange={setPointedAt}>
      <TooltipTrigger asChild>
        <a
          href={`#${id}`}
          aria-label={`Copy link to section: ${text}`}
          onClick={copyAddress}
          className="ml-2 inline-flex align-middle text-muted opacity-0 group-hover/heading:opacity-100 hover:text-ink focus-visible:opacity-100"
        >
          <Icon className="size-4" aria-hidden />
        </a>
      </TooltipTrigger>
      <TooltipContent>{copied ? "Link copied!" : "Copy link to section"}</TooltipContent>
    </Tooltip>
  );
}
