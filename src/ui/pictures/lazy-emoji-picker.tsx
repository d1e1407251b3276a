import { lazy, Suspense } from "react";
import { Skeleton } from "../controls/skeleton";

const ReactionEmojiPickerContent = lazy(async () => ({
  default: (await import("./emoji-picker")).ReactionEmojiPickerContent,
}));

/** The emoji picker, fetched when it is first shown. */
export function LazyReactionEmojiPicker({ onSelect }: { onSelect: (emoji: string) => void }) {
  return (
    <Suspense
      fallback={
        <Skeleton className="h-[min(450px,var(--radix-popover-content-available-height,70vh))] w-full" />
      }
    >
      <ReactionEmojiPickerContent onSelect={onSelect} />
    </Suspense>
  );
}
