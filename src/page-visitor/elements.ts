/** Every element under the root, in document order, also those in open shadow roots. */
export function* elementsUnder(root: Document | ShadowRoot): Generator<Element> {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const element = node as Element;
    yield element;
    if (element.shadowRoot) yield* elementsUnder(element.shadowRoot);
  }
}

export function shadowRootsUnder(root: Document | ShadowRoot): ShadowRoot[] {
  return [...elementsUnder(root)].flatMap(({ shadowRoot }) => shadowRoot ?? []);
}

export function findAll(selector: string): Element[] {
  try {
    return [document, ...shadowRootsUnder(document)].flatMap((root) => [...root.querySelectorAll(selector)]);
  } catch {
    throw new Error(`这个 CSS selector 无效：${selector}`);
  }
}

export const findFirst = (selector: string): Element | undefined => findAll(selector)[0];

/** What a person can read, cut to the first so many characters. */
export function visibleText(limit = Infinity): string {
  const text = document.body?.innerText ?? "";
  if (text.length >= limit) return text.slice(0, limit);
  // The text of a page leaves out what its web components show.
  const inner = shadowRootsUnder(document).flatMap((root) =>
    [...root.children].flatMap((child) => (child instanceof HTMLElement && !isHidden(child) ? child.innerText : [])),
  );
  return [text, ...inner].join("\n").slice(0, limit);
}

const isHidden = (element: HTMLElement) => element instanceof HTMLStyleElement || !element.checkVisibility();

/** Also when shadow roots lie between them. */
export function isWithin(element: Element, outer: Element): boolean {
  let node: Node | null = element;
  while (node && node !== outer) node = node instanceof ShadowRoot ? node.host : node.parentNode;
  return node !== null;
}
