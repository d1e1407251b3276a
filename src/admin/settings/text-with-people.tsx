import { Fragment } from "react";
import { UserName } from "@/identity/people/user-link";

/** Refusals name people by their keys, which say nothing to a reader. Other ids of that form stay as they are. */
export function TextWithPeople({ text, people }: { text: string; people: readonly string[] }) {
  const parts = text.split(/(?<![:\w])([0-9a-f]{64})(?![:\w])/);
  return parts.map((part, position) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text have no other name
    <Fragment key={position}>{people.includes(part) ? <UserName pubkey={part} /> : part}</Fragment>
  ));
}
