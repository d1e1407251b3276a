import { type DecodedResult, decode } from "nostr-tools/nip19";
import { Link } from "react-router";
import { useUserPath } from "@/identity/names/use-verified-nip05";
import { PLACEHOLDER_NAME_CLASSES, useDisplayName } from "@/identity/people/use-display-name";
import { UserAvatar } from "@/identity/people/user-avatar";
import { mergeClassNames } from "@/ui/class-names";

const CHIP_CLASSES =
  "inline-flex max-w-full items-center gap-1 rounded-full bg-raised py-px pr-2 pl-1 align-middle text-sm no-underline";

/** A person who is mentioned in a text. */
export function NostrMentionChip({ pubkey }: { pubkey: string }) {
  return (
    <Link to={useUserPath(pubkey)} className={mergeClassNames(CHIP_CLASSES, "text-ink hover:bg-pressed")}>
      <Person pubkey={pubkey} />
    </Link>
  );
}

/** The same where the text is still being written. */
export function MentionChip({ pubkey }: { pubkey: string }) {
  return (
    <span className={CHIP_CLASSES}>
      <Person pubkey={pubkey} />
    </span>
  );
}

function Person({ pubkey }: { pubkey: string }) {
  const { name, isPlaceholder } = useDisplayName(pubkey);
  return (
    <>
      <UserAvatar pubkey={pubkey} size="xs" />
      <span className={mergeClassNames("truncate", isPlaceholder && PLACEHOLDER_NAME_CLASSES)}>{name}</span>
    </>
  );
}

function decodeIdentifier(identifier: string): DecodedResult | undefined {
  try {
    return decode(identifier);
  } catch {
    return undefined;
  }
}

/** What a Nostr identifier in a text stands for. */
export function NostrReference({ identifier }: { identifier: string }) {
  const decoded = decodeIdentifier(identifier);
  switch (decoded?.type) {
    case "npub":
      return <NostrMentionChip pubkey={decoded.data} />;
    case "nprofile":
      return <NostrMentionChip pubkey={decoded.data.pubkey} />;
    default:
      return <code>{identifier.slice(0, 12)}…</code>;
  }
}
