import type { ReactNode } from "react";
import { HoverCard, HoverCardContent, HoverCardTrigger } from "@/ui/controls/hover-card";
import { useAction } from "@/ui/feedback/use-action";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import type { ProfileCardProps } from "./profile-card";

const OPEN_DELAY_MS = 300;
const CLOSE_DELAY_MS = 150;

/** People stand on every page, and most are only read. */
const profileCard = new LazyPart(async () => (await import("./profile-card")).ProfileCard);

interface ProfileHoverCardProps {
  pubkey: string;
  children: ReactNode;
  /** The child itself is the trigger, in place of a span around it. */
  asChild?: boolean;
  profilePath?: string | undefined;
}

export function ProfileHoverCard({ pubkey, children, asChild = false, profilePath }: ProfileHoverCardProps) {
  // Kept out here: a failure's toast goes with the screen that raised it, and the card closes on the way there.
  const { run } = useAction((work: () => Promise<void>) => work(), {
    unexplained: "An unexpected error occurred.",
  });
  return (
    <HoverCard openDelay={OPEN_DELAY_MS} closeDelay={CLOSE_DELAY_MS}>
      <HoverCardTrigger asChild onPointerEnter={() => profileCard.preload()}>
        {asChild ? children : <span className="inline-flex">{children}</span>}
      </HoverCardTrigger>
      <HoverCardContent
        side="bottom"
        align="start"
        sideOffset={8}
        className="w-72 overflow-hidden p-0"
        // Portals pass clicks on to where they stand in the code, which may be a link or a row.
        onClick={(event) => event.stopPropagation()}
      >
        <CardContent pubkey={pubkey} profilePath={profilePath} run={run} />
      </HoverCardContent>
    </HoverCard>
  );
}

function CardContent(props: ProfileCardProps) {
  const Card = useLazyPart(profileCard);
  return Card ? <Card {...props} /> : <div className="h-32" />;
}
