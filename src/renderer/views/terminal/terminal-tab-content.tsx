/*
 * Opens an emulator inside a div, attaches it to the shell named by `terminalId`, and lets the
 * attachment report its status into React state. That status picks what is drawn around the
 * emulator: a note while connecting, an error with a retry, or a bar with the exit code. Tone and
 * read-aloud setting are pushed into the open emulator by effects of their own, so changing them
 * does not reopen it. Restarting raises a counter, which takes emulator and attachment down and
 * builds both anew.
 */
import { useAtomValue, useStore } from "jotai";
import { CircleAlert, ClipboardPaste, Copy, Eraser, RotateCw, SquareTerminal, TextSelect } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import { openTerminal } from "../../state";
import { isEditable } from "../../state/keys";
import { useAppSetting } from "../../state/settings/app-settings";
import { themeLookAtom } from "../../state/theme/theme-state";
import { Button } from "../../ui/button";
import { EmptyState } from "../../ui/empty-state";
import { ContextMenu, MenuDivider, MenuItem } from "../../ui/menu";
import { attachTerminal, type TerminalStatus } from "./attach";
import { copySelection, openEmulator, pasteText, type Emulator } from "./emulator";

/** A shell of this computer. Taking the view down leaves it running. */
export function TerminalTabContent({ terminalId, sessionId }: { terminalId: string; sessionId: string }) {
  const { tone } = useAtomValue(themeLookAtom);
  // Lets the opening effect read the tone without depending on it. As a dependency, a change of
  // theme would dispose the emulator and attach again.
  const firstTone = useRef(tone);
  const isReadAloud = useAppSetting("terminalScreenReaderEnabled") === true;
  const container = useRef<HTMLDivElement>(null);
  const [emulator, setEmulator] = useState<Emulator | null>(null);
  const [status, setStatus] = useState<TerminalStatus>({ kind: "connecting" });
  // Counts restarts. The number itself is not shown: going from 0 to 1 changes a dependency of the
  // opening effect, so its cleanup runs and then its body once more.
  const [run, setRun] = useState(0);

  useEffect(() => {
    // The div is rendered in every status and refs are filled before effects run, so this is not
    // null. Rendering it conditionally would break that.
    const element = container.current!;
    const opened = openEmulator({ container: element, tone: firstTone.current, openLink });
    setEmulator(opened);
    // After a restart or a change of terminal, the state still holds the last status, "exited" for
    // example, which would leave its bar standing beside the new emulator.
    setStatus({ kind: "connecting" });
    const attachment = attachTerminal({ terminalId, sessionId, emulator: opened, onStatus: setStatus });
    // A ResizeObserver also reports once when it begins to observe, so the first fit needs no
    // change of size.
    const sizes = new ResizeObserver(attachment.fit);
    sizes.observe(element);
    // Whoever writes elsewhere goes on writing.
    if (!isEditable(document.activeElement)) opened.terminal.focus();
    // Runs in the reverse order of the setup: no resize reaches an attachment that has ended, and
    // the attachment ends while its emulator still exists.
    return () => {
      sizes.disconnect();
      attachment.end();
      opened.dispose();
    };
  }, [terminalId, sessionId, run]);

  // Runs for a new tone and for a new emulator. Keeping the tone in the ref makes the next restart
  // open with the present one.
  useEffect(() => {
    firstTone.current = tone;
    emulator?.setTone(tone);
  }, [emulator, tone]);

  // The emulator is a dependency because each new one has to be told the setting again, even when
  // the setting has not changed.
  useEffect(() => {
    emulator?.setReadAloud(isReadAloud);
  }, [emulator, isReadAloud]);

  const restart = () => setRun((count) => count + 1);
  return (
    <div className="flex h-full flex-col bg-card">
      <ContextMenu
        trigger={
          <div
            className={`relative min-h-0 flex-1 p-2 pr-0 ${status.kind === "exited" ? "opacity-70" : ""}`}
            onPointerDown={() => emulator?.terminal.focus()}
          >
            <div ref={container} data-terminal-id={terminalId} className="size-full" />
            {status.kind === "connecting" && (
              <p className="pointer-events-none absolute inset-x-0 top-2 animate-appear-late px-3 text-control text-muted-foreground">
                正在连接终端…
              </p>
            )}
            {status.kind === "error" && (
              <div role="alert" className="absolute inset-0 grid place-items-center bg-card">
                <EmptyState
                  icon={<CircleAlert />}
                  title={`终端启动失败：${status.message}`}
                  action={
                    <Button icon={<RotateCw />} onClick={restart}>
                      重试
                    </Button>
                  }
                />
              </div>
            )}
          </div>
        }
      >
        {emulator && <TerminalMenu emulator={emulator} sessionId={sessionId} />}
      </ContextMenu>
      {status.kind === "exited" && (
        <div
          role="status"
          className="flex shrink-0 items-center gap-3 border-t border-border px-3 py-2 text-control text-muted-foreground"
        >
          进程已退出（code {status.exitCode ?? "?"}）
          <Button size="small" icon={<RotateCw />} onClick={restart}>
            重新启动
          </Button>
        </div>
      )}
    </div>
  );
}

function TerminalMenu({ emulator: { terminal }, sessionId }: { emulator: Emulator; sessionId: string }) {
  const store = useStore();
  // Reading the clipboard can be refused, so a failure ends in a toast and does not escape. Focus
  // goes back to the terminal either way, because that step stands after the catch.
  async function paste(): Promise<void> {
    try {
      pasteText(terminal, await navigator.clipboard.readText());
    } catch (error) {
      toast.error("没能粘贴", { description: failureText(error) });
    }
    terminal.focus();
  }
  return (
    <>
      <MenuItem icon={<Copy />} disabled={!terminal.hasSelection()} onSelect={() => copySelection(terminal)}>
        复制
      </MenuItem>
      <MenuItem icon={<ClipboardPaste />} onSelect={() => void paste()}>
        粘贴
      </MenuItem>
      <MenuItem icon={<TextSelect />} onSelect={() => terminal.selectAll()}>
        全选
      </MenuItem>
      <MenuItem icon={<Eraser />} onSelect={() => terminal.clear()}>
        清屏
      </MenuItem>
      <MenuDivider />
      <MenuItem icon={<SquareTerminal />} onSelect={() => openTerminal(store, sessionId)}>
        新建终端
      </MenuItem>
    </>
  );
}

/**
 * Stands outside the component, so the opening effect can use it without listing it as a
 * dependency. A rejected call becomes a toast, and the emulator hears nothing of it.
 */
function openLink(address: string): void {
  desktopAPI.openExternal(address).catch((error: unknown) => {
    toast.error("没能打开链接", { description: failureText(error) });
  });
}
