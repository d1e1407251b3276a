import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";
import { PageHead } from "./page-head";

/** Says in place of a page why it can't be shown, and what can be done about it. */
export function StatusPage({
  icon: Icon,
  title,
  children,
  actions,
}: {
  icon: LucideIcon;
  title: string;
  children: ReactNode;
  actions: ReactNode;
}) {
  return (
    <div className="mx-auto flex min-h-[50dvh] max-w-lg flex-col items-center justify-center gap-3 px-4 py-12 text-center">
      <PageHead title={title} />
      <Icon className="size-8 text-muted" aria-hidden />
      <h1 className="text-xl font-semibold">{title}</h1>
      <div className="space-y-3 text-muted [overflow-wrap:anywhere]">{children}</div>
      <div className="mt-2 flex flex-wrap justify-center gap-2">{actions}</div>
    </div>
  );
}
