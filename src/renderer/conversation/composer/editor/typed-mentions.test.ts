/*
 * Drives the `typedMentions` plugin through a real view and answers its questions late, as a slow
 * user would. `mount` collects the questions in `asked`; the tests then dispatch changes and call
 * `choose` on what was collected. The input rules and keymaps of the rich setup are not running,
 * as only its schema is used.
 */
import { getSchema } from "@tiptap/core";
import { EditorState } from "@tiptap/pm/state";
import { EditorView } from "@tiptap/pm/view";
import { expect, onTestFinished, test } from "vitest";
import type { TypedMention } from "../chip-rules";
import { chipOf } from "../markdown/chips";
import { chipExtensions } from "./chips";
import { richText } from "./extensions";
import { NOT_TYPED, takeAsTyped, typedMentions } from "./typed-mentions";

/**
 * The call without a question, which closes a list, is not recorded, so `asked` holds questions
 * alone.
 */
function mount() {
  const asked: TypedMention[] = [];
  const rules = {
    labelOf: () => "",
    onTyped: (typed?: TypedMention) => void (typed && asked.push(typed)),
    onKey: () => false,
  };
  const schema = getSchema([...richText.extensions, ...chipExtensions(() => rules)]);
  const view = new EditorView(null, { state: EditorState.create({ schema, plugins: [typedMentions(() => rules)] }) });
  onTestFinished(() => view.destroy());
  return { asked, view };
}

test("an answer finds its question where that stands when an earlier one has become a chip", () => {
  const { asked, view } = mount();
  const type = (text: string) => view.dispatch(view.state.tr.insertText(text));

  // The file's question spans places 2 to 7 and the session's sign stands at 9. Answering the file
  // first swaps five places for a chip and a blank, so the session's answer lands correctly only
  // if 9 is mapped through that change.
  type("看@__in");
  type("和 &周报");
  const [file, session] = asked;
  file!.choose("src/__init__.py");
  session!.choose("s1");
  const chips = view.state.doc.firstChild!.children.flatMap((node) => chipOf(node) ?? []);
  expect(chips).toEqual([
    { mention: { kind: "file", id: "src/__init__.py" } },
    { mention: { kind: "session", id: "s1" } },
  ]);
});

test("a draft asks for nothing, unless it was typed while the editor was loading", () => {
  const { asked, view } = mount();
  // The marked change leaves no place remembered, though a trigger stands before the caret.
  // `takeAsTyped` then sets that place without touching the text.
  view.dispatch(view.state.tr.insertText("/go").setMeta(NOT_TYPED, true));
  expect(asked).toEqual([]);
  takeAsTyped(view);
  expect(asked).toMatchObject([{ query: "go" }]);
});
