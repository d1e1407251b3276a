/*
 * Lays out one group of settings as a card: icon, title and description on top, an optional action
 * beside them, and the children below.
 */
import type { LucideIcon } from "lucide-react";
import { type ReactNode, useId } from "react";
import { Card } from "./controls/card";

interface SettingsSectionProps {
  icon: LucideIcon;
  title: string;
  description: string;
  /** Beside the title. */
  action?: ReactNode;
  /**
   * A target for links, apart from the heading's own id, which only labels the section.
   */
  id?: string;
  children: ReactNode;
}

export function SettingsSection({
  icon: Icon,
  title,
  description,
  action,
  id,
  children,
}: SettingsSectionProps) {
  // Generated for each instance, so several sections on a page never share a label.
  const heading = useId();
  return (
    <section id={id} aria-labelledby={heading} className="scroll-mt-20">
      <Card className="space-y-4 p-4 shadow-none">
        <div className="flex items-start gap-3">
          <div className="min-w-0 flex-1">
            <h2 id={heading} className="flex items-center gap-2 text-lg font-semibold">
              <Icon aria-hidden className="size-4 shrink-0 text-accent" />
              {title}
            </h2>
            <p className="mt-1 text-sm text-muted">{description}</p>
          </div>
          {action}
        </div>
        {children}
      </Card>
    </section>
  );
}
