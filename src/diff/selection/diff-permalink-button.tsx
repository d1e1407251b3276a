import { Link } from "lucide-react";
import { CopyButton } from "@/ui/source-text/copy-selection-buttons";
import { type DiffLineKey, selectionHash } from "./diff-selection";

/** Copies the address of this page with the selected lines of a file's diff. */
export function DiffPermalinkButton({
  fileId,
  selected,
}: {
  /** The anchor of the file. */
  fileId: string;
  selected: ReadonlySet<DiffLineKey>;
}) {
  const address = () => {
    const url = new URL(window.location.href);
    url.hash = selectionHash(fileId, selected);
    return url.href;
  };
  return <CopyButton icon={Link} label="Copy permalink" tooltip="Copy permalink" getText={address} />;
}
