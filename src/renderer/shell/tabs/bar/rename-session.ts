import { toast } from "../../../lib/toast";
import { tabsAtom, type SessionType, type Store } from "../../../state";
import { sessionKinds } from "../../session-kinds";

/** Gives a session another title. The answer tells whether the host has taken it; if not, the user knows. */
export async function renameSession(store: Store, type: SessionType, id: string, title: string): Promise<boolean> {
  try {
    await sessionKinds[type].rename(store, id, title);
    store.set(tabsAtom, (tabs) => tabs.map((tab) => (tab.id === id ? { ...tab, title } : tab)));
    return true;
  } catch (error) {
    console.error("[TabBar] 更新对话标题失败:", error);
    toast.error("会话重命名失败，请重试");
    return false;
  }
}
