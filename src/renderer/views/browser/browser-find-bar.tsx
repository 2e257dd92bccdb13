/*
 * Keeps what is typed in the find field and asks for a search once typing pauses. The answer comes
 * back through state, and it counts only when it fits the present query and case setting. Until
 * then the status shows dots in place of numbers.
 */
import type { BrowserFindState } from "@riziro/shared/messages";
import { CaseSensitive } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState, type RefObject } from "react";
import { FindBar } from "../../ui/find-bar";

interface BrowserFindBarProps {
  state: BrowserFindState | null;
  onFind(query: string, next: boolean, forward: boolean, matchCase: boolean): void;
  onClose(): void;
  inputRef: RefObject<HTMLInputElement | null>;
}

/** Whoever types gets an answer once they pause. */
const pauseMs = 120;
const names = { previous: "上一个匹配", next: "下一个匹配", close: "关闭网页查找" };

export function BrowserFindBar({ state, onFind, onClose, inputRef }: BrowserFindBarProps) {
  const [query, setQuery] = useState(state?.query ?? "");
  const [matchCase, setMatchCase] = useState(state?.matchCase ?? false);
  const pause = useRef<ReturnType<typeof setTimeout>>(undefined);
  // The parent hands in a new function on each render. As an effect event it does not start the
  // pause again.
  const search = useEffectEvent(onFind);
  // An answer for "ca" does not count once the field holds "cat".
  const isAnswered = state && state.query === query && state.matchCase === matchCase && !state.searching;
  // A page that takes the place of the one that was searched has not answered yet.
  useEffect(() => {
    if (isAnswered) return;
    pause.current = setTimeout(() => search(query, false, true, matchCase), pauseMs);
    return () => clearTimeout(pause.current);
  }, [query, matchCase, isAnswered]);

  return (
    <FindBar
      ref={inputRef}
      label="查找网页内容"
      placeholder="在网页中查找"
      names={names}
      query={query}
      onChange={setQuery}
      status={isAnswered ? `${state.activeMatchOrdinal}/${state.matches}` : "…"}
      toggles={[
        { label: "区分大小写", icon: <CaseSensitive />, isOn: matchCase, onToggle: () => setMatchCase(!matchCase) },
      ]}
      canStep={query !== ""}
      onStep={(direction) => {
        // Drops a search that still waits, which would otherwise begin anew just after this step.
        clearTimeout(pause.current);
        onFind(query, true, direction === "next", matchCase);
      }}
      onClose={onClose}
    />
  );
}
