import type { Channel } from "@riziro/shared/messages";
import { isChannelAgentUsable } from "@riziro/shared/providers";
import { atom, type Atom } from "jotai";
import { toast } from "../../../lib/toast";
import { showChannelAtom } from "../../../state/channels/channel-list";
import { channelHomeAtom } from "../channel-home";
import { describeMissingName } from "../form/form-rules";
import { isSubscription, toCreateInput, valuesFor, type ChannelFormValues } from "../form/form-values";
import { createChannelEditor, type LeavableEditor, type Store } from "./channel-editor";
import { describeObstacle, initialState, wantsModelList } from "./editor-state";
import { signIn } from "./sign-in";

interface NewChannelEditor extends LeavableEditor {
  /** Why these values did not become a channel. */
  refusalAtom: Atom<{ reason: string; values: ChannelFormValues } | null>;
  /**
   * Creates the channel, once: whoever asks again gets the same one. Null when something is missing, which the user
   * has then been told.
   */
  create(): Promise<Channel | null>;
}

export function createNewChannelEditor(store: Store, provider: string, address?: string): NewChannelEditor {
  const home = store.get(channelHomeAtom);
  const editor = createChannelEditor({ store, home, initial: initialState(valuesFor(provider)) });
  const refusalAtom = atom<{ reason: string; values: ChannelFormValues } | null>(null);
  const refuse = (reason: string) => store.set(refusalAtom, { reason, values: editor.read().values });
  let created: Channel | null = null;
  let creating: Promise<Channel | null> | null = null;
  editor.chooseProvider(provider);
  if (address) editor.choose({ baseUrl: address });

  /** So that a key is enough: the models are read on the way. Answers why they could not be. */
  async function readModels(): Promise<string | null> {
    const state = editor.read();
    if (describeMissingName(state.values) || !(state.modelList.isRunning || wantsModelList(state))) return null;
    await editor.fetchModels();
    const { result } = editor.read().modelList;
    if (result?.hasNoList) return "没有获取到模型列表，请手动输入模型 ID";
    return result?.success === false ? result.message : null;
  }

  async function createOnce(): Promise<Channel | null> {
    editor.leaveField();
    const obstacle = (await readModels()) ?? describeObstacle(editor.read(), editor.read().values);
    if (obstacle) {
      refuse(obstacle);
      return null;
    }
    try {
      const { values } = editor.read();
      const input = toCreateInput(values);
      created = await (isSubscription(values) ? signIn(editor, input) : home.create(input));
      const { error } = editor.read().signIn;
      if (error) throw new Error(error);
      if (!created) return null;
    } catch (error) {
      console.error("[模型配置表单] 创建失败:", error);
      refuse(`渠道创建失败，请检查配置后重试：${(error as Error).message}`);
      return null;
    }
    store.set(showChannelAtom, created, home.listAtom);
    if (isChannelAgentUsable(created)) {
      await home.usabilityChanged(created, true).catch(() => toast.error("渠道已创建，但 Agent 默认配置更新失败"));
    }
    toast.success("渠道创建成功");
    return created;
  }

  function create(): Promise<Channel | null> {
    if (created) return Promise.resolve(created);
    if (creating) return creating;
    const setIsRunning = (isRunning: boolean) => editor.update({ save: { ...editor.read().save, isRunning } });
    setIsRunning(true);
    store.set(refusalAtom, null); // the same reason is told again
    creating = createOnce().finally(() => {
      creating = null;
      setIsRunning(false);
    });
    return creating;
  }

  return {
    ...editor,
    refusalAtom,
    create,
    hold() {},
    async flush() {
      if (!editor.read().signIn.isRunning) return (await create()) !== null;
      // The login may never come to an end, and the question that waits for this could not be closed meanwhile.
      toast.warning("请先在浏览器中完成登录，或取消登录", { id: "channel-validation" });
      return false;
    },
    discard() {
      editor.cancelSignIn();
      editor.update(initialState(valuesFor(provider)));
    },
  };
}
