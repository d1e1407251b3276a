import { forgetWithAccess } from "@/device/private-memory";
import { RecentMap } from "@/lib/recent-map";
import { SharedWork } from "@/lib/shared-work";
import { readApart } from "./markdown-reader";
import type { MarkdownReading, MarkdownText } from "./markdown-tree";

/** Whoever comes back to a text sees it at once. */
const lately = new RecentMap<MarkdownReading>(500, (reading) =>
  "parts" in reading ? reading.parts.length + 1 : 1,
);
forgetWithAccess(() => lately.clear());
const onTheirWay = new SharedWork<MarkdownReading>();

const keyOf = ({ text, source }: MarkdownText) => `${source} ${text}`;

export function knownReading(text: MarkdownText): MarkdownReading | undefined {
  return lately.get(keyOf(text));
}

/** May begin before there is a page that shows the text. Fails only when what reads texts can't be fetched. */
export function readText(text: MarkdownText): Promise<MarkdownReading> {
  const key = keyOf(text);
  return onTheirWay.join(key, async () => {
    const known = lately.get(key);
    if (known) return known;
    const reading = await readApart(text);
    if ("problem" in reading) console.warn("[markdown] The text stays plain:", reading.problem);
    lately.set(key, reading);
    return reading;
  });
}
