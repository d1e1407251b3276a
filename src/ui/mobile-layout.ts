import { type CSSProperties, useCallback, useEffect, useRef, useState, useSyncExternalStore } from "react";

/** A window as narrow is laid out for a phone; style sheets call it `max-md`. With larger text, more windows are. */
const MOBILE = "(width < 48rem)";

/** Whether a condition of style sheets holds, such as "(width >= 64rem)". */
export function useMedia(condition: string): boolean {
  const watch = useCallback(
    (onChange: () => void) => {
      const query = window.matchMedia(condition);
      query.addEventListener("change", onChange);
      return () => query.removeEventListener("change", onChange);
    },
    [condition],
  );
  return useSyncExternalStore(
    watch,
    () => window.matchMedia(condition).matches,
    () => false,
  );
}

export function useIsMobile(): boolean {
  return useMedia(MOBILE);
}

type Align = "start" | "center" | "end";

/** Stretches a popover, placed at `align` of its trigger, over the width of a phone. */
function fullWidthStyle(trigger: DOMRect, align: Align, margin: number): CSSProperties {
  const width = window.innerWidth - 2 * margin;
  const full = { width, maxWidth: width };
  if (align === "end")
    return { ...full, marginLeft: 0, marginRight: trigger.right - (window.innerWidth - margin) };
  if (align === "start") return { ...full, marginLeft: margin - trigger.left, marginRight: 0 };
  const shift = window.innerWidth / 2 - (trigger.left + trigger.right) / 2;
  return { ...full, marginLeft: Math.max(shift, 0), marginRight: Math.min(shift, 0) };
}

function stickyHeaderHeight(): number {
  const header = document.querySelector("header");
  return header && getComputedStyle(header).position === "sticky" ? header.offsetHeight : 0;
}

/** Large popovers fill the width of a phone, and the page scrolls so that they have room below their trigger. */
export function useMobilePopoverPlacement<T extends HTMLElement = HTMLButtonElement>({
  open,
  align = "start",
  margin = 0,
  scrollIntoViewOnMobile = true,
}: {
  open: boolean;
  align?: Align;
  margin?: number;
  scrollIntoViewOnMobile?: boolean;
}) {
  const isMobile = useIsMobile();
  const triggerRef = useRef<T>(null);
  const [popoverStyle, setPopoverStyle] = useState<CSSProperties>({});

  useEffect(() => {
    if (!open) return;
    const place = () => {
      const box = triggerRef.current?.getBoundingClientRect();
      setPopoverStyle(isMobile && box ? fullWidthStyle(box, align, margin) : {});
    };
    place();
    window.addEventListener("resize", place);
    return () => window.removeEventListener("resize", place);
  }, [open, isMobile, align, margin]);

  useEffect(() => {
    if (!open || !isMobile || !scrollIntoViewOnMobile) return;
    const pending = setTimeout(() => {
      const trigger = triggerRef.current;
      if (!trigger) return;
      const top = trigger.getBoundingClientRect().top + window.scrollY - stickyHeaderHeight() - 8;
      window.scrollTo({ top, behavior: "smooth" });
    }, 50);
    return () => clearTimeout(pending);
  }, [open, isMobile, scrollIntoViewOnMobile]);

  return { triggerRef, popoverStyle, avoidCollisions: !isMobile, isMobile };
}
