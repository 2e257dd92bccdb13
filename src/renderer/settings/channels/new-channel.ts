/*
 * Wraps the general channel editor for a channel that does not exist yet, and adds the step that
 * creates it. The form's values live in the editor's state. A create first settles the field in
 * use and the model list, then checks for an obstacle, and only then calls the desktop API. The
 * outcome is kept in the closure, so create and flush share one result.
 */
import type { Channel } from "@riziro/shared/messages";
import { toast } from "sonner";
import { showChannelAtom } from "../../lib/channels/channel-list";
import { desktopAPI } from "../../lib/desktop-api";
import { followAgentAvailability } from "./agent-defaults";
import { isChannelAgentUsable } from "./agent-use";
import { createChannelEditor, type ChannelEditor, type Store } from "./channel-editor";
import { describeObstacle, initialState, wantsModelList } from "./editor-state";
import { toCreateInput, valuesFor } from "./form-values";

export interface NewChannelEditor extends ChannelEditor {
  /**
   * Creates the channel, once: whoever asks again gets the same one. Null when something is missing, which the user
   * has then been told.
   */
  create(): Promise<Channel | null>;
  /** True when the channel has been created. */
  flush(): Promise<boolean>;
  discard(): void;
}

export function createNewChannelEditor(store: Store, provider: string): NewChannelEditor {
  const editor = createChannelEditor({ store, initial: initialState(valuesFor(provider)) });
  let created: Channel | null = null;
  let creating: Promise<Channel | null> | null = null;
  if (wantsModelList(editor.read())) void editor.fetchModels();

  // One attempt. Each early return of null comes after a message, either a toast or the one that
  // stands beside the models.
  async function createOnce(): Promise<Channel | null> {
    editor.leaveField();
    if (editor.read().modelList.isRunning || wantsModelList(editor.read())) {
      await editor.fetchModels();
      // Its message stands beside the models and says more than that there are none.
      if (editor.read().modelList.result?.success === false) return null;
    }
    // Read again here, as the wait for the models may have changed the state since the first read.
    const state = editor.read();
    const obstacle = describeObstacle(state, state.values);
    if (obstacle) {
      toast.warning(obstacle, { id: "channel-validation" });
      return null;
    }
    editor.update({ save: { ...state.save, isRunning: true } });
    try {
      created = await desktopAPI.createChannel(toCreateInput(state.values));
    } catch (error) {
      console.error("[模型配置表单] 创建失败:", error);
      toast.error("渠道创建失败，请检查配置后重试", { description: (error as Error).message });
      return null;
    } finally {
      editor.update({ save: { ...state.save, isRunning: false } });
    }
    store.set(showChannelAtom, created);
    // The channel exists by now, so a failure in this step costs only a toast and create still
    // returns the channel.
    if (isChannelAgentUsable(created)) {
      await followAgentAvailability(created, true).catch(() => toast.error("渠道已创建，但 Agent 默认配置更新失败"));
    }
    toast.success("渠道创建成功");
    return created;
  }

  // Calls during a running attempt share its promise. It is cleared at the end, so after a null
  // the next call tries anew, while a created channel is returned without a second request.
  const create = async () => created ?? (creating ??= createOnce().finally(() => (creating = null)));
  return {
    ...editor,
    create,
    flush: async () => (await create()) !== null,
    discard: () => editor.update(initialState(valuesFor(provider))),
  };
}
