import { useEffect, useMemo, useState } from "react";
import { extractMarkdownHashtags } from "@/events/discussion/content-tags";

const LONG_TEXT = 5_000;
const TYPING_PAUSE_MS = 500;

/** The hashtags of a text that is being written. In a long one they are looked for once nobody types. */
export function useHashtags(text: string): readonly string[] {
  const [latest, setLatest] = useState(text);
  const isLong = text.length > LONG_TEXT;
  useEffect(() => {
    if (!isLong) return;
    const pause = setTimeout(() => setLatest(text), TYPING_PAUSE_MS);
    return () => clearTimeout(pause);
  }, [text, isLong]);
  const read = isLong ? latest : text;
  return useMemo(() => extractMarkdownHashtags(read), [read]);
}
