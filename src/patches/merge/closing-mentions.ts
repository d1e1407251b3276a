import { eventIdFromNoteOrNevent } from "@/links/event-reference";

// Phrases in commit messages that close issues, such as "Fixes #1a2b3c4d".

const CLOSING_VERBS = new Set(
  (
    "close closes closed closing fix fixes fixed fixing resolve resolves resolved resolving " +
    "implement implements implemented implementing"
  ).split(" "),
);

/** An issue by the first 8 digits of its id, or by all 64. */
export type IssueReference = { type: "shorthand8"; prefix: string } | { type: "full"; id: string };

interface ClosingMention {
  /** The whole line, as people read it. */
  phrase: string;
  references: readonly IssueReference[];
}

const VERB_EDGES = /^[\s,.;!?()[\]{}"']+|[\s,.;!?()[\]{}"']+$/g;
const REFERENCE_EDGES = /^[\s,.:;!?()[\]{}<>"']+|[\s,.:;!?()[\]{}<>"']+$/g;
/** Longer than any event's identifier. Messages come from strangers, and such a word could hold the page up. */
const LONGEST_WORD = 1_000;

function isClosingVerb(word: string): boolean {
  return CLOSING_VERBS.has(word.replace(VERB_EDGES, "").replace(/:+$/, "").toLowerCase());
}

function parseIssueReference(word: string): IssueReference | undefined {
  const text = word.replace(REFERENCE_EDGES, "");
  if (/^#[0-9a-f]{8}$/i.test(text)) return { type: "shorthand8", prefix: text.slice(1).toLowerCase() };
  const identifier = text.replace(/^nostr:/, "");
  if (/^[0-9a-f]{64}$/i.test(identifier)) return { type: "full", id: identifier.toLowerCase() };
  const id = eventIdFromNoteOrNevent(identifier);
  return id === undefined ? undefined : { type: "full", id };
}

/** Every issue that is named anywhere after the first closing verb of a line. */
export function extractClosingMentions(message: string): ClosingMention[] {
  return message.split("\n").flatMap((line) => {
    const phrase = line.trim();
    const words = phrase.split(/\s+/).filter(({ length }) => length <= LONGEST_WORD);
    const verb = words.findIndex(isClosingVerb);
    if (verb < 0) return [];
    const references = words.slice(verb + 1).flatMap((word) => parseIssueReference(word) ?? []);
    return references.length > 0 ? [{ phrase, references }] : [];
  });
}
