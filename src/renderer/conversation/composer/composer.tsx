import { useSetAtom } from "jotai";
import { ArrowUp, Plus, Square } from "lucide-react";
import { useEffect, useRef, type KeyboardEvent } from "react";
import { addChannelAtom } from "../../settings/shell/settings-state";
import { Button } from "../../ui/button";
import { Select } from "../../ui/select";
import type { ModelChoice } from "../model-choice";

interface ComposerProps {
  text: string;
  onChange(text: string): void;
  choices: readonly ModelChoice[];
  model: ModelChoice | undefined;
  onChooseModel(model: ModelChoice): void;
  isReplying: boolean;
  onSend(): void;
  onStop(): void;
}

const keyOf = ({ channelId, modelId }: ModelChoice) => `${channelId}/${modelId}`;

/** Where the user writes. Enter sends, with Shift it begins a new line. */
export function Composer({ text, onChange, choices, model, isReplying, ...props }: ComposerProps) {
  const addChannel = useSetAtom(addChannelAtom);
  const area = useRef<HTMLTextAreaElement>(null);
  const canSend = text.trim() !== "" && model !== undefined && !isReplying;

  useEffect(() => {
    if (!document.querySelector(":focus-visible")) area.current?.focus();
  }, []);

  function onKeyDown(event: KeyboardEvent) {
    // The Enter that ends a composition of Chinese text belongs to the input method.
    if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing || event.keyCode === 229) return;
    event.preventDefault();
    if (canSend) props.onSend();
  }

  return (
    <div className="mx-auto w-full max-w-184 px-6 pb-4">
      <div className="flex flex-col rounded-lg border border-line bg-field shadow-raised focus-within:border-ring">
        <textarea
          ref={area}
          data-riziro-navigation-home
          aria-label="消息"
          placeholder="写点什么…"
          rows={1}
          value={text}
          onChange={(event) => onChange(event.target.value)}
          onKeyDown={onKeyDown}
          className="field-sizing-content max-h-[40vh] min-h-12 resize-none bg-transparent px-4 pt-3 pb-1 text-reading outline-none placeholder:text-muted-foreground"
        />
        <div className="flex items-center gap-2 p-2">
          {model ? (
            <div className="w-64 min-w-0">
              <Select
                aria-label="模型"
                value={keyOf(model)}
                options={choices.map((choice) => ({
                  value: keyOf(choice),
                  label: choice.label,
                  group: choice.channelName,
                }))}
                onChange={(key) => props.onChooseModel(choices.find((choice) => keyOf(choice) === key)!)}
              />
            </div>
          ) : (
            <Button kind="quiet" icon={<Plus />} onClick={() => addChannel()}>
              添加渠道
            </Button>
          )}
          <span className="flex-1" />
          {isReplying ? (
            <Button icon={<Square />} onClick={() => props.onStop()}>
              停止
            </Button>
          ) : (
            <Button kind="primary" icon={<ArrowUp />} disabled={!canSend} onClick={() => props.onSend()}>
              发送
            </Button>
          )}
        </div>
      </div>
    </div>
  );
}
