/*
 * Shows a growing part of a list, with a button that reveals the next entries until none are left.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { type ReactNode, useState } from "react";
import { Button } from "@/ui/controls/button";

/** What a row holds, below it: some entries at first, and as many more at a time. */
export function OpenedList<Entry extends { event: NostrEvent }>({
  id,
  entries,
  step,
  children,
}: {
  id: string;
  entries: readonly Entry[];
  step: number;
  children: (entry: Entry) => ReactNode;
}) {
  const [limit, setLimit] = useState(step);
  // With 12 entries and a step of 5, the button offers 5, then 2, then disappears. Fewer entries
  // than the step give a negative number, which hides it too.
  const more = Math.min(step, entries.length - limit);
  return (
    <div className="border-t bg-page pl-3 md:pl-7">
      <ul id={id} className="border-l-2 border-line-strong/60">
        {entries.slice(0, limit).map((entry) => (
          <li key={entry.event.id} className="border-b last:border-b-0">
            {children(entry)}
          </li>
        ))}
      </ul>
      {more > 0 && (
        <Button variant="ghost" size="sm" className="m-2" onClick={() => setLimit(limit + more)}>
          Show {more} more
        </Button>
      )}
    </div>
  );
}
