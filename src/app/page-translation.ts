import { groupBy } from "@/lib/group-by";

/** What is set like code: file contents, keys, addresses, names of branches. */
const CODE = "code, pre, .font-mono";
/** What people say beside it. */
const PROSE = ".font-sans";

/** What a browser has put into an element in the place of its texts. */
interface Translation {
  readonly shown: readonly ChildNode[];
  readonly texts: readonly Text[];
}

const translations = new WeakMap<Node, Translation>();

/**
 * Browsers that translate the page put elements of their own in the place of its texts, or other texts as Safari does. React
 * goes on with the texts that it had made, and would fail as soon as it removes one or inserts something before it; what it
 * changes in them would show nowhere. So texts come back before React touches them, and the browser translates them anew.
 */
export function bearTranslation(): void {
  new MutationObserver(followTranslation).observe(document, { childList: true, subtree: true });

  const { removeChild, insertBefore } = Node.prototype;
  Node.prototype.removeChild = function <T extends Node>(this: Node, child: T): T {
    bringBack(child);
    if (child.parentNode === null) return child;
    removeChild.call(this.contains(child) ? child.parentNode : this, child);
    return child;
  };
  Node.prototype.insertBefore = function <T extends Node>(this: Node, node: T, next: Node | null): T {
    if (next) bringBack(next);
    // Some browsers wrap a text instead of replacing it.
    let place = next;
    while (place && place.parentNode !== this) place = place.parentNode;
    insertBefore.call(this, node, place);
    return node;
  };
  const content = Object.getOwnPropertyDescriptor(Node.prototype, "nodeValue");
  if (!content?.set) return;
  const { get, set } = content;
  Object.defineProperty(Text.prototype, "nodeValue", {
    configurable: true,
    get,
    set(this: Text, value: string | null) {
      bringBack(this);
      set.call(this, value);
    },
  });
}

const isOut = (node: Node): node is Text => node instanceof Text && !node.isConnected;

/** No browser translates it. Of code there are thousands of such lines, whose texts change when they get their colours. */
const staysAsItIs = (node: Node) => node instanceof HTMLElement && !node.translate;

function followTranslation(records: MutationRecord[]): void {
  const parents = new Set<Node>();
  for (const { target, addedNodes, removedNodes } of records) {
    for (const node of addedNodes) if (node instanceof Element) keepCode(node);
    for (const node of removedNodes) if (isOut(node) && !staysAsItIs(target)) parents.add(target);
  }
  const changesOfTexts = records.filter(({ target }) => parents.has(target));
  for (const [parent, changes] of groupBy(changesOfTexts, ({ target }) => target)) {
    const before = childrenBefore(parent, changes);
    const texts = [...before].filter(isOut);
    const shown = [...parent.childNodes].filter(
      (node) => !before.has(node) && (node instanceof Text || node.nodeName === "FONT"),
    );
    for (const text of texts) translations.set(text, { shown, texts });
  }
}

/** Safari takes the texts of a paragraph out in any order. */
function childrenBefore(parent: Node, changes: readonly MutationRecord[]): ReadonlySet<Node> {
  const children: Node[] = [...parent.childNodes];
  for (const { addedNodes, removedNodes, nextSibling } of changes.toReversed()) {
    const end = nextSibling ? children.indexOf(nextSibling) : children.length;
    children.splice(end - addedNodes.length, addedNodes.length, ...removedNodes);
  }
  return new Set(children);
}

/** All texts of its element do: in another language their order may be another. */
function bringBack(node: Node): void {
  const translation = node.parentNode === null && translations.get(node);
  if (!translation) return;
  const { shown, texts } = translation;
  const last = shown.length - 1;
  for (const [i, stranger] of shown.entries())
    stranger.replaceWith(...texts.slice(i, i === last ? undefined : i + 1));
  for (const text of texts) translations.delete(text);
}

/** Translated, none of it would mean the same any more. */
function keepCode(added: Element): void {
  for (const element of [added, ...added.querySelectorAll(`${CODE}, ${PROSE}`)]) {
    if (element.matches(CODE)) element.setAttribute("translate", "no");
    else if (element.matches(PROSE)) element.setAttribute("translate", "yes");
  }
}
