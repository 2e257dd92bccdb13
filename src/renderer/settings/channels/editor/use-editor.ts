import { useStore } from "jotai";
import { useEffect, useState } from "react";
import type { ChannelEditor, Store } from "./channel-editor";

/** An editor that lives as long as its view. */
export function useEditor<Editor extends ChannelEditor>(create: (store: Store) => Editor): Editor {
  const store = useStore();
  const [editor] = useState(() => create(store));
  useEffect(() => editor.end, [editor]);
  return editor;
}
