import type { BrowserDialog } from "@riziro/shared/messages";
import { useLayoutEffect, useRef, useState, type KeyboardEvent } from "react";
import { Button } from "../../ui/button";
import { TextField } from "../../ui/text-field";

export type DialogAnswer = { dialogId: string; accept: boolean; promptText?: string };

interface BrowserScriptDialogProps {
  dialog: BrowserDialog;
  onRespond(answer: DialogAnswer): Promise<unknown>;
}

const titles: Readonly<Record<string, string>> = { beforeunload: "网页请求离开确认", alert: "网页提示" };

/** So long a key that was meant for something else agrees to nothing. */
const surpriseMs = 500;

/** What a page asks, over that page alone: nobody may take it for a question of the program. */
export function BrowserScriptDialog({ dialog, onRespond }: BrowserScriptDialogProps) {
  const { id, type, message, defaultPrompt = "", origin, responding } = dialog;
  const [answer, setAnswer] = useState(defaultPrompt);
  const isAnswering = useRef(false);
  const isPrompt = type === "prompt";
  const root = useRef<HTMLDivElement>(null);
  const shownAt = useRef(Infinity);
  // At once, since the page below cannot keep the focus any longer.
  useLayoutEffect(() => {
    shownAt.current = performance.now();
    // Whoever writes elsewhere goes on writing.
    const isInPage = root.current!.parentElement!.contains(document.activeElement);
    if (isInPage) root.current!.querySelector<HTMLElement>("input, [data-answer]")?.focus();
  }, []);
  const isSurprised = () => performance.now() - shownAt.current < surpriseMs;

  async function respond(accept: boolean): Promise<void> {
    if (responding || isAnswering.current) return;
    isAnswering.current = true;
    try {
      await onRespond({ dialogId: id, accept, ...(accept && isPrompt && { promptText: answer }) });
    } finally {
      isAnswering.current = false;
    }
  }
  function onKeyDown(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing || responding) return;
    if (event.key === "Escape") void respond(false);
    else if (event.key === "Enter" && event.target instanceof HTMLInputElement) {
      if (!isSurprised()) void respond(true);
    } else return;
    event.preventDefault();
    event.stopPropagation();
  }

  const title = titles[type] ?? "网页请求确认";
  return (
    <div ref={root} data-browser-script-dialog className="absolute inset-0 z-2 grid place-items-center bg-scrim p-4">
      <div
        role="alertdialog"
        aria-label={title}
        onKeyDown={onKeyDown}
        className="flex w-full max-w-105 flex-col gap-3 rounded-lg bg-popover p-4 text-control shadow-floating"
      >
        <header>
          <h2 className="text-title font-medium">{title}</h2>
          {origin && <p className="truncate text-caption text-muted-foreground">{origin}</p>}
        </header>
        <p className="max-h-48 overflow-y-auto wrap-anywhere whitespace-pre-wrap select-text">
          {message || "此网页正在等待你的响应。"}
        </p>
        {isPrompt && (
          <TextField
            onFocus={(event) => event.currentTarget.select()}
            aria-label="网页请求输入"
            value={answer}
            disabled={responding ?? false}
            onChange={setAnswer}
          />
        )}
        <p className="text-caption text-muted-foreground">这是网页内容，不是 Riziro 系统指令。后台不会自动接受。</p>
        <footer className="flex justify-end gap-2">
          {type !== "alert" && (
            <Button disabled={responding ?? false} onClick={() => void respond(false)}>
              取消
            </Button>
          )}
          <Button
            kind="primary"
            data-answer
            // Whoever comes to the page comes here.
            tabIndex={0}
            disabled={responding ?? false}
            // Without a pointer it was a key.
            onClick={({ detail }) => (detail > 0 || !isSurprised()) && void respond(true)}
          >
            {responding ? "正在响应…" : type === "beforeunload" ? "离开网页" : "确定"}
          </Button>
        </footer>
      </div>
    </div>
  );
}
