import { useStore } from "jotai";
import { useCallback } from "react";
import { toast } from "sonner";
import { desktopAPI } from "../../../lib/desktop-api";
import { conversationsAtom, tabsAtom } from "../../../state";

/** Gives a conversation another title. The answer tells whether the host has taken it; if not, the user knows. */
export function useRenameConversation(): (id: string, title: string) => Promise<boolean> {
  const store = useStore();
  return useCallback(
    async (id, title) => {
      try {
        const renamed = await desktopAPI.updateConversationTitle(id, title);
        store.set(conversationsAtom, (list) => list.map((each) => (each.id === id ? renamed : each)));
        store.set(tabsAtom, (tabs) =>
          tabs.map((tab) => (tab.sessionId === id ? { ...tab, title: renamed.title } : tab)),
        );
        return true;
      } catch (error) {
        console.error("[TabBar] 更新对话标题失败:", error);
        toast.error("会话重命名失败，请重试");
        return false;
      }
    },
    [store],
  );
}
