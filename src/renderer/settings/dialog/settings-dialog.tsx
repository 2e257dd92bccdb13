/*
 * Draws the settings dialog, with the navigation beside the panel of the open tab, or a select
 * above it in a narrow window. The wanted tab is held in an atom and the shown one is derived from
 * it, so the two can differ. Steps that take the open panel away go through the leave guard, which
 * runs them at once or holds them until the person has decided. The query is kept here because it
 * both filters the navigation and picks the setting that is scrolled into view.
 */
import { useAtom, useStore } from "jotai";
import { X } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Button } from "../../ui/button";
import { Dialog } from "../../ui/dialog";
import { IconButton } from "../../ui/icon-button";
import { ScrollRegion } from "../../ui/scroll-region";
import { Select } from "../../ui/select";
import { firstFocusableOf } from "../../lib/focusable";
import { useLeaveGuard } from "./leave-guard";
import { revealSetting } from "./setting-search";
import { SettingsNavigation } from "./settings-navigation";
import { focusHome, focusOnArrival } from "../../state/keys";
import {
  ledBelowSettingsAtom,
  settingsActiveTabAtom,
  settingsOpenAtom,
  type SettingsTabId,
} from "../../state/settings/settings-dialog";
import { nearestTab, useSettingsTabs } from "./settings-tabs";

/** In a narrow window the second stands in the place of the first. */
const entrances = ["settings-nav-search", "settings-mobile-nav"];

/**
 * Puts the first focus on the entrance that can be seen at this width. If neither can, the event
 * is left alone and the dialog places the focus itself.
 */
function focusEntrance(event: Event): void {
  const entrance = entrances.map((id) => document.getElementById(id)).find((element) => element?.checkVisibility());
  if (!entrance) return;
  event.preventDefault();
  entrance.focus({ preventScroll: true });
}

export function SettingsDialog() {
  const [isOpen, setIsOpen] = useAtom(settingsOpenAtom);
  const [wanted, setWanted] = useAtom(settingsActiveTabAtom);
  const [query, setQuery] = useState("");
  const { leave, guard } = useLeaveGuard();
  const content = useRef<HTMLDivElement>(null);
  const settingsTabs = useSettingsTabs();
  const active = nearestTab(settingsTabs, wanted);

  /** Counts how often the person has asked for the keys to go on in the content. */
  const [entries, setEntries] = useState(0);
  // The count that the effect has last acted on. It is a ref, since a change of it needs no new
  // drawing.
  const entered = useRef(0);

  useEffect(() => {
    // The effect also runs for a new query or tab, and then the focus has to stay where it is.
    // Only a count that has moved on, say from 1 to 2, takes it into the content.
    const isEntering = entered.current !== entries;
    entered.current = entries;
    // The region has the focus at once, even if the row comes late or not at all.
    if (isEntering) content.current!.focus();
    // Handing back the end of the waiting lets React stop the former search before the next
    // begins.
    return revealSetting(content.current, query, (row) => isEntering && firstFocusableOf(row)?.focus());
  }, [active.value, query, entries]);

  const close = () => leave(() => setIsOpen(false));
  const store = useStore();
  // Tells onClosed whether the dialog went to let something below it be seen.
  const isLedBelow = useRef(false);
  // An effect event, so that the subscription, which is made once for a store, still meets the
  // current isOpen and leave.
  const letSee = useEffectEvent(() => {
    if (!isOpen) return;
    leave(() => {
      // Set within the guarded step: if the person stays, it is not raised, and a later plain
      // close is not taken for this one.
      isLedBelow.current = true;
      setIsOpen(false);
    });
  });
  useEffect(() => store.sub(ledBelowSettingsAtom, () => letSee()), [store]);

  // The tab that is already shown needs no guard, as its panel stays.
  function choose(tab: SettingsTabId): void {
    if (tab !== active.value) leave(() => setWanted(tab));
    // The open tab stood in for another one, which may come back.
    else setWanted(tab);
  }
  function enter(tab: SettingsTabId): void {
    // The count rises together with the tab, so no focus moves into the content while the guard is
    // still asking. For the tab already shown, the count alone makes the effect run again.
    const goOn = () => {
      setWanted(tab);
      setEntries((count) => count + 1);
    };
    if (tab === active.value) goOn();
    else leave(goOn);
  }

  return (
    <Dialog
      isOpen={isOpen}
      onClose={close}
      title="设置"
      description="应用偏好、模型与连接配置"
      size="room"
      isBare
      onOpenAutoFocus={focusEntrance}
      onClosed={() => {
        // The next opening starts without the former search.
        setQuery("");
        if (isLedBelow.current) focusOnArrival();
        // The button that led here goes when what it asked for is done.
        else if (document.activeElement === document.body) focusHome();
        // Cleared only after it was read above, for the next closing.
        isLedBelow.current = false;
      }}
    >
      <div className="flex min-h-0 flex-1">
        <span className="sr-only focus-within:not-sr-only focus-within:absolute focus-within:top-3 focus-within:left-3 focus-within:z-10">
          <Button onClick={() => content.current?.focus()}>跳到设置内容</Button>
        </span>
        <SettingsNavigation
          query={query}
          onQueryChange={setQuery}
          active={active.value}
          onChoose={choose}
          onEnter={enter}
        />
        <div className="@container flex min-w-0 flex-1 flex-col">
          <header className="flex shrink-0 items-center gap-3 px-6 pt-4 pb-3">
            <div className="min-w-0 flex-1 max-md:hidden">
              <p className="text-caption text-muted-foreground">{active.group}</p>
              <h2 className="text-title font-semibold">{active.label}</h2>
            </div>
            <div className="min-w-0 flex-1 md:hidden">
              <Select
                id="settings-mobile-nav"
                aria-label="设置"
                options={settingsTabs}
                value={active.value}
                onChange={choose}
              />
            </div>
            <IconButton label="关闭设置" icon={<X />} onClick={close} />
          </header>
          <ScrollRegion
            key={active.value}
            ref={content}
            id="settings-main-content"
            role="region"
            aria-label={`${active.label}设置`}
            tabIndex={-1}
            // A panel has its width from the dialog, so that nothing moves when a scrollbar comes or goes.
            className="min-h-0 flex-1 scroll-py-16 overflow-x-hidden px-6 pt-1 pb-6 outline-none *:w-[calc(100cqw-(--spacing(12)))]"
          >
            <active.Panel />
          </ScrollRegion>
        </div>
      </div>
      {guard}
    </Dialog>
  );
}
