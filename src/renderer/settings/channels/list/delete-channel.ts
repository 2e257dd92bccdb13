import { toast } from "sonner";
import { desktopChannelsAtom } from "../../../state/channels/channel-list";
import { desktopAPI } from "../../../lib/desktop-api";
import { changeAgentDefaults, withoutChannel } from "../agents/agent-defaults";
import type { Store } from "../editor/channel-editor";

export async function deleteChannel(store: Store, id: string): Promise<void> {
  try {
    await desktopAPI.deleteChannel(id);
  } catch (error) {
    console.error("[渠道设置] 删除渠道失败:", error);
    throw error;
  }
  await changeAgentDefaults((defaults) => withoutChannel(defaults, id)).catch(() =>
    toast.error("渠道已删除，但默认模型设置保存失败"),
  );
  store.set(desktopChannelsAtom, (channels) => channels?.filter((channel) => channel.id !== id) ?? null);
}
