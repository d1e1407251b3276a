import { use$ } from "applesauce-react/hooks/use-$";
import { RotateCw } from "lucide-react";
import { accounts } from "@/identity/accounts/accounts";
import { isSomebodyRemembered } from "@/identity/accounts/saved-accounts";
import { useAuthModal } from "@/identity/sign-in/auth-modal-context";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import { useFocusAfter } from "@/ui/use-focus-after";

/** Strangers, who have no accounts here, don't wait for its code. */
const accountDropdown = new LazyPart(
  async () => (await import("./account-dropdown")).AccountDropdown,
  ({ retry, retrying }) => (
    <Button
      variant="ghost"
      size="icon"
      busy={retrying}
      onClick={retry}
      aria-label="Fetch the account menu again"
    >
      <RotateCw aria-hidden />
    </Button>
  ),
);

/** Once it shows, everything beside it moves: those who were signed in should have it with the first picture. */
export function preloadAccountMenu(): void {
  if (isSomebodyRemembered()) accountDropdown.preload();
}

function KnownAccounts({ onAddAccountClick }: { onAddAccountClick: () => void }) {
  const AccountDropdown = useLazyPart(accountDropdown);
  return AccountDropdown ? (
    <AccountDropdown onAddAccountClick={onAddAccountClick} />
  ) : (
    <span className="h-11 w-16" />
  );
}

/** The right end of the header: the signed-in account, the saved ones, or the ways in. */
export function AccountMenu({ className }: { className?: string }) {
  const saved = use$(accounts.accounts$);
  const { openAuthModal } = useAuthModal();
  const signIn = () => openAuthModal("sign-in");
  const loginButton = useFocusAfter(saved.length > 0);

  return (
    <div className={mergeClassNames("flex items-center gap-2", className)}>
      {saved.length > 0 ? (
        <KnownAccounts onAddAccountClick={signIn} />
      ) : (
        <>
          <Button ref={loginButton} onClick={signIn}>
            Log in
          </Button>
          {/* Where there is no room, the dialog behind "Log in" leads there, too. */}
          <Button
            variant="outline"
            className="max-[23rem]:hidden"
            onClick={() => openAuthModal("create-account")}
          >
            Sign up
          </Button>
        </>
      )}
    </div>
  );
}
