import { type ClipboardEvent, useState } from "react";
import { Input } from "@/ui/controls/input";
import { Textarea } from "@/ui/controls/textarea";

/**
 * Browsers neither fill nor correct such a field, nor send what it holds to a spelling service. To reopen a page as it
 * was, they write all readable fields to the disk, but for those that say "off".
 */
const UNREMEMBERED = {
  autoComplete: "off",
  autoCapitalize: "none",
  autoCorrect: "off",
  spellCheck: false,
} as const;

interface SecretValueFieldProps {
  id: string;
  value: string;
  onChange: (value: string) => void;
  isShown: boolean;
  disabled: boolean;
  placeholder: string;
  "aria-describedby"?: string;
}

/**
 * A masked field. Keys often have many lines, which a password field would run together without a word: for these it
 * becomes a text area.
 */
export function SecretValueField({ value, onChange, isShown, ...rest }: SecretValueFieldProps) {
  const [hasLines, setHasLines] = useState(false);
  if (hasLines)
    return (
      <Textarea
        {...rest}
        {...UNREMEMBERED}
        autoFocus // it takes the place of the field that the text was put into
        rows={3}
        className={isShown ? "font-mono" : "font-mono [-webkit-text-security:disc]"}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    );

  const keepLines = (event: ClipboardEvent<HTMLInputElement>) => {
    const pasted = event.clipboardData.getData("text").replaceAll("\r\n", "\n");
    if (!pasted.trimEnd().includes("\n")) return;
    event.preventDefault();
    const { selectionStart, selectionEnd } = event.currentTarget;
    onChange(value.slice(0, selectionStart ?? 0) + pasted + value.slice(selectionEnd ?? value.length));
    setHasLines(true);
  };
  return (
    <Input
      {...rest}
      {...UNREMEMBERED}
      {...(isShown ? { type: "text" } : { type: "password", autoComplete: "new-password" })}
      className="font-mono"
      value={value}
      onPaste={keepLines}
      onChange={(event) => onChange(event.target.value)}
    />
  );
}
