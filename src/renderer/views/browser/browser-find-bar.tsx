import type { BrowserFindState } from "@riziro/shared/messages";
import { CaseSensitive, ChevronDown, ChevronUp, X } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState, type KeyboardEvent, type RefObject } from "react";
import { IconButton } from "../../ui/icon-button";
import { TextField } from "../../ui/text-field";

interface BrowserFindBarProps {
  state: BrowserFindState | null;
  onFind(query: string, next: boolean, forward: boolean, matchCase: boolean): void;
  onClose(): void;
  inputRef: RefObject<HTMLInputElement | null>;
}

/** Whoever types gets an answer once they pause. */
const pauseMs = 120;

export function BrowserFindBar({ state, onFind, onClose, inputRef }: BrowserFindBarProps) {
  const [query, setQuery] = useState(state?.query ?? "");
  const [matchCase, setMatchCase] = useState(state?.matchCase ?? false);
  const [isComposing, setIsComposing] = useState(false);
  const pause = useRef<ReturnType<typeof setTimeout>>(undefined);
  const search = useEffectEvent(onFind);
  useEffect(() => {
    if (isComposing) return;
    pause.current = setTimeout(() => search(query, false, true, matchCase), pauseMs);
    return () => clearTimeout(pause.current);
  }, [query, matchCase, isComposing]);

  function onKeyDown(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Escape") onClose();
    else if (event.key === "Enter" && event.target === inputRef.current) {
      clearTimeout(pause.current);
      onFind(query, true, !event.shiftKey, matchCase);
    } else return;
    event.preventDefault();
    event.stopPropagation();
  }

  const isAnswered = state && state.query === query && state.matchCase === matchCase && !state.searching;
  const cannotStep = query === "" || isComposing;
  return (
    <div
      role="search"
      aria-label="在网页中查找"
      onKeyDown={onKeyDown}
      className="flex shrink-0 items-center gap-0.5 border-b border-border p-1.5"
    >
      <div className="min-w-0 flex-1">
        <TextField
          ref={inputRef}
          autoFocus
          aria-label="查找网页内容"
          placeholder="在网页中查找"
          value={query}
          onChange={setQuery}
          onCompositionStart={() => setIsComposing(true)}
          onCompositionEnd={() => setIsComposing(false)}
          trailing={
            <span role="status" className="text-caption tabular-nums">
              {query && (isAnswered ? `${state.activeMatchOrdinal}/${state.matches}` : "…")}
            </span>
          }
        />
      </div>
      <IconButton
        size="small"
        label="区分大小写"
        icon={<CaseSensitive />}
        aria-pressed={matchCase}
        onClick={() => setMatchCase(!matchCase)}
      />
      <IconButton
        size="small"
        label="上一个匹配"
        icon={<ChevronUp />}
        disabled={cannotStep}
        onClick={() => onFind(query, true, false, matchCase)}
      />
      <IconButton
        size="small"
        label="下一个匹配"
        icon={<ChevronDown />}
        disabled={cannotStep}
        onClick={() => onFind(query, true, true, matchCase)}
      />
      <IconButton size="small" label="关闭网页查找" icon={<X />} onClick={onClose} />
    </div>
  );
}
