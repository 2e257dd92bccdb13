const between = "header, footer, figcaption, button, svg, [role=status], [aria-busy=true], [aria-hidden=true]";

/** What somebody reads in a part of the page, without the controls and marks around it. */
export function spokenTextOf(part: Element): string {
  return [...part.childNodes].map(wordsOf).join("").replace(/\s+/g, " ").trim();
}

function wordsOf(node: Node): string {
  if (!(node instanceof Element)) return node.nodeType === Node.TEXT_NODE ? node.textContent! : "";
  if (node.matches(between)) return "";
  // A formula is named by how it was written.
  if (node.matches("math")) return node.ariaLabel ?? "";
  const words = [...node.childNodes].map(wordsOf).join("");
  return getComputedStyle(node).display.startsWith("inline") ? words : ` ${words} `;
}
