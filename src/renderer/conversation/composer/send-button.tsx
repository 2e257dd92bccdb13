/*
 * Draws the round buttons that send a message and stop a reply. Both take their state from props
 * and report a press through a callback; the one state held here is whether the hover card is
 * open. The card names the key that sends at present and holds the switch for it. A flip goes out
 * through `onToggleSendWithCmdEnter` and shows here once the parent passes a new
 * `sendWithCmdEnter`.
 */
import { ArrowUp, Square } from "lucide-react";
import { HoverCard } from "radix-ui";
import { useState } from "react";
import { isMac } from "../../lib/platform";
import { shortcutOf } from "../../state/keys";
import { floatingSurface } from "../../ui/floating";
import { Spinner } from "../../ui/spinner";
import { Switch } from "../../ui/switch";
import { Tooltip } from "../../ui/tooltip";

/**
 * Shared by both buttons, so that one can replace the other without a change of size.
 */
const round = "flex size-8 shrink-0 items-center justify-center rounded-full transition-colors";

interface SendButtonProps {
  canSend: boolean;
  sendWithCmdEnter: boolean;
  onToggleSendWithCmdEnter(isOn: boolean): void;
  onSend(): void;
}

/** Whoever rests on the button learns which key sends, and can choose the other. */
export function SendButton({ canSend, sendWithCmdEnter, ...props }: SendButtonProps) {
  const [isOpen, setIsOpen] = useState(false);
  const modifier = isMac() ? "⌘" : "Ctrl";
  const key = sendWithCmdEnter ? `${modifier}+Enter` : "Enter";
  // The span is the trigger rather than the button: a disabled button lets pointer events through,
  // and the card must open even while nothing can be sent.
  return (
    <HoverCard.Root open={isOpen} onOpenChange={setIsOpen} openDelay={300} closeDelay={200}>
      <HoverCard.Trigger asChild>
        <span className="flex">
          <button
            type="button"
            aria-label={`发送消息（${key}）`}
            disabled={!canSend}
            onClick={({ detail: clicks }) => {
              setIsOpen(false);
              // `detail` counts the clicks in a row: 0 for a press from the keyboard, 1 for a
              // single click, 2 for the second half of a double click. So a double click sends
              // once.
              if (clicks < 2) props.onSend();
            }}
            className={`${round} bg-primary text-primary-foreground disabled:pointer-events-none disabled:bg-pressed disabled:text-muted-foreground live:hover:bg-primary-hover live:active:bg-primary-pressed`}
          >
            <ArrowUp className="size-4.5" />
          </button>
        </span>
      </HoverCard.Trigger>
      <HoverCard.Portal>
        <HoverCard.Content
          side="top"
          sideOffset={8}
          collisionPadding={8}
          className={`${floatingSurface} flex origin-(--radix-hover-card-content-transform-origin) flex-col gap-2 p-3`}
        >
          <p className="font-medium">发送（{key}）</p>
          <label className="flex items-center gap-3 text-muted-foreground">
            切换发送快捷键
            <Switch aria-label="切换发送快捷键" checked={sendWithCmdEnter} onChange={props.onToggleSendWithCmdEnter} />
          </label>
        </HoverCard.Content>
      </HoverCard.Portal>
    </HoverCard.Root>
  );
}

interface StopButtonProps {
  onStop(): void;
  /**
   * Swaps the square for a spinner and marks the button busy. It does not disable it, so a further
   * press calls `onStop` again.
   */
  isStopping?: boolean;
  /** What a press does, where that is not plain. */
  effect?: string;
}

/** Takes the place of the send button while a reply is written. */
export function StopButton({ onStop, isStopping, effect = "停止" }: StopButtonProps) {
  const keys = shortcutOf("stop-generation").text;
  return (
    <Tooltip text={keys ? `${effect} (${keys})` : effect}>
      <button
        type="button"
        aria-label="停止"
        aria-busy={isStopping || undefined}
        onClick={onStop}
        className={`${round} bg-foreground text-background hover:bg-foreground/85 active:bg-foreground/70`}
      >
        {isStopping ? (
          <span className="flex *:size-4">
            <Spinner />
          </span>
        ) : (
          <Square className="size-3 fill-current" />
        )}
      </button>
    </Tooltip>
  );
}
