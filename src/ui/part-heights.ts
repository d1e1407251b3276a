import { atUsualSize, rem } from "./rem";

/** How high each part was when it was last drawn, and how wide the window: at another width its rows wrap elsewhere. */
const drawnHeights = new Map<number, { height: number; width: number }>();

/** Stands for a name, which may be a private text and must not stay in memory. */
function keyOf(name: string): number {
  let key = 0;
  for (let place = 0; place < name.length; place++) key = (Math.imul(key, 31) + name.charCodeAt(place)) | 0;
  return key;
}

/** In pixels at the usual size of text; undefined unless the part was drawn before, in a window of this width. */
export function drawnHeight(name: string): number | undefined {
  const last = drawnHeights.get(keyOf(name));
  return last?.width === window.innerWidth ? last.height : undefined;
}

/** Lets a part be as high as what it holds. */
export function freeHeight({ style }: HTMLElement): void {
  style.height = "";
  style.overflow = "";
  style.minHeight = "";
}

const LOOK_EVERY_MS = 1000;

/** Until the texts of the element are read and its pictures there. */
function holdHeight(element: HTMLElement, height: number): () => void {
  const width = window.innerWidth;
  element.style.height = rem(height);
  element.style.overflow = "clip";
  const looking = setInterval(() => {
    freeHeight(element);
    const isThere = [...element.querySelectorAll("img")].every(({ complete }) => complete);
    if (isThere || window.innerWidth !== width) clearInterval(looking);
    else element.style.minHeight = rem(height); // some pictures never come, and no text may be cut off for so long
  }, LOOK_EVERY_MS);
  return () => {
    clearInterval(looking);
    freeHeight(element);
  };
}

/**
 * Remembers how high a drawn part is. One that was drawn before begins with the height that it had: Safari doesn't hold
 * the place of a reader when something above it grows.
 */
export function keepHeight(element: HTMLElement, name: string): () => void {
  const before = drawnHeight(name);
  const release = before === undefined ? undefined : holdHeight(element, before);
  const observer = new ResizeObserver(([entry]) => {
    const height = entry?.borderBoxSize[0]?.blockSize;
    if (height) drawnHeights.set(keyOf(name), { height: atUsualSize(height), width: window.innerWidth });
  });
  observer.observe(element);
  return () => {
    observer.disconnect();
    release?.();
  };
}
