import { createListeners } from "../listeners";
import type { Application } from "../runtime";

export interface ApplicationPorts {
  /** Asks every window to close; false as soon as one stays. */
  closeWindows(): Promise<boolean>;
  /** Ends the browser and all else of the runtime. */
  end(): Promise<void>;
}

export interface ApplicationLife {
  readonly application: Application;
  allWindowsClosed(): void;
}

export function createApplication({ closeWindows, end }: ApplicationPorts): ApplicationLife {
  const quitRequested = createListeners<[quit: { cancel(): void }]>();
  const ended = createListeners<[]>();
  const allWindowsClosed = createListeners<[]>();
  let isQuitting = false;

  async function leave(): Promise<void> {
    isQuitting = true;
    if (await closeWindows()) {
      await end();
      ended.call();
    } else {
      isQuitting = false;
    }
  }

  return {
    application: {
      quit() {
        if (isQuitting) return;
        let isCancelled = false;
        quitRequested.call({ cancel: () => (isCancelled = true) });
        if (!isCancelled) void leave();
      },
      onQuitRequested: quitRequested.add,
      onEnded: ended.add,
      onAllWindowsClosed: allWindowsClosed.add,
    },
    allWindowsClosed: () => void allWindowsClosed.call(),
  };
}
