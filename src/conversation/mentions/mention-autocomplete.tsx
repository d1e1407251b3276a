/*
 * Chooses the popup for the sign that was typed and turns what is picked there into a Replacement,
 * which goes to onInsertMention. The replaced range starts at the sign itself, so the "@" or "#"
 * disappears along with the query.
 */
import { npubEncode } from "nostr-tools/nip19";
import type { RefObject } from "react";
import { UserSearchPopup } from "@/identity/user-search/user-search-popup";
import type { SuggestionField } from "@/ui/suggestion-popover";
import type { Replacement } from "../composer/text-edits";
import { ItemReferencePopup } from "./item-reference-popup";
import { endOfWord, type MentionTrigger } from "./mention-trigger";

/** What may be meant by the word that is being typed: people after "@", labels and items after "#". */
export function MentionAutocomplete({
  trigger: { sign, start, query },
  field,
  priorityPubkeys,
  onInsertMention,
  ...rest
}: Omit<SuggestionField, "query" | "field"> & {
  trigger: MentionTrigger;
  field: RefObject<HTMLTextAreaElement | null>;
  priorityPubkeys: readonly string[] | undefined;
  onInsertMention: (mention: Replacement) => void;
}) {
  // Read when something is chosen, not at render, as the caret may have moved since. Without a
  // field it is reckoned from the trigger: a start of 4 and the query "ad" give 4 + 1 + 2 = 7.
  const caret = () => field.current?.selectionStart ?? start + 1 + query.length;
  if (sign === "@") {
    return (
      <UserSearchPopup
        {...rest}
        query={query}
        field={field}
        priorityPubkeys={priorityPubkeys}
        onSelectPubkey={(pubkey) =>
          onInsertMention({ start, end: caret(), text: `nostr:${npubEncode(pubkey)} ` })
        }
      />
    );
  }
  return (
    <ItemReferencePopup
      {...rest}
      query={query}
      field={field}
      onSelect={(text) => {
        // Somebody may have gone back into the middle of the word.
        onInsertMention({ start, end: endOfWord(field.current?.value ?? "", caret()), text });
        rest.onClose();
      }}
    />
  );
}
