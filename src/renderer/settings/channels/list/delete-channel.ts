/*
 * Deletes a channel through its home and then drops it from the list; a failed removal stops
 * before that, while a failed follow-up only shows a toast.
 */
import { toast } from "../../../lib/toast";
import { channelHomeAtom } from "../channel-home";
import type { Store } from "../editor/channel-editor";

export async function deleteChannel(store: Store, id: string): Promise<void> {
  const home = store.get(channelHomeAtom);
  try {
    await home.remove(id);
  } catch (error) {
    console.error("[渠道设置] 删除渠道失败:", error);
    throw error;
  }
  await home.removed(id).catch(() => toast.error("渠道已删除，但默认模型设置保存失败"));
  store.set(home.listAtom, (channels) => channels?.filter((channel) => channel.id !== id) ?? null);
}
