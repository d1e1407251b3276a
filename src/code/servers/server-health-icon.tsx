/*
 * Draws a small server rack as an SVG, turning the statuses into at most three tones, one per
 * drawn server.
 */
import type { ServerRefStatus } from "@/git/pool/clone-url-tracker";
import { mergeClassNames } from "@/ui/class-names";
import { healthTones, SERVER_TONE_FILLS } from "./server-status";

/**
 * Tops of the bars in a 20-unit box. Each is 6 high, so they span 0–6, 7–13 and 14–20 with a gap
 * of 1.
 */
const SLOTS = [0, 7, 14];
const LIGHTS = [12, 16];

/** A rack of three servers whose lights show how all of them do. */
export function ServerHealthIcon({
  statuses,
  className,
}: {
  statuses: readonly ServerRefStatus[];
  /** For its size. */
  className: string;
}) {
  const tones = healthTones(statuses);
  return (
    <svg viewBox="0 0 20 20" className={className} aria-hidden>
      {SLOTS.map((top, slot) => {
        // Undefined when there are fewer tones than slots; that bar is drawn without lights, so a
        // single server lights only the top one.
        const tone = tones[slot];
        return (
          <g key={top}>
            <rect y={top} width="20" height="6" rx="2" fill="currentColor" opacity="0.4" />
            {tone &&
              LIGHTS.map((left) => (
                <rect
                  key={left}
                  x={left}
                  y={top + 2}
                  width="2"
                  height="2"
                  className={mergeClassNames(SERVER_TONE_FILLS[tone], tone === "loading" && "animate-pulse")}
                />
              ))}
          </g>
        );
      })}
    </svg>
  );
}
