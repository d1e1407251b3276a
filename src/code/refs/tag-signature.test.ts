/*
 * Pins down what `splitTagSignature` takes for a signature: a complete block that begins on a line
 * of its own and ends the text, apart from line breaks after it. Anything else comes back whole as
 * the message.
 */
import { expect, it } from "vitest";
import { splitTagSignature } from "./tag-signature";

const block = (type: string, body = "iQEz\n=x") => `-----BEGIN ${type}-----\n${body}\n-----END ${type}-----`;
const pgp = block("PGP SIGNATURE");

it.each<[string, string, string, string | undefined]>([
  ["no signature", "Release 2\n\nNotes\n", "Release 2\n\nNotes\n", undefined],
  ["a signature after the text", `Release 2\n\n${pgp}\n`, "Release 2", pgp],
  [
    "an SSH signature, blank lines after it",
    `Release 2\n${block("SSH SIGNATURE")}\n\n\r\n`,
    "Release 2",
    block("SSH SIGNATURE"),
  ],
  ["only a signature", pgp, "", pgp],
  ["Windows line breaks", `Two\r\n${pgp.replaceAll("\n", "\r\n")}\r\n`, "Two", pgp.replaceAll("\n", "\r\n")],
  ["text after the block", `${pgp}\nmore`, `${pgp}\nmore`, undefined],
  [
    "an unfinished block",
    "Two\n-----BEGIN PGP SIGNATURE-----\nabc",
    "Two\n-----BEGIN PGP SIGNATURE-----\nabc",
    undefined,
  ],
  ["a marker within a line", `see ${pgp}`, `see ${pgp}`, undefined],
])("splits a tag message with %s", (_, text, message, signature) => {
  expect(splitTagSignature(text)).toEqual({ message, signature });
});

// The closing line is looked for in the last 50 characters only. Here there is none, so the
// 100,000 opening lines are never searched; a pattern retried from each of them could take
// quadratic time.
it("splits a hostile message in good time", () => {
  const text = `${"-----BEGIN PGP SIGNATURE-----\n".repeat(100_000)}no end`;
  const start = performance.now();
  expect(splitTagSignature(text).signature).toBeUndefined();
  expect(performance.now() - start).toBeLessThan(5000);
});
