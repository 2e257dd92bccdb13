import { Editor, Extension, type Node as NodeExtension, type NodeViewRenderer } from "@tiptap/core";
import { diffArrays } from "diff";
import type { FileAccess } from "@riziro/shared/messages";
import { DOMSerializer, type Node, type Slice } from "@tiptap/pm/model";
import { Plugin, Selection, type Transaction } from "@tiptap/pm/state";
import { withLineEndsOf, withPlainLineEnds } from "../lib/line-ends";
import { partMergedCells } from "../lib/part-merged-cells";
import { drawnText, type DrawnLine, type ScrolledText } from "../lib/reading-place";
import { typeFirstLetter } from "../lib/type-first-letter";
import { typedMarkdown } from "../lib/typed-markdown";
import { copySelection, linesOf } from "../timeline/copying/copied-selection";
import { OWN_COPY_TYPE } from "../timeline/copying/formatted-copy";
import { documentExtensions } from "./document/schema";
import { findChange } from "./document/find-change";
import { definitionsIn, readDocument, readInSlices, type ReadSlice } from "./document/read-document";
import { sayable } from "./document/sayable";
import { sources } from "./document/source";
import { taskInBullet } from "./document/task-in-bullet";
import { createDocumentWriter, type Piece } from "./document/write-document";
import { markFormulas } from "./document/written-formulas";
import { pasteText } from "./paste-text";
import { codeBlockView } from "./nodes/code-block-view";
import { codeColours } from "./nodes/code-colours";
import { linkView } from "./nodes/link-view";
import { mediaView } from "./nodes/media-view";
import { namedFiles } from "./nodes/named-files";
import { verbatimBlockView, verbatimView } from "./nodes/verbatim-view";
import { createEditorViews, type EditorViews } from "./editor-views";

interface RichEditorSetting {
  element: HTMLElement;
  label: string;
  placeholder: string;
  isEditable: boolean;
  fileAccess(): FileAccess | undefined;
  onChange(markdown: string): void;
  /** A part of the text could not be written in its form. */
  onWritingFailure(error: unknown): void;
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
  /** Sets the formulas that have been written since. */
  drawFormulas(): void;
  /** The text as it stands in `scroller`. */
  drawnIn(scroller: HTMLElement): ScrolledText;
}

/** An editor that holds Markdown. */
export function createRichEditor(setting: RichEditorSetting): RichEditor {
  const views = createEditorViews();
  const { fileAccess } = setting;
  const nodeViews: Record<string, NodeViewRenderer> = {
    codeBlock: codeBlockView(views),
    markdownImage: mediaView(views, fileAccess),
    markdownVideo: mediaView(views, fileAccess),
    verbatimBlock: verbatimBlockView(views, fileAccess),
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
    addProseMirrorPlugins: () => [
      codeColours(),
      namedFiles(),
      // Marks that come with the kit get their views here.
      new Plugin({
        props: { markViews: { link: linkView, verbatim: verbatimView(views, fileAccess) } },
      }),
    ],
  });
  const editor = new Editor({
    element: setting.element,
    injectCSS: false,
    // What is pasted stays text.
    enablePasteRules: false,
    editable: setting.isEditable,
    extensions: [
      ...documentExtensions.map((extension) => {
        const view = nodeViews[extension.name];
        return view ? (extension as NodeExtension).extend({ addNodeView: () => view }) : extension;
      }),
      keys,
      sayable,
      taskInBullet,
      typedMarkdown,
    ],
    editorProps: {
      attributes: {
        role: "textbox",
        "aria-multiline": "true",
        "aria-label": setting.label,
        "aria-placeholder": setting.placeholder,
        spellcheck: "false",
        "data-riziro-navigation-home": "",
        "data-own-keys": "b k",
        class: "riziro-reading riziro-document",
      },
      scrollMargin: 24,
      clipboardTextSerializer: textWithTables,
      // The editor knows only of what is selected for writing.
      handleDOMEvents: { copy: (view, event) => !view.editable && (copySelection(event), event.defaultPrevented) },
      handleTextInput: typeFirstLetter,
      transformPastedHTML(html) {
        const { body } = new DOMParser().parseFromString(html, "text/html");
        partMergedCells(body);
        return body.innerHTML;
      },
      handlePaste(view, event) {
        const { clipboardData: clipboard } = event;
        // What our own pages have copied comes with its form, and the editor knows how to read that.
        if (
          !clipboard ||
          (clipboard.types.includes(OWN_COPY_TYPE) && !view.state.selection.$from.parent.type.spec.code)
        )
          return false;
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
    onUpdate: () => {
      const text = write();
      if (text === shown) return;
      shown = text;
      reported.push(text);
      told = { text: hasReturns ? withLineEndsOf(given, text) : text, markdown: text };
      setting.onChange(told.text);
    },
  });
  const writer = createDocumentWriter(editor.schema, (error) => setting.onWritingFailure(error));
  /** What the owner has given last, and the same with the line ends of the editor. */
  let given = "";
  let hasReturns = false;
  let shown = "";
  /**
   * What the owner was told last comes back with every key, and a text with pictures in it is too long to be gone
   * through each time.
   */
  let told = { text: "", markdown: "" };
  /** What the owner has been told and not yet given back: while someone types, its value lags behind. */
  let reported: string[] = [];
  /** What stands behind the blocks that have been read: blank lines, or the rest of a long text. */
  let rest = "";
  let pause: number | undefined;
  let isReading = false;

  const joinedPieces = (pieces: readonly Piece[]) => pieces.reduce((text, piece) => text + piece.text, "");
  const write = () => {
    const text = joinedPieces(writer.write(editor.state.doc));
    return text || rest.trim() ? text + rest : "";
  };
  const dispatch = (change: Transaction) =>
    editor.view.dispatch(
      change.setMeta("addToHistory", false).setMeta("preventUpdate", true).setMeta("preventAutolink", true),
    );

  function show(text: string): void {
    given = text;
    if (text !== told.text) {
      hasReturns = text.includes("\r");
      told = { text, markdown: withPlainLineEnds(text) };
    }
    const { markdown } = told;
    const known = reported.indexOf(markdown);
    if (known >= 0) reported = reported.slice(known + 1);
    if (known >= 0 || markdown === shown) return;
    reported = [];
    clearTimeout(pause);
    if (shown && !isReading) follow(markdown);
    else readFromStart(markdown);
    shown = markdown;
  }

  /** What fits the window is there at once, and the rest of a long text follows in turns that nobody feels. */
  function readFromStart(markdown: string): void {
    const slices = readInSlices(markdown, editor.schema);
    const definitions = definitionsIn(markdown);
    function readOn(): void {
      const slice = slices.next().value as ReadSlice | undefined;
      isReading = slice !== undefined;
      if (!slice) return;
      const { doc, tr } = editor.state;
      // The last one is only room to write in.
      const hasRoom = doc.lastChild!.type.name === "paragraph" && doc.lastChild!.childCount === 0;
      const at = doc.content.size - (hasRoom && !sources.has(doc.lastChild!) ? doc.lastChild!.nodeSize : 0);
      const isFirst = doc.childCount === 1 && at === 0;
      tr.replaceWith(at, isFirst ? doc.content.size : at, slice.blocks);
      if (isFirst) tr.setSelection(Selection.atStart(tr.doc));
      dispatch(tr);
      rest = markdown.slice(slice.end);
      writer.begin(editor.state.doc.children, definitions);
      pause = window.setTimeout(readOn);
    }
    rest = markdown;
    if (editor.state.doc.content.size > 2) {
      dispatch(editor.state.tr.replaceWith(0, editor.state.doc.content.size, editor.schema.node("paragraph")));
    }
    readOn();
  }

  /** Replaces only what differs, so that caret and undo stay where they are. */
  function follow(markdown: string): void {
    const { doc, schema, tr } = editor.state;
    const pieces = writer.write(doc);
    const definitions = definitionsIn(markdown);
    let change = findChange(definitions === definitionsIn(shown) ? pieces : [], rest, markdown);
    let read = readDocument(markdown.slice(change.from, change.to), schema);
    const lastRead = pieces.at(-1 - change.blocksAfter)?.block;
    if (change.blocksAfter > 0 && !(lastRead && read.blocks.at(-1)?.eq(lastRead))) {
      // A fence that opens here reaches further.
      change = { ...change, blocksAfter: 0, to: markdown.length };
      read = readDocument(markdown.slice(change.from), schema);
    }
    const { blocksBefore, blocksAfter } = change;
    const [first] = read.blocks;
    if (first && blocksBefore > 0) {
      sources.set(first, { ...sources.get(first)!, after: doc.child(blocksBefore - 1).type.name });
    }
    const old = doc.children.slice(blocksBefore, blocksAfter > 0 ? pieces.length - blocksAfter : undefined);
    replaceChanged(tr, sizeOf(doc.children.slice(0, blocksBefore)), old, read.blocks);
    dispatch(tr);
    if (blocksAfter === 0) rest = markdown.slice(change.from + read.end);
    writer.begin(editor.state.doc.children, definitions);
  }

  /** The blocks that have been read so far, with the lines where they begin. */
  function readLines() {
    const lines: DrawnLine[] = [];
    let line = 0;
    let position = 0;
    for (const { block, text } of writer.write(editor.state.doc)) {
      const gap = /^\s*/.exec(text)![0];
      const element = editor.view.nodeDOM(position);
      if (element instanceof Element) lines.push({ line: line + countLineEnds(gap), element });
      line += countLineEnds(text);
      position += block.nodeSize;
    }
    return { lines, lineCount: line + 1 };
  }
  /** Whoever begins to write means what they see. */
  function moveCaretTo(block: Element): void {
    const { doc, tr } = editor.state;
    editor.view.dispatch(tr.setSelection(Selection.near(doc.resolve(editor.view.posAtDOM(block, 0)))));
  }
  const drawnIn = (scroller: HTMLElement) => drawnText(scroller, editor.view.dom, readLines, moveCaretTo);
  function drawFormulas(): void {
    const change = markFormulas(editor.state.tr);
    if (change.docChanged) dispatch(change);
  }
  return { editor, views, show, drawFormulas, drawnIn };
}

/** Rows and cells in the form that spreadsheets and people read. Empty for what has none. */
function textWithTables({ content }: Slice): string {
  let hasCells = false;
  content.descendants(({ type }) => !(hasCells ||= type.spec.tableRole === "row"));
  if (!hasCells) return "";
  const { schema } = content.firstChild!.type;
  // Rows may come without their table.
  const written = document.createElement(content.firstChild!.type.spec.tableRole === "row" ? "table" : "div");
  written.append(DOMSerializer.fromSchema(schema).serializeFragment(content));
  return linesOf(written.outerHTML);
}

const countLineEnds = (text: string) => text.split("\n").length - 1;

const sizeOf = (blocks: readonly Node[]) => blocks.reduce((size, { nodeSize }) => size + nodeSize, 0);

/** Puts blocks in the place of others. Those that say the same stay, and are from now on written as the new ones. */
function replaceChanged(change: Transaction, start: number, old: readonly Node[], blocks: readonly Node[]): void {
  const isSame = (one: Node, other: Node) => one.eq(other);
  const parts = diffArrays([...old], [...blocks], { comparator: isSame, maxEditLength: 200 });
  if (!parts) return void change.replaceWith(start, start + sizeOf(old), blocks);
  let [at, oldPlace, place] = [start, 0, 0];
  for (const { added, removed, count } of parts) {
    if (removed) {
      change.delete(at, at + sizeOf(old.slice(oldPlace, (oldPlace += count))));
      continue;
    }
    const next = blocks.slice(place, (place += count));
    if (added) change.insert(at, next);
    else
      for (const block of next) {
        const source = sources.get(block);
        if (source) sources.set(old[oldPlace]!, source);
        oldPlace++;
      }
    at += sizeOf(next);
  }
}
