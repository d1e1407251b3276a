import { Check, Link } from "lucide-react";
import { type ComponentProps, type MouseEvent, useEffect, useRef, useState } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { useCopyWithRecovery } from "@/ui/feedback/use-copy-with-recovery";
import { nodeToText } from "@/ui/node-text";

const COPIED_MS = 2000;

export function headingSlug(text: string): string {
  return text
    .toLowerCase()
    .replace(/\s+/g, "-")
    .replace(/[^\p{L}\p{N}_-]/gu, "")
    .replace(/-+/g, "-")
    .replace(/^-|-$/g, "");
}

/** A heading that can be linked to. */
export function AnchoredHeading({
  level,
  children,
  className,
  ...attributes
}: ComponentProps<"h1"> & { level: 1 | 2 | 3 | 4 | 5 | 6 }) {
  const Heading = `h${level}` as const;
  const text = nodeToText(children);
  const id = headingSlug(text);
  return (
    <Heading {...attributes} id={id} className={mergeClassNames("group/heading", className)}>
      {children}
      <HeadingAnchor id={id} text={text} />
    </Heading>
  );
}

function HeadingAnchor({ id, text }: { id: string; text: string }) {
  const copy = useCopyWithRecovery();
  const [copied, setCopied] = useState(false);
  const [pointedAt, setPointedAt] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  const copyAddress = (event: MouseEvent) => {
    event.preventDefault();
    copy(`${window.location.href.replace(/#.*/, "")}#${id}`, () => {
      setCopied(true);
      clearTimeout(timer.current);
      timer.current = setTimeout(() => setCopied(false), COPIED_MS);
    });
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
