import type { XmlVisitor } from "../office/archive";
import { escaped } from "./markup";

const passedOver = new Set(["annotation", "annotation-xml"]);
const kept = ["stretchy", "fence", "accent", "mathvariant", "columnalign"];

/** OpenDocument has its formulas in the form that browsers draw. `write` gets them, and nothing else that is walked. */
export function mathMarkup(write: (markup: string) => void): Required<XmlVisitor> & { isOpen(): boolean } {
  const open: string[] = [];
  const isSeen = () => open.length > 0 && !open.some((name) => passedOver.has(name));
  const isElement = (name: string) => /^m[a-z]+$/.test(name);
  return {
    isOpen: () => open.length > 0,
    open(name, attributes) {
      if (open.length === 0 && name !== "math") return;
      open.push(name);
      const looks = kept.flatMap((look) => (attributes[look] ? ` ${look}="${escaped(attributes[look])}"` : []));
      // The formula's paragraph says where it stands.
      if (name === "math") looks.push(' displaystyle="true"');
      if (isSeen() && isElement(name)) write(`<${name}${looks.join("")}>`);
    },
    text: (text) => void (isSeen() && write(escaped(text))),
    close() {
      if (open.length === 0) return;
      const wasSeen = isSeen();
      const name = open.pop()!;
      if (wasSeen && isElement(name)) write(`</${name}>`);
    },
  };
}
