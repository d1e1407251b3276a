/*
 * Shows the emoji picker once its module has arrived, and until then a skeleton that holds its
 * place; the one LazyPart outside the component serves every use.
 */
import { Skeleton } from "../controls/skeleton";
import { LazyPart, useLazyPart } from "../lazy-part";

const emojiPicker = new LazyPart(async () => (await import("./emoji-picker")).ReactionEmojiPickerContent);

/** The emoji picker, fetched when it is first shown. */
export function LazyReactionEmojiPicker({ onSelect }: { onSelect: (emoji: string) => void }) {
  const Picker = useLazyPart(emojiPicker);
  return Picker ? (
    <Picker onSelect={onSelect} />
  ) : (
    <Skeleton className="h-[min(450px,var(--radix-popover-content-available-height,70vh))] w-full" />
  );
}
