import EmojiPicker, { type PickerProps } from "emoji-picker-react";
import type { CSSProperties } from "react";

const COLOURS: CSSProperties & Record<`--epr-${string}`, string> = {
  "--epr-bg-color": "var(--surface)",
  "--epr-category-label-bg-color": "var(--surface)",
  "--epr-text-color": "var(--muted)",
  "--epr-category-label-text-color": "var(--muted)",
  "--epr-picker-border-color": "transparent",
  "--epr-hover-bg-color": "var(--raised)",
  "--epr-focus-bg-color": "var(--accent-soft)",
  "--epr-highlight-color": "var(--accent)",
  "--epr-category-icon-active-color": "var(--accent)",
  "--epr-category-icon-inactive-color": "var(--muted)",
  "--epr-search-input-bg-color": "var(--page)",
  "--epr-search-input-bg-color-active": "var(--page)",
  "--epr-search-input-text-color": "var(--ink)",
  "--epr-search-input-placeholder-color": "var(--muted)",
  "--epr-search-border-color": "var(--line-strong)",
  "--epr-search-border-color-active": "var(--accent)",
  "--epr-font-family": "inherit",
  "--epr-picker-border-radius": "var(--radius-lg)",
  "--epr-search-input-border-radius": "var(--radius-md)",
  "--epr-search-input-height": "36px",
  "--epr-emoji-size": "24px",
};

const SETTINGS: PickerProps = {
  className: "reaction-emoji-picker",
  style: COLOURS,
  // The device's own emoji: pictures of them would come from an outside host.
  emojiStyle: "native",
  width: "100%",
  height: "min(450px, var(--radix-popover-content-available-height, 70vh))",
  searchPlaceholder: "Search emojis…",
  previewConfig: { showPreview: false },
};

/** All emoji, with a search. Load it only when it is opened. */
export function ReactionEmojiPickerContent({ onSelect }: { onSelect: (emoji: string) => void }) {
  return <EmojiPicker {...SETTINGS} onEmojiClick={({ emoji }) => onSelect(emoji)} />;
}
