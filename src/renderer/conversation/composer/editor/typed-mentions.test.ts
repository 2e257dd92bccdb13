import { getSchema } from "@tiptap/core";
import { EditorState } from "@tiptap/pm/state";
import { EditorView } from "@tiptap/pm/view";
import { expect, test } from "vitest";
import type { TypedMention } from "../chip-rules";
import { chipOf } from "../markdown/chips";
import { chipExtensions } from "./chips";
import { richText } from "./extensions";
import { typedMentions } from "./typed-mentions";

test("an answer finds its question where that stands when an earlier one has become a chip", () => {
  const asked: TypedMention[] = [];
  const rules = {
    labelOf: () => "",
    onTyped: (typed?: TypedMention) => void (typed && asked.push(typed)),
    onKey: () => false,
  };
  const schema = getSchema([...richText.extensions, ...chipExtensions(() => rules)]);
  const view = new EditorView(null, { state: EditorState.create({ schema, plugins: [typedMentions(() => rules)] }) });
  const type = (text: string) => view.dispatch(view.state.tr.insertText(text));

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
  view.destroy();
});
