/*
 * Draws the top of an item's page: the status control beside the title, and below them a wrapping
 * line of small facts. It holds no state of its own; the item, the reading progress and the
 * visitor's rights come in as props and are handed on to the controls that use them. Labels and
 * zaps take up room only when there are some.
 */
import { Zap } from "lucide-react";
import type { ReactNode } from "react";
import { AuthorLink } from "@/conversation/timeline/author-link";
import { EventTime } from "@/conversation/timeline/timeline-row";
import type { RepoCoordinate } from "@/events/coordinates";
import { formatCompactNumber } from "@/lib/number-text";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import type { ItemDetail } from "@/repo/items/item-detail";
import { ShareEventButton } from "@/repo/share-event-button";
import { LabelBadge } from "@/ui/label-badge";
import type { ItemRights } from "./item-facts";
import { LabelList } from "./label-list";
import { ItemStatusDropdown, type StatusOption } from "./status-dropdown";
import { IssueTitleEditor } from "./title-editor";

interface ItemHeaderProps {
  item: ItemDetail;
  /** How far its discussion is known. */
  reading: Reading;
  /**
   * Only handed on to the status control; the words for people come from `itemWord`.
   */
  variant: "issue" | "pr";
  /** In a sentence: "issue". */
  itemWord: string;
  statusOptions: readonly StatusOption[];
  /**
   * Two of the rights matter here: `canSetStatus` opens the status control and `canAnnotate` the
   * title editor. They can differ: in a private repository a maintainer may set the status but not
   * rename.
   */
  rights: ItemRights;
  repoCoords: readonly RepoCoordinate[];
  /** More about the item, where its page may show several kinds. */
  kind?: ReactNode;
}

/** Status, title and what else tells one item from another at a glance. */
export function ItemHeader({
  item,
  reading,
  variant,
  itemWord,
  statusOptions,
  rights,
  repoCoords,
  kind,
}: ItemHeaderProps) {
  // The id is shown as its first 8 characters, with the whole of it in the tooltip, so the short
  // form is for reading and not for looking the item up.
  const { id, event, pubkey, labels, zapTotal } = item;
  return (
    <header className="flex min-w-0 flex-col gap-2">
      <div className="flex items-start gap-x-3 gap-y-2 max-md:flex-col">
        <ItemStatusDropdown
          item={item}
          reading={reading}
          variant={variant}
          options={statusOptions}
          canEdit={rights.canSetStatus}
          repoCoords={repoCoords}
          className="mt-0.5 h-6 px-2.5 text-sm"
        />
        <IssueTitleEditor item={item} canEdit={rights.canAnnotate} repoCoords={repoCoords} />
      </div>
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1.5 text-sm text-muted">
        <span className="font-mono text-xs" title={id}>
          #{id.slice(0, 8)}
        </span>
        <ShareEventButton
          event={event}
          label="Copy link"
          dialogTitle={`Copy link to ${itemWord}`}
          className="-mx-1.5 border-transparent bg-transparent text-muted max-md:order-last max-md:-mx-3"
        />
        {kind}
        <AuthorLink pubkey={pubkey} avatarSize="sm" className="text-ink" />
        <EventTime event={event} />
        {labels.length > 0 && (
          <LabelList labels={labels} name="Labels">
            {(label) => <LabelBadge label={label} />}
          </LabelList>
        )}
        {zapTotal > 0 && (
          <span className="inline-flex items-center gap-1">
            <Zap className="size-3.5" aria-hidden />
            {formatCompactNumber(zapTotal)} sats
          </span>
        )}
      </div>
    </header>
  );
}
