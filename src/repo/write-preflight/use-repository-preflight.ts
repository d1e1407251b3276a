/*
 * Ties the preflight functions to a component's life. One subject and one pair of functions are
 * made per mounted component; each newly resolved repository is pushed into that subject after
 * rendering, so a check that is already waiting goes on with the newest relays and maintainers.
 */
import { useEffect, useMemo } from "react";
import { BehaviorSubject } from "rxjs";
import { toast } from "@/ui/feedback/toast-store";
import type { ResolvedRepository } from "../finding/repository-resolution";
import {
  type CheckedReplaceables,
  type ReplaceableWriteRequest,
  retryRepositoryReading,
  runRepositoryPreflight,
} from "./repository-preflight";

/** Rewrites the repository's announcements and states, each time from the latest version that its relays know. */
export function useRepositoryReplaceablePreflight(resolved: ResolvedRepository | undefined) {
  const preflight = useMemo(() => {
    // Empty until the effect below has run. An execute that comes earlier, or while no repository
    // is resolved, is rejected, and retryReading then does nothing.
    const current = new BehaviorSubject<ResolvedRepository | undefined>(undefined);
    let hasWarned = false;
    const warnOnce = () => {
      if (hasWarned) return;
      hasWarned = true;
      toast({
        title: "Repository has no declared relay",
        description:
          "This safety check is using an admitted route relay hint. Add a repository relay in settings so future writes have an explicit evidence frontier.",
      });
    };
    return {
      current,
      execute: <Result>(
        request: ReplaceableWriteRequest,
        write: (checked: CheckedReplaceables) => Promise<Result>,
      ): Promise<Result> => runRepositoryPreflight(current, request, write, warnOnce),
      retryReading: () => retryRepositoryReading(current.value),
    };
  }, []);
  useEffect(() => preflight.current.next(resolved), [preflight, resolved]);
  return preflight;
}
