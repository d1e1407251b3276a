/** What the place of a character in a text field depends on. */
const CARET_MIRROR_STYLE_PROPERTIES = [
  "direction",
  "unicode-bidi",
  "box-sizing",
  "width",
  "height",
  "border-style",
  "border-width",
  "padding",
  "font",
  "letter-spacing",
  "word-spacing",
  "text-align",
  "text-indent",
  "text-transform",
  "tab-size",
  "word-break",
];

const LONGEST_WORD = 100;

/**
 * Where the word that begins there stands in the box of a text field. Browsers only tell it of other elements, such as a
 * copy. The whole word counts, since it goes to the next line once it gets too long for this one.
 */
export function createCaretMirror(field: HTMLTextAreaElement, index: number): { top: number; left: number } {
  const style = getComputedStyle(field);
  const mirror = document.createElement("div");
  for (const name of CARET_MIRROR_STYLE_PROPERTIES) {
    mirror.style.setProperty(name, style.getPropertyValue(name));
  }
  mirror.style.position = "absolute";
  mirror.style.visibility = "hidden";
  mirror.style.whiteSpace = "pre-wrap";
  mirror.style.overflowWrap = "break-word";
  mirror.style.overflowY = field.scrollHeight > field.clientHeight ? "scroll" : "hidden"; // a scrollbar takes room
  mirror.textContent = field.value.slice(0, index);
  const word = document.createElement("span");
  word.textContent = /^\S*/.exec(field.value.slice(index, index + LONGEST_WORD))?.[0] || "\u200b";
  mirror.append(word);
  document.body.append(mirror);
  const box = mirror.getBoundingClientRect();
  const [place = box] = word.getClientRects(); // one for each line that it takes
  mirror.remove();
  return { top: place.top - box.top - field.scrollTop, left: place.left - box.left - field.scrollLeft };
}
