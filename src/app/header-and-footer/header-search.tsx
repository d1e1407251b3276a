import { Search, X } from "lucide-react";
import { type ChangeEvent, type FormEvent, useEffect, useRef, useState } from "react";
import { useLocation, useNavigate } from "react-router";
import { containsSecretKey } from "@/lib/identifier-patterns";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Input } from "@/ui/controls/input";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { toast } from "@/ui/feedback/toast-store";
import { useFocusAfter } from "@/ui/use-focus-after";

function useSearchField(onSubmitted?: () => void) {
  const { pathname, search } = useLocation();
  const navigate = useNavigate();
  const asked = pathname === "/search" ? (new URLSearchParams(search).get("q") ?? "") : "";
  const [text, setText] = useState(asked);
  const [lastAsked, setLastAsked] = useState(asked);
  if (asked !== lastAsked) {
    setLastAsked(asked);
    setText(asked);
  }

  const onSubmit = (event: FormEvent) => {
    event.preventDefault();
    const query = text.trim();
    if (containsSecretKey(query)) {
      // Browsers remember every address, and many share them with other devices.
      setText("");
      toast({
        title: "This is a secret key",
        description: "It was not searched for: whoever sees it can sign in your name.",
        variant: "destructive",
      });
      return;
    }
    navigate(query === "" ? "/search" : `/search?q=${encodeURIComponent(query)}`);
    onSubmitted?.();
  };
  return {
    onSubmit,
    field: {
      type: "search",
      "aria-label": "Search repositories",
      value: text,
      onChange: (event: ChangeEvent<HTMLInputElement>) => setText(event.target.value),
    },
  };
}

/** The search box of screens 640 px wide and more. */
export function HeaderSearch() {
  const { onSubmit, field } = useSearchField();
  return (
    <search className="hidden sm:block">
      <form onSubmit={onSubmit} className="relative">
        <Search
          aria-hidden
          className="pointer-events-none absolute top-1/2 left-2.5 size-4 -translate-y-1/2 text-muted"
        />
        <Input {...field} placeholder="Search repositories…" className="w-56 pl-8 lg:w-72" />
      </form>
    </search>
  );
}

function OpenMobileSearch({ onClose }: { onClose: () => void }) {
  const { onSubmit, field } = useSearchField(onClose);
  const input = useRef<HTMLInputElement>(null);

  useEffect(() => {
    // The button that opened the form still holds the focus while its click is handled.
    const timer = window.setTimeout(() => input.current?.focus(), 50);
    return () => window.clearTimeout(timer);
  }, []);

  return (
    // There is no room beside it for what follows, which would push the page down.
    <search className="flex items-center gap-1 sm:hidden max-sm:[&~*]:hidden">
      <form onSubmit={onSubmit}>
        <Input {...field} ref={input} placeholder="Search…" className="w-44" />
      </form>
      <Button variant="ghost" size="icon" aria-label="Close search" onClick={onClose}>
        <X />
      </Button>
    </search>
  );
}

/** The search of narrower screens: a button that opens the field. */
export function MobileHeaderSearch() {
  const [open, setOpen] = useState(false);
  const { pathname } = useLocation();
  const opener = useFocusAfter(open);
  if (open) return <OpenMobileSearch onClose={() => setOpen(false)} />;
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          ref={opener}
          variant="ghost"
          size="icon"
          aria-label="Search repositories"
          onClick={() => setOpen(true)}
          className={mergeClassNames("sm:hidden", pathname === "/search" && "text-accent")}
        >
          <Search />
        </Button>
      </TooltipTrigger>
      <TooltipContent>Search repositories</TooltipContent>
    </Tooltip>
  );
}
