/*
 * Puts a search button beside the quick reactions that opens the full emoji picker in a popover.
 * The emoji is handed on as picked; turning it into the form that is sent is up to the caller.
 */
import { Search } from "lucide-react";
import { useState } from "react";
import { Button } from "@/ui/controls/button";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";
import { LazyReactionEmojiPicker } from "@/ui/pictures/lazy-emoji-picker";

/** Finds any emoji to react with. */
export function EmojiReactionPicker({
  disabled,
  onSelect,
}: {
  disabled: boolean;
  onSelect: (emoji: string) => void;
}) {
  const [open, setOpen] = useState(false);
  // Being disabled overrules the open state, so no second emoji can be picked while the caller is
  // busy.
  return (
    <Popover open={open && !disabled} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          title="Search emojis"
          aria-label="Search emojis"
          className="text-muted"
          disabled={disabled}
        >
          <Search aria-hidden />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        aria-label="Choose a reaction emoji"
        className="w-[min(350px,calc(100vw-16px))] overflow-hidden p-0"
      >
        <LazyReactionEmojiPicker
          onSelect={(emoji) => {
            // Closes first, so that the popover is out of the way of whatever the caller shows
            // next, such as the question whether to remove a reaction.
            setOpen(false);
            onSelect(emoji);
          }}
        />
      </PopoverContent>
    </Popover>
  );
}
