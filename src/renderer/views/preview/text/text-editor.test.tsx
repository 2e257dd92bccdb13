import { undo } from "@codemirror/commands";
import { EditorView } from "@codemirror/view";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { TextEditor } from "./text-editor";

test("undo takes back what the person has typed, and not what an agent has written since", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // It would measure lines that nobody draws here.
  vi.spyOn(window, "requestAnimationFrame").mockReturnValue(0);
  const root = createRoot(document.body);
  const show = (text: string) =>
    act(async () => root.render(<TextEditor name="a.txt" text={text} isReadOnly={false} />));
  await show("第一行\n");
  const editor = EditorView.findFromDOM(document.body)!;
  act(() => editor.dispatch({ changes: { from: 3, insert: "，我写的" }, userEvent: "input.type" }));
  await show("第一行，我写的\nAgent 写的\n");
  act(() => void undo(editor));
  expect(editor.state.doc.toString()).toBe("第一行\nAgent 写的\n");
});
