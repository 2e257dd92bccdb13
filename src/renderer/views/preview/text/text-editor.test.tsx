/*
 * Mounts the real editor and plays both sides that change its text: the person, through dispatched
 * input, and the file, through new props. What undo then leaves in the document shows whether a
 * change was taken as the person's own or as foreign.
 */
import { undo } from "@codemirror/commands";
import { EditorView } from "@codemirror/view";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { toast } from "../../../lib/toast";
import { TextEditor } from "./text-editor";

const file = "第一行\n第二行\n";

async function open({ isReadOnly = false } = {}) {
  // React expects this flag where `act` is used, and warns without it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // It would measure lines that nobody draws here.
  vi.spyOn(window, "requestAnimationFrame").mockReturnValue(0);
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  const show = (text: string, basedOn: string) =>
    act(async () => root.render(<TextEditor name="a.txt" text={text} basedOn={basedOn} isReadOnly={isReadOnly} />));
  await show(file, file);
  const editor = EditorView.findFromDOM(place)!;
  const read = () => editor.state.doc.toString();
  return {
    type: () => editor.contentDOM.dispatchEvent(new InputEvent("beforeinput", { inputType: "insertText", data: "我" })),
    // The base stays the same, so the editor takes this as the person's own change, which undo can
    // reverse.
    giveUp: () => show(file, file),
    // Text and base change together, which marks the change as foreign and keeps it out of the
    // undo history.
    agentWrites: (text: string) => show(text, text),
    async write(from: number, to: number, insert: string) {
      // The user event makes the editor's listener count this as typing. The text then comes back
      // as a prop over the old base, as a draft would.
      act(() => editor.dispatch({ changes: { from, to, insert }, userEvent: "input.type" }));
      await show(read(), file);
    },
    undone() {
      act(() => void undo(editor));
      return read();
    },
  };
}

test("undo takes back what the person has typed, and not what an agent has written since", async () => {
  const { write, agentWrites, undone } = await open();
  await write(3, 3, "，我写的");
  // The typed words stand at 3 to 7 and the new line goes in at 8, so they don't touch and the
  // history is kept.
  await agentWrites("第一行，我写的\nAgent 写的\n第二行\n");
  expect(undone()).toBe("第一行\nAgent 写的\n第二行\n");
});

test("undo brings back what the person has given up", async () => {
  const { write, giveUp, undone } = await open();
  await write(3, 3, "，我写的");
  await giveUp();
  expect([undone(), undone()]).toEqual(["第一行，我写的\n第二行\n", file]);
});

test("undo puts no piece of the person's words into a line that an agent has written anew", async () => {
  const { write, agentWrites, undone } = await open();
  // Takes out "第二" and leaves "行" in the second line. The agent then replaces that line, so the
  // history begins anew and undo finds nothing.
  await write(4, 6, "");
  await agentWrites("第一行\nAgent 写的\n");
  expect(undone()).toBe("第一行\nAgent 写的\n");
});

test("whoever types in a text that can only be read hears so", async () => {
  const tell = vi.spyOn(toast, "info");
  (await open()).type();
  expect(tell).not.toHaveBeenCalled();
  (await open({ isReadOnly: true })).type();
  expect(tell).toHaveBeenCalledWith("这个文件在这里只能查看，不能修改", expect.anything());
});
