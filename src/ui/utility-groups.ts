import { type ClassValidator, type Config, createTailwindMerge } from "tailwind-merge";

// Which utilities set the same thing. The tables that the library brings know every utility there is, and take longer to
// build than the frame of a page to draw; these know the ones that this client uses. A test finds those that are missing.

type Groups = Config<string, string>["classGroups"];

const any: ClassValidator = () => true;
const isNumber: ClassValidator = (value) => /^\d+$/.test(value);
const isImage: ClassValidator = (value) => value.includes("-gradient(");
const isImageSize: ClassValidator = (value) => value.startsWith("[length:");
const isTextSize: ClassValidator = (value) => /^(xs|sm|base|lg|\d?xl|\[[\d.]+(px|r?em)\])$/.test(value);

/** Utilities that all set the same thing if they begin alike. */
const PREFIXES =
  "animate aspect basis bg blur bottom break brightness col col-start cursor decoration divide divide-x divide-y duration fill gap gap-x gap-y grid-cols grow h inset inset-x inset-y items justify leading left line-clamp m max-h max-w mb min-h min-w ml mr mt mx my object opacity order outline-offset overflow overflow-x overflow-y p pb pl place-items pointer-events pr pt px py resize right rotate rounded rounded-b rounded-l rounded-r rounded-t row row-start scroll-mt self shadow shrink size space-x space-y top transition translate-x translate-y underline-offset w whitespace z".split(
    " ",
  );

const GROUPS: Groups = {
  "bg-image": [{ bg: [isImage] }],
  "bg-size": [{ bg: [isImageSize] }],
  "border-style": [{ border: ["solid", "dashed"] }],
  "border-width": [{ border: ["", isNumber] }],
  "border-color": [{ border: [any] }],
  ...Object.fromEntries(
    ["t", "r", "b", "l", "y"].flatMap((side) => [
      [`border-${side}-width`, [{ [`border-${side}`]: ["", isNumber] }]],
      [`border-${side}-color`, [{ [`border-${side}`]: [any] }]],
    ]),
  ),
  display: ["block", "inline-block", "inline", "flex", "inline-flex", "table", "grid", "contents", "hidden"],
  flex: [{ flex: ["1", "auto", "none"] }],
  "flex-direction": [{ flex: ["row", "col", "col-reverse"] }],
  "flex-wrap": [{ flex: ["wrap", "wrap-reverse", "nowrap"] }],
  "font-family": [{ font: ["sans", "mono"] }],
  "font-style": ["italic", "not-italic"],
  "font-weight": [{ font: [any] }],
  "outline-style": [{ outline: ["none", "solid"] }],
  "outline-width": [{ outline: ["", isNumber] }],
  "outline-color": [{ outline: [any] }],
  "overflow-wrap": [{ wrap: [any] }],
  position: ["static", "fixed", "absolute", "relative", "sticky"],
  "ring-width": [{ ring: ["", isNumber] }],
  "ring-color": [{ ring: [any] }],
  "text-align": [{ text: ["left", "center", "right"] }],
  "text-size": [{ text: [isTextSize] }],
  "text-wrap": [{ text: ["balance"] }],
  "text-color": [{ text: [any] }],
  "text-case": ["uppercase", "lowercase", "capitalize"],
  "text-line": ["underline", "line-through", "no-underline"],
  touch: [{ touch: ["none", "pan-y"] }],
  truncate: ["truncate"],
  "vertical-align": [{ align: [any] }],
  "sr-only": ["sr-only"],
  visibility: ["visible", "invisible"],
  ...Object.fromEntries(PREFIXES.map((prefix) => [prefix, [{ [prefix]: ["", any] }]])),
};

const MARGINS = ["mx", "my", "mt", "mr", "mb", "ml"];
const PADDINGS = ["px", "py", "pt", "pr", "pb", "pl"];
const OVERFLOWS = ["overflow-x", "overflow-y"];

/** What else a utility sets: of that, nothing stays that stands before it. */
const ALSO_SETS: Record<string, string[]> = {
  "border-color": ["border-t-color", "border-r-color", "border-b-color", "border-l-color"],
  "border-width": ["border-t-width", "border-r-width", "border-b-width", "border-l-width", "border-y-width"],
  "border-y-width": ["border-t-width", "border-b-width"],
  flex: ["basis", "grow", "shrink"],
  gap: ["gap-x", "gap-y"],
  inset: ["inset-x", "inset-y", "top", "right", "bottom", "left"],
  "inset-x": ["right", "left"],
  "inset-y": ["top", "bottom"],
  "line-clamp": ["display", "overflow"],
  m: MARGINS,
  mx: ["mr", "ml"],
  my: ["mt", "mb"],
  overflow: OVERFLOWS,
  p: PADDINGS,
  "place-items": ["items"],
  px: ["pr", "pl"],
  py: ["pt", "pb"],
  rounded: ["rounded-t", "rounded-r", "rounded-b", "rounded-l"],
  size: ["w", "h"],
  "sr-only": [
    "position",
    "size",
    "w",
    "h",
    "m",
    ...MARGINS,
    "p",
    ...PADDINGS,
    "overflow",
    ...OVERFLOWS,
    "whitespace",
  ],
  "text-size": ["leading"],
  truncate: ["overflow", ...OVERFLOWS, "whitespace"],
};

export const mergeUtilities = createTailwindMerge(() => ({
  cacheSize: 500,
  theme: {},
  classGroups: GROUPS,
  conflictingClassGroups: ALSO_SETS,
  conflictingClassGroupModifiers: {},
  orderSensitiveModifiers: ["before", "after", "placeholder", "file", "marker", "selection", "*", "**"],
}));
