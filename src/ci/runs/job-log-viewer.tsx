import { CircleAlert, LoaderCircle } from "lucide-react";
import { memo, useMemo } from "react";
import { formatByteSize } from "@/lib/number-text";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { MOST_LOG_BYTES } from "./fetch-log";
import { splitLogTail } from "./job-log-tail";
import { logPartsFromEnd } from "./log-text";
import { useFullLog } from "./use-full-log";

/** The saved log of a job, until the full one is there. Give each job a viewer of its own. */
export function JobLogViewer({ log: savedLog, logUrl }: { log: string; logUrl: string | undefined }) {
  const { text: savedText, omittedBytes } = splitLogTail(savedLog);
  const { log, recovery } = useFullLog(logUrl);
  const isCut = omittedBytes !== undefined;
  const saved = isCut ? "tail" : "log output";
  return (
    <div className="flex max-h-64 flex-col border-t bg-page text-xs">
      {log.status === "reading" && (
        <p role="status" className={HEADER_CLASSES}>
          <LoaderCircle className="size-3.5 motion-safe:animate-spin" aria-hidden />
          Loading full log…
        </p>
      )}
      {log.status === "failed" && (
        <div className={HEADER_CLASSES}>
          <span className="flex items-center gap-2">
            <CircleAlert className="size-3.5 shrink-0 text-danger" aria-hidden />
            Could not fetch the full log. Showing the saved {saved}. ({log.reason})
          </span>
          <RetryControls recovery={recovery} />
        </div>
      )}
      {log.status === "too long" && (
        <p className={HEADER_CLASSES}>
          <CircleAlert className="size-3.5 shrink-0" aria-hidden />
          The full log is larger than {formatByteSize(MOST_LOG_BYTES)}. Showing the saved {saved}.
        </p>
      )}
      {log.status === "none" && isCut && (
        <p className={`${HEADER_CLASSES} text-danger`}>
          <CircleAlert className="size-3.5 shrink-0" aria-hidden />
          Earlier log output omitted ({omittedBytes} bytes), but no full log link was included.
        </p>
      )}
      {/* In a reversed column the place is kept from the end: what arrives above the lines being read leaves them there. */}
      <section
        aria-label="Log"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
        tabIndex={0}
        className="flex min-h-0 flex-col-reverse overflow-y-auto [overflow-anchor:none] focus-visible:-outline-offset-2"
      >
        <LogText text={log.status === "read" ? log.text : savedText} />
      </section>
    </div>
  );
}

const LINE_HEIGHT = 16;

/** The browser draws only the parts that are in view: a log may have hundreds of thousands of lines. */
const LogText = memo(function LogText({ text }: { text: string }) {
  const parts = useMemo(() => logPartsFromEnd(text), [text]);
  return (
    <pre className="px-3 py-2 font-mono wrap-anywhere whitespace-pre-wrap">
      {parts
        .map((part, fromEnd) => (
          <span
            // biome-ignore lint/suspicious/noArrayIndexKey: what joins stands before them
            key={fromEnd}
            style={{ containIntrinsicHeight: `auto ${part.lineCount * LINE_HEIGHT}px` }}
            className="block [content-visibility:auto]"
          >
            {part.text}
          </span>
        ))
        .reverse()}
    </pre>
  );
});

const HEADER_CLASSES = "flex shrink-0 flex-wrap items-center gap-x-3 gap-y-1.5 border-b px-3 py-1.5";
