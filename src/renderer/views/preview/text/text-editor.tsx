import { defaultKeymap, historyKeymap } from "@codemirror/commands";
import { Compartment, EditorState, Transaction } from "@codemirror/state";
import {
  drawSelection,
  EditorView,
  highlightActiveLineGutter,
  highlightSpecialChars,
  keymap,
  lineNumbers,
} from "@codemirror/view";
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import type { ReadingPlace, ScrolledText } from "../../../lib/reading-place";
import { toast } from "../../../lib/toast";
import { grammarOfFile } from "../../../timeline/code/languages";
import { useIsDark } from "../../../timeline/code/page-theme";
import { finderIn } from "../find/view-text";
import { usePreviewFinder, type MeantLine, type PreviewFinder } from "../preview-view";
import { foundMatches, textIn } from "./found-matches";
import { changesBetween } from "./replace-text";
import "./text-editor.css";
import { createUndoHistory } from "./undo-history";
import { viewportColours } from "./viewport-colours";
import { zeroRuns } from "./zero-runs";

/** Prose is wrapped, and a file that is one endless line is not: that would hold up the window. */
const LONGEST_WRAPPED = 20_000;

interface TextEditorProps {
  /** Tells the language. */
  name: string;
  text: string;
  /** The file as it was when the person began to change it. */
  basedOn?: string;
  /** Where to begin. */
  line?: MeantLine | undefined;
  /** Otherwise it begins where the reader has been in another view of the text. */
  readingPlace?: ReadingPlace;
  isReadOnly: boolean;
  onChange?(text: string): void;
}

/** A text of any length, to read and to write. A text that comes later leaves the reader where they are. */
export function TextEditor({ name, text, basedOn, line, readingPlace, isReadOnly, onChange }: TextEditorProps) {
  const place = useRef<HTMLDivElement>(null);
  const [mounted, setMounted] = useState<EditorView | null>(null);
  const [parts] = useState(() => ({ colours: new Compartment(), writing: new Compartment() }));
  const [undoHistory] = useState(createUndoHistory);
  const [finder, setFinder] = useState<PreviewFinder | null>(null);
  /** What both sides have: to compare a long text takes as long as to show it. */
  const known = useRef<string>(undefined);
  const knownBase = useRef(basedOn);
  const isDark = useIsDark();
  const grammar = grammarOfFile(name);
  const changed = useEffectEvent((next: string) => onChange?.(next));

  const create = useEffectEvent((parent: HTMLElement) => {
    known.current = text;
    const isProse = grammar === null || grammar === "markdown";
    const isWrapped = isProse && !text.split("\n").some(({ length }) => length > LONGEST_WRAPPED);
    return new EditorView({
      parent,
      state: EditorState.create({
        doc: text,
        extensions: [
          lineNumbers(),
          highlightActiveLineGutter(),
          highlightSpecialChars(),
          zeroRuns,
          drawSelection(),
          undoHistory.extension,
          keymap.of([...defaultKeymap, ...historyKeymap]),
          foundMatches,
          readOnlyNotice,
          parts.colours.of([]),
          parts.writing.of([]),
          isWrapped ? EditorView.lineWrapping : [],
          EditorView.contentAttributes.of({ "aria-label": name, "data-text-editor": "" }),
          EditorView.updateListener.of(({ docChanged, state, transactions }) => {
            if (docChanged && transactions.some((one) => one.annotation(Transaction.userEvent))) {
              changed((known.current = state.doc.toString()));
            }
          }),
        ],
      }),
    });
  });

  useEffect(() => {
    const view = create(place.current!);
    setMounted(view);
    setFinder(finderIn(textIn(view)));
    return () => view.destroy();
  }, []);
  usePreviewFinder(finder);

  useEffect(() => {
    const isForeign = basedOn !== knownBase.current;
    knownBase.current = basedOn;
    if (!mounted || text === known.current) return;
    known.current = text;
    const shown = mounted.state.doc.toString();
    const next = text.replace(/\r\n?/g, "\n");
    if (shown !== next) undoHistory[isForeign ? "takeForeign" : "takeOwn"](mounted, changesBetween(shown, next));
  }, [mounted, text, basedOn, undoHistory]);
  useLayoutEffect(() => {
    if (mounted) return readingPlace?.enter(scrolledText(mounted));
  }, [mounted, readingPlace]);
  useEffect(() => {
    if (!mounted || !line) return;
    const { from } = mounted.state.doc.line(Math.min(line.number, mounted.state.doc.lines));
    mounted.dispatch({ selection: { anchor: from }, effects: EditorView.scrollIntoView(from, { y: "center" }) });
  }, [mounted, line]);
  useEffect(() => {
    const theme = isDark ? "github-dark" : "github-light";
    mounted?.dispatch({ effects: parts.colours.reconfigure(grammar === null ? [] : viewportColours(grammar, theme)) });
  }, [mounted, parts, grammar, isDark]);
  useEffect(() => {
    mounted?.dispatch({ effects: parts.writing.reconfigure(EditorState.readOnly.of(isReadOnly)) });
  }, [mounted, parts, isReadOnly]);

  return <div ref={place} data-read-only={isReadOnly || undefined} className="preview-text h-full" />;
}

/** Otherwise nothing happens when somebody types, and nothing says why. */
const readOnlyNotice = EditorView.domEventHandlers({
  beforeinput(_, { state }) {
    if (state.readOnly) toast.info("这个文件在这里只能查看，不能修改", { id: "read-only-text" });
  },
});

const scrolledText = (view: EditorView): ScrolledText => ({
  placeAtTop() {
    const height = view.scrollDOM.scrollTop - view.documentPadding.top;
    const block = view.lineBlockAtHeight(height);
    const share = Math.min(1, Math.max(0, (height - block.top) / block.height));
    return view.state.doc.lineAt(block.from).number - 1 + share;
  },
  holdAtTop(place) {
    const { doc } = view.state;
    const line = doc.line(Math.min(Math.floor(place) + 1, doc.lines));
    const position = line.from + Math.floor((place % 1) * line.length);
    const effects = EditorView.scrollIntoView(position, { y: "start", yMargin: 0 });
    view.dispatch({ selection: { anchor: position }, effects });
    // The editor knows by itself how high the lines are that it has not drawn yet.
    return () => {};
  },
});
