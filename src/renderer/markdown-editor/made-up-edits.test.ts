/*
 * Puts an editor through random edits and checks after each one that the Markdown it told reads
 * back as what it shows. A session picks a text, makes eight edits at random places and destroys
 * its editor. onChange keeps the newest text in told, which is read with the editor's own schema
 * and compared in form and in list numbers. All chance comes from the seed, so MADE_UP_EDITS=1
 * with a failed seed as MADE_UP_FROM repeats that session alone.
 */
import type { Editor } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { TextSelection } from "@tiptap/pm/state";
import { expect, test } from "vitest";
import { readDocument } from "./document/read-document";
import { haveSameForm } from "./document/same-form";
import { pasteText } from "./paste-text";
import { createRichEditor } from "./rich-editor";

/** More of them, or others: MADE_UP_EDITS=2000 MADE_UP_FROM=7 npm test -- unit src/renderer/markdown-editor */
const sessions = Number(process.env.MADE_UP_EDITS ?? 60);
const first = Number(process.env.MADE_UP_FROM ?? 1);

const texts = [
  "- 甲\n  - **乙**\n\n    续\n- 丙",
  "- [ ] 买菜\n- [x] ~~旧的~~新的\n\n1. 一\n2. 二",
  "3. 甲\n7. **乙**\n\n   续\n12. 丙\n13. 丁",
  "甲\n乙\n\n```js\na\n\n  b\n```\n\n> 引\n>\n> - 列",
  "| 名 | 值 |\n| - | - |\n| a | `b` |\n\n---\n\n# 题",
];
/**
 * The handlers are asked directly, until one takes the key. If none does, nothing happens, since
 * no browser stands behind with an action of its own.
 */
const press =
  (key: string, shiftKey = false) =>
  ({ view }: Editor) =>
    void view.someProp("handleKeyDown", (handle) => handle(view, new KeyboardEvent("keydown", { key, shiftKey })));
const type =
  (text: string) =>
  ({ view }: Editor) => {
    for (const letter of text) {
      // Read anew for each letter, because the letter before moved the caret or set off a rule
      // that rebuilt the block.
      const { from, to } = view.state.selection;
      const insert = () => view.state.tr.insertText(letter, from, to);
      if (!view.someProp("handleTextInput", (handle) => handle(view, from, to, letter, insert)))
        view.dispatch(insert());
    }
  };
/**
 * Chosen by index, and a failure names that index. A new entry changes what a seed does. Enter
 * stands here three times so that it is drawn more often.
 */
const edits: ((editor: Editor) => unknown)[] = [
  ...["Enter", "Enter", "Enter", "Tab", "Backspace", "Delete"].map((key) => press(key)),
  press("Tab", true),
  press("Enter", true),
  ...["字", "word ", "- ", "1. ", "[ ] ", "# ", "> ", "``` ", "---", "*"].map(type),
  ({ view }) => pasteText(view, "- 甲\n\n  b"),
  ({ commands }) => commands.toggleBold(),
  ({ commands }) => commands.toggleStrike(),
  ({ commands }) => commands.toggleCode(),
  ({ commands }) => commands.toggleTaskList(),
  ({ commands }) => commands.toggleBulletList(),
  ({ commands }) => commands.toggleOrderedList(),
  ({ commands }) => commands.toggleBlockquote(),
  ({ commands }) => commands.toggleCodeBlock(),
  ({ commands }) => commands.setHorizontalRule(),
  ({ commands }) => commands.insertTable({ rows: 2, cols: 2 }),
  ({ commands }) => commands.addRowBefore(),
  ({ commands }) => commands.deleteRow(),
  ({ commands }) => commands.undo(),
];

/** As people see them in front of the items of lists. */
function numbersIn(doc: Node): number[] {
  const numbers: number[] = [];
  doc.descendants((list) => {
    if (list.type.name !== "orderedList") return;
    // One below the start, so that the first item without a value gets the start itself. With
    // start 3 and the values null, 7, null the numbers are 3, 7, 8.
    let number = (list.attrs.start as number) - 1;
    for (const { attrs } of list.children) numbers.push((number = (attrs.value as number | null) ?? number + 1));
  });
  return numbers;
}

function randomFrom(seed: number): (below: number) => number {
  let state = seed * 7_919 + 1;
  return (below) => {
    // The product stays below 2 to the 47th, so it is exact as a number. Seed 1 begins at 7920,
    // gives 382306320, and with five texts picks index 0.
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
}

test("whatever is done to a text, it reads as it looked", () => {
  const nothing = () => false;
  for (let seed = first; seed < first + sessions; seed++) {
    const random = randomFrom(seed);
    let told = texts[random(texts.length)]!;
    const rich = createRichEditor({
      element: document.createElement("div"),
      label: "",
      placeholder: "",
      isEditable: true,
      fileAccess: () => undefined,
      onChange: (text) => (told = text),
      onWritingFailure(error) {
        throw error;
      },
      onSave: nothing,
      onCancel: nothing,
      onLink: nothing,
      onFiles: nothing,
    });
    const { editor } = rich;
    rich.show(told);
    const done: string[] = [told];
    for (let count = 0; count < 8; count++) {
      const { doc, tr } = editor.state;
      const [from, to] = [random(doc.content.size + 1), random(doc.content.size + 1)];
      // Two times in three a caret, otherwise a range, which may run backwards.
      const end = random(3) > 0 ? from : to;
      editor.view.dispatch(tr.setSelection(TextSelection.between(doc.resolve(from), doc.resolve(end))));
      const edit = random(edits.length);
      edits[edit]!(editor);
      done.push(`${from}-${end}: ${edit}`, told);
      const read = readDocument(told, editor.schema).blocks;
      const again = editor.schema.node("doc", null, [editor.schema.node("paragraph"), ...read]);
      // The last two edits, with the text before, between and after them.
      const message = `${seed}: ${JSON.stringify(done.slice(-5))}`;
      expect(haveSameForm(editor.state.doc, again), message).toBe(true);
      expect(numbersIn(again), message).toEqual(numbersIn(editor.state.doc));
    }
    editor.destroy();
  }
});
