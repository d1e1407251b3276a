import { Hammer } from "lucide-react";
import { PageHead } from "./page-head";

/** Holds the place of a page that is still to come. */
export function PageToCome({ title }: { title: string }) {
  return (
    <div className="mx-auto max-w-xl px-4 py-16 text-center">
      <PageHead title={title} />
      <Hammer aria-hidden className="mx-auto size-8 text-muted" />
      <h1 className="mt-4 text-xl font-semibold">{title}</h1>
      <p className="mt-2 text-muted">This page is not built yet.</p>
    </div>
  );
}
