import { Extension, InputRule, markInputRule } from "@tiptap/core";

/** What Markdown's signs do while they are typed, beyond the editor's own rules. */
export const typedMarkdown = Extension.create({
  name: "typedMarkdown",
  // Before the rules that would begin another list inside of an item.
  priority: 200,
  addInputRules() {
    const { bold, strike, code } = this.editor.schema.marks;
    return [
      nextItem,
      // Also between Chinese letters, where no blank stands before the signs. Only those that are written back as they were
      // typed, and none behind a backtick that is still open.
      markInputRule({ type: bold!, find: /(?<![\w*])\*\*(?<!`.*)([^\s*](?:[^*\n]*[^\s*])?)\*\*$/ }),
      markInputRule({ type: strike!, find: /(?<![\w~])~~(?<!`.*)([^\s~](?:[^~\n]*[^\s~])?)~~$/ }),
      markInputRule({ type: code!, find: /(?<!`)`([^\s`](?:[^`\n]*[^\s`])?)`$/ }),
    ];
  },
});

/** A list goes on by itself. Whoever writes the mark of its next item all the same, as one does on paper, means that item. */
const nextItem = new InputRule({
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
});
