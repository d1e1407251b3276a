/*
 * Puts the event store, the accounts, the sign-in dialog and the tooltips around the layout, so
 * that every page can reach them. Toaster and dialog stand outside the Suspense boundary and stay
 * while the layout waits for something.
 */
import { AccountsProvider, EventStoreProvider } from "applesauce-react/providers";
import { Suspense } from "react";
import { accounts } from "@/identity/accounts/accounts";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { AuthModal } from "@/identity/sign-in/auth-modal";
import { AuthModalProvider } from "@/identity/sign-in/auth-modal-context";
import { eventStore } from "@/nostr/event-store";
import { TooltipProvider } from "@/ui/controls/tooltip";
import { LazyToaster } from "@/ui/feedback/lazy-toaster";
import { RecoveryScopeProvider } from "@/ui/feedback/use-recovery-toast";
import { AppLayout } from "./app-layout";

/**
 * The active key is read here, above AccountsProvider, and becomes the scope for recovery; without
 * an active account the scope is an empty string.
 */
export function App() {
  return (
    <EventStoreProvider eventStore={eventStore}>
      <AccountsProvider manager={accounts}>
        <RecoveryScopeProvider value={useActivePubkey() ?? ""}>
          <AuthModalProvider>
            <TooltipProvider>
              <LazyToaster />
              <AuthModal />
              <Suspense>
                <AppLayout />
              </Suspense>
            </TooltipProvider>
          </AuthModalProvider>
        </RecoveryScopeProvider>
      </AccountsProvider>
    </EventStoreProvider>
  );
}
