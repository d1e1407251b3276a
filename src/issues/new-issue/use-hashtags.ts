import { useEffect, useMemo, useState } from "react";
import { extractMarkdownHashtags } from "@/events/discussion/content-tags";
import { sameStringList } from "@/lib/sets";

const LONG_TEXT = 5_000;
const TYPING_PAUSE_MS = 500;

/** The hashtags of a text that is being written. In a long one they are looked for apart, once nobody types. */
export function useHashtags(text: string): readonly string[] {
  const isLong = text.length > LONG_TEXT;
  const inShort = useMemo(() => (isLong ? undefined : extractMarkdownHashtags(text)), [text, isLong]);
  const [known, setKnown] = useState<readonly string[]>([]);
  if (inShort && !sameStringList(inShort, known)) setKnown(inShort);
  useEffect(() => {
    if (!isLong) return;
    let reader: Worker | undefined;
    const pause = setTimeout(() => {
      reader = new Worker(new URL("./hashtag-worker.ts", import.meta.url), { type: "module" });
      reader.onmessage = ({ data }: MessageEvent<readonly string[]>) => setKnown(data);
      reader.postMessage(text);
    }, TYPING_PAUSE_MS);
    return () => {
      clearTimeout(pause);
      reader?.terminate();
    };
  }, [text, isLong]);
  return known;
}
