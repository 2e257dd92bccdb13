import { Plugin, PluginKey, type EditorState } from "@tiptap/pm/state";
import { Decoration, DecorationSet, type EditorView } from "@tiptap/pm/view";
import type { ColouredGroup } from "../../timeline/code/highlighter";

interface ShownColours {
  /** Where the text of the block begins and ends. */
  from: number;
  to: number;
  decorations: Decoration[];
}

const key = new PluginKey<DecorationSet>("codeColours");

/** Holds the colours of code. They move along while someone types, and are found anew after a pause. */
export const codeColours = () =>
  new Plugin<DecorationSet>({
    key,
    state: {
      init: () => DecorationSet.empty,
      apply(change, before) {
        const held = before.map(change.mapping, change.doc);
        const shown = change.getMeta(key) as ShownColours | undefined;
        return shown ? held.remove(held.find(shown.from, shown.to)).add(change.doc, shown.decorations) : held;
      },
    },
    props: { decorations: (state: EditorState) => key.getState(state) },
  });

/** The groups may be of a text that has changed since; then the next ones are under way. */
export function showColours(view: EditorView, position: number, groups: readonly ColouredGroup[]): void {
  const block = view.state.doc.nodeAt(position);
  if (!block?.type.spec.code || !block.textContent.startsWith(groups.map(({ text }) => text).join("\n"))) return;
  const decorations: Decoration[] = [];
  const from = position + 1;
  let start = from;
  for (const { text, runs } of groups) {
    let at = start;
    for (const { text, color } of runs) {
      if (color) decorations.push(Decoration.inline(at, at + text.length, { style: `color: ${color}` }));
      at += text.length;
    }
    start += text.length + 1;
  }
  const shown: ShownColours = { from, to: position + block.nodeSize - 1, decorations };
  view.dispatch(view.state.tr.setMeta(key, shown).setMeta("addToHistory", false));
}
