import { useEffect, useRef, useState } from "react";
import { useSearchParams } from "react-router";
import { containsSecretKey } from "@/lib/identifier-patterns";

const TYPING_PAUSE_MS = 400;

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
  const typed = isSecret ? "" : text.trim();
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

  const asked = containsSecretKey(inAddress) ? "" : inAddress.trim();
  return { text, setText, isSecret, typed, asked, submit: write };
}
