/*
 * Loads the selected Core's conversations and, on the first successful reading, rebuilds the tabs
 * and starts keeping them. Later readings and single changes only renew the list and pass it on to
 * the chat tabs. When the Core's key changes, the tabs are captured, saving ends and the window's
 * state is emptied, in that order, before the next reading starts. `served`, `endSaving` and
 * `endReading` carry this state between the callbacks.
 */
import type { ConversationChange, ConversationMeta, WindowBootstrap } from "@riziro/shared/messages";
import type { AppSettings, SavedTabState } from "@riziro/shared/settings";
import { toast } from "../../lib/toast";
import { onCatalogChanged } from "../catalog-changes";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost } from "../../lib/follow-host";
import { chosenWorkspaceIdAtom } from "../agents/workspaces";
import { coreKey, currentTarget, isCoreReady, isSameCore } from "../core-target/core-rules";
import { coreTargetStateAtom, type Store } from "../core-target/core-target-atoms";
import { restoreTabs } from "../tabs/restore-tabs";
import { captureTabs, saveTabs } from "../tabs/save-tabs";
import { toldBrowserStatesAtom } from "../browser/browser-states";
import { filePreviewStatesAtom, lastPreviewsAtom } from "../previews/preview-state";
import { tellOfEarlierDrafts } from "../previews/text-drafts";
import { activeTabIdAtom, tabMruAtom, tabsAtom } from "../tabs/tab-atoms";
import { scratchTabId } from "../tabs/tab-record";
import { keepOpenWork, restoreOpenWork } from "../tabs/work-after-reload";
import { splitGroupsAtom } from "../tabs/work-surfaces";
import { windowBootstrapAtom } from "../window/window-atoms";
import { activateTab, markActiveTab } from "./activate-tab";
import { followListInTabs } from "./close-tabs-of";
import { conversationsAtom, sessionRefreshTriggerAtom, sessionRestoreStatusAtom } from "./session-atoms";

interface Reading {
  conversations: readonly ConversationMeta[];
  /** Only until the tabs are there. */
  beginning: { settings: AppSettings; bootstrap: WindowBootstrap } | null;
}

const failureNotice = "session-lists";

/**
 * Gives the window the conversations of the selected Core and the tabs that it had with it, keeps both as the host has
 * them, and begins anew when another Core is selected.
 */
export function restoreSessions(store: Store): () => void {
  // The target that the running reading and saving belong to. It stays the old one until both have
  // been dealt with.
  let served = store.get(coreTargetStateAtom);
  /** How this window stood with each Core when it turned to another. Only the main one's tabs are kept over restarts. */
  const left = new Map<string, SavedTabState>();
  // Set from the moment the tabs are restored until the Core's key changes, so it also tells
  // whether `begin` still has to run.
  let endSaving: (() => void) | undefined;
  let endReading = read();

  function read(): () => void {
    // Nothing is read from a Core that is not ready; the subscription below calls `read` again
    // once that changes.
    if (!isCoreReady(served)) return () => {};
    return followHost<Reading>({
      name: "Core 会话恢复",
      async load() {
        // If one of the requests fails, the whole reading fails, so tabs are not restored without
        // their list.
        const [conversations, beginning] = await Promise.all([
          desktopAPI.listConversations(true),
          endSaving ? null : readBeginning(),
        ]);
        return { conversations, beginning };
      },
      subscribe(_, reload, adjust) {
        // A failed first reading goes back to "loading", while a window that is "ready" keeps its
        // tabs in use during the retry.
        const retry = () => {
          if (store.get(sessionRestoreStatusAtom) === "error") store.set(sessionRestoreStatusAtom, "loading");
          reload();
        };
        const releases = [
          onCatalogChanged("conversations", reload),
          desktopAPI.onConversationChanged((change) => adjust(() => showChange(store, change))),
          store.sub(sessionRefreshTriggerAtom, retry),
        ];
        return () => releases.forEach((release) => release());
      },
      take({ conversations, beginning }) {
        toast.dismiss(failureNotice);
        store.set(conversationsAtom, conversations);
        // `endSaving` is asked again here because another reading may have restored the tabs since
        // this one was started.
        if (beginning && !endSaving) begin(conversations, beginning);
        else followListInTabs(store, "chat", conversations);
      },
      failed(error) {
        console.error("[Core 会话恢复] 失败:", error);
        const isOpen = store.get(sessionRestoreStatusAtom) === "ready";
        if (!isOpen) store.set(sessionRestoreStatusAtom, "error");
        toast.error(isOpen ? "会话已打开，但侧栏目录加载失败" : "恢复当前内核会话失败，请重新连接或选择会话", {
          id: failureNotice,
          action: { label: "重试目录", onClick: () => store.set(sessionRefreshTriggerAtom, (count) => count + 1) },
        });
      },
    });
  }

  function begin(
    conversations: readonly ConversationMeta[],
    { settings, bootstrap }: NonNullable<Reading["beginning"]>,
  ) {
    const core = coreKey(served);
    // Tabs can be opened before the reading ends; they are handed to `restoreTabs` along with the
    // saved ones.
    const opened = { tabs: store.get(tabsAtom), activeTabId: store.get(activeTabIdAtom) };
    // The primary window takes its tabs from the settings just read, even on returning to a Core.
    // Another window has only `left`, which gives undefined on its first visit.
    const saved = bootstrap.isPrimary ? savedTabs(settings, core) : left.get(core);
    const target = currentTarget(served);
    const coreId = target?.kind === "remote" ? target.coreId : undefined;
    const { tabs, activeTabId, groups, workspaceId } = restoreTabs(saved, opened, conversations, coreId);
    store.set(tabsAtom, tabs);
    store.set(splitGroupsAtom, groups);
    if (workspaceId) store.set(chosenWorkspaceIdAtom, workspaceId);
    const reloaded = restoreOpenWork(store, core);
    // A tab already active wins, then the one from before a reload, then the saved one. A reload
    // without an active tab does not fall back to the saved one.
    const wantedId = opened.activeTabId ?? (reloaded ?? { activeTabId }).activeTabId;
    // The host may have led this window to another page meanwhile.
    markActiveTab(store, store.get(tabsAtom).find(({ id }) => id === wantedId) ?? null);
    store.set(windowBootstrapAtom, (before) => before ?? bootstrap);
    store.set(sessionRestoreStatusAtom, "ready");
    const releases = [saveTabs(store, core, settings.coreTabStates), keepOpenWork(store, core)];
    // From here on, readings no longer call `begin`.
    endSaving = () => releases.forEach((release) => release());
    if (bootstrap.isPrimary && !reloaded) {
      tellOfEarlierDrafts(core).catch((error: unknown) => console.error("[文件预览] 读取草稿失败:", error));
    }
  }

  const unsubscribe = store.sub(coreTargetStateAtom, () => {
    const next = store.get(coreTargetStateAtom);
    // The atom can change without touching the Core or its readiness; the running reading then
    // goes on.
    if (isSameCore(served, next) && isCoreReady(served) === isCoreReady(next)) return;
    endReading();
    // If only the readiness changed, tabs and saving stay, and the next reading just renews the
    // list.
    if (coreKey(served) !== coreKey(next)) {
      // Must come before `forget`, which empties the tabs. Without `endSaving` they were never
      // restored, and capturing them would replace a good earlier entry.
      if (endSaving) left.set(coreKey(served), captureTabs(store));
      endSaving?.();
      endSaving = undefined;
      forget(store);
    }
    served = next;
    endReading = read();
  });
  return () => {
    unsubscribe();
    endReading();
    endSaving?.();
  };
}

/** The list stays in the host's order: the last used first. */
function showChange(store: Store, change: ConversationChange): void {
  const id = "deletedId" in change ? change.deletedId : change.conversation.id;
  const conversations = store.get(conversationsAtom).filter((each) => each.id !== id);
  if ("conversation" in change) {
    const { updatedAt } = change.conversation;
    // With times 80, 50, 20, a change at 50 goes to place 1, before its equal; one at 10 finds no
    // place and goes last.
    const place = conversations.findIndex((each) => each.updatedAt <= updatedAt);
    conversations.splice(place < 0 ? conversations.length : place, 0, change.conversation);
  }
  store.set(conversationsAtom, conversations);
  followListInTabs(store, "chat", conversations);
}

async function readBeginning(): Promise<Reading["beginning"]> {
  const [settings, bootstrap] = await Promise.all([desktopAPI.getSettings(), desktopAPI.getWindowBootstrap()]);
  return { settings, bootstrap };
}

/**
 * Once `coreTabStates` exists it alone counts, even if it has no entry for this Core. Otherwise
 * the single `tabState` serves whichever Core is selected.
 */
function savedTabs({ coreTabStates, tabState, scratchPadActive }: AppSettings, core: string): unknown {
  if (coreTabStates) return coreTabStates[core];
  return scratchPadActive ? { ...tabState, activeTabId: scratchTabId } : tabState;
}

/**
 * Maps are replaced, not cleared, because atoms notice only a new value.
 */
function forget(store: Store): void {
  store.set(conversationsAtom, []);
  store.set(tabsAtom, []);
  store.set(tabMruAtom, []);
  store.set(splitGroupsAtom, []);
  store.set(chosenWorkspaceIdAtom, null);
  store.set(filePreviewStatesAtom, new Map());
  store.set(lastPreviewsAtom, new Map());
  store.set(toldBrowserStatesAtom, new Map());
  activateTab(store, null);
  store.set(sessionRestoreStatusAtom, "loading");
}
