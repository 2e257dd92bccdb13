import { writtenFormula } from "@riziro/shared/formulas";
import type { Root } from "mdast";
import { visitNodes } from "./visit-nodes";

/** Where formulas are not set, they stand as people write them. */
export function writtenFormulas() {
  return (tree: Root) =>
    visitNodes(tree, (node) =>
      node.type === "inlineMath"
        ? [{ type: "text", value: writtenFormula({ tex: node.value, isDisplayed: node.data.isDisplayed }) }]
        : undefined,
    );
}
