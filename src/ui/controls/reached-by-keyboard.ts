import type { FocusEvent, FocusEventHandler } from "react";

/**
 * What explains itself on focus does so for people who come to it by keyboard. A dialog that opens or closes gives the
 * focus to it as well, and the explanation would cover what they are about to use.
 */
export function onlyByKeyboard<T extends Element>(onFocus: FocusEventHandler<T> | undefined) {
  return (event: FocusEvent<T>) => {
    onFocus?.(event);
    if (!event.currentTarget.matches(":focus-visible")) event.preventDefault(); // keeps it closed
  };
}
