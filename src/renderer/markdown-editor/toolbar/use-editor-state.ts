import type { Editor } from "@tiptap/core";
import { useSyncExternalStore } from "react";

/** Something about the editor, anew after each of its changes. What is chosen must be a plain value. */
export function useEditorState<Value extends string | number | boolean | Element | null>(
  editor: Editor,
  choose: (editor: Editor) => Value,
): Value {
  return useSyncExternalStore(
    (changed) => {
      editor.on("transaction", changed);
      return () => void editor.off("transaction", changed);
    },
    () => choose(editor),
  );
}
