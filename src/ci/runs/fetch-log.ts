import { abortOnSilence, linkAbortSignal } from "@/lib/abort-signals";
import { readByteStream } from "@/lib/byte-streams";
import { parseSafeHttpUrl } from "@/lib/safe-url";

/** A page shows no more than this at once without standing still. */
export const MOST_LOG_BYTES = 16 * 1024 ** 2;

/** A host that sends nothing for so long is given up. */
const PATIENCE_MS = 20_000;

/**
 * The log that a job's result links to; undefined when it is longer than a page can show. Any key can sign a result, so
 * the link may lead anywhere, the host of this page included, and to an answer that never ends.
 */
export async function fetchLog(link: string, signal: AbortSignal): Promise<string | undefined> {
  const url = parseSafeHttpUrl(link);
  if (!url) throw new Error("not a web address");
  const controller = new AbortController();
  const unlink = linkAbortSignal(controller, signal);
  const silence = abortOnSilence(controller, PATIENCE_MS);
  try {
    const response = await fetch(url, {
      signal: controller.signal,
      credentials: "omit",
      referrerPolicy: "no-referrer",
    });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    if (!response.body) return "";
    const { bytes, isTooLong } = await readByteStream(response.body, MOST_LOG_BYTES, silence.heard);
    return isTooLong ? undefined : new TextDecoder().decode(bytes);
  } finally {
    silence.end();
    unlink();
    controller.abort(); // a body that nobody read would hold its connection
  }
}
