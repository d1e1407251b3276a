import type { IAccount } from "applesauce-accounts";
import { use$ } from "applesauce-react/hooks/use-$";
import type { LucideIcon } from "lucide-react";
import {
  ChevronDown,
  KeyRound,
  LogOut,
  Puzzle,
  Radio,
  Send,
  Settings,
  UserPlus,
  UserRound,
} from "lucide-react";
import { useState } from "react";
import { Link, useNavigate } from "react-router";
import { OutboxPendingBadge } from "@/delivery/outbox-pending-badge";
import { accounts } from "@/identity/accounts/accounts";
import { useUserPath } from "@/identity/names/use-verified-nip05";
import { useDisplayName } from "@/identity/people/use-display-name";
import { useProfile } from "@/identity/people/use-profile";
import { mergeClassNames } from "@/ui/class-names";
import { Avatar, AvatarFallback, AvatarImage } from "@/ui/controls/avatar";
import { Button } from "@/ui/controls/button";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from "@/ui/controls/dropdown-menu";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import { MissingDialog } from "@/ui/missing-dialog";
import type { LogOutDialogProps } from "./log-out-dialog";
import { type LogOutLosses, lossesOnLogOut } from "./log-out-losses";

const SIGNERS = new Map<string, { label: string; Icon: LucideIcon }>([
  ["extension", { label: "Extension", Icon: Puzzle }],
  ["nostr-connect", { label: "Remote signer", Icon: Radio }],
  ["nsec", { label: "Secret key", Icon: KeyRound }],
]);

function SignerBadge({ account }: { account: IAccount }) {
  const signer = SIGNERS.get(account.type);
  if (!signer) return null;
  return (
    <span className="flex items-center gap-1 text-xs text-muted">
      <signer.Icon className="size-3" aria-hidden />
      {signer.label}
    </span>
  );
}

function AccountAvatar({ pubkey, className }: { pubkey: string; className?: string }) {
  const picture = useProfile(pubkey)?.picture;
  const { name } = useDisplayName(pubkey);
  return (
    <Avatar className={mergeClassNames("size-8", className)}>
      {picture && <AvatarImage src={picture} alt="" />}
      <AvatarFallback aria-hidden>{Array.from(name)[0]}</AvatarFallback>
    </Avatar>
  );
}

function AccountName({ pubkey, className }: { pubkey: string; className?: string }) {
  const { name, isPlaceholder } = useDisplayName(pubkey);
  return (
    <span
      translate="no"
      className={mergeClassNames("truncate", isPlaceholder && "font-mono text-muted", className)}
    >
      {name}
    </span>
  );
}

interface AccountItemProps {
  account: IAccount;
  onSelect: () => void;
}

function AccountMenuItem({ account, onSelect }: AccountItemProps) {
  return (
    <DropdownMenuItem onSelect={onSelect}>
      <AccountAvatar pubkey={account.pubkey} />
      <span className="flex min-w-0 flex-col">
        <AccountName pubkey={account.pubkey} />
        <SignerBadge account={account} />
      </span>
    </DropdownMenuItem>
  );
}

const logOutDialog = new LazyPart(
  async () => (await import("./log-out-dialog")).LogOutDialog,
  (recovery, { onClose }) => <MissingDialog recovery={recovery} onClose={onClose} />,
);

function LogOutQuestion(props: LogOutDialogProps) {
  const Dialog = useLazyPart(logOutDialog);
  return Dialog && <Dialog {...props} />;
}

function ActiveAccountMenu({
  account,
  onAddAccountClick,
}: {
  account: IAccount;
  onAddAccountClick: () => void;
}) {
  const saved = use$(accounts.accounts$);
  const profilePath = useUserPath(account.pubkey);
  const navigate = useNavigate();
  const others = saved.filter(({ id }) => id !== account.id);
  const [losses, setLosses] = useState<LogOutLosses>();
  const logOut = () => {
    const found = lossesOnLogOut(account);
    if (found) setLosses(found);
    else accounts.removeAccount(account);
  };
  return (
    <DropdownMenu modal={false} onOpenChange={(isOpen) => isOpen && logOutDialog.preload()}>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" className="h-11 min-w-0 gap-1.5 rounded-full py-0 pr-2 pl-0.5">
          <AccountAvatar pubkey={account.pubkey} className="size-10" />
          <AccountName pubkey={account.pubkey} className="hidden max-w-40 md:block" />
          <span className="sr-only">Account menu</span>
          <ChevronDown aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="w-56">
        <DropdownMenuItem asChild>
          <Link to={profilePath}>
            <AccountAvatar pubkey={account.pubkey} />
            <span className="flex min-w-0 flex-col">
              <AccountName pubkey={account.pubkey} className="font-medium" />
              <SignerBadge account={account} />
              <span className="text-xs text-muted">View profile</span>
            </span>
          </Link>
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem onSelect={() => navigate("/outbox")}>
          <Send />
          Outbox
          <OutboxPendingBadge />
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => navigate("/settings")}>
          <Settings />
          Settings
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        {others.length > 0 && (
          <>
            <DropdownMenuLabel>Switch Account</DropdownMenuLabel>
            {others.map((other) => (
              <AccountMenuItem key={other.id} account={other} onSelect={() => accounts.setActive(other)} />
            ))}
            <DropdownMenuSeparator />
          </>
        )}
        <DropdownMenuItem onSelect={onAddAccountClick}>
          <UserPlus />
          Add another account
        </DropdownMenuItem>
        <DropdownMenuItem className="text-danger" onSelect={logOut}>
          <LogOut />
          Log out
        </DropdownMenuItem>
      </DropdownMenuContent>
      {losses && <LogOutQuestion losses={losses} onClose={() => setLosses(undefined)} />}
    </DropdownMenu>
  );
}

function SavedAccountsMenu({
  saved,
  onAddAccountClick,
}: {
  saved: IAccount[];
  onAddAccountClick: () => void;
}) {
  return (
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger asChild>
        <Button className="rounded-full">
          <UserRound />
          Log in
          <ChevronDown aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="w-56">
        <DropdownMenuLabel>Saved accounts</DropdownMenuLabel>
        {saved.map((account) => (
          <AccountMenuItem key={account.id} account={account} onSelect={() => accounts.setActive(account)} />
        ))}
        <DropdownMenuSeparator />
        <DropdownMenuItem onSelect={onAddAccountClick}>
          <UserPlus />
          Add another account
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

/** What a device with accounts offers: to the one who is signed in, or else to choose whom to sign in as. */
export function AccountDropdown({ onAddAccountClick }: { onAddAccountClick: () => void }) {
  const active = use$(accounts.active$);
  const saved = use$(accounts.accounts$);
  return active ? (
    <ActiveAccountMenu account={active} onAddAccountClick={onAddAccountClick} />
  ) : (
    <SavedAccountsMenu saved={saved} onAddAccountClick={onAddAccountClick} />
  );
}
