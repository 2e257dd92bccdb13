/** The elements of a page as an agent gets to see them: the accessibility trees of all its frames, as one list. */
import type { Protocol } from "devtools-protocol";
import type { PageFrame } from "../page/frames";
import type { LivePage } from "../page/live-page";
import type { SeenElement } from "./references";

type Node = Protocol.Accessibility.AXNode;

export interface ObservedElement extends SeenElement {
  /** What a person sees of it besides its name: "checked", "disabled" … */
  readonly state?: string | undefined;
  /** Of a list to choose from. */
  readonly options?: string[] | undefined;
}

const controls = new Set(
  "button link textbox searchbox checkbox radio switch combobox listbox option menuitem menuitemcheckbox menuitemradio tab slider spinbutton treeitem".split(
    " ",
  ),
);
/** Worth a line also without a name. */
const telling = new Set(["button", "textbox", "link", "checkbox", "combobox"]);
/** They only repeat what the elements around them say. */
const silent = new Set(["none", "generic", "InlineTextBox", "LineBreak", "ListMarker", "RootWebArea", "Iframe"]);

const longestName = (role: string) => (controls.has(role) ? 160 : 400);

export const axDepthFor = (count: number): number => 60 + Math.ceil(count / 4);

export async function readElements(page: LivePage, count: number, signal: AbortSignal): Promise<ObservedElement[]> {
  const frames = await page.frames();
  const depth = axDepthFor(count);
  const seen = new Map<PageFrame, ObservedElement[]>();
  await Promise.all(
    frames.map(async (frame) => {
      const { send } = page.commands({ signal, session: frame.devtools });
      const isMain = frame.parent === undefined;
      const read = send("Accessibility.getFullAXTree", { depth, frameId: frame.frameId });
      // A frame may go while it is read, and one that hangs hides only itself.
      const { nodes } = await (isMain ? read : read.catch(() => ({ nodes: [] })));
      seen.set(frame, elementsIn(frame, nodes));
    }),
  );

  const places = new Map<PageFrame, Map<number, PageFrame>>();
  await Promise.all(
    frames.map(async (frame) => {
      if (!frame.parent) return;
      const { send } = page.commands({ signal, session: frame.parent.devtools });
      const owner = await send("DOM.getFrameOwner", { frameId: frame.frameId }).catch(() => undefined);
      if (!owner) return;
      const inParent = places.get(frame.parent) ?? new Map<number, PageFrame>();
      places.set(frame.parent, inParent.set(owner.backendNodeId, frame));
    }),
  );
  /** What a frame shows stands where the frame does. */
  const withFrames = (frame: PageFrame): ObservedElement[] =>
    (seen.get(frame) ?? []).flatMap((element) => {
      const inner = element.role === "Iframe" && places.get(frame)?.get(element.backendNodeId);
      return inner ? withFrames(inner) : element.role === "Iframe" ? [] : [element];
    });
  return chosen(frames[0] ? withFrames(frames[0]) : [], count);
}

/** Controls first when there is not room for all; the order stays that of the page. */
export function chosen<Element extends { role: string; editable: boolean }>(
  elements: readonly Element[],
  count: number,
): Element[] {
  if (elements.length <= count) return [...elements];
  const isControl = ({ role, editable }: Element) => editable || controls.has(role);
  const taken = new Set([...elements.filter(isControl), ...elements.filter((each) => !isControl(each))].slice(0, count));
  return elements.filter((element) => taken.has(element));
}

export function elementsIn(frame: PageFrame, nodes: readonly Node[]): ObservedElement[] {
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const found: ObservedElement[] = [];

  function visit(node: Node, around: string): void {
    const role = textOf(node.role);
    const name = textOf(node.name).replaceAll(/\s+/g, " ").trim();
    const { backendDOMNodeId: backendNodeId = 0 } = node;
    const property = (wanted: string): unknown => node.properties?.find((each) => each.name === wanted)?.value.value;
    const children = (node.childIds ?? []).flatMap((id) => byId.get(id) ?? []);
    if (role === "Iframe") {
      found.push({ frame, backendNodeId, role, name, editable: false });
      return;
    }
    const isList = role === "combobox" && property("hasPopup") === "menu";
    const editable = isList || (property("editable") !== undefined && controls.has(role));
    const isWorthALine = name !== "" || editable || telling.has(role);
    const isRepeated = !controls.has(role) && name !== "" && around.includes(name);
    if (!node.ignored && backendNodeId && role && !silent.has(role) && isWorthALine && !isRepeated) {
      const options = isList ? optionsUnder(node, byId) : undefined;
      const state = stateOf(property, isList ? textOf(node.value) : undefined);
      found.push({
        ...{ frame, backendNodeId, role, name: name.slice(0, longestName(role)), editable },
        ...(state && { state }),
        ...(options && { options }),
      });
    }
    // What is typed into a field is nobody's business here.
    if (editable) return;
    const isNamed = !node.ignored && name && !silent.has(role);
    for (const child of children) visit(child, isNamed ? name : around);
  }

  const [root] = nodes;
  if (root) visit(root, "");
  return found;
}

function optionsUnder(node: Node, byId: ReadonlyMap<string, Node>): string[] {
  const children = (node.childIds ?? []).flatMap((id) => byId.get(id) ?? []);
  const own = textOf(node.role) === "option" ? [textOf(node.name)] : [];
  return [...own, ...children.flatMap((child) => optionsUnder(child, byId))].slice(0, 50);
}

function stateOf(property: (name: string) => unknown, chosenOption: string | undefined): string {
  const isOn = (name: string) => [true, "true", "mixed"].includes(property(name) as never);
  const words = ["checked", "pressed", "selected", "disabled", "required", "readonly"].filter(isOn);
  const expanded = property("expanded");
  if (expanded !== undefined) words.push(expanded ? "expanded" : "collapsed");
  if (chosenOption) words.push(`「${chosenOption.slice(0, 80)}」`);
  return words.join(", ");
}

const textOf = (value: Protocol.Accessibility.AXValue | undefined): string =>
  typeof value?.value === "string" ? value.value : "";
