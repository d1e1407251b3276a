import { isPlainText } from "./plain-text";

/** A word that is being typed and begins with a sign for which there are suggestions. */
export interface MentionTrigger {
  /** "@" for people, "#" for labels, issues and pull requests. */
  sign: "@" | "#";
  /** Where the sign stands. */
  start: number;
  query: string;
}

const LONGEST_QUERY = { "@": 50, "#": 64 } as const;
const WORD = /^[\p{L}\p{N}\p{M}_-]*/u;

/** What the caret stands behind, if anything. */
export function findMentionTrigger(text: string, caret: number): MentionTrigger | undefined {
  const start = Math.max(text.lastIndexOf("@", caret - 1), text.lastIndexOf("#", caret - 1));
  if (start === -1 || start >= caret) return undefined;
  const sign = text[start] === "@" ? "@" : "#";
  if (caret - start - 1 > LONGEST_QUERY[sign]) return undefined;
  const query = text.slice(start + 1, caret);
  if (/[ \n\t]/.test(query) || !mayStandAfter(sign, text[start - 1])) return undefined;
  if (sign === "#" && endOfWord(query, 0) !== query.length) return undefined;
  // In code, "@Override" is no person, nor "#include" a label.
  return isAmongWords(text, start) ? { sign, start, query } : undefined;
}

function mayStandAfter(sign: MentionTrigger["sign"], before: string | undefined): boolean {
  return before === undefined || /\s/.test(before) || (sign === "#" && before === "(");
}

/** Where the word ends in whose middle somebody may be. */
export function endOfWord(text: string, from: number): number {
  return from + (WORD.exec(text.slice(from))?.[0].length ?? 0);
}

let lastAnswer = { around: "", index: -1, isAmongWords: false };

/** Whether a word after the sign there would be one for its readers, and not a part of code or of a link. */
function isAmongWords(text: string, index: number): boolean {
  // The word itself changes nothing: while it is typed, the text is parsed once.
  const around = `${text.slice(0, index + 1)}word${text.slice(endOfWord(text, index + 1))}`;
  if (lastAnswer.index !== index || lastAnswer.around !== around) {
    lastAnswer = { around, index, isAmongWords: isPlainText(around, index, index + 1) };
  }
  return lastAnswer.isAmongWords;
}
