/*
 * Draws a search box with an icon laid over its left padding. The text lives with the caller, who
 * gets each change as a plain string and has to hand it back as `value`.
 */
import { Search } from "lucide-react";
import { Input } from "./input";

/** Searches a list that stands below it. */
export function SearchField({
  label,
  placeholder = label,
  value,
  onChange,
}: {
  label: string;
  placeholder?: string;
  value: string;
  onChange: (text: string) => void;
}) {
  return (
    <div className="relative min-w-[min(18rem,100%)] flex-1 max-sm:basis-full">
      <Search aria-hidden className="absolute top-1/2 left-2.5 size-4 -translate-y-1/2 text-muted" />
      <Input
        type="search"
        aria-label={label}
        placeholder={placeholder}
        className="pl-8"
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </div>
  );
}
