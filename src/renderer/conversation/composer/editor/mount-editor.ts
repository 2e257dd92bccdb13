import type { Chip, Quote } from "@riziro/shared/quotes";
import { Editor } from "@tiptap/core";
import { Selection, TextSelection } from "@tiptap/pm/state";
import { typeFirstLetter } from "../../../lib/type-first-letter";
import type { Store } from "../../../state";
import type { DraftAtom } from "../draft";
import { fillInChips, readWithChips } from "../markdown/chips";
import { readMarkdown, readPlainText } from "../markdown/read-markdown";
import { writeMarkdown } from "../markdown/write-markdown";
import { fieldMarks, type FieldState, type WritingRules } from "../writing-rules";
import { chipExtensions, exchangeQuote, insertChips } from "./chips";
import { copy, insertText, paste, sliceOf, withLineFeeds } from "./clipboard";
import "./editor.css";
import { plainText, richText } from "./extensions";
import { pressKey } from "./keys";
import { NOT_TYPED, takeAsTyped } from "./typed-mentions";

const pauseMs = 180;
/** Who types without a pause has their words kept all the same. */
const longestWaitMs = 700;

export interface EditorSetting {
  store: Store;
  draft: DraftAtom;
  isRich: boolean;
  rules(): WritingRules;
  state(): FieldState;
  /** What is selected at first, as places in the draft's text. Otherwise the caret stands at the end. */
  selected?: { from: number; to: number };
  /** The draft's last letter has just been typed into another field, whose place this one takes. */
  isTyped?: boolean;
}

export interface MountedEditor {
  focus(): void;
  hasFocus(): boolean;
  /** Brings the draft up to the last key. */
  flush(): void;
  insertText(text: string): void;
  insertChips(chips: readonly Chip[]): void;
  exchangeQuote(before: Quote | undefined, after: Quote | undefined): void;
  show(state: FieldState): void;
  destroy(): void;
}

const attributesOf = (state: FieldState) => ({
  ...fieldMarks(state),
  role: "textbox",
  "aria-multiline": "true",
  spellcheck: "false",
});

/** An editor that shows a draft. The draft follows it whenever typing pauses, and it follows the draft. */
export function mountEditor(element: HTMLElement, setting: EditorSetting): MountedEditor {
  const { store, draft, isRich, rules, selected } = setting;
  const read = (text: string) => readWithChips(text, editor.schema, isRich ? readMarkdown : readPlainText);
  const { extensions, enableInputRules } = isRich ? richText : plainText;
  /** The draft as both last knew it. */
  let shared = "";
  let pause: number | undefined;
  let waitsSince = 0;

  const editor: Editor = new Editor({
    element,
    extensions: [...extensions, ...(rules().chips ? chipExtensions(() => rules().chips!) : [])],
    enableInputRules,
    enablePasteRules: false,
    injectCSS: false,
    editable: !setting.state().isDisabled,
    editorProps: {
      attributes: attributesOf(setting.state()),
      scrollMargin: 12,
      handleTextInput: typeFirstLetter,
      handleKeyDown: (_, event) => pressKey(editor, event, rules()),
      clipboardTextParser: (text) => sliceOf(readPlainText(withLineFeeds(text), editor.schema)),
      handleDOMEvents: {
        // The editor puts the caret right only after a moment, into the word that an input method has begun by then.
        focus: (view) => void view.focus(),
        copy,
        cut: copy,
        paste(view, event) {
          event.preventDefault();
          if (event.clipboardData) paste(view, event.clipboardData, isRich, rules());
          return true;
        },
        // Files are for the view around it.
        drop: (_, event) => event.dataTransfer?.types.includes("Files"),
        // Dictation and text expanders type several lines at once, and the browser would make a paragraph of each.
        beforeinput(view, event) {
          if (event.inputType !== "insertText" || !event.data?.includes("\n")) return false;
          event.preventDefault();
          insertText(view, event.data);
          return true;
        },
      },
    },
    onUpdate() {
      if (pause === undefined) waitsSince = performance.now();
      clearTimeout(pause);
      pause = window.setTimeout(flush, Math.min(pauseMs, waitsSince + longestWaitMs - performance.now()));
      // Whether there is anything to send is known at once.
      if (!shared.trim() || !editor.state.doc.textContent.trim()) flush();
    },
    onBlur: flush,
  });

  function flush(): void {
    if (pause === undefined) return;
    clearTimeout(pause);
    pause = undefined;
    const { doc } = editor.state;
    store.set(draft, (shared = fillInChips(writeMarkdown(doc), doc.content)));
  }

  function followDraft(): void {
    const text = store.get(draft);
    if (text === shared) return;
    const { tr, doc } = editor.state;
    if (shared && text.endsWith(`\n\n${shared}`)) {
      // Something is put in front: the caret, a composition and the keys since the last pause stay as they are.
      tr.insert(0, read(text.slice(0, -shared.length - 2)));
    } else {
      tr.replaceWith(0, doc.content.size, read(text));
      tr.setSelection(Selection.atEnd(tr.doc)).setStoredMarks([]).scrollIntoView();
    }
    shared = text;
    editor.view.dispatch(tr.setMeta("addToHistory", false).setMeta("preventUpdate", true).setMeta(NOT_TYPED, true));
  }

  followDraft();
  if (selected && editor.state.doc.content.size === shared.length + 2) {
    // Without formatting each character of the draft is one place in the document.
    const { tr, doc } = editor.state;
    editor.view.dispatch(
      tr.setSelection(TextSelection.between(doc.resolve(selected.from + 1), doc.resolve(selected.to + 1))),
    );
  }
  if (setting.isTyped) takeAsTyped(editor.view);
  const unsubscribe = store.sub(draft, followDraft);
  window.addEventListener("riziro:closing", flush);

  return {
    focus() {
      editor.view.focus();
      editor.commands.scrollIntoView();
    },
    hasFocus: () => editor.view.hasFocus(),
    flush,
    insertText(text) {
      insertText(editor.view, text);
      flush();
    },
    insertChips(chips) {
      insertChips(editor.view, chips);
      flush();
    },
    exchangeQuote(before, after) {
      exchangeQuote(editor.view, before, after);
      flush();
    },
    show(state) {
      const editorProps = { ...editor.options.editorProps, attributes: attributesOf(state) };
      editor.setOptions({ editable: !state.isDisabled, editorProps });
    },
    destroy() {
      flush();
      unsubscribe();
      window.removeEventListener("riziro:closing", flush);
      editor.destroy();
    },
  };
}
