import { Activity, useEffect, useMemo, useRef, useState } from "react";
import type { SettingsTabId } from "../../state/settings/settings-dialog";
import { findKnownWords, findOptions, hasAllWords } from "../../ui/option";
import { markRevealed, matchesIn } from "../../ui/revealed";
import { useSettingsTabs, type SettingsTab } from "./settings-tabs";

/** What a tab says on the screen. */
interface TabText {
  whole: string;
  /** Each with its name first. */
  settings: readonly string[];
}
type TabTexts = Readonly<Partial<Record<SettingsTabId, TabText>>>;

/** The tabs in which the words of the query stand, with the settings that have them. */
export function useFoundTabs(query: string) {
  const tabs = useSettingsTabs();
  const [texts, read] = useState<TabTexts>({});
  const found = useMemo(() => {
    const withWords = findOptions(
      tabs.map((tab) => withText(tab, texts[tab.value], query)),
      query,
    );
    return withWords.length > 0 ? withWords : findKnownWords(tabs, query);
  }, [tabs, texts, query]);
  return { found, read };
}

function withText(tab: SettingsTab, text: TabText | undefined, query: string): SettingsTab {
  if (!text || !query.trim()) return tab;
  const names = text.settings
    .filter((setting) => hasAllWords(setting, query))
    .map((setting) => setting.split("\n")[0]!);
  return {
    ...tab,
    description: names.length > 0 ? names.join("、") : undefined,
    keywords: [...(tab.keywords ?? []), text.whole],
  };
}

/** Draws every tab where nobody sees it, without its effects, to read what its controls say. */
export function SettingTextReader({ onRead }: { onRead(texts: TabTexts): void }) {
  const tabs = useSettingsTabs();
  const root = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const read = () =>
      onRead(
        Object.fromEntries(
          Array.from(root.current!.children, (tab) => [(tab as HTMLElement).dataset.tab!, textsOf(tab)]),
        ),
      );
    const observer = new MutationObserver(read);
    observer.observe(root.current!, { childList: true, subtree: true });
    read();
    return () => observer.disconnect();
  }, [onRead]);
  return (
    <div ref={root} hidden>
      {tabs.map(({ value, Panel }) => (
        <div key={value} data-tab={value}>
          <Activity mode="hidden">
            <Panel />
          </Activity>
        </div>
      ))}
    </div>
  );
}

const textsOf = (tab: Element): TabText => ({
  whole: wordsShownIn(tab),
  settings: Array.from(tab.querySelectorAll("[data-setting]"), wordsShownIn),
});

function wordsShownIn(element: Element): string {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const texts: string[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode.textContent!);
  return texts.join("\n");
}

/** Rows that wait for the host come later. A jump after that would surprise. */
const LATEST_MS = 3000;

/** Brings the first setting into view that has all words of the query. Returns the end of waiting for it. */
export function revealSetting(
  content: HTMLElement | null,
  query: string,
  onFound?: (row: HTMLElement) => void,
): (() => void) | undefined {
  if (!content || !query.trim()) return undefined;
  const find = (selector: string) =>
    [...content.querySelectorAll<HTMLElement>(selector)].find((each) =>
      hasAllWords(`${wordsShownIn(each)}\n${each.dataset.settingPlace ?? ""}`, query),
    );
  const observer = new MutationObserver(reveal);
  function reveal(): void {
    const row = find("[data-setting]");
    if (!row) return;
    const closed = row.closest("[data-state=closed]");
    // The trigger of a closed part stands before it. What it opens is a change, and so leads here again.
    if (closed) return void (closed.previousElementSibling as HTMLElement).click();
    observer.disconnect();
    row.scrollIntoView({ block: "center" });
    markRevealed(row, matchesIn(row, query));
    onFound?.(row);
  }
  observer.observe(content, { childList: true, subtree: true, attributeFilter: ["data-state"] });
  if (!find("[data-setting]")) find("[data-setting-place]")?.click();
  reveal();
  const timer = setTimeout(() => observer.disconnect(), LATEST_MS);
  return () => {
    clearTimeout(timer);
    observer.disconnect();
  };
}
