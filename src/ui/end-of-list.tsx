import { useEffect, useRef } from "react";

/** Stands below a list of which more can be shown, and asks for it before people get there: each time it is drawn. */
export function EndOfList({ onNear }: { onNear: () => void }) {
  const end = useRef<HTMLDivElement>(null);
  // With every drawing anew: after a short page the end is still near, and an observer wouldn't say so again.
  useEffect(() => {
    if (!end.current) return;
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && onNear(), {
      rootMargin: "600px 0px",
    });
    observer.observe(end.current);
    return () => observer.disconnect();
  });
  return <div ref={end} className="h-px" />;
}
