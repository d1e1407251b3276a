import { MOST_CLOCK_LEAD_SECONDS, unixNow } from "@/lib/newest-first";
import { pageDrawn } from "@/lib/page-drawn";
import { formatTimeBetween } from "@/lib/time-text";
import { toast } from "@/ui/feedback/toast-store";

/**
 * Events bear the time of their author's device. To a slow clock, what others say lies ahead and has to wait, and what is
 * signed with it may count for nobody. The server that the client comes from tells the time with every answer; of one that
 * lay in a cache it is long past, so nobody is told that their clock is fast.
 */
export async function warnOfSlowClock(): Promise<void> {
  await pageDrawn();
  const answer = await fetch("/", { method: "HEAD", cache: "no-store" }).catch(() => undefined);
  const time = Date.parse(answer?.headers.get("date") ?? "") / 1000;
  const now = unixNow();
  if (!(time > now + MOST_CLOCK_LEAD_SECONDS)) return; // nor when it tells none
  toast({
    title: `This device's clock is ${formatTimeBetween(time, now)} slow`,
    description:
      "What others change may show late here, and what you change may not count. Set the clock, then reload the page.",
    variant: "destructive",
    duration: Number.POSITIVE_INFINITY,
  });
}
