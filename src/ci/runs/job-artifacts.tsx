/*
 * Lists a job's artifacts in a table with a download link, a name and a hash. Addresses come from
 * the job's result, so a row links only what `parseSafeHttpUrl` accepts and shows the rest as
 * text. The hash is taken from the address, without fetching the file, and can be copied from its
 * button.
 */
import { Check, Copy, Download } from "lucide-react";
import type { CiJobResult } from "@/events/ci/workflow-records";
import { parseSafeHttpUrl } from "@/lib/safe-url";
import { Button } from "@/ui/controls/button";
import { useCopiedMark } from "@/ui/feedback/use-copied-mark";
import { useCopyWithRecovery } from "@/ui/feedback/use-copy-with-recovery";
import { Name } from "@/ui/name";
import { artifactSha256FromUrl } from "./artifact-hash";

type Artifact = CiJobResult["artifacts"][number];

/** The files that a job left behind. */
export function JobArtifacts({ artifacts }: { artifacts: readonly Artifact[] }) {
  return (
    <table className="w-full table-fixed border-t text-xs">
      <thead className="text-left text-muted">
        <tr>
          <th className="px-3 py-1.5 font-medium">Artifact</th>
          <th className="px-3 py-1.5 font-medium">Name</th>
          <th className="w-14 px-3 py-1.5 font-medium @xl:w-52">
            <span className="@xl:hidden">Hash</span>
            <span className="hidden @xl:inline">SHA-256</span>
          </th>
        </tr>
      </thead>
      <tbody>
        {artifacts.map((artifact, position) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two may be the same
          <ArtifactRow key={position} artifact={artifact} />
        ))}
      </tbody>
    </table>
  );
}

function ArtifactRow({ artifact: { url, filename, name } }: { artifact: Artifact }) {
  // Without a usable address the row still shows the file name, or the address itself when there
  // is none. `||` makes an empty name count as missing too.
  const target = parseSafeHttpUrl(url);
  const hash = artifactSha256FromUrl(url);
  return (
    <tr className="border-t">
      <td className="truncate px-3 py-1.5">
        {target ? (
          <a
            href={target.href}
            target="_blank"
            rel="noreferrer"
            title={filename ? `Download ${filename}` : "Download artifact"}
            className="touch-target inline-flex max-w-full items-center gap-1.5 text-accent hover:underline"
          >
            <Download className="size-3.5 shrink-0" aria-hidden />
            <Name>{filename || "Download artifact"}</Name>
          </a>
        ) : (
          <span title={url}>{filename || url}</span>
        )}
      </td>
      <td title={name} className="truncate px-3 py-1.5">
        {name || "—"}
      </td>
      <td className="px-3 py-1">{hash ? <CopyHashButton hash={hash} /> : "—"}</td>
    </tr>
  );
}

function CopyHashButton({ hash }: { hash: string }) {
  const copy = useCopyWithRecovery();
  const { copied, markCopied } = useCopiedMark();
  // A wide card shows the first 12 digits and a narrow one just the icon, but a click copies the
  // whole hash in both. `markCopied` is handed to `copy` rather than called here, so the click
  // alone doesn't bring up the tick.
  return (
    <Button
      variant="ghost"
      size="sm"
      title={copied ? "Copied!" : `Copy sha256:${hash}`}
      aria-label={copied ? "Artifact hash copied" : "Copy artifact hash"}
      onClick={() => copy(hash, markCopied)}
      className="-mx-2 font-mono font-normal text-muted"
    >
      <span className="hidden @xl:inline">sha256:{hash.slice(0, 12)}</span>
      {copied ? (
        <Check className="size-3.5 text-open" aria-hidden />
      ) : (
        <Copy className="size-3.5" aria-hidden />
      )}
    </Button>
  );
}
