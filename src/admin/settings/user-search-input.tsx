import { LoaderCircle } from "lucide-react";
import { type KeyboardEvent, useId, useRef, useState } from "react";
import { UserSearchPopup } from "@/identity/user-search/user-search-popup";
import { looksLikePubkeyInput } from "@/links/person-identifier";
import { Input } from "@/ui/controls/input";
import { belongsToInputMethod } from "@/ui/input-method";
import type { TextPlace } from "@/ui/suggestion-popover";

interface UserSearchInputProps {
  id?: string;
  disabled?: boolean;
  value: string;
  onValueChange: (value: string) => void;
  onAdd: () => void;
  onSelectPubkey: (pubkey: string) => void;
  priorityPubkeys: readonly string[];
  excludePubkeys: readonly string[];
  placeholder: string;
}

/** A field for a person's key, which also finds people by name. */
export function UserSearchInput(props: UserSearchInputProps) {
  const { id, disabled = false, value, onValueChange, onAdd, onSelectPubkey, placeholder } = props;
  const listId = useId();
  const input = useRef<HTMLInputElement>(null);
  const [place, setPlace] = useState<TextPlace>();
  const [activeId, setActiveId] = useState<string>();
  const [isSearching, setIsSearching] = useState(false);
  const text = value.trim();
  const isName = text !== "" && !looksLikePubkeyInput(text);
  const isOpen = place !== undefined && !disabled && isName;

  const measure = () => {
    const box = input.current?.getBoundingClientRect();
    if (box) setPlace({ top: box.top, left: box.left, height: box.height });
  };
  const addOnEnter = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || belongsToInputMethod(event.nativeEvent)) return;
    event.preventDefault();
    if (isOpen && isSearching) return; // whom the name means will show in a moment
    if (isName && !isOpen) return measure(); // the suggestions go when the page moves
    onAdd();
  };
  return (
    <div className="relative flex-1">
      <Input
        ref={input}
        data-adds
        id={id}
        role="combobox"
        aria-autocomplete="list"
        aria-expanded={isOpen}
        aria-controls={listId}
        aria-activedescendant={isOpen ? activeId : undefined}
        autoComplete="off"
        autoCapitalize="off"
        spellCheck={false}
        className="pr-8 font-mono"
        placeholder={placeholder}
        disabled={disabled}
        value={value}
        onChange={(event) => {
          onValueChange(event.target.value);
          measure();
        }}
        onFocus={measure}
        onBlur={() => setPlace(undefined)}
        onKeyDown={addOnEnter}
      />
      {isOpen && isSearching && (
        <LoaderCircle aria-hidden className="absolute top-2 right-2 size-4 animate-spin text-muted" />
      )}
      <span role="status" className="sr-only">
        {isOpen && isSearching && "Searching users"}
      </span>
      {isOpen && (
        <UserSearchPopup
          query={text.replace(/^@/, "")}
          place={place}
          field={input}
          listId={listId}
          priorityPubkeys={props.priorityPubkeys}
          excludePubkeys={props.excludePubkeys}
          onActiveChange={setActiveId}
          onLoadingChange={setIsSearching}
          onSelectPubkey={(pubkey) => {
            onSelectPubkey(pubkey);
            requestAnimationFrame(() => input.current?.focus());
          }}
          onClose={() => setPlace(undefined)}
        />
      )}
    </div>
  );
}
