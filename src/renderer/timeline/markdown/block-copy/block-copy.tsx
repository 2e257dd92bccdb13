/*
 * Lets a reader copy or quote blocks of a drawn reply through one floating toolbar. Pointer events
 * on the root choose the block the toolbar stands at, and from there the reader can start choosing
 * several, which clicks on the text then add or remove. `BlockCopy` holds that state and marks the
 * chosen elements by an attribute set directly on them; `Controls` turns the chosen blocks into
 * text. The blocks are looked up in the page anew at each use, so they are compared by element,
 * not by object.
 */
import { atom, useAtom, useStore } from "jotai";
import { Check, Copy, ListChecks, Quote, X } from "lucide-react";
import { use, useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type RefObject } from "react";
import { IconButton } from "../../../ui/icon-button";
import { SegmentedChoice } from "../../../ui/segmented-choice";
import { useCopied } from "../../code/use-copied";
import { MessageControlsContext, TurnEndContext } from "../../agent/rows/message-controls";
import { canQuoteAt, quoteAt, quotePassage } from "../../quotes/quote-passage";
import type { TextBlock } from "../split-blocks";
import { writtenHtmlOf } from "../written-html";
import { placeAtBlock } from "./place-at-block";
import { copiedText, copyableBlocksIn, type CopyableBlock, type CopyFormats } from "./copied-blocks";

/** The pointer of somebody who only reads passes over many blocks, and must not be followed by a toolbar. */
const restMs = 350;

/**
 * Kept outside the component, so the chosen format outlasts a toolbar and is shared by the
 * toolbars of other replies in the same store.
 */
const formatsAtom = atom<CopyFormats>({ text: "markdown", table: "markdown" });

const textFormats = [
  { value: "markdown", label: "Markdown" },
  { value: "plainText", label: "纯文本" },
] as const;
const tableFormats = [
  { value: "markdown", label: "表格 Markdown" },
  { value: "tsv", label: "TSV" },
] as const;

interface BlockCopyProps {
  /** Holds the drawn blocks, and then this. */
  root: RefObject<HTMLElement | null>;
  blocks: readonly TextBlock[];
}

/** Copies one block of a finished reply, or several. It only marks what has been drawn, and draws none of it again. */
export function BlockCopy({ root, blocks }: BlockCopyProps) {
  const [pointed, setPointed] = useState<CopyableBlock>();
  /** In the order of the text. Null unless the reader is choosing several. */
  const [selected, setSelected] = useState<CopyableBlock[] | null>(null);
  const [isExpanded, setIsExpanded] = useState(false);
  const toolbar = useRef<HTMLDivElement>(null);

  // Makes new objects on each call, in the order of the page.
  const all = () => copyableBlocksIn(root.current!, blocks);
  // An effect event, so that listeners attached once per root still see the present selection.
  const pointAt = useEffectEvent((target: Node | null) => {
    const block = target && all().find(({ element }) => element.contains(target));
    // A target between blocks leaves the toolbar where it is. Null means that the pointer has left
    // or a button is held, and hides the toolbar, except during a selection, which would otherwise
    // lose its controls.
    if (!block && (target || selected)) return;
    setPointed(block || undefined);
    setIsExpanded(false);
  });
  const toggleAt = useEffectEvent(({ target }: MouseEvent) => {
    // Links and buttons in the text keep their own click, and the toolbar's buttons, which lie
    // inside the root too, do not change the selection.
    if (!selected || (target as Element).closest("a, button")) return;
    const isSelected = (block: CopyableBlock) => selected.some(({ element }) => element === block.element);
    // Keeps the blocks for which exactly one holds: selected before, or clicked now. With A and C
    // selected, a click on B gives A, B, C and a click on C gives A. Filtering the whole list
    // keeps the order of the text, whatever the order of the clicks.
    setSelected(all().filter((block) => isSelected(block) !== block.element.contains(target as Node)));
  });

  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    let wait: number | undefined;
    const follow = ({ type, target, buttons }: PointerEvent) => {
      // Comes before the check for the toolbar, so that reaching the toolbar also cancels a move
      // to a block crossed on the way.
      clearTimeout(wait);
      if (toolbar.current?.contains(target as Node)) return;
      // A held button usually means that text is being selected by dragging, and the toolbar would
      // be in the way.
      const place = type === "pointerleave" || buttons !== 0 ? null : (target as Node);
      wait = window.setTimeout(() => pointAt(place), restMs);
    };
    root.current!.addEventListener("pointerover", follow, { signal });
    root.current!.addEventListener("pointerleave", follow, { signal });
    root.current!.addEventListener("click", (event) => toggleAt(event), { signal });
    return () => {
      clearTimeout(wait);
      listening.abort();
    };
  }, [root]);

  useEffect(() => {
    // While several are being chosen all of them are marked. Otherwise the pointed block is marked
    // only while the pointer is on the toolbar, to show what the buttons will act on.
    const marked = selected ?? (isExpanded && pointed ? [pointed] : []);
    for (const { element } of marked) element.setAttribute("data-chosen", selected ? "selected" : "pointed");
    return () => marked.forEach(({ element }) => element.removeAttribute("data-chosen"));
  }, [selected, isExpanded, pointed]);

  // Runs before the browser paints, so the toolbar is not seen at a wrong place first. By then it
  // is in the page, because a pointed block is what makes it render.
  useLayoutEffect(() => {
    if (pointed) placeAtBlock(toolbar.current!, pointed.element, root.current!);
  }, [pointed, root]);

  const isSelecting = selected !== null;
  // Depends on the boolean and not on the list, so that the listener is not attached again with
  // each block chosen.
  useEffect(() => {
    if (!isSelecting) return;
    const leave = (event: KeyboardEvent) => {
      // During composition, Escape belongs to the input method.
      if (event.key !== "Escape" || event.isComposing) return;
      event.stopPropagation();
      setSelected(null);
      setPointed(undefined);
    };
    // Listens in the capture phase, so that Escape ends the selection before handlers further
    // down, such as one that closes a surrounding view, receive the key.
    window.addEventListener("keydown", leave, true);
    return () => window.removeEventListener("keydown", leave, true);
  }, [isSelecting]);

  if (!pointed) return null;
  return (
    <div
      ref={toolbar}
      role="toolbar"
      aria-label="复制段落"
      onPointerEnter={() => setIsExpanded(true)}
      onPointerLeave={() => setIsExpanded(false)}
      // Neither the focus nor the selected text moves.
      onMouseDown={(event) => event.preventDefault()}
      className="absolute z-2 flex h-9 animate-appear items-center gap-0.5 rounded-md bg-popover px-1 text-control shadow-floating select-none"
    >
      <Controls
        blocks={selected ?? [pointed]}
        isSelecting={isSelecting}
        hasFormats={isSelecting || isExpanded}
        onToggleSelecting={() => setSelected(selected ? null : [pointed])}
      />
    </div>
  );
}

interface ControlsProps {
  blocks: readonly CopyableBlock[];
  isSelecting: boolean;
  hasFormats: boolean;
  onToggleSelecting(): void;
}

function Controls({ blocks, isSelecting, hasFormats, onToggleSelecting }: ControlsProps) {
  const [formats, setFormats] = useAtom(formatsAtom);
  const { isCopied, copy } = useCopied();
  const store = useStore();
  const { sessionId, Passage } = use(MessageControlsContext);
  const turnEnd = use(TurnEndContext);
  // Undefined once the last selected block has been clicked away; quoting then disappears and
  // copying is disabled.
  const start = blocks[0]?.element;
  // Quotes are taken as Markdown, whatever format is set for copying.
  const chosenText = () => copiedText(blocks, { text: "markdown", table: "markdown" });
  const hasTable = blocks.some(({ isTable }) => isTable);
  const hasText = blocks.some(({ isTable }) => !isTable);
  return (
    <>
      {hasTable && hasText && <span className="px-2 text-muted-foreground">Markdown</span>}
      {hasFormats && !hasTable && (
        <SegmentedChoice
          aria-label="格式"
          options={textFormats}
          value={formats.text}
          onChange={(text) => setFormats({ ...formats, text })}
        />
      )}
      {hasFormats && hasTable && !hasText && (
        <SegmentedChoice
          aria-label="格式"
          options={tableFormats}
          value={formats.table}
          onChange={(table) => setFormats({ ...formats, table })}
        />
      )}
      <IconButton
        size="small"
        label="复制此块"
        tooltip={isSelecting ? "复制全部已选块" : "复制此块"}
        icon={isCopied ? <Check /> : <Copy />}
        disabled={blocks.length === 0}
        onClick={() => {
          const text = copiedText(blocks, formats);
          // Has to agree with the choice that `copiedText` makes. A mixture of text and tables is
          // Markdown there even if "tsv" or "plainText" is set, so it must not count as plain
          // here.
          const isPlain = hasTable ? !hasText && formats.table === "tsv" : formats.text === "plainText";
          // Only Markdown is accompanied by HTML, which is made from that same text.
          void (isPlain ? copy(text) : copy(text, async () => writtenHtmlOf(text)));
        }}
      />
      {start && canQuoteAt(store, start) && (
        <IconButton
          size="small"
          label="引用"
          icon={<Quote />}
          onClick={() => {
            quotePassage(store, start, chosenText());
            if (isSelecting) onToggleSelecting();
          }}
        />
      )}
      {start && turnEnd && (
        <Passage sessionId={sessionId} messageUuid={turnEnd} quote={() => quoteAt(store, start, chosenText())} />
      )}
      <IconButton
        size="small"
        label={isSelecting ? "退出多选" : "选择此块"}
        tooltip={isSelecting ? "退出多选 (Esc)" : "进入多选"}
        icon={isSelecting ? <X /> : <ListChecks />}
        onClick={onToggleSelecting}
      />
    </>
  );
}
