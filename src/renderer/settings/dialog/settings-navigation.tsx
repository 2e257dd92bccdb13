/*
 * Draws the search field and the list of tabs, and turns keys in the field into moves. The query
 * belongs to the caller. While it has text, a hidden reader draws the panels and hands their words
 * to the search, which narrows the list. An address in the query has a way of its own, to the
 * channels tab with the text passed on through an atom.
 */
import { useAtomValue, useSetAtom } from "jotai";
import { Plus } from "lucide-react";
import { useRef, type KeyboardEvent } from "react";
import { flushSync } from "react-dom";
import { Badge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { SearchField } from "../../ui/search-field";
import { SelectionList } from "../../ui/selection-list";
import { environmentNeedsAttentionAtom } from "../../state/environment";
import { newChannelWantedAtom, type SettingsTabId } from "../../state/settings/settings-dialog";
import { addressIn } from "../channels/providers/pasted-address";
import { SettingTextReader, useFoundTabs } from "./setting-search";

interface SettingsNavigationProps {
  query: string;
  onQueryChange(query: string): void;
  active: SettingsTabId;
  /**
   * Unlike onEnter, it does not ask for the focus to move into the content.
   */
  onChoose(tab: SettingsTabId): void;
  /** The person wants to go on at what the search has found. */
  onEnter(tab: SettingsTabId): void;
}

export function SettingsNavigation({ query, onQueryChange, active, onChoose, onEnter }: SettingsNavigationProps) {
  const list = useRef<HTMLDivElement>(null);
  const { found, read } = useFoundTabs(query);
  const address = addressIn(query);
  const wantChannel = useSetAtom(newChannelWantedAtom);
  const needsAttention = useAtomValue(environmentNeedsAttentionAtom);

  // The wish is set before the tab is chosen, so that it is there when the channels tab is drawn.
  // The whole trimmed query is passed on, not only the address that was recognised in it.
  function addChannel(): void {
    wantChannel(query.trim());
    onQueryChange("");
    onChoose("channels");
  }

  function onKeyDown(event: KeyboardEvent) {
    // While an input method composes, its keys pick characters and must not choose a tab.
    if (event.nativeEvent.isComposing) return;
    // On Enter an address comes before any tab that was found; the arrow down still leads to the
    // list.
    if (event.key === "Enter" && address) {
      event.preventDefault();
      return addChannel();
    }
    // Before those that only speak of it comes the one that has this name.
    const first = found.find(({ label }) => label === query.trim()) ?? found[0];
    // With nothing found, or with another key, the event stays with the field.
    if (!first || (event.key !== "Enter" && event.key !== "ArrowDown")) return;
    event.preventDefault();
    if (event.key === "Enter") return onEnter(first.value);
    // In the list the focus and what is shown go together.
    if (!found.some(({ value }) => value === active)) flushSync(() => onChoose(first.value));
    // The choice above is flushed, so the list already stands in its new state when it is searched
    // here. Without that the focus could go to an option of the old one.
    list.current?.querySelector<HTMLElement>("[role=option][tabindex='0']")?.focus();
  }

  return (
    <nav aria-label="设置导航" className="flex w-52 shrink-0 flex-col border-r border-border max-md:hidden">
      <div className="p-3">
        <SearchField
          id="settings-nav-search"
          label="搜索设置"
          value={query}
          onChange={onQueryChange}
          onKeyDown={onKeyDown}
        />
      </div>
      {query.trim() && <SettingTextReader onRead={read} />}
      {address && (
        <div className="px-3 pb-3">
          <Button icon={<Plus />} onClick={addChannel}>
            用这个地址添加渠道
          </Button>
        </div>
      )}
      <div ref={list} className="min-h-0 flex-1 overflow-y-auto px-2 pb-2">
        <SelectionList
          label="设置"
          items={found.map((tab) => ({
            ...tab,
            trailing: tab.note && <Badge tone={needsAttention ? "danger" : "primary"}>{tab.note}</Badge>,
          }))}
          value={active}
          onChange={onChoose}
          empty={
            <p role="status" className="px-2 py-4 text-center text-control text-muted-foreground">
              没有找到「{query.trim()}」
            </p>
          }
        />
      </div>
    </nav>
  );
}
