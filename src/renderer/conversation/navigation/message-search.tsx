/*
 * Opens a popover that searches the messages of a conversation and jumps to the chosen one. The
 * text and the current place live in the outer component, and the list inside reports changes
 * upwards. That list starts from the messages already loaded and grows as older ones are read.
 * Arrow keys in the field move the marked option, and choosing by Enter or click closes the
 * popover and passes on the message with the query.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { TextSearch } from "lucide-react";
import { useEffect, useId, useMemo, useRef, useState, type KeyboardEvent } from "react";
import { MessageLine } from "../../timeline/one-line/message-line";
import { shortcutOf, useShortcut } from "../../state/keys";
import { IconButton } from "../../ui/icon-button";
import { MarkedText } from "../../ui/marked-text";
import { optionId } from "../../ui/option-list";
import { Popover } from "../../ui/popover";
import { SearchField } from "../../ui/search-field";
import { StatusNotice } from "../../ui/status-notice";
import { findMessages, matchedPieces } from "./find-messages";
import { useAllMessages, type MessageStretch } from "./use-all-messages";

const ROW_HEIGHT = 48;
/**
 * A key that is missing here gives undefined, by which the handler leaves it to the field.
 */
const steps: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1, PageDown: 6, PageUp: -6 };

/** Kept while the search is closed: whoever comes back goes on with the next match. */
interface Search {
  text: string;
  /**
   * Index among the matches, the newest being 0. It can lie past the end, so it is clamped before
   * use.
   */
  place: number;
}

interface MessageSearchProps {
  /** What is searched, in the user's words. */
  scope: string;
  /** The messages that the page has. Asked whenever the search opens. */
  loaded(): MessageStretch;
  onJump(messageId: string, query: string): void;
}

/** The button for the toolbar, and the search through a conversation or session that it opens. */
export function MessageSearch({ scope, loaded, onJump }: MessageSearchProps) {
  const [isOpen, setIsOpen] = useState(false);
  const [search, setSearch] = useState<Search>({ text: "", place: 0 });
  const field = useRef<HTMLDivElement>(null);
  const opener = useRef<HTMLElement>(null);
  const { text: keys } = shortcutOf("file-find");

  // With the search already open the key selects the field's text, ready to be overwritten.
  // Otherwise it notes which element has the focus, so that closing can give it back.
  function openByKey() {
    if (isOpen) return field.current?.querySelector("input")?.select();
    opener.current = document.activeElement as HTMLElement | null;
    setIsOpen(true);
  }
  useShortcut("file-find", openByKey, { exclusive: isOpen });

  return (
    <Popover
      label="搜索消息"
      align="end"
      isList
      isOpen={isOpen}
      onOpenChange={setIsOpen}
      takesFocus={() => {
        // The message that was chosen, or whatever was clicked, may have it already.
        if (document.activeElement === document.body) opener.current?.focus();
        // Forgotten at each closing, so that a later opening by the button does not return the
        // focus to an old element.
        opener.current = null;
        return document.activeElement !== document.body;
      }}
      trigger={
        <IconButton
          label="搜索消息"
          tooltip={keys && `搜索消息 (${keys})`}
          tooltipSide="bottom"
          icon={<TextSearch />}
        />
      }
    >
      <div ref={field} className="contents">
        <Results
          scope={scope}
          loaded={loaded}
          search={search}
          onChange={setSearch}
          onChoose={(messageId) => {
            setIsOpen(false);
            // Trimmed as for the search itself, so the jump gets the same query that the matches
            // came from.
            onJump(messageId, search.text.trim());
          }}
        />
      </div>
    </Popover>
  );
}

interface ResultsProps extends Omit<MessageSearchProps, "onJump"> {
  search: Search;
  onChange(search: Search): void;
  onChoose(messageId: string): void;
}

function Results({ scope, loaded, search, onChange, onChoose }: ResultsProps) {
  const { messages, hasMore, failure, retry } = useAllMessages(loaded);
  const query = search.text.trim();
  // Older messages are appended, so the matches already found keep their places while more are
  // read.
  const found = useMemo(() => findMessages(messages, query), [messages, query]);
  // A remembered place 7 with 3 matches becomes 2; with none it is -1, which switches off
  // scrolling and the keys below.
  const place = Math.min(search.place, found.length - 1);
  const listId = useId();
  const list = useRef<HTMLDivElement>(null);
  // eslint-disable-next-line react-hooks/incompatible-library
  const rows = useVirtualizer({
    count: found.length,
    getScrollElement: () => list.current,
    // Rows are not measured: this number is the height that each of them is drawn with.
    estimateSize: () => ROW_HEIGHT,
    overscan: 4,
  });
  const { scrollToIndex } = rows;
  useEffect(() => void (place >= 0 && scrollToIndex(place)), [scrollToIndex, place]);

  // With 5 matches, ArrowUp at 0 gives (0 - 1 + 5) % 5 = 4, while PageDown at 3 stops at 4 instead
  // of going round.
  function onKeyDown(event: KeyboardEvent) {
    const step = steps[event.key];
    // While an input method is composing, Enter and the arrows belong to it.
    if (event.nativeEvent.isComposing || place < 0) return;
    if (event.key === "Enter") onChoose(found[place]!.id);
    else if (step === undefined) return;
    // A single step goes round, so that the oldest is one key away.
    else if (Math.abs(step) === 1) onChange({ ...search, place: (place + step + found.length) % found.length });
    else onChange({ ...search, place: Math.max(0, Math.min(found.length - 1, place + step)) });
    // Reached only by handled keys, so the arrows do not also move the caret.
    event.preventDefault();
  }

  return (
    <>
      <div className="p-2">
        <SearchField
          label="搜索这个对话"
          value={search.text}
          onChange={(text) => onChange({ text, place: 0 })}
          onKeyDown={onKeyDown}
          aria-controls={listId}
          aria-activedescendant={optionId(listId, place)}
        />
      </div>
      <div
        ref={list}
        id={listId}
        role="listbox"
        aria-label="消息"
        tabIndex={-1}
        className="min-h-0 overflow-y-auto px-1"
      >
        <div className="relative" style={{ height: rows.getTotalSize() }}>
          {rows.getVirtualItems().map(({ index, start, size }) => {
            const message = found[index]!;
            return (
              <div
                key={message.id}
                id={optionId(listId, index)}
                role="option"
                aria-selected={index === place}
                aria-posinset={index + 1}
                aria-setsize={found.length}
                onClick={() => {
                  // Remembers the clicked row, so the next opening continues from it.
                  onChange({ ...search, place: index });
                  onChoose(message.id);
                }}
                style={{ top: start, height: size }}
                className="absolute inset-x-0 grid cursor-default items-center rounded-sm px-2 hover:bg-hover aria-selected:bg-selected"
              >
                <MessageLine message={message}>
                  {query ? <MarkedText pieces={matchedPieces(message, query)} /> : undefined}
                </MessageLine>
              </div>
            );
          })}
        </div>
      </div>
      {failure !== undefined ? (
        <StatusNotice message={`只搜索了最近 ${messages.length} 条：${failure}`} onRetry={retry} />
      ) : (
        <p role="status" className="shrink-0 px-3 py-2 text-caption text-muted-foreground tabular-nums">
          {hasMore ? `正在读取更早的消息，已有 ${messages.length} 条…` : summary(found.length, query, scope)}
        </p>
      )}
    </>
  );
}

/**
 * A query counts matching messages; without one the list holds only questions, so the number is
 * given in rounds.
 */
function summary(count: number, query: string, scope: string): string {
  if (query) return count > 0 ? `${scope}里有 ${count} 条消息匹配，从新到旧` : `${scope}里没有匹配的消息`;
  return count > 0 ? `共 ${count} 轮，从新到旧` : "还没有消息";
}
