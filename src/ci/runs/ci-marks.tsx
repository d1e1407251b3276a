import { createContext, type ReactNode, useContext, useState } from "react";
import { useLazyPart } from "@/ui/lazy-part";
import { lazyCiPart } from "./lazy-ci-part";

/** What CI says of the commits or pull requests of a list, by their ids, ready to be shown. */
export type CiMarks = ReadonlyMap<string, ReactNode>;

const NO_MARKS: CiMarks = new Map();
const CiMarksContext = createContext(NO_MARKS);

export interface CiMarksReaderProps {
  ids: readonly string[];
  onMarks: (marks: CiMarks) => void;
}

const READERS = {
  /** How CI went for each commit. */
  commits: lazyCiPart(async () => (await import("./ci-marks-readers")).CommitMarksReader),
  /** How CI went for the newest commit of each pull request. */
  "pull requests": lazyCiPart(async () => (await import("./ci-marks-readers")).PullRequestMarksReader),
  /** The sites that CI built from the commits of a pull request. */
  "sites of a pull request": lazyCiPart(async () => (await import("./ci-marks-readers")).SiteMarksReader),
};

/** Stands around a list whose rows show a `CiMark`. */
export function CiMarksProvider({
  of,
  ids,
  children,
}: {
  of: keyof typeof READERS;
  /** Of all commits or pull requests in the list. */
  ids: readonly string[];
  children: ReactNode;
}) {
  const [marks, setMarks] = useState(NO_MARKS);
  const Reader = useLazyPart(READERS[of]);
  return (
    <CiMarksContext value={marks}>
      {children}
      {Reader && ids.length > 0 && <Reader ids={ids} onMarks={setMarks} />}
    </CiMarksContext>
  );
}

/** Nothing until it is known what CI says, and for what CI never saw. */
export function CiMark({
  id,
  inColumn = false,
}: {
  id: string | undefined;
  /** Other rows of the list have something there. */
  inColumn?: boolean;
}) {
  const marks = useContext(CiMarksContext);
  const mark = id !== undefined && marks.get(id);
  return inColumn && marks.size > 0 ? <span className="flex w-6 shrink-0">{mark}</span> : mark;
}
