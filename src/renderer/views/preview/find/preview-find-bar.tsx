/*
 * Puts a question to the finder whenever the query or an option changes, and shows the count and
 * position in the find bar. An answer carries the finder, query and options it belongs to, so one
 * to an older question reads as pending. The search effect waits for a pause in typing, searches
 * again when the finder reports another text, and drops results that arrive after its cleanup.
 */
import type { FindOptions } from "@riziro/shared/text-search";
import { CaseSensitive, Regex, WholeWord } from "lucide-react";
import { useEffect, useState } from "react";
import { failureText } from "../../../lib/failure-text";
import { FindBar } from "../../../ui/find-bar";
import type { PreviewFinder } from "../preview-view";

/** Long texts are searched once whoever types has paused. */
const PAUSE_MS = 80;
const toggles = [
  { option: "caseSensitive", label: "区分大小写", Icon: CaseSensitive },
  { option: "wholeWord", label: "全词匹配", Icon: WholeWord },
  { option: "regex", label: "正则表达式", Icon: Regex },
] as const;
const names = { previous: "上一个", next: "下一个", close: "关闭查找" };

/** To which question it is one, and where the reader is among what was found. */
interface Answer {
  finder: PreviewFinder;
  query: string;
  options: FindOptions;
  count: number;
  active: number;
  /** Why nobody knows what there is. */
  failure?: string;
}

function statusOf(found: Answer | undefined): string {
  if (!found) return "…";
  if (found.failure) return found.failure;
  // The active index counts from 0, so index 0 of 12 matches reads 1/12.
  return found.count > 0 ? `${found.active + 1}/${found.count}` : "无结果";
}

export function PreviewFindBar({ finder, onClose }: { finder: PreviewFinder; onClose(): void }) {
  const [query, setQuery] = useState("");
  const [options, setOptions] = useState<FindOptions>({ caseSensitive: false, wholeWord: false, regex: false });
  const [answer, setAnswer] = useState<Answer>();
  // Options are compared by identity, which works because each toggle sets a new object. finderIn
  // tells a repeated question from a new one in the same way.
  const isAnswered = answer?.finder === finder && answer.query === query && answer.options === options;
  const found = isAnswered ? answer : undefined;

  useEffect(() => {
    let isCurrent = true;
    let hasAnswered = false;
    async function search(isNew: boolean): Promise<void> {
      const count = await finder.find(query, options);
      // An undefined count is no result: the search was overtaken or the text cannot be read yet,
      // so the last answer stays.
      if (!isCurrent || count === undefined) return;
      // What was still being read has brought its first places.
      const isFirst = isNew || !hasAnswered;
      hasAnswered = true;
      const active = isFirst && count > 0 ? await finder.step("next") : undefined;
      if (!isCurrent) return;
      setAnswer((before) => {
        // When a changed text has fewer matches, the index is held in range: 4 with 3 matches left
        // becomes 2, and no matches give 0.
        const kept = Math.min(before?.active ?? 0, Math.max(count - 1, 0));
        return { finder, query, options, count, active: active ?? kept };
      });
    }
    const fail = (error: unknown) => {
      if (!isCurrent) return;
      finder.clear();
      setAnswer({ finder, query, options, count: 0, active: 0, failure: failureText(error, "查找失败") });
    };
    const timer = setTimeout(() => void search(true).catch(fail), PAUSE_MS);
    const endWatch = finder.watch?.(() => void search(false).catch(fail));
    return () => {
      isCurrent = false;
      clearTimeout(timer);
      endWatch?.();
    };
  }, [finder, query, options]);
  // Depends on the finder alone, so its marks go when the bar closes or the finder changes, not
  // between two queries.
  useEffect(() => () => finder.clear(), [finder]);

  async function step(direction: "next" | "previous"): Promise<void> {
    const next = await finder.step(direction);
    if (next !== undefined) setAnswer((now) => now && { ...now, active: next });
  }
  return (
    <FindBar
      label="在文件中查找"
      placeholder="查找"
      names={names}
      query={query}
      onChange={setQuery}
      status={statusOf(found)}
      toggles={toggles.map(({ option, label, Icon }) => ({
        label,
        icon: <Icon />,
        isOn: options[option],
        onToggle: () => setOptions({ ...options, [option]: !options[option] }),
      }))}
      canStep={found !== undefined && found.count > 0}
      onStep={(direction) => void step(direction)}
      onClose={onClose}
    />
  );
}
