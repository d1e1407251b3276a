import { useEffect, useRef, useState } from "react";
import { useSearchParams } from "react-router";
import { containsSecretKey } from "@/lib/identifier-patterns";

const TYPING_PAUSE_MS = 400;
/** Longer than any name or identifier. Whole files get pasted by mistake, and links may carry anything. */
const LONGEST_QUERY = 1000;

/** Nothing when the text holds a secret key. */
function queryIn(text: string): string {
  return containsSecretKey(text) ? "" : text.trim().slice(0, LONGEST_QUERY).trimEnd();
}

/**
 * The text of the search box, and the query in the address, which follows it after a pause. A secret key that somebody
 * pasted by mistake neither stays in the address nor gets to a relay.
 */
export function useQueryBox() {
  const [params, setParams] = useSearchParams();
  const inAddress = params.get("q") ?? "";
  const [text, setText] = useState(inAddress);
  /** Written by this box; somebody may have typed on before the address has changed. */
  const ownQuery = useRef<string>(undefined);
  useEffect(() => {
    if (ownQuery.current !== inAddress) setText(inAddress);
    ownQuery.current = undefined;
  }, [inAddress]);

  const isSecret = containsSecretKey(text);
  const typed = queryIn(text);
  const write = () => {
    if (typed === inAddress) return;
    const next = new URLSearchParams(params);
    if (typed === "") next.delete("q");
    else next.set("q", typed);
    ownQuery.current = typed;
    setParams(next, { replace: true });
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: only what is typed starts the pause anew
  useEffect(() => {
    const timer = setTimeout(write, isSecret ? 0 : TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [text]);

  return { text, setText, isSecret, typed, asked: queryIn(inAddress), submit: write };
}
