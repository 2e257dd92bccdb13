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
  "button link textbox searchbox checkbox radio switch combobox listbox option menuitem menuitemcheckbox menuitemradio tab slider spinbutton treeitem Date DateTime InputTime DisclosureTriangle".split(
    " ",
  ),
);
/** One field to whoever fills it, though the browser shows each part of a date by itself. */
const dates = new Set(["Date", "DateTime", "InputTime"]);
/** Worth a line also without a name. */
const telling = new Set(["button", "textbox", "link", "checkbox", "combobox"]);
/** They only repeat what the elements around them say. */
const silent = new Set(["none", "generic", "InlineTextBox", "LineBreak", "ListMarker", "RootWebArea", "Iframe"]);

const longestName = (role: string) => (controls.has(role) ? 160 : 400);

export const DEEPEST = 160;

/** All of them, in the order of the page. */
export async function readElements(page: LivePage, signal: AbortSignal): Promise<ObservedElement[]> {
  const frames = await page.frames(signal);
  const seen = new Map<PageFrame, ObservedElement[]>();
  await Promise.all(
    frames.map(async (frame) => {
      const { send } = page.commands({ signal, session: frame.devtools });
      const isMain = frame.parent === undefined;
      const read = send("Accessibility.getFullAXTree", { depth: DEEPEST, frameId: frame.frameId });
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
  return frames[0] ? withFrames(frames[0]) : [];
}

/** Controls first when there is not room for all; the order stays that of the page. */
export function chosen<Element extends { role: string; editable: boolean }>(
  elements: readonly Element[],
  count: number,
): Element[] {
  if (elements.length <= count) return [...elements];
  const isControl = ({ role, editable }: Element) => editable || controls.has(role);
  const taken = new Set(
    [...elements.filter(isControl), ...elements.filter((each) => !isControl(each))].slice(0, count),
  );
  return elements.filter((element) => taken.has(element));
}

export function elementsIn(frame: PageFrame, nodes: readonly Node[]): ObservedElement[] {
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const found: ObservedElement[] = [];

  /** `around` is the name of the element that this node lies in. */
  function visit(node: Node, around: string): void {
    const element = elementOf(frame, node, byId);
    const isRepeated = !controls.has(element.role) && element.name !== "" && around.includes(element.name);
    const isWorthALine = element.name !== "" || element.editable || telling.has(element.role);
    const isSeen = !node.ignored && element.backendNodeId > 0 && element.role !== "" && !silent.has(element.role);
    if (element.role === "Iframe" || (isSeen && isWorthALine && !isRepeated)) found.push(element);
    // What is typed into a field is nobody's business here.
    if (element.editable || element.role === "Iframe") return;
    visitAll(childrenOf(node, byId), isSeen && element.name ? element.name : around);
  }

  /** One sentence is often made of many pieces. */
  function visitAll(siblings: readonly Node[], around: string): void {
    let sentence: ObservedElement | undefined;
    for (const node of siblings) {
      if (textOf(node.role) !== "StaticText") {
        sentence = undefined;
        visit(node, around);
        continue;
      }
      const piece = elementOf(frame, node, byId);
      if (!piece.name || around.includes(piece.name)) continue;
      if (sentence) found.pop();
      sentence = sentence ? { ...sentence, name: `${sentence.name}${piece.name}`.slice(0, longestName("")) } : piece;
      found.push(sentence);
    }
  }

  if (nodes[0]) visit(nodes[0], "");
  const nameOfControl = (element: ObservedElement | undefined) => element && controls.has(element.role) && element.name;
  // The label beside a field only repeats what the field is called.
  return found.filter(
    ({ role, name }, index) =>
      role !== "StaticText" || ![found[index - 1], found[index + 1]].some((beside) => nameOfControl(beside) === name),
  );
}

function elementOf(frame: PageFrame, node: Node, byId: ReadonlyMap<string, Node>): ObservedElement {
  const property = (wanted: string): unknown => node.properties?.find((each) => each.name === wanted)?.value.value;
  const canBeWrittenIn = property("editable") !== undefined;
  // Many editors are a plain part of the page that takes the keyboard.
  const isPlainEditor = canBeWrittenIn && property("focusable") === true && textOf(node.role) === "generic";
  const role = isPlainEditor ? "textbox" : textOf(node.role);
  const name = textOf(node.name).replaceAll(/\s+/g, " ").trim().slice(0, longestName(role));
  const isList = role === "combobox" && property("hasPopup") === "menu";
  const editable = isList || dates.has(role) || (canBeWrittenIn && controls.has(role));
  const state = stateOf(property, isList ? textOf(node.value) : undefined);
  return {
    frame,
    backendNodeId: node.backendDOMNodeId ?? 0,
    role,
    name,
    editable,
    ...(state && { state }),
    ...(isList && { options: optionsUnder(node, byId) }),
  };
}

const childrenOf = (node: Node, byId: ReadonlyMap<string, Node>): Node[] =>
  (node.childIds ?? []).flatMap((id) => byId.get(id) ?? []);

function optionsUnder(node: Node, byId: ReadonlyMap<string, Node>): string[] {
  const own = textOf(node.role) === "option" ? [textOf(node.name)] : [];
  return [...own, ...childrenOf(node, byId).flatMap((child) => optionsUnder(child, byId))].slice(0, 50);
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
