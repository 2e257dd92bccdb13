/** Binds what is drawn to the shell that runs in the host: one that runs already, or a new one. */
import type { TerminalOutputEvent } from "@riziro/shared/messages";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import type { Emulator } from "./emulator";

export type TerminalStatus =
  | { kind: "connecting" }
  | { kind: "running" }
  | { kind: "exited"; exitCode: number | undefined }
  | { kind: "error"; message: string };

interface Attachment {
  /** The container may have another size. */
  fit(): void;
  /** Ends only the view: the shell runs on. */
  end(): void;
}

interface AttachmentPorts {
  terminalId: string;
  sessionId: string;
  emulator: Emulator;
  onStatus(status: TerminalStatus): void;
}

/** The host takes no more at once. A sign that two characters make is not torn apart. */
const inputParts = /[^]{1,65536}(?![\udc00-\udfff])/g;

export function attachTerminal({ terminalId, sessionId, emulator, onStatus }: AttachmentPorts): Attachment {
  const { terminal } = emulator;
  let isAttached = false;
  /** What is typed before a shell is there to take it. Null while nothing is kept. */
  let typedAhead: string | null = "";
  /** Leaves at the end of this moment: a program can ask its terminal a thousand things at once, and all are answered. */
  let leaving = "";
  let hasEnded = false;
  /** Of the last batch that was written. */
  let sequence = 0;
  let pending: TerminalOutputEvent[] = [];
  let size = { cols: terminal.cols, rows: terminal.rows };

  function write(output: TerminalOutputEvent): void {
    if (output.sequence <= sequence) return;
    const written = (sequence = output.sequence);
    terminal.write(output.data, () => {
      if (!hasEnded) desktopAPI.reportTerminalDrawn({ terminalId, sequence: written });
    });
  }

  function writePending(): void {
    const held = pending.sort((one, other) => one.sequence - other.sequence);
    pending = [];
    held.forEach(write);
  }

  function attached(): void {
    isAttached = true;
    onStatus({ kind: "running" });
    writePending();
    sendSize();
    if (typedAhead) send(typedAhead);
    typedAhead = null;
  }

  const sendSize = () => ignoreFailure(desktopAPI.resizeTerminal({ terminalId, ...size }));

  function fit(): void {
    const fitted = emulator.fit();
    if (!fitted || (fitted.cols === size.cols && fitted.rows === size.rows)) return;
    size = fitted;
    if (isAttached) sendSize();
  }

  function send(data: string): void {
    if (!isAttached) {
      if (typedAhead !== null) typedAhead += data;
      return;
    }
    if (!leaving) queueMicrotask(sendLeaving);
    leaving += data;
  }

  function sendLeaving(): void {
    const parts = leaving.match(inputParts) ?? [];
    leaving = "";
    for (const data of parts) ignoreFailure(desktopAPI.writeTerminal({ terminalId, data }));
  }

  /** `isRunning`: then there is a shell, or there was one until now. */
  async function connect(isRunning = false): Promise<void> {
    const snapshot = await desktopAPI.getTerminalSnapshot(terminalId).catch(() => null);
    if (hasEnded) return;
    if (snapshot) {
      sequence = snapshot.sequence;
      // What it once asked its terminal has been answered; a second answer would appear as if somebody typed it.
      const typed = typedAhead;
      typedAhead = null;
      return terminal.write(snapshot.output, () => {
        typedAhead = typed;
        if (hasEnded) return;
        // The shell may stand still for what was lost on the way.
        desktopAPI.reportTerminalDrawn({ terminalId, sequence: snapshot.sequence });
        attached();
      });
    }
    if (isRunning) return onStatus({ kind: "exited", exitCode: undefined });
    try {
      await desktopAPI.createTerminal({ terminalId, sessionId, ...size });
      if (!hasEnded) attached();
    } catch (error) {
      if (!hasEnded) onStatus({ kind: "error", message: failureText(error, "未知错误") });
    }
  }

  function onLine({ detail }: WindowEventMap["riziro:line"]): void {
    if (!detail.connected || !isAttached) return;
    // Without a line nobody heard of a new size.
    if (detail.isComplete) return sendSize();
    isAttached = false;
    terminal.reset();
    void connect(true);
  }
  window.addEventListener("riziro:line", onLine);

  const releases = [
    () => window.removeEventListener("riziro:line", onLine),
    desktopAPI.onTerminalOutput((output) => {
      if (output.terminalId !== terminalId) return;
      if (isAttached) write(output);
      else pending.push(output);
    }),
    desktopAPI.onTerminalExit((exit) => {
      if (exit.terminalId !== terminalId) return;
      isAttached = false;
      writePending();
      onStatus({ kind: "exited", exitCode: exit.exitCode });
    }),
  ];
  const typing = terminal.onData(send);
  const typingBytes = terminal.onBinary(send);
  fit();
  void connect();

  return {
    fit,
    end() {
      hasEnded = true;
      desktopAPI.reportTerminalDrawn({ terminalId, sequence: null });
      for (const release of releases) release();
      typing.dispose();
      typingBytes.dispose();
    },
  };
}

/** The shell's end tells all there is to tell. */
function ignoreFailure(request: Promise<void>): void {
  request.catch(() => {});
}
