import { useAtom, useAtomValue, useStore } from "jotai";
import { useEffect, useRef, type KeyboardEvent } from "react";
import { useAction } from "../../../lib/use-action";
import { agentStateOf } from "../../../state/agents";
import type { PromptControlProps } from "../../../timeline";
import { Button } from "../../../ui/button";
import { bindingAtomOf } from "../binding";
import { promptAgain, wholePromptOf } from "../sending/own-prompts";
import { splitPrompt } from "./prompt-text";
import { startRewind } from "./rewind-commands";
import { rewindStateOf } from "./rewind-state";

/** A prompt in the place where it stands, to be changed and sent again. */
export function PromptEditor({ sessionId, message }: PromptControlProps) {
  const store = useStore();
  const { editedUuid, editedText } = rewindStateOf(sessionId);
  const [text, setText] = useAtom(editedText);
  const canSend = !useAtomValue(agentStateOf(sessionId).isBusy) && text.trim() !== "";
  const field = useRef<HTMLTextAreaElement>(null);

  useEffect(() => {
    field.current?.focus({ preventScroll: true });
    field.current?.setSelectionRange(field.current.value.length, field.current.value.length);
  }, []);

  const submit = useAction("消息没有发出", async () => {
    if (!canSend) return;
    if (store.get(bindingAtomOf(sessionId)).status !== "ok") throw new Error("该会话绑定的模型不可用，请重新选择模型");
    const draft = text.trim();
    const { preservedPrefix } = splitPrompt(await wholePromptOf(sessionId, message));
    const resend = await promptAgain(sessionId, message, preservedPrefix + draft);
    const target = { kind: "before-turn", turnId: message.uuid } as const;
    await startRewind(store, sessionId, { intent: "edit-resend", target, resend, draft });
  });
  const cancel = () => void (submit.isBusy || store.set(editedUuid, undefined));

  function onKeyDown(event: KeyboardEvent): void {
    // While Chinese is being composed, Enter and Escape belong to the input method.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return;
    if (event.key === "Escape") {
      event.stopPropagation();
      cancel();
    } else if (event.key === "Enter" && !event.shiftKey && event.target === field.current) {
      event.preventDefault();
      submit.run();
    }
  }

  return (
    <div
      onKeyDown={onKeyDown}
      className="mt-2 mb-2 flex w-full flex-col rounded-lg border border-line bg-field first:mt-0 focus-within:border-ring"
    >
      <textarea
        ref={field}
        aria-label="编辑消息"
        placeholder="编辑消息..."
        value={text}
        readOnly={submit.isBusy}
        onChange={({ target }) => setText(target.value)}
        className="field-sizing-content max-h-[50vh] min-h-16 w-full resize-none bg-transparent px-4 pt-3 text-reading outline-none placeholder:text-muted-foreground"
      />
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
