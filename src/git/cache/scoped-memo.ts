import { forgetWithAccess } from "@/device/private-memory";
import { RecentMap } from "@/lib/recent-map";

/** The access scope of what anybody may read; that of an account's private reads begins with "private:" and its key. */
export const PUBLIC_SCOPE = "public";

/** What is kept in memory of one kind of thing, as one access scope sees it. */
export interface Memo<Value> {
  peek: (key: string) => Value | undefined;
  keep: (key: string, value: Value) => void;
  drop: (key: string) => void;
}

/**
 * Memory for what was read from git servers, or made of it: ask it for the part of an access scope. What an account read
 * in private is never shown to another, and goes with the account.
 */
export function scopedMemo<Value>(
  mostWeight: number,
  weigh?: (value: Value) => number,
): (scope: string) => Memo<Value> {
  const values = new RecentMap<Value>(mostWeight, weigh);
  forgetWithAccess((isTheirs) => {
    for (const key of [...values.keys()]) if (isTheirs(key)) values.delete(key);
  });
  return (scope) => ({
    peek: (key) => values.get(`${scope}:${key}`),
    keep: (key, value) => values.set(`${scope}:${key}`, value),
    drop: (key) => values.delete(`${scope}:${key}`),
  });
}
