/*
 * Lays out the outbox as a page of its own: a visible heading and an introduction above the panel,
 * whose own title is then left to screen readers.
 */
import { PageHead } from "@/ui/page-head";
import { OutboxPanel } from "./outbox-panel";

export function OutboxPage() {
  return (
    <div className="mx-auto w-full max-w-3xl px-4 py-6">
      <PageHead title="Outbox" description="View the status of published events and relay delivery." />
      <h1 className="text-xl font-semibold">Outbox</h1>
      <p className="mt-1 mb-4 text-sm text-muted">
        Track published events and their delivery status across relays.
      </p>
      <OutboxPanel variant="page" />
    </div>
  );
}
