/** Whether somebody is typing at the moment. Whatever ends meanwhile must not take the focus: their next words would be lost. */
export function isWriting(): boolean {
  return document.activeElement?.matches(":read-write") ?? false;
}

/** As `ref` of what takes an editor's place: whoever works by keyboard goes on from there, unless they write elsewhere by now. */
export function takeFocusUnlessWriting(element: HTMLElement | null): void {
  if (!isWriting()) element?.focus({ preventScroll: true });
}
