import { ArrowUp, Square } from "lucide-react";
import { useEffect, type KeyboardEvent, type ReactNode, type RefObject } from "react";
import { Button } from "../../ui/button";

interface ComposerProps {
  ref: RefObject<HTMLTextAreaElement | null>;
  text: string;
  onChange(text: string): void;
  isReplying: boolean;
  onSend(): void;
  onStop(): void;
  /** The tools. */
  children: ReactNode;
}

/** Where the user writes. Enter sends, with Shift it begins a new line. */
export function Composer({ ref: area, text, onChange, isReplying, ...props }: ComposerProps) {
  const canSend = text.trim() !== "" && !isReplying;

  useEffect(() => {
    if (!document.querySelector(":focus-visible")) area.current?.focus();
  }, [area]);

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
          {props.children}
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
