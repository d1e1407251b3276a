/**
 * Draws a portrait as SVG text from a few colours, a hair style and two optional extras. Shapes
 * are laid over each other in a fixed order, and the style picks what lies behind the head and
 * whether a fringe lies over it. The colours go into the markup unescaped, so they must be plain
 * colour values.
 */
export interface Looks {
  background: string;
  skin: string;
  hair: string;
  shirt: string;
  style: "short" | "long" | "bun" | "curls" | "bald" | "scarf";
  glasses?: boolean;
  beard?: boolean;
}

/**
 * Short and bald have no entry and draw nothing here. The scarf is filled with the hair colour
 * too.
 */
const hairBehind: Partial<Record<Looks["style"], string>> = {
  long: '<path d="M27 42c0-17 9-26 21-26s21 9 21 26v32H27z"/>',
  scarf: '<path d="M25 44c0-18 10-29 23-29s23 11 23 29c0 16-5 30-8 34H33c-3-4-8-18-8-34z"/>',
  bun: '<circle cx="48" cy="14" r="9"/>',
  curls:
    '<g><circle cx="31" cy="34" r="9"/><circle cx="65" cy="34" r="9"/><circle cx="36" cy="22" r="10"/><circle cx="60" cy="22" r="10"/><circle cx="48" cy="18" r="10"/></g>',
};
const fringe = '<path d="M30 40c-1-14 7-22 18-22s19 8 18 22c-4-8-9-11-13-12-7 4-16 4-23 12z"/>';

/** A small flat picture of someone's head and shoulders. */
export function drawPortrait({ background, skin, hair, shirt, style, glasses, beard }: Looks): string {
  const fringeShown = style === "bald" ? "" : fringe;
  // Later shapes cover earlier ones: hair behind, shirt, neck, face, beard, fringe, eyes, mouth,
  // and glasses last.
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 96 96">
<rect width="96" height="96" fill="${background}"/>
<g fill="${hair}">${hairBehind[style] ?? ""}</g>
<path d="M10 96c1-19 16-27 38-27s37 8 38 27z" fill="${shirt}"/>
<path d="M40 56h16v14c-4 5-12 5-16 0z" fill="${skin}"/>
<ellipse cx="48" cy="43" rx="17" ry="20" fill="${skin}"/>
${beard ? `<path d="M31 46c1 4 8 5 17 5s16-1 17-5c1 12-6 20-17 20s-18-8-17-20z" fill="${hair}"/>` : ""}
<g fill="${hair}">${fringeShown}</g>
<g fill="#2a2430"><circle cx="41" cy="43" r="2"/><circle cx="55" cy="43" r="2"/></g>
<path d="M43 54q5 4 10 0" stroke="#2a2430" stroke-width="1.8" stroke-linecap="round" fill="none"/>
${glasses ? '<g fill="none" stroke="#2a2430" stroke-width="1.6"><circle cx="41" cy="43" r="6"/><circle cx="55" cy="43" r="6"/><path d="M47 43h2"/></g>' : ""}
</svg>`;
}
