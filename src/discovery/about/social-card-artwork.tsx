/*
 * Draws the picture shared for the product as one block of inline styles with fixed pixel sizes.
 * The two brand colours feed the glows, the edge stripe, the gradient line of the headline and the
 * name beside the logo, so one change recolours all of them.
 */
import { SquareLogo } from "./square-logo";

/** Those at hand wherever the card is drawn. */
export const SYSTEM_FONT_STACK = "-apple-system, BlinkMacSystemFont, 'Segoe UI', system-ui, sans-serif";

// A picture with colours of its own, the same in light and dark.
const [PURPLE, PINK] = ["#a855f7", "#ec4899"];
/**
 * Layers of one CSS background, the first on top. The plain colour has to stay last, as CSS allows
 * a colour in the final layer only. The two digits added to a brand colour are its opacity, 33
 * being 51 of 255 or 20%, so both colours must stay six-digit hex.
 */
const GLOWS = [
  `radial-gradient(circle at 68% 30%, ${PINK}2e, transparent 38%)`,
  `radial-gradient(circle at 22% 82%, ${PURPLE}33, transparent 42%)`,
  "radial-gradient(circle, #ffffff14 1px, transparent 1.5px) 0 0 / 40px 40px",
  "#0b0a10",
];

/** 1200 by 630 pixels. */
export function SocialCardArtwork() {
  // Everything inside is placed by pixels from the edges and doesn't adapt to a narrower box.
  return (
    <div
      style={{
        position: "relative",
        width: 1200,
        height: 630,
        background: GLOWS.join(", "),
        color: "#f4f1f8",
        fontFamily: SYSTEM_FONT_STACK,
      }}
    >
      <div
        style={{
          position: "absolute",
          inset: "0 auto 0 0",
          width: 6,
          background: `linear-gradient(${PURPLE}, ${PINK})`,
        }}
      />
      <p
        style={{
          position: "absolute",
          top: 185,
          left: 86,
          fontSize: 84,
          fontWeight: 900,
          lineHeight: 1.1,
          letterSpacing: "-0.03em",
          whiteSpace: "nowrap",
        }}
      >
        git collaboration
        <br />
        <span
          style={{
            background: `linear-gradient(90deg, ${PURPLE}, ${PINK})`,
            backgroundClip: "text",
            color: "transparent",
          }}
        >
          without the platform
        </span>
      </p>
      <div
        style={{
          position: "absolute",
          inset: "auto 86px 52px",
          display: "flex",
          alignItems: "center",
          gap: 18,
          fontSize: 34,
        }}
      >
        <SquareLogo size={52} />
        <span style={{ fontWeight: 800 }}>
          Bramble<span style={{ color: PINK }}>port</span>
        </span>
        <span style={{ marginLeft: "auto", fontSize: 24, color: "#8f8a9c" }}>
          powered by <span style={{ color: "#c9c4d4" }}>Git</span> &amp;{" "}
          <span style={{ color: "#c9c4d4" }}>Nostr</span>
        </span>
      </div>
    </div>
  );
}
