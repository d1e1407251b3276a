/** What is set like code: file contents, keys, addresses, names of branches. */
const CODE = "code, pre, .font-mono";
/** What people say beside it. */
const PROSE = ".font-sans";

/** What a browser put on the page in the place of a text, and the texts that it stands for. */
interface StandIn {
  element: ChildNode;
  texts: Text[];
}

const standIns = new WeakMap<Node, StandIn>();

/**
 * Browsers that translate the page put elements of their own in the place of its texts. React goes on with the texts that
 * it had made, and would fail as soon as it removes one or inserts something before it; what it changes in them would show
 * nowhere. So a text comes back before React touches it, and the browser translates it anew.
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

function followTranslation(records: MutationRecord[]): void {
  const added = new Set<Node>();
  for (const { addedNodes } of records) {
    for (const node of addedNodes) {
      if (!(node instanceof Element)) continue;
      if (node.localName === "font") added.add(node);
      else keepCode(node);
    }
  }
  if (added.size === 0) return;
  for (const { removedNodes, addedNodes, previousSibling, nextSibling } of records) {
    const element = [...addedNodes, previousSibling, nextSibling].find((node) => node && added.has(node));
    if (!(element instanceof Element)) continue;
    for (const text of removedNodes) {
      if (!(text instanceof Text) || text.isConnected) continue;
      const standIn = standIns.get(element) ?? { element, texts: [] };
      standIn.texts.push(text);
      standIns.set(element, standIn).set(text, standIn);
    }
  }
}

function bringBack(node: Node): void {
  const standIn = node.parentNode === null && standIns.get(node);
  if (!standIn) return;
  standIn.element.replaceWith(...standIn.texts);
  for (const text of standIn.texts) standIns.delete(text);
}

/** Translated, none of it would mean the same any more. */
function keepCode(added: Element): void {
  for (const element of [added, ...added.querySelectorAll(`${CODE}, ${PROSE}`)]) {
    if (element.matches(CODE)) element.setAttribute("translate", "no");
    else if (element.matches(PROSE)) element.setAttribute("translate", "yes");
  }
}
