import { UserName } from "@/identity/people/user-link";
import { excerptParts, shortIdentifier } from "@/lib/excerpt";
import { pubkeyFromIdentifier } from "@/links/classify-identifier";

/** The beginning of a text in a line of its own, with the names of those it mentions. */
export function Excerpt({ text }: { text: string }) {
  return excerptParts(text).map((part, index) =>
    // biome-ignore lint/suspicious/noArrayIndexKey: a part is its place in the text
    index % 2 === 1 ? <Mentioned key={index} reference={part} /> : part,
  );
}

function Mentioned({ reference }: { reference: string }) {
  const pubkey = pubkeyFromIdentifier(reference);
  return pubkey ? <UserName pubkey={pubkey} noHoverCard /> : shortIdentifier(reference);
}
