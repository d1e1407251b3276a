import { containsSecretKey, SECRET_KEY_WARNING } from "@/lib/identifier-patterns";

/** Whether a text may be sent as it stands. */
export function isSendable(text: string): boolean {
  return text.trim() !== "" && !containsSecretKey(text);
}

/** The text as it is published. Buttons close for what can't be sent, but who tries again presses another one. */
export function textToSend(text: string): string {
  if (isSendable(text)) return text.trim();
  throw new Error(text.trim() === "" ? "There is nothing to send any more." : SECRET_KEY_WARNING);
}
