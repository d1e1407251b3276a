import { BrowserRouter, Route, Routes } from "react-router";
import { accounts } from "@/identity/accounts/accounts";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useAuthModal } from "@/identity/sign-in/auth-modal-context";
import { Button } from "@/ui/controls/button";
import { ScrollToTopOnNavigate } from "./scroll-to-top";

/** The frame of every page. */
export function AppLayout() {
  return (
    <BrowserRouter>
      <ScrollToTopOnNavigate />
      <div className="flex min-h-dvh flex-col">
        <main className="flex-1">
          <Routes>
            <Route path="*" element={<PlainPage />} />
          </Routes>
        </main>
      </div>
    </BrowserRouter>
  );
}

/** Until the pages are there: who is signed in, and the ways in and out. */
function PlainPage() {
  const pubkey = useActivePubkey();
  const { openAuthModal } = useAuthModal();
  return (
    <div className="flex flex-col items-start gap-4 p-8">
      <h1 className="text-2xl font-semibold">Brambleport</h1>
      {pubkey === undefined ? (
        <div className="flex gap-2">
          <Button onClick={() => openAuthModal("sign-in")}>Log in</Button>
          <Button variant="outline" onClick={() => openAuthModal("create-account")}>
            Sign up
          </Button>
          <Button variant="ghost" onClick={() => openAuthModal()}>
            Get started
          </Button>
        </div>
      ) : (
        <>
          <p className="font-mono">{pubkey}</p>
          <Button
            variant="outline"
            onClick={() => accounts.active && accounts.removeAccount(accounts.active)}
          >
            Log out
          </Button>
        </>
      )}
    </div>
  );
}
