/*
 * Draws a block of code as a frame with its content inside. The frame wraps long lines or lets
 * them scroll, and offers a switch between the two where the text has a long line and the layout
 * is not the mobile one. The content is plain or coloured, depending on whether the class name
 * leads to a known language. Coloured content starts as plain lines, which give way to tokens from
 * the top down as these become available.
 */
import { WrapText } from "lucide-react";
import { Fragment, type ReactNode, useMemo, useState } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { useIsMobile } from "@/ui/mobile-layout";
import { nodeToText } from "@/ui/node-text";
import { languageForCodeBlock } from "@/ui/source-text/file-language";
import { hasLongLine } from "@/ui/source-text/source-lines";
import { useSourceTokens } from "@/ui/source-text/use-source-tokens";
import { inWrittenOrder } from "@/ui/source-text/written-order";
import { useScrollsSideways } from "./use-scrolls-sideways";

/** A block of code within a text. On a phone it only scrolls. */
export function WrappableCodeBlock({
  children,
  rawText = nodeToText(children),
  className,
}: {
  children: ReactNode;
  rawText?: string;
  className?: string;
}) {
  const isMobile = useIsMobile();
  const [wrap, setWrap] = useState(true);
  // Judged from the raw text, so the switch appears only where wrapping makes a difference. The
  // memo compares the string by value: a new children node with the same text does not split it
  // again.
  const wrappable = useMemo(() => hasLongLine(rawText.split("\n")), [rawText]);
  const { ref, scrolls } = useScrollsSideways<HTMLPreElement>();
  // Names what the next click does, not the present state. It serves as both the tooltip and the
  // button's accessible name, so the two cannot drift apart.
  const change = wrap ? "Disable word wrap" : "Enable word wrap";
  return (
    <div className="group/block relative">
      <pre
        ref={ref}
        tabIndex={scrolls ? 0 : undefined}
        className={mergeClassNames(
          wrap && !isMobile ? "whitespace-pre-wrap wrap-anywhere" : "overflow-x-auto whitespace-pre",
          className,
        )}
      >
        {children}
      </pre>
      {!isMobile && wrappable && (
        <div className="absolute top-2 right-2 flex rounded-md border bg-surface opacity-0 group-hover/block:opacity-100 focus-within:opacity-100 pointer-coarse:opacity-100">
          <Tooltip>
            <TooltipTrigger asChild>
              <Button
                variant="ghost"
                size="icon"
                aria-label={change}
                className="size-7 text-muted"
                onClick={() => setWrap(!wrap)}
              >
                <WrapText aria-hidden />
              </Button>
            </TooltipTrigger>
            <TooltipContent side="left">{change}</TooltipContent>
          </Tooltip>
        </div>
      )}
    </div>
  );
}

/** The code of a fenced block: plain at first, then coloured in place. */
export function FencedCode({ className, children }: { className?: string; children?: ReactNode }) {
  // The class "language-ts" gives "ts". Without such a class the name is the empty string, which
  // is looked up like any other.
  const name = /\blanguage-(\S+)/.exec(className ?? "")?.[1] ?? "";
  const language = languageForCodeBlock(name);
  if (language === undefined) return <PlainCode className={className}>{children}</PlainCode>;
  return (
    <code className={className}>
      <ColouredText text={nodeToText(children)} language={language} />
    </code>
  );
}

/** People copy commands out of texts: these must read as they run. */
export function PlainCode({ className, children }: { className?: string; children?: ReactNode }) {
  // Only a lone string is put in written order; elements and lists of nodes pass through as they
  // are.
  return (
    <code className={className}>{typeof children === "string" ? inWrittenOrder(children) : children}</code>
  );
}

function ColouredText({ text, language }: { text: string; language: string }) {
  const lines = useMemo(() => text.split("\n"), [text]);
  const { blocks } = useSourceTokens(lines, language);
  const coloured = blocks.flatMap((block) => block ?? []);
  return (
    <>
      {coloured.map((tokens, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place in the text
        <Fragment key={index}>
          {index > 0 && "\n"}
          {tokens.map(({ content, color }, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a token is its place in the line
            <span key={place} style={{ color }}>
              {inWrittenOrder(content)}
            </span>
          ))}
        </Fragment>
      ))}
      {coloured.length > 0 && coloured.length < lines.length && "\n"}
      {inWrittenOrder(lines.slice(coloured.length).join("\n"))}
    </>
  );
}
