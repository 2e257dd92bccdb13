import { createListeners } from "../listeners";
import type { Application, ApplicationCommand } from "../runtime";

interface ApplicationPorts {
  /** Makes the state of every window true, for those who save it at the end. */
  lookAtWindows(): Promise<void>;
  /** False when a page holds something that it could not save. */
  saveWindows(): Promise<boolean>;
  /** Asks every window to close; false as soon as one stays. */
  closeWindows(): Promise<boolean>;
  /** Ends the browser and all else of the runtime. */
  end(): Promise<void>;
}

interface ApplicationLife {
  readonly application: Application;
  allWindowsClosed(): void;
  command(command: ApplicationCommand): void;
}

export function createApplication(ports: ApplicationPorts): ApplicationLife {
  const { lookAtWindows, saveWindows, closeWindows, end } = ports;
  const quitRequested = createListeners<[quit: { cancel(): void }]>();
  const quitRefused = createListeners<[]>();
  const ended = createListeners<[]>();
  const allWindowsClosed = createListeners<[]>();
  const commanded = createListeners<[ApplicationCommand]>();
  let isQuitting = false;
  let havePagesAgreed = false;

  async function quit(): Promise<void> {
    isQuitting = true;
    // Before anybody hears of the end: a window that stays needs its host whole.
    havePagesAgreed ||= await saveWindows();
    if (!havePagesAgreed) {
      isQuitting = false;
      quitRefused.call();
      return;
    }
    await lookAtWindows();
    let isCancelled = false;
    quitRequested.call({ cancel: () => (isCancelled = true) });
    if (isCancelled || !(await closeWindows())) {
      isQuitting = false;
      return;
    }
    await end();
    ended.call();
  }

  return {
    application: {
      quit() {
        if (!isQuitting) void quit();
      },
      onQuitRequested: quitRequested.add,
      onQuitRefused: quitRefused.add,
      onEnded: ended.add,
      onAllWindowsClosed: allWindowsClosed.add,
      onCommand: commanded.add,
    },
    allWindowsClosed: () => void allWindowsClosed.call(),
    command: (command) => void commanded.call(command),
  };
}
