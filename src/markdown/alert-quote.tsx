import type { Element, Root } from "hast";
import {
  CircleAlert,
  Info,
  Lightbulb,
  type LucideIcon,
  MessageSquareWarning,
  TriangleAlert,
} from "lucide-react";
import type { ReactNode } from "react";
import { visit } from "unist-util-visit";
import { mergeClassNames } from "@/ui/class-names";

/** By the word in their first line, which may be any that a stranger thinks of. */
const ALERTS = new Map<string, { title: string; icon: LucideIcon; border: string; text: string }>([
  ["note", { title: "Note", icon: Info, border: "border-info", text: "text-info" }],
  ["tip", { title: "Tip", icon: Lightbulb, border: "border-open", text: "text-open" }],
  [
    "important",
    { title: "Important", icon: MessageSquareWarning, border: "border-accent", text: "text-accent" },
  ],
  ["warning", { title: "Warning", icon: TriangleAlert, border: "border-warning", text: "text-warning" }],
  ["caution", { title: "Caution", icon: CircleAlert, border: "border-danger", text: "text-danger" }],
]);

/** Quotes that begin with a line like "[!NOTE]" carry that word as their class, without its line. */
export function rehypeAlertQuotes() {
  return (tree: Root): void =>
    visit(tree, "element", (quote) => {
      if (quote.tagName !== "blockquote") return;
      const paragraph = quote.children.find((child): child is Element => child.type === "element");
      const text = paragraph?.tagName === "p" ? paragraph.children[0] : undefined;
      if (!paragraph || text?.type !== "text") return;
      const [marker, name = ""] = /^\s*\[!(\w+)\]\s*/.exec(text.value) ?? [""];
      if (!ALERTS.has(name.toLowerCase())) return;
      text.value = text.value.slice(marker.length);
      const next = paragraph.children[1];
      if (text.value === "" && next?.type === "element" && next.tagName === "br")
        paragraph.children.splice(0, 2);
      quote.properties.className = [name.toLowerCase()];
    });
}

export function Quote({ className = "", children }: { className?: string; children?: ReactNode }) {
  const alert = ALERTS.get(className);
  if (!alert) return <blockquote>{children}</blockquote>;
  const { title, icon: Icon, border, text } = alert;
  return (
    <blockquote className={mergeClassNames("text-ink not-italic", border)}>
      <p className={mergeClassNames("!mb-1 flex items-center gap-2 font-medium", text)}>
        <Icon className="size-4" aria-hidden />
        {title}
      </p>
      {children}
    </blockquote>
  );
}
