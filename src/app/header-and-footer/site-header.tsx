import { use$ } from "applesauce-react/hooks/use-$";
import { Settings } from "lucide-react";
import { Link } from "react-router";
import { accounts } from "@/identity/accounts/accounts";
import { Button } from "@/ui/controls/button";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { AccountMenu } from "./account-menu";
import { HeaderBell } from "./header-bell";
import { HeaderSearch, MobileHeaderSearch } from "./header-search";
import { NewRepositoryButton } from "./new-repository-button";

export function SiteHeader() {
  const signedIn = use$(accounts.active$) !== undefined;
  return (
    <header className="sticky top-0 z-40 border-b bg-page/85 backdrop-blur">
      <div className="mx-auto flex min-h-14 max-w-[1280px] flex-wrap items-center gap-2 px-4">
        <Link to="/" className="mr-auto shrink-0 rounded-md">
          <img src="/icons/icon.svg" alt="Brambleport" className="size-8" />
        </Link>
        <HeaderSearch />
        <MobileHeaderSearch />
        {signedIn ? (
          <>
            <HeaderBell />
            <NewRepositoryButton />
          </>
        ) : (
          <Tooltip>
            <TooltipTrigger asChild>
              <Button variant="ghost" size="icon" asChild>
                <Link to="/settings" aria-label="Settings">
                  <Settings />
                </Link>
              </Button>
            </TooltipTrigger>
            <TooltipContent>Settings</TooltipContent>
          </Tooltip>
        )}
        <AccountMenu className="max-w-60" />
      </div>
    </header>
  );
}
