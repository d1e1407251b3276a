/*
 * Hands out a function that runs one list write through the preflight for the account active at
 * the call, and a flag that is true while such calls run.
 */
import { useAccountManager } from "applesauce-react/hooks/use-account-manager";
import { useCallback, useState } from "react";
import {
  type PersonalListPreflight,
  type PersonalListWrite,
  runPersonalListPreflight,
} from "./personal-list-preflight";

/** Rewrites the signed-in person's own lists, each time from the latest version that their relays know. */
export function usePersonalReplaceablePreflight() {
  const accounts = useAccountManager();
  // A count, not a flag: when the first of two writes ends, it falls from 2 to 1 and pending stays
  // true.
  const [running, setRunning] = useState(0);

  const execute = useCallback(
    async <Result>(
      kind: number,
      write: PersonalListWrite<Result>,
      options: Pick<PersonalListPreflight, "expectedEventId"> = {},
    ): Promise<Result> => {
      const account = accounts.active;
      if (!account) throw new Error("Not logged in.");
      // Asks anew at each call, so a switch of account during the wait shows.
      const isActive = () => accounts.active === account;
      setRunning((count) => count + 1);
      try {
        return await runPersonalListPreflight({ kind, pubkey: account.pubkey, isActive, ...options }, write);
      } finally {
        setRunning((count) => count - 1);
      }
    },
    [accounts],
  );
  return { execute, pending: running > 0 };
}
