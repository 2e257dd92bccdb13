/** A browser draws so many in about a second, and stands still meanwhile. */
export const mostShapes = 60_000;

const longestText = 30_000_000;
const dataPattern = /^data:image\/svg\+xml[^,]*?(;base64)?,/i;

/**
 * How many shapes a drawing comes to. Shapes can refer to others, which do the same: ten lines can stand for billions,
 * and the page that draws them stands still until it is done.
 */
export function countShapes(svg: string): number {
  if (svg.length > longestText) return Infinity;
  const drawing = new DOMParser().parseFromString(svg, "image/svg+xml");
  return shapeCounter(drawing)(drawing.documentElement);
}

/** Counts what an element in this document or piece of one comes to. */
export function shapeCounter(root: Document | DocumentFragment): (element: Element) => number {
  const fromStyles = readStyles(root);
  const counts = new Map<Element, number>();

  function count(element: Element): number {
    const known = counts.get(element);
    if (known !== undefined) return known;
    // A shape that leads back to itself is drawn once.
    counts.set(element, 0);
    let sum = 1;
    for (const child of element.children) sum += count(child);
    for (const { name, value } of element.attributes) {
      if (/^(?:xlink:)?href$/.test(name)) sum += element.localName === "a" ? 0 : countAt(value);
      else if (value.includes("url("))
        sum += countReferences(value) * (/marker|style/.test(name) ? corners(element) : 1);
    }
    for (const style of fromStyles.get(element) ?? []) sum += countReferences(style) * corners(element);
    counts.set(element, sum);
    return sum;
  }
  function countAt(address: string): number {
    const drawing = drawingAt(address);
    if (drawing !== undefined) return countShapes(drawing);
    const target = address.startsWith("#") && root.getElementById(address.slice(1));
    return target ? count(target) : 0;
  }
  const countReferences = (style: string) =>
    [...style.matchAll(/url\(\s*["']?(#[^"')]+)/g)].reduce((sum, [, address]) => sum + countAt(address!), 0);

  return (element) => {
    try {
      return count(element);
    } catch {
      return Infinity; // Nested too deeply to be counted.
    }
  };
}

/** Where a marker is drawn anew. */
function corners(element: Element): number {
  const line = element.getAttribute("d") ?? element.getAttribute("points") ?? "";
  return line ? Math.max(1, (line.match(/[-\d.]+/g)?.length ?? 0) / 2) : 1;
}

/** Rules of style sheets that refer to shapes, by the elements that they hold for. */
function readStyles(root: Document | DocumentFragment): Map<Element, string[]> {
  const found = new Map<Element, string[]>();
  for (const sheet of root.querySelectorAll("style")) {
    for (const [, selector, rule] of (sheet.textContent ?? "").matchAll(/([^{}]+)\{([^{}]*url\([^{}]*)\}/g)) {
      try {
        for (const element of root.querySelectorAll(selector!.trim())) {
          found.set(element, [...(found.get(element) ?? []), rule!]);
        }
      } catch {
        // No selector.
      }
    }
  }
  return found;
}

/** What a `data:` address holds, when that is a drawing. */
export function drawingAt(address: string): string | undefined {
  const [start, isBase64] = dataPattern.exec(address) ?? [];
  if (start === undefined) return undefined;
  try {
    const data = address.slice(start.length);
    return isBase64 ? atob(data) : decodeURIComponent(data);
  } catch {
    return "";
  }
}
