import { Extension, InputRule } from "@tiptap/core";

/** A list goes on by itself. Whoever writes the mark of its next item all the same, as one does on paper, means that item. */
export const typedItemMarks = Extension.create({
  name: "typedItemMarks",
  // Before the rules that would begin another list inside of the item.
  priority: 200,
  addInputRules: () => [
    new InputRule({
      find: /^([-+*]|\d+[.)])\s$/,
      handler({ state, range, match }) {
        const mark = match[1]!;
        const $from = state.doc.resolve(range.from);
        if ($from.depth < 3 || $from.parent.textContent.trimEnd() !== mark) return null;
        const isNextItem = $from.node(-1).type.name === "listItem" && $from.index(-1) === 0 && $from.index(-2) > 0;
        const list = /\d/.test(mark) ? "orderedList" : "bulletList";
        if (!isNextItem || $from.node(-2).type.name !== list) return null;
        state.tr.delete(range.from, range.to);
      },
    }),
  ],
});
