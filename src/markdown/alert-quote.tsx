/*
 * Renders a quote in Markdown, either plain or as an alert with icon, title and colors. The choice
 * hangs on the class name alone, which `markAlertQuote` sets to the kind of alert.
 */
import {
  CircleAlert,
  Info,
  Lightbulb,
  type LucideIcon,
  MessageSquareWarning,
  TriangleAlert,
} from "lucide-react";
import type { ComponentProps } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { type AlertKind, isAlertKind } from "./alert-marks";

/**
 * Keyed by `AlertKind`, so a kind added there won't compile until it has a look here.
 */
const ALERTS: Record<AlertKind, { title: string; icon: LucideIcon; border: string; text: string }> = {
  note: { title: "Note", icon: Info, border: "border-info", text: "text-info" },
  tip: { title: "Tip", icon: Lightbulb, border: "border-open", text: "text-open" },
  important: {
    title: "Important",
    icon: MessageSquareWarning,
    border: "border-accent",
    text: "text-accent",
  },
  warning: { title: "Warning", icon: TriangleAlert, border: "border-warning", text: "text-warning" },
  caution: { title: "Caution", icon: CircleAlert, border: "border-danger", text: "text-danger" },
};

export function Quote({ className = "", dir, children }: ComponentProps<"blockquote">) {
  // The whole class name must be one known kind. This check also keeps the lookup below from
  // missing; any other class is dropped.
  if (!isAlertKind(className)) return <blockquote dir={dir}>{children}</blockquote>;
  const { title, icon: Icon, border, text } = ALERTS[className];
  return (
    <blockquote dir={dir} className={mergeClassNames("text-ink not-italic", border)}>
      <p className={mergeClassNames("!mb-1 flex items-center gap-2 font-medium", text)}>
        <Icon className="size-4" aria-hidden />
        {title}
      </p>
      {children}
    </blockquote>
  );
}
