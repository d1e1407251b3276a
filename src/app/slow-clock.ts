import { servedTime } from "@/device/served-time";
import { MOST_CLOCK_LEAD_SECONDS, unixNow } from "@/lib/newest-first";
import { pageDrawn } from "@/lib/page-drawn";
import { formatTimeBetween } from "@/lib/time-text";
import { toast } from "@/ui/feedback/toast-store";

/**
 * Events bear the time of their author's device. To a slow clock, what others say lies ahead and has to wait, and what is
 * signed with it may count for nobody. Nobody is told that their clock is fast: the server's answer may be an old one.
 */
export async function warnOfSlowClock(): Promise<void> {
  await pageDrawn();
  const time = await servedTime();
  const now = unixNow();
  if (time === undefined || time <= now + MOST_CLOCK_LEAD_SECONDS) return;
  toast({
    title: `This device's clock is ${formatTimeBetween(time, now)} slow`,
    description:
      "What others change may show late here, and what you change may not count. Set the clock, then reload the page.",
    variant: "destructive",
    duration: Number.POSITIVE_INFINITY,
  });
}
