import type { QuickTaskFile } from "@riziro/shared/messages";
import { useAtom } from "jotai";
import { X } from "lucide-react";
import { useEffect, useRef, useState, type KeyboardEvent } from "react";
import { base64Of } from "../../lib/base64";
import { desktopAPI } from "../../lib/desktop-api";
import { pastedFiles } from "../../lib/pasted-files";
import { remembered } from "../../lib/remembered";
import { useAction } from "../../lib/use-action";
import { useShortcut } from "../../state/keys";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { announcePageReady } from "../entry/boot-sheet";

type Mode = "agent" | "chat";

const hide = () => void desktopAPI.hideQuickTask().catch(() => {});

const modes: readonly { value: Mode; label: string }[] = [
  { value: "agent", label: "Agent" },
  { value: "chat", label: "Chat" },
];
const modeAtom = remembered<Mode>(
  "riziro-quick-task-mode",
  "agent",
  (stored) => stored === "agent" || stored === "chat",
);

const packed = async (file: File): Promise<QuickTaskFile> => ({
  filename: file.name,
  mediaType: file.type,
  data: await base64Of(file),
});

/** The small window that opens from anywhere. A sentence written here becomes a session of the main window. */
export function QuickTaskApp() {
  const field = useRef<HTMLTextAreaElement>(null);
  const [mode, setMode] = useAtom(modeAtom);
  const [text, setText] = useState("");
  const [files, setFiles] = useState<readonly File[]>([]);
  const isEmpty = text.trim() === "" && files.length === 0;
  const submit = useAction("任务没有发出", async () => {
    if (isEmpty) return;
    await desktopAPI.submitQuickTask({ mode, text, files: await Promise.all(files.map(packed)) });
    setText("");
    setFiles([]);
  });

  useEffect(() => {
    document.title = "快速任务";
    announcePageReady();
    field.current?.focus();
    const stopFocusing = desktopAPI.onQuickTaskFocus(() => field.current?.focus());
    window.addEventListener("blur", hide);
    return () => {
      stopFocusing();
      window.removeEventListener("blur", hide);
    };
  }, []);

  useShortcut("close-tab", hide, { exclusive: true });

  function submitByKey(event: KeyboardEvent): void {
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
        onChange={(event) => setText(event.target.value)}
        onKeyDown={submitByKey}
        onPaste={(event) => {
          const pasted = pastedFiles(event.clipboardData);
          if (pasted.length === 0) return;
          event.preventDefault();
          setFiles([...files, ...pasted]);
        }}
        className="min-h-0 flex-1 resize-none bg-transparent text-reading outline-none select-text placeholder:text-muted-foreground"
      />
      <div className="flex items-center justify-between gap-3">
        <SegmentedChoice<Mode> aria-label="用什么处理" options={modes} value={mode} onChange={setMode} />
        <ul aria-label="附件" className="flex min-w-0 flex-1 gap-1 overflow-hidden">
          {files.map((file, place) => (
            <li key={place} className="flex min-w-0 items-center rounded-sm bg-muted pl-2 text-caption">
              <span className="one-line">{file.name}</span>
              <IconButton
                size="small"
                label={`移除 ${file.name}`}
                icon={<X />}
                onClick={() => {
                  setFiles(files.filter((other) => other !== file));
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
