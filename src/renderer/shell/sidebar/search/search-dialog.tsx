/*
 * Shows the search dialog, which looks through titles at once and through message text after a
 * pause in typing. `SearchDialog` owns opening, closing and where the focus goes afterwards;
 * `Search` holds the text and the selection and joins both kinds of results into one list.
 * `useContentHits` asks each session kind and ties every answer to its query, so a late one is not
 * shown for newer text. Choosing a result closes the dialog first and then opens the session, and
 * where that happens locally the message is revealed.
 */
import { useAtom, useAtomValue, useSetAtom, useStore } from "jotai";
import { Archive, Bot } from "lucide-react";
import { useEffect, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import { useAction } from "../../../lib/use-action";
import { Button } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";
import { FoundNothing } from "../../../ui/found-nothing";
import { splitAtMatches } from "../../../lib/split-at-matches";
import { MarkedText } from "../../../ui/marked-text";
import { SearchField } from "../../../ui/search-field";
import { StatusNotice } from "../../../ui/status-notice";
import { useSessionPreview } from "../../preview/session-preview";
import { conversationsAtom, leaveEditsAtom, useOpenSession } from "../../../state";
import { agentDefaultsAtom, agentSessionsAtom } from "../../../state/agents";
import { focusHome } from "../../../state/keys";
import { focusRevealedMessage } from "../../../timeline";
import { sessionKinds } from "../../session-kinds";
import { SessionMarks } from "../../session-marks";
import { TitleText } from "../../title-text";
import { searchOpenAtom } from "../sidebar-atoms";
import { startAgentAssistedSearch } from "./agent-search";
import { contentResults, searchTitles, SHORTEST_QUERY, type SearchResult, type TypedHit } from "./search-sessions";

/** Long enough that a word is not searched letter by letter. */
const TYPING_PAUSE_MS = 180;

export function SearchDialog() {
  const [isOpen, setIsOpen] = useAtom(searchOpenAtom);
  // Tells `onClosed`, which runs later, why the dialog was closed. Nothing drawn depends on it, so
  // a ref is enough.
  const hasFound = useRef(false);
  function goOn() {
    hasFound.current = true;
    setIsOpen(false);
  }
  return (
    <Dialog
      isOpen={isOpen}
      onClose={() => setIsOpen(false)}
      // Whoever has found something goes on there, and not with another search.
      onClosed={() => {
        // After a plain cancel neither function is called. After a choice the revealed message
        // gets the focus, and `focusHome` steps in only when there is none to take it.
        if (hasFound.current && !focusRevealedMessage()) focusHome();
        // Without this reset, cancelling the next search would move the focus as if something had
        // been found.
        hasFound.current = false;
      }}
      title="搜索对话"
      isBare
    >
      <Search onDone={goOn} />
    </Dialog>
  );
}

/**
 * The focus stays in the text field while the arrows move the selection. Assistive technology
 * learns of it through `aria-activedescendant`, which must match the `search-result-` ids given to
 * the rows.
 */
function Search({ onDone }: { onDone(): void }) {
  const store = useStore();
  const chat = useAtomValue(conversationsAtom);
  const agent = useAtomValue(agentSessionsAtom);
  const hasAgentModel = useAtomValue(agentDefaultsAtom) !== undefined;
  const open = useOpenSession();
  const [text, setText] = useState("");
  const [selected, setSelected] = useState(0);
  const list = useRef<HTMLDivElement>(null);
  // Text that is too short after trimming counts as no query: no titles are searched, the hosts
  // are not asked, and the hint is shown.
  const query = text.trim().length < SHORTEST_QUERY ? "" : text.trim();
  // Kept between renders, so that moving the selection does not search all titles again.
  const titles = useMemo(() => (query ? searchTitles({ chat, agent }, query) : []), [chat, agent, query]);
  const content = useContentHits(query);
  // Titles come first. Content hits that arrive later are added at the end and do not shift the
  // row that is selected.
  const results = [...titles, ...contentResults(content.hits, titles)];
  // Keeps the selection within a list that has become shorter: with `selected` 5 and three results
  // it is 2. With no results it is -1, and `results[-1]` is undefined, which `choose` ignores.
  const place = Math.min(selected, results.length - 1);
  const leave = useSetAtom(leaveEditsAtom);
  const askAgent = useAction("Agent 搜索没能开始", async () => {
    // When no session was created the dialog stays open with its query.
    if (await startAgentAssistedSearch(store, query)) onDone();
  });

  function choose(result: SearchResult | undefined) {
    if (!result) return;
    // Comes before the session is opened, so the dialog does not wait for it.
    onDone();
    const { type, id, title, messageId } = result;
    void open(type, id, title).then((route) => {
      // Only a session opened by the route "local" has its message revealed from here, and only if
      // the result names one.
      if (route === "local" && messageId) sessionKinds[type].reveal(store, id, messageId, query);
    });
  }
  function onKeyDown(event: KeyboardEvent) {
    // While an input method is composing, Enter and the arrows belong to it. On a button, Enter
    // must press that button and not choose a result.
    if (event.nativeEvent.isComposing || event.target instanceof HTMLButtonElement) return;
    // Any other key gives undefined and returns below before `preventDefault`, so typing goes on
    // as usual.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (event.key === "Enter") choose(results[place]);
    else if (step === undefined || results.length === 0) return;
    else {
      // Wraps around at both ends. With four results, up from 0 gives (0 - 1 + 4) % 4 = 3; without
      // adding the length the remainder would be negative.
      const next = (place + step + results.length) % results.length;
      setSelected(next);
      // Relies on the listbox holding exactly one element per result, in the same order.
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
            // New text brings other results, so the selection starts again at the top.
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
      {query !== "" && content.state === "done" && results.length === 0 && (
        <Hint>
          <FoundNothing>{`没有找到“${query}”`}</FoundNothing>
        </Hint>
      )}
      {query !== "" && hasAgentModel && (
        <footer className="mt-auto flex shrink-0 border-t border-border p-2">
          <Button kind="quiet" icon={<Bot />} isBusy={askAgent.isBusy} onClick={() => leave(askAgent.run)}>
            让 Agent 按语义搜索
          </Button>
        </footer>
      )}
    </div>
  );
}

/**
 * `wrap-anywhere` matters because the hint may repeat the query, which can be one long word.
 */
const Hint = ({ children }: { children: ReactNode }) => (
  <p className="px-6 py-3 text-control wrap-anywhere text-muted-foreground">{children}</p>
);

/** Asks the host once the user has stopped typing. An answer to an earlier question is dropped. */
function useContentHits(query: string) {
  // The query is stored with its hits, so that each render can tell whether they still fit.
  const [answer, setAnswer] = useState<{ query: string; hits: TypedHit[]; isFailed: boolean }>();
  // Raised by `retry` only to run the effect again for an unchanged query.
  const [attempt, setAttempt] = useState(0);

  useEffect(() => {
    if (!query) return;
    let isCurrent = true;
    const wait = setTimeout(() => {
      // What one kind has found is shown although the other fails.
      const searches = (["chat", "agent"] as const).map((type) =>
        sessionKinds[type].searchContent(query).then(
          (hits) => hits.map((hit) => ({ ...hit, type })),
          (error: unknown) => void console.error("[搜索] 内容搜索失败:", error),
        ),
      );
      // A failed search has been turned into undefined above, so one rejection does not discard
      // the hits of the other kind.
      void Promise.all(searches).then((found) => {
        // If chat finds two hits and agent fails, `found` is an array and undefined: both hits are
        // kept and `isFailed` is true.
        if (isCurrent)
          setAnswer({ query, hits: found.flatMap((hits) => hits ?? []), isFailed: found.includes(undefined) });
      });
    }, TYPING_PAUSE_MS);
    // Two stages need stopping: the timer, if the search has not begun, and the flag, if its
    // answer is still on the way.
    return () => {
      isCurrent = false;
      clearTimeout(wait);
    };
  }, [query, attempt]);

  // With an answer for "ab" and the query now "abc", this is false at once, so old hits vanish in
  // the same render and the state is "loading".
  const isAnswered = answer?.query === query;
  const state = !query ? "idle" : !isAnswered ? "loading" : answer.isFailed ? "failed" : "done";
  const retry = () => {
    // Dropping the answer shows "loading" right away and not only after the typing pause.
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
  /**
   * Called as the mouse moves over the row, so pointer and arrow keys share one selection.
   */
  onPoint(): void;
  onChoose(): void;
}

/** Of Markdown, with the line below the head of a table: nobody reads them in one line. */
const MARKS = /\*\*|~~|`|(?:\| )?(?::?-{3,}:? *\| *)+|\| (?=\|)/g;

function ResultRow({ id, result, query, isSelected, onPoint, onChoose }: ResultRowProps) {
  // With a `snippet` the match lies in a message, and the title is drawn plain. Without one, the
  // matches are marked in the title.
  const { type, title, archived, snippet } = result;
  const { icon: Icon } = sessionKinds[type];
  const preview = useSessionPreview(result, { side: "right", openDelayMs: 400 });
  // The snippet is cut before Markdown marks are removed, since `start` and `length` count in the
  // raw text. "a **draft** b" with start 4 and length 5 gives "a **", "draft" and "** b", and then
  // "a ", "draft" and " b".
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
        {archived ? <Archive aria-label="已归档" /> : <Icon aria-hidden />}
      </span>
      <span className="flex min-w-0 flex-1 flex-col gap-2.5">
        <TitleText
          title={title}
          draw={(text) => (snippet ? text : <MarkedText pieces={splitAtMatches(text, query)} />)}
        />
        {snippet && (
          <span className="one-line text-caption text-muted-foreground">
            <MarkedText
              pieces={[
                snippet.text.slice(0, snippet.start),
                snippet.text.slice(snippet.start, snippet.start + snippet.length),
                snippet.text.slice(snippet.start + snippet.length),
              ].map((piece) => piece.replace(MARKS, ""))}
            />
          </span>
        )}
      </span>
      <SessionMarks type={type} sessionId={result.id} />
      {preview.panel}
    </div>
  );
}
