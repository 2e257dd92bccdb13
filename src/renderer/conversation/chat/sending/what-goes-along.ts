import { atom } from "jotai";
import { comesTrue } from "../../../lib/comes-true";
import { toast } from "../../../lib/toast";
import { whileWaiting } from "../../../lib/while-waiting";
import type { Store } from "../../../state";
import { areChannelsReadAtom } from "../../../state/channels/channel-list";
import { areChatToolsReadAtom } from "../../../state/chat-tools";
import { arePromptsReadAtom } from "../../../state/prompts/prompt-state";
import { isUserProfileReadAtom } from "../../../state/user-profile";

/** All that the window learns from the host and sends with each question. */
const isAllReadAtom = atom((get) =>
  [areChannelsReadAtom, arePromptsReadAtom, areChatToolsReadAtom, isUserProfileReadAtom].every((isRead) => get(isRead)),
);

/**
 * Who asks right after a slow start waits until it is known what goes along. Answers whether it is; when not, the user has
 * been told. What cannot be read is not waited for.
 */
export async function knowsWhatGoesAlong(store: Store): Promise<boolean> {
  if (store.get(isAllReadAtom)) return true;
  await whileWaiting("正在加载渠道和提示词，完成后发送", comesTrue(store, isAllReadAtom));
  if (store.get(isAllReadAtom)) return true;
  toast.error("渠道和提示词还没有加载完，请稍后重试");
  return false;
}
