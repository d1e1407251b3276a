import { LoaderCircle } from "lucide-react";
import { memo, useCallback, useEffect, useMemo, useState } from "react";
import { useLocation } from "react-router";
import { forgetWithAccess } from "@/device/private-memory";
import { countedText, formatCount } from "@/lib/number-text";
import { without } from "@/lib/sets";
import { ListPart, useDrawnParts } from "@/ui/list-part";
import {
  type DiffLineAnchor,
  diffFileAnchorId,
  diffFileAnchorIds,
  parseDiffLineAnchor,
} from "@/ui/source-text/line-anchors";
import { type ChangedFile, type FileDiff, filePath, knownPaths } from "../file-diff";
import { useFilesBeingAnswered } from "../inline-comments/diff-comments";
import { SavedCommentsOnOtherFiles } from "../inline-comments/saved-comments";
import { FileDiffCard } from "./file-diff-card";
import { FileDiffPlaceholder } from "./file-diff-placeholder";

/** A file in its place in the list. */
interface Entry {
  file: FileDiff | ChangedFile;
  path: string;
  /** The anchor of its card. */
  id: string;
}

interface Link {
  path: string;
  anchor: DiffLineAnchor;
}

/** What has opened files so far. */
interface Followed {
  link?: Link | undefined;
  expandedFile?: { path: string } | undefined;
  answered: readonly string[];
}

/** Where in the diff the page's address leads. Following the same link again makes another one of it. */
function useLink(entries: readonly Entry[]): Link | undefined {
  const { hash, key } = useLocation();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each visit counts, also of the same address
  const anchor = useMemo(() => parseDiffLineAnchor(hash), [hash, key]);
  // Links that others made may name a file by an anchor that it shares.
  const linked =
    anchor &&
    (entries.find(({ id }) => id === anchor.cardId) ??
      entries.find(({ path }) => diffFileAnchorId(path) === anchor.cardId));
  const path = linked?.path;
  return useMemo(() => (anchor && path !== undefined ? { path, anchor } : undefined), [anchor, path]);
}

const GROUP_SIZE = 20;
const DRAWN_GROUPS = { first: 1, most: 15 };
const CLOSED_CARD_HEIGHT = 46;
const GAP = 8;

const NO_FILES: readonly ChangedFile[] = [];
const NOTHING_OPEN: ReadonlySet<string> = new Set();
/** The paths of the open files, so that the way back leads to what people were reading. */
const openByVisit = new Map<string, ReadonlySet<string>>();
forgetWithAccess(() => openByVisit.clear());

/** The files of a diff, one card for each. What an address leads to is opened and brought into view. */
export const DiffFileList = memo(function DiffFileList({
  files,
  expandedFile,
  loadingFiles = NO_FILES,
}: {
  files: readonly FileDiff[];
  /** The file that was chosen beside the list: it is opened, and others closed. A new object for each choice. */
  expandedFile?: { path: string } | undefined;
  /** Files whose diff is still to come. */
  loadingFiles?: readonly ChangedFile[];
}) {
  const entries = useMemo(() => {
    const all = [...files, ...loadingFiles];
    const paths = all.map(filePath);
    const ids = diffFileAnchorIds(paths);
    return all.map((file, index): Entry => ({ file, path: paths[index] ?? "", id: ids[index] ?? "" }));
  }, [files, loadingFiles]);
  const link = useLink(entries);
  const { key: visit } = useLocation();
  const [openPaths, setOpenPaths] = useState(openByVisit.get(visit) ?? NOTHING_OPEN);
  useEffect(() => void openByVisit.set(visit, openPaths), [visit, openPaths]);
  const toggle = useCallback(
    (path: string) =>
      setOpenPaths((now) => {
        const next = new Set(now);
        if (!next.delete(path)) next.add(path);
        return next;
      }),
    [],
  );

  const answeredPaths = useFilesBeingAnswered();
  const answered = useMemo(
    () =>
      entries.flatMap(({ file, path }) =>
        knownPaths(file).some((known) => answeredPaths.includes(known)) ? path : [],
      ),
    [entries, answeredPaths],
  );
  const [followed, setFollowed] = useState<Followed>({ answered: [] });
  if (link !== followed.link || expandedFile !== followed.expandedFile || answered !== followed.answered) {
    let next = openPaths;
    if (expandedFile && expandedFile !== followed.expandedFile) {
      const before = followed.expandedFile?.path ?? followed.link?.path;
      next = new Set([...openPaths].filter((path) => path === before)).add(expandedFile.path);
    }
    if (link && link !== followed.link) next = new Set(next).add(link.path);
    const begun = without(answered, followed.answered);
    if (begun.length > 0) next = new Set([...next, ...begun]);
    setOpenPaths(next);
    setFollowed({ link, expandedFile, answered });
  }

  const groupCount = Math.ceil(entries.length / GROUP_SIZE);
  const drawn = useDrawnParts(groupCount, DRAWN_GROUPS);
  if (entries.length === 0)
    return <p className="py-8 text-center text-muted">No changes found in this diff.</p>;
  const activePath = expandedFile?.path ?? link?.path;
  const cardOf = ({ file, path, id }: Entry, place: number) => {
    const open = openPaths.has(path);
    const key = `${place} ${id}`; // a patch may tell of the same file twice
    if (!("kind" in file)) return <FileDiffPlaceholder key={key} file={file} open={open} onToggle={toggle} />;
    return (
      <FileDiffCard
        key={key}
        file={file}
        id={id}
        open={open}
        onToggle={toggle}
        isActive={activePath !== undefined && [path, file.before?.path].includes(activePath)}
        linked={link?.path === path ? link.anchor : undefined}
        isBeingAnswered={answered.includes(path)}
        chosen={expandedFile?.path === path ? expandedFile : undefined}
      />
    );
  };
  const groups = Array.from({ length: groupCount }, (_, index) =>
    entries.slice(index * GROUP_SIZE, (index + 1) * GROUP_SIZE),
  );
  return (
    <div className="flex min-w-0 flex-col gap-2">
      <p className="flex min-h-8 flex-wrap items-center gap-x-3 text-sm text-muted tabular-nums">
        Showing {countedText(entries.length, "changed file")}
        {loadingFiles.length > 0 ? (
          <LoaderCircle className="size-4 animate-spin" aria-label="Loading" />
        ) : (
          <LineTotals files={files} />
        )}
      </p>
      <SavedCommentsOnOtherFiles shownPaths={entries.map(({ path }) => path)} />
      {groups.map((group, index) => (
        <ListPart
          // biome-ignore lint/suspicious/noArrayIndexKey: a group is its place in the list
          key={index}
          wanted={index < drawn || group.some(({ path }) => path === activePath || openPaths.has(path))}
          text={group.map(({ path }) => path).join("\n")}
          height={group.length * (CLOSED_CARD_HEIGHT + GAP) - GAP}
          rowHeight={CLOSED_CARD_HEIGHT + GAP}
          className="shrink-0 pl-9 font-mono text-sm whitespace-pre text-muted"
        >
          {() => group.map(cardOf)}
        </ListPart>
      ))}
    </div>
  );
});

function LineTotals({ files }: { files: readonly FileDiff[] }) {
  const texts = files.filter((file) => "hunks" in file);
  const additions = texts.reduce((sum, file) => sum + file.additions, 0);
  const deletions = texts.reduce((sum, file) => sum + file.deletions, 0);
  return (
    <span className="flex gap-2 font-medium">
      <span className="text-open">
        <span aria-hidden>+{formatCount(additions)}</span>
        <span className="sr-only">{countedText(additions, "line")} added</span>
      </span>
      <span className="text-danger">
        <span aria-hidden>-{formatCount(deletions)}</span>
        <span className="sr-only">{countedText(deletions, "line")} deleted</span>
      </span>
    </span>
  );
}
