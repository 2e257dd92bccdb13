import type { ChatToolInfo } from "@riziro/shared/messages";
import { atom } from "jotai";
import { toast } from "../lib/toast";
import { coreTargetStateAtom, type Store } from ".";
import { desktopAPI } from "../lib/desktop-api";
import { failureText } from "../lib/failure-text";
import { followHost } from "../lib/follow-host";
import { onCatalogChanged } from "./catalog-changes";
import { followOwner } from "./core-target/follow-owner";

/** What models can be offered in Chat mode, as the host has it; null until it has been loaded. */
export const chatToolsAtom = atom<readonly ChatToolInfo[] | null>(null);
/** Why the list could not be read. What was read before stays in `chatToolsAtom`. */
export const chatToolsFailureAtom = atom<string | null>(null);
/** Also when they cannot be read. */
export const areChatToolsReadAtom = atom((get) => get(chatToolsAtom) !== null || get(chatToolsFailureAtom) !== null);

export const enabledChatToolIdsAtom = atom((get) =>
  ((get(chatToolsFailureAtom) === null && get(chatToolsAtom)) || [])
    .filter(({ enabled, available }) => enabled && available)
    .map(({ meta }) => meta.id),
);

const refreshesAtom = atom(0);
const failureNotice = "chat-tools-failure";
/** The host tells of changes where the system lets it watch the file. Who shows the list makes sure. */
export const refreshChatTools = (store: Store) => store.set(refreshesAtom, (count) => count + 1);

export const followChatTools = (store: Store): (() => void) =>
  followOwner(
    store,
    () => follow(store),
    () => {
      store.set(chatToolsAtom, null);
      store.set(chatToolsFailureAtom, null);
    },
  );

function follow(store: Store): () => void {
  return followHost<readonly ChatToolInfo[]>({
    name: "Chat 工具",
    load: () => desktopAPI.getChatTools(),
    subscribe(_, reload) {
      const releases = [
        desktopAPI.onCustomToolChanged(reload),
        store.sub(refreshesAtom, reload),
        // Who has signed in may have pictures drawn by the team's service.
        onCatalogChanged("account", reload),
      ];
      return () => releases.forEach((release) => release());
    },
    take(tools) {
      store.set(chatToolsAtom, tools);
      store.set(chatToolsFailureAtom, null);
      toast.dismiss(failureNotice);
    },
    failed(error) {
      console.error("[Chat 工具] 加载失败:", error);
      if (store.get(chatToolsFailureAtom) === null)
        toast.error(failureText(error), { id: failureNotice, duration: 15_000 });
      store.set(chatToolsFailureAtom, failureText(error));
    },
  });
}

/** The host refuses a change that was meant for another Core than the one that serves the window now. */
export function toolScopeOf(store: Store) {
  const { currentId, generation } = store.get(coreTargetStateAtom);
  return { targetId: currentId, generation };
}

export async function switchChatTool(store: Store, toolId: string, enabled: boolean): Promise<void> {
  await desktopAPI.updateChatToolState(toolId, { enabled }, toolScopeOf(store));
  store.set(
    chatToolsAtom,
    (tools) => tools?.map((tool) => (tool.meta.id === toolId ? { ...tool, enabled } : tool)) ?? null,
  );
}
