import { Tag } from "lucide-react";
import { countedText } from "@/lib/number-text";
import { mergeClassNames } from "./class-names";
import { Badge } from "./controls/badge";
import { Name } from "./name";

const HUES = [
  "border-sky/20 bg-sky/10 text-sky",
  "border-rose/20 bg-rose/10 text-rose",
  "border-amber/20 bg-amber/10 text-amber",
  "border-teal/20 bg-teal/10 text-teal",
  "border-indigo/20 bg-indigo/10 text-indigo",
  "border-pink/20 bg-pink/10 text-pink",
  "border-cyan/20 bg-cyan/10 text-cyan",
  "border-orange/20 bg-orange/10 text-orange",
] as const;

/** The colour of a label follows from its text, so that it is the same everywhere. */
export function labelColorClass(label: string): string {
  let hash = 0;
  for (let at = 0; at < label.length; at++) {
    // Only the shift cuts to 32 bits; the sum grows on as a whole number.
    hash = label.charCodeAt(at) + (hash << 5) - hash;
  }
  return HUES[Math.abs(hash) % HUES.length] ?? HUES[0];
}

export function LabelBadge({ label, className }: { label: string; className?: string }) {
  return (
    <Badge variant="outline" className={mergeClassNames(labelColorClass(label), className)}>
      <Tag aria-hidden />
      <Name>{label}</Name>
    </Badge>
  );
}

const MOST_LABELS = 20;

/** Anybody can give an item of theirs hundreds of labels, and push all others out of sight. */
export function LabelBadges({ labels }: { labels: readonly string[] }) {
  const more = labels.length - MOST_LABELS;
  return (
    <>
      {labels.slice(0, MOST_LABELS).map((label) => (
        <LabelBadge key={label} label={label} />
      ))}
      {more > 0 && <Badge variant="secondary">{countedText(more, "more label")}</Badge>}
    </>
  );
}
