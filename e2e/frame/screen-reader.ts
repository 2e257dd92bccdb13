import type { Page } from "playwright-core";

interface ScreenReader {
  /** What the page has to say of its own accord, as it stands now. */
  told(): Promise<string>;
  /** Where the keys are: its role, its name and what describes it. */
  focused(): Promise<string>;
}

/** Reads the tree from which the browser tells screen readers what is there. */
export async function startScreenReader(page: Page): Promise<ScreenReader> {
  const session = await page.context().newCDPSession(page);
  const read = async () => (await session.send("Accessibility.getFullAXTree")).nodes;
  type Node = Awaited<ReturnType<typeof read>>[number];
  const propertyOf = ({ properties = [] }: Node, name: string) => properties.find((each) => each.name === name)?.value;

  function readAloud(node: Node, nodes: ReadonlyMap<string, Node>): string {
    const children = (node.role?.value !== "StaticText" && node.childIds) || [];
    const inner = children.map((id) => nodes.get(id)).map((child) => (child ? readAloud(child, nodes) : ""));
    return inner.join("") || (node.ignored ? "" : String(node.name?.value ?? ""));
  }
  return {
    async told() {
      const nodes = await read();
      const byId = new Map(nodes.map((node) => [node.nodeId, node]));
      const regions = nodes.filter((node) => ["status", "alert"].includes(node.role?.value as string));
      return regions.map((region) => readAloud(region, byId)).join("\n");
    },
    async focused() {
      const nodes = await read();
      const holder = nodes.findLast((node) => propertyOf(node, "focused")?.value === true);
      const [active] = (holder && propertyOf(holder, "activedescendant")?.relatedNodes) ?? [];
      const node = nodes.find(({ backendDOMNodeId: id }) => active && id === active.backendDOMNodeId) ?? holder;
      return [node?.role, node?.name, node?.description].map((part) => part?.value ?? "").join(" ");
    },
  };
}
