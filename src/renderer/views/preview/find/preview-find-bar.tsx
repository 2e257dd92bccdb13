import { CaseSensitive, Regex, WholeWord } from "lucide-react";
import { useEffect, useState } from "react";
import { FindBar } from "../../../ui/find-bar";
import type { PreviewFinder } from "../preview-view";
import type { FindOptions } from "./find-matches";

/** Long texts are searched once whoever types has paused. */
const PAUSE_MS = 80;
const toggles = [
  { option: "caseSensitive", label: "区分大小写", Icon: CaseSensitive },
  { option: "wholeWord", label: "全词匹配", Icon: WholeWord },
  { option: "regex", label: "正则表达式", Icon: Regex },
] as const;
const names = { previous: "上一个", next: "下一个", close: "关闭查找" };

export function PreviewFindBar({ finder, onClose }: { finder: PreviewFinder; onClose(): void }) {
  const [query, setQuery] = useState("");
  const [options, setOptions] = useState<FindOptions>({ caseSensitive: false, wholeWord: false, regex: false });
  const [{ count, active }, setFound] = useState({ count: 0, active: 0 });

  useEffect(() => {
    let isCurrent = true;
    async function search(isNew: boolean): Promise<void> {
      const count = await finder.find(query, options);
      const active = isNew && count > 0 ? await finder.step("next") : undefined;
      if (isCurrent)
        setFound((before) => ({ count, active: active ?? Math.min(before.active, Math.max(count - 1, 0)) }));
    }
    const timer = setTimeout(() => void search(true), PAUSE_MS);
    const endWatch = finder.watch?.(() => void search(false));
    return () => {
      isCurrent = false;
      clearTimeout(timer);
      endWatch?.();
    };
  }, [finder, query, options]);
  useEffect(() => () => finder.clear(), [finder]);

  async function step(direction: "next" | "previous"): Promise<void> {
    const next = await finder.step(direction);
    if (next !== undefined) setFound({ count, active: next });
  }
  return (
    <div
      role="search"
      data-riziro-find-ignore
      className="absolute top-2 right-4 left-4 z-2 ml-auto max-w-100 rounded-md bg-popover p-1 shadow-floating"
    >
      <FindBar
        label="在文件中查找"
        placeholder="查找"
        names={names}
        query={query}
        onChange={setQuery}
        status={count > 0 ? `${active + 1}/${count}` : "无结果"}
        toggles={(finder.takesPatterns ? toggles : toggles.slice(0, 1)).map(({ option, label, Icon }) => ({
          label,
          icon: <Icon />,
          isOn: options[option],
          onToggle: () => setOptions({ ...options, [option]: !options[option] }),
        }))}
        canStep={count > 0}
        onStep={(direction) => void step(direction)}
        onClose={onClose}
      />
    </div>
  );
}
