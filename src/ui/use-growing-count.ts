import { startTransition, useEffect, useState } from "react";
import { handBackThread } from "@/lib/hand-back-thread";

/**
 * How many parts of something long to draw: grows to `total`, a few at a time, so that the page stays quick. Begins
 * anew with each `subject`.
 */
export function useGrowingCount(
  total: number,
  subject: unknown,
  { first, step }: { first: number; step: number },
): number {
  const [growth, setGrowth] = useState({ subject, count: first });
  const count = Math.max(first, growth.subject === subject ? growth.count : 0);
  useEffect(() => {
    if (count >= total) return;
    let leaving = false;
    handBackThread().then(() => {
      // What people do meanwhile goes first.
      if (!leaving) startTransition(() => setGrowth({ subject, count: count + step }));
    });
    return () => {
      leaving = true;
    };
  }, [count, total, subject, step]);
  return count;
}
