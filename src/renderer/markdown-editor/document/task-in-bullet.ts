import { Extension, InputRule } from "@tiptap/core";
import { TextSelection } from "@tiptap/pm/state";

/** "- [ ] " is written from left to right, so the box arrives in a bullet. That becomes a task, and none inside of one. */
export const taskInBullet = Extension.create({
  name: "taskInBullet",
  // Before the rule that would put a list of tasks into the bullet.
  priority: 200,
  addInputRules: () => [
    new InputRule({
      find: /^\[([ x]?)\]\s$/,
      handler({ state, range, match }) {
        const { tr, schema } = state;
        const { bulletList, listItem, taskList, taskItem } = schema.nodes;
        const $from = state.doc.resolve(range.from);
        if ($from.depth < 3 || $from.node(-1).type !== listItem || $from.index(-1) > 0) return null;
        if ($from.parent.type.name !== "paragraph") return null;
        const list = $from.node(-2);
        if (list.type !== bulletList) return null;
        tr.delete(range.from, range.to);
        const place = $from.index(-2);
        const items = tr.doc.resolve(range.from).node(-2).children;
        const task = taskItem!.create({ checked: match[1] === "x" }, items[place]!.content);
        const lists = [
          ...(place > 0 ? [bulletList.create(list.attrs, items.slice(0, place))] : []),
          taskList!.create(null, task),
          ...(place < items.length - 1 ? [bulletList.create(list.attrs, items.slice(place + 1))] : []),
        ];
        const start = $from.before(-2);
        tr.replaceWith(start, start + tr.doc.nodeAt(start)!.nodeSize, lists);
        // Into the task's paragraph, behind the list that now stands before it.
        const before = place > 0 ? lists[0]!.nodeSize : 0;
        tr.setSelection(TextSelection.create(tr.doc, start + before + 3));
      },
    }),
  ],
});
