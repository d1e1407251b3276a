import type { Element } from "hast";

const ALERT_KINDS = ["note", "tip", "important", "warning", "caution"] as const;
export type AlertKind = (typeof ALERT_KINDS)[number];

/** The word may be any that a stranger thinks of. */
export function isAlertKind(word: string): word is AlertKind {
  return ALERT_KINDS.some((kind) => kind === word);
}

/** Gives a quote that begins with a line like "[!NOTE]" that word as its class, and takes the line away. */
export function markAlertQuote(quote: Element): void {
  if (quote.tagName !== "blockquote") return;
  const paragraph = quote.children.find((child): child is Element => child.type === "element");
  const text = paragraph?.tagName === "p" ? paragraph.children[0] : undefined;
  if (!paragraph || text?.type !== "text") return;
  const [marker, name = ""] = /^\s*\[!(\w+)\]\s*/.exec(text.value) ?? [""];
  const kind = name.toLowerCase();
  if (!isAlertKind(kind)) return;
  text.value = text.value.slice(marker.length);
  const next = paragraph.children[1];
  if (text.value === "" && next?.type === "element" && next.tagName === "br") paragraph.children.splice(0, 2);
  quote.properties.className = [kind];
}
