/*
 * Runs a small window in which a task is typed, given files and handed to the main window. The
 * draft comes from useTaskDraft and the mode from a remembered atom, and submit sends both
 * together and then hides the window. Losing focus, Escape and the close shortcut hide it too,
 * without touching the draft. The handing-over flag links submit to the blur listener, so that the
 * window stays while a task is on its way.
 */
import { useAtom } from "jotai";
import { X } from "lucide-react";
import { useEffect, useRef, type KeyboardEvent } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { pastedFiles } from "../../lib/pasted-files";
import { remembered } from "../../lib/remembered";
import { useAction } from "../../lib/use-action";
import { useShortcut } from "../../state/keys";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { announcePageReady } from "../entry/boot-sheet";
import { attached, useTaskDraft } from "./task-draft";

type Mode = "agent" | "chat";

/**
 * Failures are swallowed, since hiding is called from event handlers that could do nothing with
 * them.
 */
const hide = () => void desktopAPI.hideQuickTask().catch(() => {});

const modes: readonly { value: Mode; label: string }[] = [
  { value: "agent", label: "Agent" },
  { value: "chat", label: "Chat" },
];
/**
 * The last argument checks what was stored, so only the two known modes are accepted.
 */
const modeAtom = remembered<Mode>(
  "riziro-quick-task-mode",
  "agent",
  (stored) => stored === "agent" || stored === "chat",
);

/** The small window that opens from anywhere. A sentence written here becomes a session of the main window. */
export function QuickTaskApp() {
  const field = useRef<HTMLTextAreaElement>(null);
  const [mode, setMode] = useAtom(modeAtom);
  const { text, files, change } = useTaskDraft();
  // A ref rather than state, because the blur listener is registered once and would otherwise go
  // on seeing the value of the first render.
  const isHandingOver = useRef(false);
  const isEmpty = text.trim() === "" && files.length === 0;
  // The draft is emptied only after the host has accepted the task. If packing a file or sending
  // fails, the text and files are still there for another try.
  const submit = useAction("任务没有发出", async () => {
    if (isEmpty) return;
    isHandingOver.current = true;
    try {
      // packed is awaited here for all files together; a single rejection stops the submission.
      await desktopAPI.submitQuickTask({ mode, text, files: await Promise.all(files.map(({ packed }) => packed)) });
      change({ text: "", files: [] });
      hide();
    } finally {
      // Reset after a failure as well, or the window would no longer hide when it loses focus.
      isHandingOver.current = false;
    }
  });

  // Runs once for the life of the page. The window is hidden rather than closed, so focusing at
  // mount isn't enough and the host's focus event does it again later.
  useEffect(() => {
    document.title = "快速任务";
    announcePageReady();
    field.current?.focus();
    const stopFocusing = desktopAPI.onQuickTaskFocus(() => field.current?.focus());
    // The main window comes to the front before it has the task.
    const leave = () => isHandingOver.current || hide();
    window.addEventListener("blur", leave);
    return () => {
      stopFocusing();
      window.removeEventListener("blur", leave);
    };
  }, []);

  useShortcut("close-tab", hide, { exclusive: true });

  function submitByKey(event: KeyboardEvent): void {
    // While an input method is composing, Enter confirms its candidate and must not send.
    // Shift+Enter falls through to the textarea and makes a new line.
    if (event.nativeEvent.isComposing || event.key !== "Enter" || event.shiftKey) return;
    event.preventDefault();
    submit.run();
  }

  return (
    <main
      onKeyDown={({ key, nativeEvent }) => key === "Escape" && !nativeEvent.isComposing && hide()}
      className="flex h-full flex-col gap-3 border border-border bg-card p-4"
    >
      <textarea
        ref={field}
        aria-label="任务"
        placeholder="想做什么？写一句话，按 Enter 开始"
        spellCheck={false}
        value={text}
        readOnly={submit.isBusy}
        onChange={(event) => change({ text: event.target.value })}
        onKeyDown={submitByKey}
        onPaste={(event) => {
          const pasted = pastedFiles(event.clipboardData);
          // Without files the event goes on to the browser, which pastes the text as usual.
          if (pasted.length === 0) return;
          event.preventDefault();
          change({ files: [...files, ...pasted.map(attached)] });
        }}
        className="min-h-0 flex-1 resize-none bg-transparent text-reading outline-none select-text placeholder:text-muted-foreground"
      />
      <div className="flex items-center justify-between gap-3">
        <SegmentedChoice<Mode> aria-label="用什么处理" options={modes} value={mode} onChange={setMode} />
        <ul aria-label="附件" className="flex min-w-0 flex-1 gap-1 overflow-hidden">
          {files.map((file, place) => (
            <li key={place} className="flex min-w-0 items-center rounded-sm bg-muted pl-2 text-caption">
              <span className="one-line">{file.filename}</span>
              <IconButton
                size="small"
                label={`移除 ${file.filename}`}
                icon={<X />}
                onClick={() => {
                  // Compares by identity, so of two attachments with the same name only the
                  // clicked one goes.
                  change({ files: files.filter((other) => other !== file) });
                  // The clicked button disappears with its row, so the focus is put back into the
                  // text.
                  field.current?.focus();
                }}
              />
            </li>
          ))}
        </ul>
        <Button kind="primary" disabled={isEmpty} isBusy={submit.isBusy} onClick={submit.run}>
          开始
        </Button>
      </div>
    </main>
  );
}
