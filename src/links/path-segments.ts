// Names of repositories, branches and files stand in paths. Most routers decode a path once before they hand it
// over, and some don't: "%" before two hex digits is therefore written in a form that reads the same either way.

function escapeCharacter(character: string): string {
  const code = character.codePointAt(0) ?? 0;
  const isLoneSurrogate = code >= 0xd800 && code <= 0xdfff;
  if (!isLoneSurrogate) return encodeURIComponent(character);
  // File names that are no UTF-8 hold their odd bytes as U+DC80 to U+DCFF.
  const byte = code - 0xdc00;
  return byte >= 0x80 && byte <= 0xff ? `%${byte.toString(16).toUpperCase()}` : "%EF%BF%BD";
}

function doubleEscapePercent(escaped: string): string {
  return escaped.replace(/%25(?=[0-9a-f]{2})/gi, "%2525");
}

/** As encodeURIComponent does it, but for any text: that function throws on one that isn't well-formed. */
export function encodeText(text: string): string {
  return text.replace(/[^\w.!~*'()-]/gu, escapeCharacter);
}

/** One path segment for any text; slashes in it are escaped as well. */
export function encodePathSegment(text: string): string {
  return doubleEscapePercent(encodeText(text));
}

/** A branch or file path, as readable as a path can hold it: only what would change its meaning is escaped. */
export function encodeReadablePath(path: string): string {
  return doubleEscapePercent(path.replace(/[%?#\\\p{Cc}\p{Cs}]| $/gu, escapeCharacter));
}

const ESCAPED_CHARACTER =
  /%[cd][0-9a-f]%[89ab][0-9a-f]|%e[0-9a-f](?:%[89ab][0-9a-f]){2}|%f[0-7](?:%[89ab][0-9a-f]){3}|%[0-9a-f]{2}/gi;

function decodeEscapes(escapes: string): string {
  try {
    return decodeURIComponent(escapes);
  } catch {
    return escapes.replace(/%(..)/g, (_, hex) => String.fromCharCode(0xdc00 + Number.parseInt(hex, 16)));
  }
}

/** A segment with a broken escape stands for itself. */
export function decodePathSegment(segment: string): string {
  const escaped = segment.replace(/%2525(?=[0-9a-f]{2})/gi, "%25");
  return /%(?![0-9a-f]{2})/i.test(escaped) ? segment : escaped.replace(ESCAPED_CHARACTER, decodeEscapes);
}

export function pathSegments(path: string): string[] {
  return path.split("/").filter(Boolean);
}

/**
 * A path of this application, never of another host: browsers read "//host", also with backslashes or blanks in
 * it, as an address elsewhere.
 */
export function singleLeadingSlash(path: string): string {
  return `/${path.replace(/^[/\\\s]+/, "")}`;
}
