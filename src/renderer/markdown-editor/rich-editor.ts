import { Editor, Extension, type Node as NodeExtension } from "@tiptap/core";
import type { FileAccess } from "@riziro/shared/messages";
import type { Node } from "@tiptap/pm/model";
import { Selection } from "@tiptap/pm/state";
import { documentExtensions } from "./document/schema";
import { readDocument } from "./document/read-document";
import { sources } from "./document/source";
import { createDocumentWriter } from "./document/write-document";
import { pasteText } from "./paste-text";
import { codeBlockView } from "./nodes/code-block-view";
import { codeColours } from "./nodes/code-colours";
import { mediaView } from "./nodes/media-view";
import { createEditorViews, type EditorViews } from "./editor-views";

export interface RichEditorSetting {
  element: HTMLElement;
  label: string;
  placeholder: string;
  isEditable: boolean;
  fileAccess(): FileAccess | undefined;
  onChange(markdown: string): void;
  /** Whether anybody took the key. */
  onSave(): boolean;
  onCancel(): boolean;
  onLink(): void;
  onFiles(editor: Editor, files: File[], position: number | undefined): void;
}

export interface RichEditor {
  editor: Editor;
  views: EditorViews;
  /** Shows another text, if it is another one. Nobody is told of a change. */
  show(markdown: string): void;
}

/** An editor that holds Markdown. */
export function createRichEditor(setting: RichEditorSetting): RichEditor {
  const views = createEditorViews();
  const withViews: Record<string, () => ReturnType<typeof mediaView>> = {
    codeBlock: () => codeBlockView(views),
    markdownImage: () => mediaView(views, setting.fileAccess),
    markdownVideo: () => mediaView(views, setting.fileAccess),
  };
  const keys = Extension.create({
    name: "editorKeys",
    priority: 1_000,
    addKeyboardShortcuts: () => ({
      "Mod-Enter": setting.onSave,
      Escape: setting.onCancel,
      "Mod-k": () => (setting.onLink(), true),
      "Mod-Shift-x": ({ editor }) => editor.commands.toggleStrike(),
    }),
    addProseMirrorPlugins: () => [codeColours()],
  });
  const editor = new Editor({
    element: setting.element,
    injectCSS: false,
    editable: setting.isEditable,
    extensions: [
      ...documentExtensions.map((extension) => {
        const view = "name" in extension && withViews[extension.name];
        return view ? (extension as NodeExtension).extend({ addNodeView: view }) : extension;
      }),
      keys,
    ],
    editorProps: {
      attributes: {
        role: "textbox",
        "aria-multiline": "true",
        "aria-label": setting.label,
        "aria-placeholder": setting.placeholder,
        spellcheck: "false",
        "data-riziro-navigation-home": "",
        class: "riziro-reading",
      },
      scrollMargin: 24,
      handlePaste(view, event) {
        const { clipboardData: clipboard } = event;
        if (!clipboard) return false;
        const text = clipboard.getData("text/plain");
        if (text) pasteText(view, text);
        else if (clipboard.files.length > 0) setting.onFiles(editor, [...clipboard.files], undefined);
        return text !== "" || clipboard.files.length > 0;
      },
      handleDrop(view, event, _, isMove) {
        const files = [...(event.dataTransfer?.files ?? [])];
        if (isMove || files.length === 0) return false;
        setting.onFiles(editor, files, view.posAtCoords({ left: event.clientX, top: event.clientY })?.pos);
        return true;
      },
    },
    onUpdate: ({ editor }) => {
      const text = writer.write(editor.state.doc);
      if (text === shown) return;
      shown = text;
      setting.onChange(text);
    },
  });
  const writer = createDocumentWriter(editor.schema);
  let shown = "";

  function show(markdown: string): void {
    if (markdown === shown) return;
    const isFirst = shown === "";
    const { blocks, ...around } = readDocument(markdown, editor.schema);
    const { doc, tr } = editor.state;
    const [start, end] = sameEnds(doc.children, blocks);
    const sizeOf = (nodes: readonly Node[]) => nodes.reduce((size, node) => size + node.nodeSize, 0);
    const from = sizeOf(doc.children.slice(0, start));
    tr.replaceWith(
      from,
      doc.content.size - sizeOf(end ? doc.children.slice(-end) : []),
      blocks.slice(start, blocks.length - end),
    );
    if (isFirst) tr.setSelection(Selection.atStart(tr.doc));
    shown = markdown;
    editor.view.dispatch(
      tr.setMeta("addToHistory", false).setMeta("preventUpdate", true).setMeta("preventAutolink", true),
    );
    writer.begin(editor.state.doc.children, around);
  }
  return { editor, views, show };
}

/** How many blocks at either end say the same. They stay, with the caret in them, and are from now on written as new ones. */
function sameEnds(old: readonly Node[], blocks: readonly Node[]): [start: number, end: number] {
  const keep = (one: Node | undefined, other: Node | undefined) => {
    if (!one || !other || !one.eq(other)) return false;
    const source = sources.get(other);
    if (source) sources.set(one, source);
    return true;
  };
  const most = Math.min(old.length, blocks.length);
  let start = 0;
  while (start < most && keep(old[start], blocks[start])) start++;
  let end = 0;
  while (end < most - start && keep(old[old.length - 1 - end], blocks[blocks.length - 1 - end])) end++;
  return [start, end];
}
