// Draws the pictures of `public/` that must be pixels, from public/icons/icon.svg. Run it after changing the logo:
// node tools/draw-icons.mjs
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { chromium } from "playwright-core";

const at = (path) => fileURLToPath(new URL(`../public/${path}`, import.meta.url));
const logo = readFileSync(at("icons/icon.svg"), "utf8");
/**
 * Nests the whole logo in another picture by writing place and size into its opening tag. The file
 * must contain "<svg " with the space, or the text comes back unchanged and the logo keeps its own
 * size.
 */
const logoAt = (x, y, side) =>
  logo.replace("<svg ", `<svg x="${x}" y="${y}" width="${side}" height="${side}" `);

/** The logo on the dark page colour; `share` is the part of the side that it takes. */
function icon(side, share, corner) {
  // Half of what the logo leaves free goes on each side: for side 512 and share 0.72 the inset is
  // 71.68 and the logo 368.64 wide.
  const inset = (side * (1 - share)) / 2;
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${side}" height="${side}">
    <rect width="${side}" height="${side}" rx="${side * corner}" fill="#16171e"/>
    ${logoAt(inset, inset, side * share)}</svg>`;
}

const branch = (path, colour) =>
  `<path d="${path}" fill="none" stroke="${colour}" stroke-width="6" stroke-linecap="round"/>`;
const commit = (x, y, colour) =>
  `<circle cx="${x}" cy="${y}" r="11" fill="#16171e" stroke="${colour}" stroke-width="6"/>`;
const text = (y, size, weight, colour, words) =>
  `<text x="412" y="${y}" font-size="${size}" font-weight="${weight}" fill="${colour}">${words}</text>`;

/**
 * Later shapes cover earlier ones, so the lines come before the commits, whose filled circles hide
 * the line behind them. Commits must share the heights of the lines, 546 and 482.
 */
const socialCard = `<svg xmlns="http://www.w3.org/2000/svg" width="1200" height="630" font-family="system-ui, 'DejaVu Sans', sans-serif">
  <rect width="1200" height="630" fill="#16171e"/>
  ${branch("M0 546H1200", "#3b2a49")}
  ${branch("M150 546C230 546 230 482 310 482H700C780 482 780 546 860 546", "#5b3a74")}
  ${[40, 150, 505, 860, 1050].map((x) => commit(x, 546, "#5b3a74")).join("")}
  ${[360, 505, 650].map((x) => commit(x, 482, "#8d52b4")).join("")}
  ${logoAt(104, 128, 248)}
  ${text(214, 84, 700, "#e8e7ee", "Brambleport")}
  ${text(282, 36, 400, "#a5a4b4", "Git collaboration over Nostr,")}
  ${text(332, 36, 400, "#a5a4b4", "without the platform")}
</svg>`;

const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? "/usr/bin/chromium" });
/**
 * The viewport has the size of the picture, so a plain screenshot has just those pixels. The
 * body's style removes the margin and the gap under an inline picture.
 */
async function draw(file, width, height, picture) {
  const page = await browser.newPage({ viewport: { width, height } });
  await page.setContent(`<body style="margin:0;display:flex">${picture}</body>`);
  // Keeps the area outside the rounded corners transparent instead of white.
  await page.screenshot({ path: at(file), omitBackground: true });
  await page.close();
}
for (const side of [192, 512]) {
  await draw(`icons/icon-${side}x${side}.png`, side, side, icon(side, 0.72, 0.2));
  // Systems cut maskable icons to a shape of their own, so the background has square corners and
  // the logo is smaller. At 512 its half diagonal is about 203, inside the circle of radius 205
  // that stays visible.
  await draw(`icons/pwa-maskable-${side}x${side}.png`, side, side, icon(side, 0.56, 0));
}
await draw("og-image.png", 1200, 630, socialCard);
await browser.close();
