/*
 * Decodes Nostr identifiers and picks what to draw for them: a chip with avatar and name for
 * people, an embedded event for the other types that have a case. Finished texts go through
 * NostrReference, whose chips are links. Texts still being written go through NostrReferenceChip,
 * which draws no links and embeds no events. Both share the decoding, which turns a failure into
 * undefined, and the length to which they shorten.
 */
import { type DecodedResult, decode } from "nostr-tools/nip19";
import { Link } from "react-router";
import { useUserPath } from "@/identity/names/use-verified-nip05";
import { PLACEHOLDER_NAME_CLASSES, useDisplayName } from "@/identity/people/use-display-name";
import { UserAvatar } from "@/identity/people/user-avatar";
import { mergeClassNames } from "@/ui/class-names";
import { EmbeddedEventByAddress, EmbeddedEventByPointer } from "./embedded-event";

const SHORT_LENGTH = 12;

const CHIP_CLASSES =
  "inline-flex max-w-full items-center gap-1 rounded-full bg-raised py-px pr-2 pl-1 align-middle text-sm no-underline";

/** A person who is mentioned in a text. */
function NostrMentionChip({ pubkey }: { pubkey: string }) {
  return (
    <Link to={useUserPath(pubkey)} className={mergeClassNames(CHIP_CLASSES, "text-ink hover:bg-pressed")}>
      <Person pubkey={pubkey} />
    </Link>
  );
}

/** The same where the text is still being written. */
function MentionChip({ pubkey }: { pubkey: string }) {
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
      <span translate="no" className={mergeClassNames("truncate", isPlaceholder && PLACEHOLDER_NAME_CLASSES)}>
        {name}
      </span>
    </>
  );
}

/**
 * The decoder throws on malformed input, and this runs while React renders, so the error becomes
 * undefined here and one bad identifier can't take down the text around it.
 */
function decodeIdentifier(identifier: string): DecodedResult | undefined {
  try {
    return decode(identifier);
  } catch {
    return undefined;
  }
}

/** What a Nostr identifier in a text stands for. One that can't be shown is shortened. */
export function NostrReference({
  identifier,
  unknownAs = "text",
}: {
  identifier: string;
  unknownAs?: "text" | "link";
}) {
  const decoded = decodeIdentifier(identifier);
  // When decoding failed this is undefined and matches no case; like a decoded type without a
  // case, it goes on to the shortened form below.
  switch (decoded?.type) {
    case "npub":
      return <NostrMentionChip pubkey={decoded.data} />;
    case "nprofile":
      return <NostrMentionChip pubkey={decoded.data.pubkey} />;
    case "note":
      return <EmbeddedEventByPointer pointer={{ id: decoded.data }} />;
    case "nevent":
      return <EmbeddedEventByPointer pointer={decoded.data} />;
    case "naddr":
      return <EmbeddedEventByAddress pointer={decoded.data} />;
  }
  // Twelve characters stay: "npub1abcdefghij" would read "npub1abcdefg…". The link below still
  // carries the whole identifier.
  const shortened = `${identifier.slice(0, SHORT_LENGTH)}…`;
  if (unknownAs === "link") return <Link to={`/${identifier}`}>{shortened}</Link>;
  return <span className="font-mono text-[0.9em]">{shortened}</span>;
}

/** A "nostr:" reference in a text that is still being written. */
export function NostrReferenceChip({ identifier }: { identifier: string }) {
  // The prefix must go before decoding, which takes the bare entity. An identifier without it
  // passes unchanged.
  const entity = identifier.replace(/^nostr:/, "");
  const decoded = decodeIdentifier(entity);
  if (decoded?.type === "npub") return <MentionChip pubkey={decoded.data} />;
  if (decoded?.type === "nprofile") return <MentionChip pubkey={decoded.data.pubkey} />;
  return (
    <span className={mergeClassNames(CHIP_CLASSES, "pl-2 font-mono text-xs")}>
      {entity.slice(0, SHORT_LENGTH)}…
      {decoded && <span className="text-muted uppercase">{decoded.type}</span>}
    </span>
  );
}
