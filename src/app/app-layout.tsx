import { BrowserRouter } from "react-router";
import { useDeliveryJobs } from "@/admin/announcement-delivery/delivery-job-store";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import { SiteFooter } from "./header-and-footer/site-footer";
import { SiteHeader } from "./header-and-footer/site-header";
import { RepoLayoutPrefetcher } from "./routes/lazy-repository-pages";
import { AndroidBackButtonHandler, NativeLinkHandler } from "./routes/native-navigation";
import { AppRoutes } from "./routes/route-table";
import { ScrollToTopOnNavigate } from "./scroll-to-top";

const deliveryRunners = new LazyPart(
  async () => (await import("@/admin/announcement-delivery/delivery-runners")).AnnouncementDeliveryRunners,
  () => null,
);

function DeliveryRunners() {
  const Runners = useLazyPart(deliveryRunners);
  return Runners && <Runners />;
}

/** Signed announcements go on their way on every page; hardly anybody ever has one. */
function AnnouncementDeliveries() {
  return useDeliveryJobs().length > 0 && <DeliveryRunners />;
}

/**
 * The frame of every page. Addresses change at once rather than in a transition: those wait for every event that
 * arrives meanwhile, and what is in memory should show in the next frame.
 */
export function AppLayout() {
  return (
    <BrowserRouter useTransitions={false}>
      <NativeLinkHandler />
      <AndroidBackButtonHandler />
      <ScrollToTopOnNavigate />
      <RepoLayoutPrefetcher />
      <AnnouncementDeliveries />
      <SiteHeader />
      {/* The footer begins below the window, so that it doesn't jump about while pages load. */}
      <main className="min-h-[calc(100dvh-3.5rem)]">
        <AppRoutes />
      </main>
      <SiteFooter />
    </BrowserRouter>
  );
}
