/*
 * Searches a preview as the user types and steps through the matches. Each change of query,
 * options or finder starts one effect, which searches after a pause and also watches the content
 * for changes. The finder holds the marks and the position; the bar only mirrors count and active
 * index for display. Late answers of a former effect are dropped.
 */
import { CaseSensitive, ChevronDown, ChevronUp, Regex, WholeWord, X } from "lucide-react";
import { useEffect, useState, type KeyboardEvent } from "react";
import { IconButton } from "../../../ui/icon-button";
import { TextField } from "../../../ui/text-field";
import type { PreviewFinder } from "../preview-view";
import type { FindOptions } from "./find-matches";

/** Long texts are searched once whoever types has paused. */
const PAUSE_MS = 80;
/**
 * Case comes first for a reason: a finder that takes no patterns is offered just the first of
 * these.
 */
const toggles = [
  { option: "caseSensitive", label: "区分大小写", Icon: CaseSensitive },
  { option: "wholeWord", label: "全词匹配", Icon: WholeWord },
  { option: "regex", label: "正则表达式", Icon: Regex },
] as const;

export function FindBar({ finder, onClose }: { finder: PreviewFinder; onClose(): void }) {
  const [query, setQuery] = useState("");
  const [options, setOptions] = useState<FindOptions>({ caseSensitive: false, wholeWord: false, regex: false });
  // `active` counts from 0 and is shown with 1 added.
  const [{ count, active }, setFound] = useState({ count: 0, active: 0 });

  useEffect(() => {
    let isCurrent = true;
    // A new search steps to a match, while a change of the content only counts again and leaves
    // the user's position alone.
    async function search(isNew: boolean): Promise<void> {
      const count = await finder.find(query, options);
      const active = isNew && count > 0 ? await finder.step("next") : undefined;
      // The position is held within the new count: index 4 with 3 matches left becomes 2, and with
      // none it becomes 0.
      if (isCurrent)
        setFound((before) => ({ count, active: active ?? Math.min(before.active, Math.max(count - 1, 0)) }));
    }
    const timer = setTimeout(() => void search(true), PAUSE_MS);
    const endWatch = finder.watch?.(() => void search(false));
    // Runs before the next search is set up, so a letter typed within the pause cancels the search
    // for the one before.
    return () => {
      isCurrent = false;
      clearTimeout(timer);
      endWatch?.();
    };
  }, [finder, query, options]);
  // Apart from the effect above, whose cleanup runs with each letter: this one clears only when
  // the finder changes or the bar closes.
  useEffect(() => () => finder.clear(), [finder]);

  async function step(direction: "next" | "previous"): Promise<void> {
    const next = await finder.step(direction);
    // Undefined leaves the display as it is.
    if (next !== undefined) setFound({ count, active: next });
  }
  function onKeyDown(event: KeyboardEvent): void {
    // While an input method composes, Enter and Escape belong to it: they choose or drop a
    // candidate.
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Escape") onClose();
    else if (event.key === "Enter") void step(event.shiftKey ? "previous" : "next");
    else return;
    // Reached only for the two keys handled above. Others go on to the field and to the handlers
    // around the bar.
    event.preventDefault();
    event.stopPropagation();
  }

  // The root carries `data-riziro-find-ignore`, which keeps the bar's own text out of the matches.
  return (
    <div
      role="search"
      data-riziro-find-ignore
      onKeyDown={onKeyDown}
      className="absolute top-2 right-4 left-4 z-2 ml-auto flex max-w-100 items-center gap-0.5 rounded-md bg-popover p-1 shadow-floating"
    >
      <div className="min-w-0 flex-1">
        <TextField
          autoFocus
          aria-label="在文件中查找"
          placeholder="查找"
          value={query}
          onChange={setQuery}
          trailing={
            <span role="status" className="text-caption tabular-nums">
              {query && (count > 0 ? `${active + 1}/${count}` : "无结果")}
            </span>
          }
        />
      </div>
      {(finder.takesPatterns ? toggles : toggles.slice(0, 1)).map(({ option, label, Icon }) => (
        <IconButton
          key={option}
          size="small"
          label={label}
          icon={<Icon />}
          aria-pressed={options[option]}
          onClick={() => setOptions({ ...options, [option]: !options[option] })}
        />
      ))}
      <IconButton
        size="small"
        label="上一个"
        icon={<ChevronUp />}
        disabled={count === 0}
        onClick={() => void step("previous")}
      />
      <IconButton
        size="small"
        label="下一个"
        icon={<ChevronDown />}
        disabled={count === 0}
        onClick={() => void step("next")}
      />
      <IconButton size="small" label="关闭查找" icon={<X />} onClick={onClose} />
    </div>
  );
}
