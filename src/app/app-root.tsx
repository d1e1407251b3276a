import { AccountsProvider, EventStoreProvider } from "applesauce-react/providers";
import { Suspense } from "react";
import { accounts } from "@/identity/accounts/accounts";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { eventStore } from "@/nostr/event-store";
import { TooltipProvider } from "@/ui/controls/tooltip";
import { Toaster } from "@/ui/feedback/toaster";
import { RecoveryScopeProvider } from "@/ui/feedback/use-recovery-toast";
import { AppLayout } from "./app-layout";

export function App() {
  return (
    <EventStoreProvider eventStore={eventStore}>
      <AccountsProvider manager={accounts}>
        <RecoveryScopeProvider value={useActivePubkey() ?? ""}>
          <TooltipProvider>
            <Toaster />
            <Suspense>
              <AppLayout />
            </Suspense>
          </TooltipProvider>
        </RecoveryScopeProvider>
      </AccountsProvider>
    </EventStoreProvider>
  );
}
