import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useDisplayName } from "@/identity/people/use-display-name";
import { useMedia } from "@/ui/mobile-layout";
import { ContinueWhereYouLeftOff } from "./continue-where-you-left-off";
import { FollowedRepositoriesPanel } from "./followed-repositories-panel";
import { HomePageHead } from "./home-page-head";
import { MyRepositoriesPanel } from "./my-repositories-panel";
import { NotificationsCard } from "./notifications-card";
import { AccessiblePrivateRepositoriesPanel } from "./private-repositories-panel";

/** What matters to whoever is signed in: what happened, and the way back to their repositories. */
export function HomeDashboard() {
  const pubkey = useActivePubkey();
  const hasColumns = useMedia("(width >= 64rem)");
  if (pubkey === undefined) return null;
  const repositories = (
    <aside
      key="repositories"
      className="flex min-w-0 flex-col gap-6 lg:col-start-2 lg:row-span-2 lg:row-start-1"
    >
      <MyRepositoriesPanel pubkey={pubkey} />
      <div className="border-t pt-5 empty:hidden">
        <AccessiblePrivateRepositoriesPanel pubkey={pubkey} />
      </div>
      <div className="border-t pt-5">
        <FollowedRepositoriesPanel pubkey={pubkey} />
      </div>
    </aside>
  );
  const activity = (
    <div key="activity" className="flex min-w-0 flex-col gap-8">
      <NotificationsCard />
      <ContinueWhereYouLeftOff pubkey={pubkey} />
    </div>
  );
  return (
    // Other people have other lists, and other filters for them.
    <div
      key={pubkey}
      className="mx-auto grid max-w-[1280px] gap-x-10 gap-y-6 px-4 py-6 lg:grid-cols-[minmax(0,1fr)_22rem] lg:grid-rows-[auto_1fr]"
    >
      <HomePageHead />
      <DashboardGreeting pubkey={pubkey} />
      {/* In the order in which people see them, which is also that of the Tab key. */}
      {hasColumns ? [activity, repositories] : [repositories, activity]}
    </div>
  );
}

/** By the clock on the wall, and by name if there is one. */
function greetingText(hour: number, { name, isPlaceholder }: ReturnType<typeof useDisplayName>): string {
  const greeting = hour < 12 ? "Good morning" : hour < 18 ? "Good afternoon" : "Good evening";
  return isPlaceholder ? greeting : `${greeting}, ${name.split(" ")[0]}`;
}

function DashboardGreeting({ pubkey }: { pubkey: string }) {
  return (
    <header>
      <h1 className="text-2xl font-semibold">
        {greetingText(new Date().getHours(), useDisplayName(pubkey))}
      </h1>
      <p className="text-muted">Here's what's happening in your world.</p>
    </header>
  );
}
