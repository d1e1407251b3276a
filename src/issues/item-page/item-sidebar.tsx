/*
 * Draws the column beside an item: its status, counts of comments, zaps and participants, their
 * pictures, the labels, and a link back. All of it is derived from the item, the reading progress
 * and the rights at each render; the one thing that changes by itself is how many pictures are
 * drawn. The label editor also gets a map of where each removable label came from, worked out here
 * from the item's timeline.
 */
import { Zap } from "lucide-react";
import type { ReactNode } from "react";
import { ZapButton } from "@/conversation/zaps/zap-summary";
import type { RepoCoordinate } from "@/events/coordinates";
import { UserAvatar } from "@/identity/people/user-avatar";
import { formatCompactNumber } from "@/lib/number-text";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import type { ItemDetail } from "@/repo/items/item-detail";
import { BackLink } from "@/ui/back-link";
import { Card } from "@/ui/controls/card";
import { useGrowingCount } from "@/ui/use-growing-count";
import { type ItemRights, labelEventMap } from "./item-facts";
import { LabelEditor } from "./label-editor";
import { ItemStatusDropdown, type StatusOption } from "./status-dropdown";
import { knownCommentCount } from "./use-discussion-reading";

/** Thousands may have spoken, each with a picture to load. */
const PARTICIPANTS_AT_A_TIME = { first: 20, step: 20 };

interface ItemSidebarProps {
  item: ItemDetail;
  /** How far its discussion is known. */
  reading: Reading;
  /**
   * Passed to the status control alone, as are `statusOptions`.
   */
  variant: "issue" | "pr";
  statusOptions: readonly StatusOption[];
  /**
   * `canSetStatus` opens the status control and `canAnnotate` the label editor. Without the latter
   * the labels section still appears if the item has labels, only not for editing; with neither
   * right nor labels it is left out, so no empty section is ruled off in the card.
   */
  rights: ItemRights;
  repoCoords: readonly RepoCoordinate[];
  /**
   * The link stands below the card, outside its dividing lines.
   */
  backPath: string;
  backLabel: string;
  /** Stands under the status. */
  children?: ReactNode;
}

/** Where an item stands and who takes part in it. */
export function ItemSidebar({
  item,
  reading,
  variant,
  statusOptions,
  rights,
  repoCoords,
  backPath,
  backLabel,
  children,
}: ItemSidebarProps) {
  const { zapTotal, participants, labels } = item;
  // Limits the pictures and not the number: with 50 participants the row reads 50, while the list
  // holds just the first `drawn` of them.
  const drawn = useGrowingCount(participants.length, item.id, PARTICIPANTS_AT_A_TIME);
  return (
    <aside aria-label="About this item" className="min-w-0 space-y-3">
      <Card className="divide-y text-sm shadow-none *:px-4 *:py-3">
        <div className="space-y-2">
          <SidebarRow name="Status">
            <ItemStatusDropdown
              item={item}
              reading={reading}
              variant={variant}
              options={statusOptions}
              canEdit={rights.canSetStatus}
              repoCoords={repoCoords}
            />
          </SidebarRow>
          {children}
        </div>
        <div className="space-y-2">
          <SidebarRow name="Comments">{knownCommentCount(item, reading)}</SidebarRow>
          {zapTotal > 0 && <SidebarRow name="Zaps">{formatCompactNumber(zapTotal)} sats</SidebarRow>}
          <SidebarRow name="Participants">{participants.length}</SidebarRow>
          <ul aria-label="Participants" className="flex flex-wrap gap-1.5">
            {participants.slice(0, drawn).map((pubkey) => (
              <li key={pubkey} className="flex">
                <UserAvatar pubkey={pubkey} size="sm" linkToProfile />
              </li>
            ))}
          </ul>
          <ZapButton event={item.event} variant="outline" className="mt-1 w-full">
            <Zap aria-hidden />
            Zap
          </ZapButton>
        </div>
        {(rights.canAnnotate || labels.length > 0) && (
          <div>
            <LabelEditor
              item={item}
              canEdit={rights.canAnnotate}
              repoCoords={repoCoords}
              labelOrigins={labelEventMap(item)}
            />
          </div>
        )}
      </Card>
      <BackLink to={backPath} label={backLabel} />
    </aside>
  );
}

/**
 * The root is a paragraph, so what is passed as children has to be inline content: HTML allows no
 * block such as a div inside it. Digits get equal widths, which keeps a changing count from
 * shifting about.
 */
function SidebarRow({ name, children }: { name: string; children: ReactNode }) {
  return (
    <p className="flex min-h-5 items-center justify-between gap-2">
      <span className="text-muted">{name}</span>
      <span className="flex tabular-nums">{children}</span>
    </p>
  );
}
