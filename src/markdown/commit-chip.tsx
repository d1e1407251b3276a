/** A commit that is mentioned in a text. */
export function CommitChip({ hash, displayHash }: { hash: string; displayHash?: string }) {
  return <code title={displayHash === undefined ? undefined : hash}>{displayHash ?? hash}</code>;
}
