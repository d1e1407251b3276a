/*
 * Lists the files of a release in a section that folds, and downloads them against their checksum.
 * Each asset ID becomes a file row, a skeleton or a retry notice, depending on what has been
 * loaded. A row collects the addresses its file may be at and hands them to a hook that starts or
 * stops the download. Running downloads live in a map shared by event ID, and an outcome that
 * failed becomes a toast with a way to go on.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { ChevronRight, Download, LoaderCircle } from "lucide-react";
import { type MouseEvent, type ReactNode, useState } from "react";
import type { SoftwareAsset, SoftwareRelease } from "@/events/software/software-records";
import { formatByteSize } from "@/lib/number-text";
import { unique } from "@/lib/sets";
import { eventAnchorId } from "@/links/event-reference";
import { blossomBlobUrl, useBlossomServers } from "@/nostr/blossom/blossom-servers";
import { EventActionBar } from "@/repo/event-action-bar";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "@/ui/controls/collapsible";
import { Skeleton } from "@/ui/controls/skeleton";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useAutoRetry } from "@/ui/feedback/use-auto-retry";
import { useRecoveryToast } from "@/ui/feedback/use-recovery-toast";
import { inWrittenOrder } from "@/ui/source-text/written-order";
import { useAddressedAnchors, useAnchorHighlight } from "@/ui/use-anchor-highlight";
import { downloadReleased, fileDownloads$ } from "./file-downloads";
import type { LoadedReleases } from "./use-repository-releases";

const HIGHLIGHTS = { strong: "bg-accent-soft", subtle: "bg-accent-soft/50", none: "" } as const;

interface ReleaseAssetListProps {
  release: SoftwareRelease;
  software: LoadedReleases;
  /** Until people open or close it themselves; it also opens when the address names one of the files. */
  opensByItself: boolean;
}

export function ReleaseAssetList({ release, software, opensByItself }: ReleaseAssetListProps) {
  const { assetsById, assetsSettled, retry } = software;
  const { focused } = useAddressedAnchors();
  // Uses the IDs that the release lists, so an addressed file opens the section before its
  // metadata has arrived.
  const isAddressed = release.assets.some(({ id }) => focused.includes(eventAnchorId(id)));
  // Undefined until the first press, which then wins over everything else: a list somebody closed
  // isn't opened again by an address that names one of its files.
  const [chosen, setChosen] = useState<boolean>();
  const isMissingSome = release.assets.some(({ id }) => !assetsById.has(id));
  // A missing asset counts as failed only once loading has settled. Before that the same gap means
  // busy, and its row shows a skeleton.
  const recovery = useAutoRetry({
    resourceKey: release.event.id,
    failed: assetsSettled && isMissingSome,
    busy: !assetsSettled,
    onRetry: retry,
  });
  // The order matters: an asset that is here is shown even while others are loading, and only a
  // settled gap gets the retry notice.
  const row = (id: string): ReactNode => {
    const asset = assetsById.get(id);
    if (asset) return <ReleaseAssetRow asset={asset} />;
    if (!assetsSettled) return <Skeleton className="m-3 h-9" />;
    return (
      <div className="flex flex-col gap-2 px-4 py-3 text-sm text-muted">
        <p>Asset metadata is unavailable from the repository relays and Zapstore.</p>
        <RetryControls recovery={recovery} />
      </div>
    );
  };
  return (
    <Collapsible
      open={chosen ?? (opensByItself || isAddressed)}
      onOpenChange={setChosen}
      className="border-t"
    >
      <CollapsibleTrigger className="group flex h-10 w-full items-center gap-2 px-4 text-left text-sm font-medium hover:bg-raised max-md:h-11">
        <ChevronRight
          aria-hidden
          className="size-4 text-muted transition-transform group-data-[state=open]:rotate-90"
        />
        Assets
        <Badge variant="secondary">{release.assets.length}</Badge>
      </CollapsibleTrigger>
      <CollapsibleContent>
        <ul className="divide-y border-t">
          {release.assets.map(({ id }) => (
            <li key={id}>{row(id)}</li>
          ))}
        </ul>
      </CollapsibleContent>
    </Collapsible>
  );
}

function ReleaseAssetRow({ asset }: { asset: SoftwareAsset }) {
  const { ref, highlight } = useAnchorHighlight(eventAnchorId(asset.event.id));
  const servers = useBlossomServers();
  // The release's own address comes first and is the one the link opens. Without it the first
  // media server takes its place, and with neither the row has no link.
  const addresses = unique(
    [asset.downloadUrl, ...servers.map((server) => blossomBlobUrl(server, asset.sha256))].filter(
      (address) => address !== undefined,
    ),
  );
  const { progress, download } = useCheckedDownload(asset, addresses);
  const Icon = progress === undefined ? Download : LoaderCircle;
  const [address] = addresses;
  return (
    <div
      id={eventAnchorId(asset.event.id)}
      ref={ref}
      className={mergeClassNames(
        "relative flex scroll-mt-18 items-center gap-2.5 py-2.5 pr-2 pl-4 transition-colors",
        address && "hover:bg-raised",
        HIGHLIGHTS[highlight],
      )}
    >
      <Icon
        aria-hidden
        className={mergeClassNames(
          "mt-0.5 size-4 shrink-0 self-start text-muted",
          progress !== undefined && "animate-spin",
        )}
      />
      <div className="min-w-0 flex-1">
        <div className="flex flex-wrap items-center gap-x-2 gap-y-1">
          {address ? (
            <a
              href={address}
              target="_blank"
              rel="noopener noreferrer"
              aria-label={`${progress === undefined ? "Download" : "Stop downloading"} ${asset.filename}`}
              onClick={download}
              className="font-medium [overflow-wrap:anywhere] after:absolute after:inset-0 hover:text-accent"
            >
              {inWrittenOrder(asset.filename)}
            </a>
          ) : (
            <span className="font-medium [overflow-wrap:anywhere]">{inWrittenOrder(asset.filename)}</span>
          )}
          <span className="text-sm text-muted tabular-nums">
            {progress === undefined ? formatByteSize(asset.size) : `Downloading… ${progress}`}
          </span>
          {progress !== undefined && (
            <span aria-hidden className="text-sm font-medium text-accent">
              Stop
            </span>
          )}
          {unique(asset.platforms).map((platform) => (
            <Badge key={platform} variant="outline">
              {platform}
            </Badge>
          ))}
        </div>
        <p
          title="SHA-256 checksum"
          className="relative mt-0.5 w-fit font-mono text-xs [overflow-wrap:anywhere] text-muted"
        >
          SHA-256 {asset.sha256}
        </p>
      </div>
      <EventActionBar event={asset.event} className="relative" />
    </div>
  );
}

/**
 * The keys are the outcomes that get a toast. `download` looks up the same status here and in
 * `ways`, so a new one needs an entry in both.
 */
const DOWNLOAD_FAILURES = {
  forged: "The server sent another file than the one that was released. It was not saved.",
  "too-long":
    "The server sends more than the release says. Its checksum tells whether it is the released file, once all of it is here.",
  "broken-off": "The connection broke off before the whole file had arrived.",
  unreadable: "No server lets this page read the file, so its checksum can't be checked here.",
} as const;

/**
 * A press on the link gives the released file or none, and the next one stops that. Opened in another way, it is what its
 * server makes of it.
 */
function useCheckedDownload(asset: SoftwareAsset, addresses: readonly string[]) {
  const { toast } = useRecoveryToast();
  // Read from the shared map and not from local state, so a row that is unmounted and drawn again
  // finds its download still running.
  const running = use$(fileDownloads$).get(asset.event.id);

  // The size is a limit that a second call may lift: after "too-long" the toast calls this with
  // infinity, while the checksum to match stays the same.
  async function download(size = asset.size): Promise<void> {
    const { sha256, filename } = asset;
    const status = await downloadReleased(asset, { addresses, sha256, size });
    // These outcomes end without a toast, among them a stop that was asked for. What remains is a
    // key of DOWNLOAD_FAILURES.
    if (status === undefined || status === "fetched" || status === "stopped") return;
    const ways = {
      unreadable: {
        label: "Download unchecked",
        // There is a first address here, since the link that starts a download is drawn only with
        // one. The browser fetches it by itself, so the checksum isn't compared on this way.
        action: () => window.open(addresses[0], "_blank", "noopener,noreferrer"),
      },
      "too-long": { label: "Download all of it", action: () => download(Number.POSITIVE_INFINITY) },
      forged: { action: download },
      "broken-off": { action: download },
    };
    toast({
      title: `Failed to download ${filename}`,
      variant: "destructive",
      description: DOWNLOAD_FAILURES[status],
      recovery: ways[status],
    });
  }

  return {
    /** Undefined while nothing is being downloaded. */
    progress: running && progressText(running.received, asset.size),
    download(event: MouseEvent) {
      // With a modifier key the browser keeps its own handling of the link, such as a new tab, and
      // nothing is checked or stopped here.
      if (event.metaKey || event.ctrlKey || event.shiftKey || event.altKey) return;
      // Without this the browser would follow the link as well, next to the checked download.
      event.preventDefault();
      // The entry in the map decides, so two rows for the same event act on one download.
      if (running) running.stop();
      else void download();
    },
  };
}

function progressText(received: number, size: number | undefined): string {
  // 500 of 2000 bytes give 25%, and rounding down keeps 1999 of 2000 at 99%, so 100% means all of
  // it. With a size that is unknown or zero, or once more has arrived than announced, the plain
  // amount is shown, as a share would be meaningless.
  return size && received <= size ? `${Math.floor((100 * received) / size)}%` : formatByteSize(received);
}
