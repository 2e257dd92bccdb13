/*
 * Lets a sent prompt be changed where it stands and turns the new words into a rewind that sends
 * them again. The draft lives in the session's rewind state under the prompt's uuid, where
 * PromptRewindButtons puts it before it marks the prompt as edited. Each change of the draft is
 * also handed to keepEditedMessage. Submitting puts the untouched leading blocks back in front of
 * the words and starts the rewind; cancelling gives up the kept text and the mark.
 */
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { useAtomValue, useStore } from "jotai";
import { useEffect, useRef, type KeyboardEvent } from "react";
import { useAction } from "../../../lib/use-action";
import { agentStateOf } from "../../../state/agents";
import { keepEditedMessage } from "../../../state/drafts/edited-messages";
import type { PromptControlProps } from "../../../timeline";
import { Button } from "../../../ui/button";
import { useDraft } from "../../composer/draft";
import { WritingField, type WritingHandle } from "../../composer/writing-field";
import { bindingAtomOf } from "../binding";
import { useTypedChips } from "../mentions/use-chips";
import { promptAgain, wholePromptOf } from "../sending/own-prompts";
import { splitPrompt } from "./prompt-text";
import { startRewind } from "./rewind-commands";
import { rewindStateOf } from "./rewind-state";

/** A prompt in the place where it stands, to be changed and sent again. */
export function PromptEditor(props: PromptControlProps) {
  const session = useAtomValue(agentStateOf(props.sessionId).record);
  // Nothing is drawn without a session record. The hooks that need one are in Editor, which is
  // mounted only when it exists.
  return session && <Editor {...props} session={session} />;
}

function Editor({ sessionId, message, session }: PromptControlProps & { session: AgentSessionRecord }) {
  const store = useStore();
  const { uuid } = message;
  const { editedUuid, editedTexts } = rewindStateOf(sessionId);
  const editedText = useDraft(editedTexts, uuid);
  const hasText = useAtomValue(editedText).trim() !== "";
  const canSend = !useAtomValue(agentStateOf(sessionId).isBusy) && hasText;
  const field = useRef<WritingHandle>(null);
  const chips = useTypedChips(session);

  useEffect(() => field.current?.focus(), []);
  // The subscription fires on changes only, so opening the editor keeps nothing by itself. The
  // function that store.sub returns ends it on unmount.
  useEffect(
    () => store.sub(editedText, () => keepEditedMessage(sessionId, uuid, store.get(editedText))),
    [store, sessionId, uuid, editedText],
  );

  const submit = useAction("消息没有发出", async () => {
    // Has to come before the draft is read, so that the atom has what the field still holds.
    field.current?.flush();
    const draft = store.get(editedText).trim();
    // The field's own submit key also ends up here, past the disabled button, so the conditions
    // are checked again.
    if (!canSend || !draft) return;
    if (store.get(bindingAtomOf(sessionId)).status !== "ok") throw new Error("该会话绑定的模型不可用，请重新选择模型");
    const { preservedPrefix } = splitPrompt(await wholePromptOf(sessionId, message));
    // A prompt "<quoted_file>x</quoted_file> old" with the draft "new" becomes
    // "<quoted_file>x</quoted_file>", an empty line and "new". The rewind gets the draft without
    // the prefix as well.
    const resend = await promptAgain(sessionId, message, preservedPrefix + draft);
    const target = { kind: "before-turn", turnId: uuid } as const;
    await startRewind(store, sessionId, { intent: "edit-resend", target, resend, draft });
  });
  function cancel(): void {
    // Escape gets here even while the cancel button is disabled, and must not close an editor
    // whose message is being sent.
    if (submit.isBusy) return;
    // The order counts: a flush after the next line could change the draft, and the subscription
    // above would keep the text again.
    field.current?.flush();
    keepEditedMessage(sessionId, uuid);
    store.set(editedUuid, undefined);
  }

  function onKeyDown(event: KeyboardEvent): void {
    // While Chinese is being composed, Escape belongs to the input method.
    if (event.key !== "Escape" || event.nativeEvent.isComposing || event.keyCode === 229) return;
    event.stopPropagation();
    cancel();
  }

  return (
    <div
      onKeyDown={onKeyDown}
      className="mt-2 mb-2 flex w-full flex-col rounded-lg border border-line bg-field first:mt-0 focus-within:border-ring"
    >
      <WritingField
        ref={field}
        draft={editedText}
        isRich={false}
        label="编辑消息"
        placeholder="编辑消息..."
        isDisabled={submit.isBusy}
        rules={{ sendWithCmdEnter: false, chips: chips.rules, onSubmit: submit.run }}
      />
      {chips.list}
      <div className="flex flex-wrap items-center justify-end gap-2 p-2">
        <span className="min-w-0 flex-1 pl-2 text-caption text-muted-foreground">从这条消息起的对话会被撤回</span>
        <Button size="small" disabled={submit.isBusy} onClick={cancel}>
          取消 (Esc)
        </Button>
        <Button size="small" kind="primary" disabled={!canSend} isBusy={submit.isBusy} onClick={() => submit.run()}>
          发送 (Enter)
        </Button>
      </div>
    </div>
  );
}
