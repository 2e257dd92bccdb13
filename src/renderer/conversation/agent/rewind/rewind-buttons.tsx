/*
 * Offers the ways back from a turn or a prompt, all but one of which lead straight to startRewind.
 * A turn's button generates the latest turn again, or goes back to the end of an earlier one; a
 * prompt's buttons go back to before it or open it for editing. Editing only fills the session's
 * rewind state, and PromptEditor starts the rewind from there.
 */
import { isTaskEnd, type SDKMessage } from "@riziro/shared/agent-messages";
import { atom, useAtomValue, useStore } from "jotai";
import { Pencil, RefreshCw, Undo2 } from "lucide-react";
import { useMemo } from "react";
import { useAction } from "../../../lib/use-action";
import { agentStateOf } from "../../../state/agents";
import { readEditedMessage } from "../../../state/drafts/edited-messages";
import type { PromptControlProps, TurnControlProps } from "../../../timeline";
import { IconButton } from "../../../ui/icon-button";
import { isOwnPrompt, lastCause, promptAgain, wholePromptOf } from "../sending/own-prompts";
import { splitPrompt } from "./prompt-text";
import { startRewind } from "./rewind-commands";
import { rewindStateOf } from "./rewind-state";

/** A round of a goal, or a turn that children have caused, answers nothing that could be sent again. */
function canRepeat(messages: readonly SDKMessage[]): boolean {
  const cause = lastCause(messages);
  // Messages without a known cause count as repeatable.
  return !cause || isTaskEnd(cause) || isOwnPrompt(cause);
}

export function TurnRewindButton({ sessionId, messageUuid, isLatest }: TurnControlProps) {
  const store = useStore();
  const { messages } = agentStateOf(sessionId);
  // Earlier turns always have their button; only the latest depends on its cause. The atom is
  // memoized because a new one in each render would be a new subscription, and its boolean spares
  // a render when messages arrive without changing it.
  const isShown = useAtomValue(
    useMemo(() => atom((get) => !isLatest || canRepeat(get(messages))), [isLatest, messages]),
  );
  const rewind = useAction("无法回退", () =>
    startRewind(store, sessionId, { intent: "rewind", target: { kind: "message", messageUuid } }),
  );
  const retry = useAction("无法重新生成", async () => {
    // The last own prompt need not be the last cause, so the target can lie before an earlier turn
    // than the latest.
    const prompt = store.get(messages).findLast(isOwnPrompt);
    if (!prompt?.uuid) throw new Error("找不到这一轮的消息");
    const target = { kind: "before-turn", turnId: prompt.uuid } as const;
    // The prompt is rebuilt before startRewind is called, so a failure there begins no rewind.
    await startRewind(store, sessionId, {
      intent: "retry",
      target,
      resend: await promptAgain(sessionId, prompt),
    });
  });
  if (!isShown) return null;
  return isLatest ? (
    <IconButton size="small" label="重新生成" icon={<RefreshCw />} isBusy={retry.isBusy} onClick={() => retry.run()} />
  ) : (
    <IconButton
      size="small"
      label="回退到这里"
      tooltip="回退到这里：保留这一轮，撤回之后的对话和文件改动"
      icon={<Undo2 />}
      isBusy={rewind.isBusy}
      onClick={() => rewind.run()}
    />
  );
}

export function PromptRewindButtons({ sessionId, message }: PromptControlProps) {
  const store = useStore();
  const edit = useAction("无法修改这条消息", async () => {
    const { uuid } = message;
    const { editedUuid, editedTexts } = rewindStateOf(sessionId);
    // A kept edit wins even when it is empty, hence ?? and not ||. Otherwise the editor gets the
    // words without their leading blocks, which it adds again on sending.
    const text =
      (await readEditedMessage(sessionId, uuid)) ?? splitPrompt(await wholePromptOf(sessionId, message)).text;
    // The text goes in before the prompt is marked as edited, so the editor finds it on opening. A
    // new Map is needed because Jotai tells its subscribers only about a changed reference.
    store.set(editedTexts, (texts) => new Map([...texts, [uuid, text]]));
    store.set(editedUuid, uuid);
  });
  const rewind = useAction("无法回退", () =>
    startRewind(store, sessionId, { intent: "rewind", target: { kind: "before-turn", turnId: message.uuid } }),
  );
  return (
    <>
      <IconButton size="small" label="修改重发" icon={<Pencil />} isBusy={edit.isBusy} onClick={() => edit.run()} />
      <IconButton
        size="small"
        label="回退到这条消息之前"
        icon={<Undo2 />}
        isBusy={rewind.isBusy}
        onClick={() => rewind.run()}
      />
    </>
  );
}
