/*
 * Defines how mentions and quotes live in the editor as single nodes, and how they are drawn,
 * numbered, clicked and removed. The nodes carry their chip as an attribute, and the HTML built
 * from it bears the data attributes by which the pointer handlers find a chip again. Changes of
 * content made here are marked NOT_TYPED. Code outside the editor's own events adds or swaps chips
 * through insertChips and exchangeQuote, which work on the current state of the view.
 */
import {
  chipText,
  isSamePassage,
  quoteShortLabel,
  quoteSourceLabel,
  type Chip,
  type Mention,
  type Quote,
} from "@riziro/shared/quotes";
import { Extension, Node, type Extensions } from "@tiptap/core";
import type { DOMOutputSpec, Node as ContentNode } from "@tiptap/pm/model";
import { Plugin, TextSelection } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import type { ChipRules } from "../chip-rules";
import { chipNode, chipOf } from "../markdown/chips";
import { NOT_TYPED, typedMentions } from "./typed-mentions";

/** Chips are never read from HTML: a pasted page cannot make one that shows one file and names another. */
const inlineAtom = { group: "inline", inline: true, atom: true, selectable: false };
/**
 * An attribute that stays in the document model and is not written to the HTML by itself;
 * renderHTML decides what of it shows.
 */
const unseen = { default: null, rendered: false };

/**
 * The handlers in pointing() know the button by data-chip-remove, so the two must change together.
 */
const removal = (label: string, title: string, tabindex: number): DOMOutputSpec => [
  "button",
  { type: "button", "data-chip-remove": "", "aria-label": label, title, tabindex },
  "×",
];

function mentionHtml({ kind, id }: Mention, label: string): DOMOutputSpec {
  const marks = { "data-chip": kind, "data-id": id };
  if (kind === "file") return ["span", { ...marks, class: "mention-chip", title: id }, ["span", `@${label}`]];
  if (kind === "skill")
    return ["span", { ...marks, class: "skill-mention-chip", title: `Skill：${id}` }, ["span", label]];
  if (kind === "mcp")
    return ["span", { ...marks, class: "mcp-mention-chip", title: `MCP 服务器：${id}` }, ["span", label]];
  // What is no file, skill or mcp ends here. Among the mentions this one alone has a remove
  // button, and its tabindex of 0 lets the Tab key reach it; the button of a quote has -1.
  return [
    "span",
    { ...marks, class: "session-mention-chip", title: label },
    ["span", { class: "session-mention-label" }, label],
    removal(`移除会话引用：${label}`, "移除引用（也可点击鼠标中键）", 0),
  ];
}

function quoteHtml(quote: Quote, n: number): DOMOutputSpec {
  const label = `引用 ${n}：${quoteSourceLabel(quote)}，悬停 1 秒查看原文`;
  return [
    "span",
    { "data-chip": "quote", "data-quote-n": n, class: "quote-ref-chip", role: "group", "aria-label": label },
    ["b", String(n)],
    ["span", quoteShortLabel(quote)],
    removal("移除这条引用", "", -1),
  ];
}

/**
 * The rules come as a function and are asked at each drawing of a mention, so the label follows
 * the rules that hold at that moment.
 */
export function chipExtensions(rules: () => ChipRules): Extensions {
  return [
    Node.create({
      ...inlineAtom,
      name: "mention",
      addAttributes: () => ({ chip: unseen }),
      renderHTML({ node }) {
        const { mention } = node.attrs.chip as { mention: Mention };
        return mentionHtml(mention, rules().labelOf(mention));
      },
      renderText: ({ node }) => chipText(chipOf(node)!),
    }),
    Node.create({
      ...inlineAtom,
      name: "quoteRef",
      draggable: true,
      // The editor drags only what it can select.
      selectable: true,
      // A new quote starts as number 1, and renumbering() corrects it in the same update.
      addAttributes: () => ({ chip: unseen, n: { ...unseen, default: 1 } }),
      renderHTML: ({ node }) => quoteHtml((node.attrs.chip as { quote: Quote }).quote, node.attrs.n as number),
      renderText: ({ node }) => chipText(chipOf(node)!),
    }),
    Extension.create({ name: "chips", addProseMirrorPlugins: () => [typedMentions(rules), renumbering(), pointing()] }),
  ];
}

/**
 * Keeps quotes numbered 1, 2, 3 in document order after every change of the document. When the
 * first of three goes, the others still carry 2 and 3 and become 1 and 2. The counter rises only
 * once the type test has passed, so other nodes do not count. Setting an attribute moves nothing,
 * so the places found in the walk stay valid.
 */
const renumbering = () =>
  new Plugin({
    appendTransaction(changes, _, { doc, tr }) {
      if (!changes.some(({ docChanged }) => docChanged)) return null;
      let n = 0;
      doc.descendants((node, place) => {
        if (node.type.name === "quoteRef" && node.attrs.n !== ++n) tr.setNodeAttribute(place, "n", n);
      });
      // What was dropped is selected, and the next key would take its place.
      const isDrop = n > 0 && changes.some((change) => change.getMeta("uiEvent") === "drop");
      if (isDrop) tr.setSelection(TextSelection.between(tr.selection.$to, tr.selection.$to));
      return tr.docChanged || isDrop ? tr.setMeta(NOT_TYPED, true) : null;
    },
  });

function pointing(): Plugin {
  // The target of an event can be a text node, which has no closest method; the optional call then
  // gives undefined.
  const within = ({ target }: Event, selector: string) => (target as Element).closest?.(selector);
  const onButton = (event: Event) => within(event, "[data-chip-remove]");
  const byMiddleButton = (event: MouseEvent) => event.button === 1 && within(event, "[data-chip=session]");
  // Stops the browser's own action, and the true tells ProseMirror that the event is dealt with.
  function consume(event: Event): true {
    event.preventDefault();
    return true;
  }
  // A chip is one atom of size 1, so deleting from its place to the next takes exactly the chip.
  // In a view that is not editable nothing is deleted, but the event is still used up.
  function remove(view: EditorView, event: Event): true {
    const place = view.posAtDOM(within(event, "[data-chip]")!, 0);
    const node = view.state.doc.nodeAt(place);
    if (view.editable && node && chipOf(node))
      view.dispatch(view.state.tr.delete(place, place + 1).setMeta(NOT_TYPED, true));
    view.focus();
    return consume(event);
  }
  return new Plugin({
    props: {
      // A click puts the caret on the nearer side: a selected chip would go with the next key.
      handleClickOn(view, _, node, place, { clientX }) {
        if (!chipOf(node)) return false;
        const { left, right } = (view.nodeDOM(place) as Element).getBoundingClientRect();
        const { tr, doc } = view.state;
        // For a chip at place 5 drawn from 100 to 140 pixels, a click at 130 lies past the middle
        // at 120 and gives 6, behind the chip; a click at 110 gives 5, before it.
        view.dispatch(tr.setSelection(TextSelection.create(doc, place + Number(clientX > (left + right) / 2))));
        return true;
      },
      handleDOMEvents: {
        // The caret stays where it is.
        mousedown: (_, event) => Boolean(onButton(event) || byMiddleButton(event)) && consume(event),
        // Or Linux would paste its selection.
        mouseup: (view, event) => Boolean(byMiddleButton(event)) && remove(view, event),
        click: (view, event) => Boolean(onButton(event)) && remove(view, event),
        keydown: (view, event) => Boolean(onButton(event)) && ["Enter", " "].includes(event.key) && remove(view, event),
      },
    },
  });
}

/**
 * Gives the first place where the passage is quoted, or undefined.
 */
function placeOfQuote(doc: ContentNode, quote: Quote): number | undefined {
  let found: number | undefined;
  doc.descendants((node, place) => {
    const chip = chipOf(node);
    if (chip && "quote" in chip && isSamePassage(quote, chip.quote)) found ??= place;
  });
  return found;
}

/** At the caret. A passage that is quoted already is not quoted again. */
export function insertChips(view: EditorView, chips: readonly Chip[]): void {
  const { tr, schema } = view.state;
  for (const chip of chips) {
    // The search runs on the transaction's document, so a passage that comes twice in the same
    // list is also caught. Mentions may repeat.
    if ("quote" in chip && placeOfQuote(tr.doc, chip.quote) !== undefined) continue;
    // A code block holds only text, so there the chip is written out as its text. Elsewhere the
    // false keeps the chip from taking on the marks around it.
    if (tr.selection.$from.parent.type.spec.code) tr.insertText(`${chipText(chip)} `);
    else tr.replaceSelectionWith(chipNode(chip, schema), false).insertText(" ");
  }
  view.dispatch(tr.setMeta(NOT_TYPED, true).scrollIntoView());
}

/** Takes one passage out, with the blank that came with it, and puts another in at the caret. Selected words stay. */
export function exchangeQuote(view: EditorView, before: Quote | undefined, after: Quote | undefined): void {
  const { tr } = view.state;
  const place = before && placeOfQuote(tr.doc, before);
  if (place !== undefined) {
    // With the chip at 7 and a blank at 8, the range 7 to 9 goes; without the blank only 7 to 8.
    const hasBlank = tr.doc.resolve(place + 1).nodeAfter?.text?.startsWith(" ");
    tr.delete(place, place + (hasBlank ? 2 : 1));
  }
  // insertChips replaces what is selected, so the selection first shrinks to its end.
  if (after) tr.setSelection(TextSelection.between(tr.selection.$to, tr.selection.$to));
  // This must be dispatched before insertChips, which starts its own transaction from the state of
  // the view.
  view.dispatch(tr.setMeta(NOT_TYPED, true));
  if (after) insertChips(view, [{ quote: after }]);
}
