import { useAtom, useAtomValue, useSetAtom } from "jotai";
import { Archive, MessageSquare } from "lucide-react";
import { useEffect, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import { foundMessageAtom } from "../../../conversation/chat";
import { desktopAPI } from "../../../lib/desktop-api";
import { Dialog } from "../../../ui/dialog";
import { MarkedText } from "../../../ui/marked-text";
import { SearchField } from "../../../ui/search-field";
import { StatusNotice } from "../../../ui/status-notice";
import { useConversationPreview } from "../../preview/conversation-preview";
import { conversationsAtom, useOpenSession } from "../../../state";
import { searchOpenAtom } from "../sidebar-atoms";
import {
  contentResults,
  searchTitles,
  SHORTEST_QUERY,
  splitAtMatches,
  type SearchResult,
} from "./search-conversations";

/** Long enough that a word is not searched letter by letter. */
const TYPING_PAUSE_MS = 180;

export function SearchDialog() {
  const [isOpen, setIsOpen] = useAtom(searchOpenAtom);
  return (
    <Dialog isOpen={isOpen} onClose={() => setIsOpen(false)} title="搜索对话" isBare>
      <Search onDone={() => setIsOpen(false)} />
    </Dialog>
  );
}

function Search({ onDone }: { onDone(): void }) {
  const conversations = useAtomValue(conversationsAtom);
  const open = useOpenSession();
  const showMessage = useSetAtom(foundMessageAtom);
  const [text, setText] = useState("");
  const [selected, setSelected] = useState(0);
  const list = useRef<HTMLDivElement>(null);
  const query = text.trim().length < SHORTEST_QUERY ? "" : text.trim();
  const titles = useMemo(() => (query ? searchTitles(conversations, query) : []), [conversations, query]);
  const content = useContentHits(query);
  const results = [...titles, ...contentResults(content.hits, titles)];
  const place = Math.min(selected, results.length - 1);

  function choose(result: SearchResult | undefined) {
    if (!result) return;
    onDone();
    const { id, title, messageId } = result;
    void open("chat", id, title).then((route) => {
      if (route === "local" && messageId) showMessage({ conversationId: id, messageId, query });
    });
  }
  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (event.key === "Enter") choose(results[place]);
    else if (step === undefined || results.length === 0) return;
    else {
      const next = (place + step + results.length) % results.length;
      setSelected(next);
      list.current?.children[next]?.scrollIntoView({ block: "nearest" });
    }
    event.preventDefault();
  }

  return (
    <div className="flex h-110 min-h-0 flex-col" onKeyDown={onKeyDown}>
      <div className="p-3">
        <SearchField
          label="搜索标题和内容"
          value={text}
          onChange={(next) => {
            setText(next);
            setSelected(0);
          }}
          aria-controls="search-results"
          aria-activedescendant={results.length > 0 ? `search-result-${place}` : undefined}
        />
      </div>
      <div
        ref={list}
        id="search-results"
        role="listbox"
        aria-label="搜索结果"
        className="min-h-0 overflow-y-auto px-2 pb-2"
      >
        {results.map((result, index) => (
          <ResultRow
            key={result.key}
            id={`search-result-${index}`}
            result={result}
            query={query}
            isSelected={index === place}
            onPoint={() => setSelected(index)}
            onChoose={() => choose(result)}
          />
        ))}
      </div>
      {content.state === "loading" && <StatusNotice isLoading message="正在搜索对话内容…" />}
      {content.state === "failed" && <StatusNotice message="对话内容没能搜索" onRetry={content.retry} />}
      {query === "" && <Hint>输入至少两个字，搜索对话的标题和内容</Hint>}
      {query !== "" && content.state === "done" && results.length === 0 && <Hint>没有找到“{query}”</Hint>}
    </div>
  );
}

const Hint = ({ children }: { children: ReactNode }) => (
  <p className="px-6 py-3 text-control wrap-anywhere text-muted-foreground">{children}</p>
);

/** Asks the host once the user has stopped typing. An answer to an earlier question is dropped. */
function useContentHits(query: string) {
  type Hits = Awaited<ReturnType<typeof desktopAPI.searchConversationMessages>>;
  const [answer, setAnswer] = useState<{ query: string; hits: Hits; isFailed: boolean }>();
  const [attempt, setAttempt] = useState(0);

  useEffect(() => {
    if (!query) return;
    let isCurrent = true;
    const wait = setTimeout(() => {
      desktopAPI.searchConversationMessages(query).then(
        (hits) => isCurrent && setAnswer({ query, hits, isFailed: false }),
        (error: unknown) => {
          console.error("[搜索] 内容搜索失败:", error);
          if (isCurrent) setAnswer({ query, hits: [], isFailed: true });
        },
      );
    }, TYPING_PAUSE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(wait);
    };
  }, [query, attempt]);

  const isAnswered = answer?.query === query;
  const state = !query ? "idle" : !isAnswered ? "loading" : answer.isFailed ? "failed" : "done";
  const retry = () => {
    setAnswer(undefined);
    setAttempt((count) => count + 1);
  };
  return { hits: isAnswered && query ? answer.hits : [], state, retry } as const;
}

interface ResultRowProps {
  id: string;
  result: SearchResult;
  query: string;
  isSelected: boolean;
  onPoint(): void;
  onChoose(): void;
}

function ResultRow({ id, result, query, isSelected, onPoint, onChoose }: ResultRowProps) {
  const { title, archived, snippet } = result;
  const preview = useConversationPreview(result, { side: "right", openDelayMs: 400 });
  return (
    <div
      {...preview.anchor}
      id={id}
      role="option"
      aria-selected={isSelected}
      onMouseMove={onPoint}
      onClick={onChoose}
      className={`flex min-h-8 cursor-default items-center gap-2.5 rounded-md px-3 py-2.5 text-control ${isSelected ? "bg-hover" : ""} ${archived ? "text-muted-foreground" : ""}`}
    >
      <span className="flex shrink-0 text-muted-foreground *:size-4">
        {archived ? <Archive aria-label="已归档" /> : <MessageSquare aria-hidden />}
      </span>
      <span className="flex min-w-0 flex-col gap-2.5">
        <span className="one-line">{snippet ? title : <MarkedText pieces={splitAtMatches(title, query)} />}</span>
        {snippet && (
          <span className="one-line text-caption text-muted-foreground">
            <MarkedText
              pieces={[
                snippet.text.slice(0, snippet.start),
                snippet.text.slice(snippet.start, snippet.start + snippet.length),
                snippet.text.slice(snippet.start + snippet.length),
              ]}
            />
          </span>
        )}
      </span>
      {preview.panel}
    </div>
  );
}
