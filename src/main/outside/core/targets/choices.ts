/** Which target each window works with. Who has not chosen follows the main window, and so does whoever has no window. */
import type { DesktopWindow } from "@riziro/desktop";
import type { CoreTargetSnapshot } from "@riziro/shared/core-target";

/** Every new choice, and every new connection to what was chosen, is another generation. */
export interface Choice {
  readonly targetId: string;
  readonly generation: number;
}

interface ChoicePorts {
  /** The windows that show sessions beside the main one. Each keeps its target when the main window chooses another. */
  otherWindows(): readonly DesktopWindow[];
  /** A window has gone, and with it what it had chosen. */
  gone(): void;
}

export function createChoices({ otherWindows, gone }: ChoicePorts) {
  let main: Choice = { targetId: "local", generation: 0 };
  /** The main window's choice is that of the last start, and has not been reached yet. */
  let startup: CoreTargetSnapshot["startup"];
  /** By window. */
  const own = new Map<string, Choice>();
  let lastGeneration = 0;

  const isBeside = (window?: DesktopWindow) => window !== undefined && otherWindows().includes(window);
  const of = (windowId = "") => own.get(windowId) ?? main;

  function keep(window: DesktopWindow, choice: Choice): void {
    if (!own.has(window.id)) window.on("closed", () => void (own.delete(window.id) && gone()));
    own.set(window.id, choice);
  }

  function chooseForMain(choice: Choice): void {
    for (const other of otherWindows()) if (!own.has(other.id)) keep(other, main);
    main = choice;
    startup = undefined;
  }

  return {
    of,
    isChosen: (targetId: string) => [main, ...own.values()].some((choice) => choice.targetId === targetId),
    startupOf: (windowId = "") => (own.has(windowId) ? undefined : startup),
    /** Windows beside the main one choose for themselves. */
    chooserOf: (window?: DesktopWindow) => (isBeside(window) ? window!.id : "main"),

    /** True when it is the main window's choice from now on. */
    choose(targetId: string, window?: DesktopWindow): boolean {
      const choice = { targetId, generation: ++lastGeneration };
      const isOfMain = !isBeside(window);
      if (isOfMain) chooseForMain(choice);
      else keep(window!, choice);
      return isOfMain;
    },
    /** `window` begins with what `source` works with, and both go on for themselves. */
    share: (source: DesktopWindow, window: DesktopWindow) => keep(window, of(source.id)),
    /** What this window has chosen is the main window's choice from now on. */
    becomesMain(window: DesktopWindow): boolean {
      const choice = own.get(window.id);
      if (choice) chooseForMain(choice);
      return own.delete(window.id);
    },
    /** The main window begins with what it had at the last start, and so does who follows it. */
    resume(targetId: string, state: typeof startup): void {
      main = { targetId, generation: ++lastGeneration };
      startup = state;
    },
    /** Windows need not wait for it any longer. */
    giveUpWaiting(): boolean {
      if (startup !== "restoring") return false;
      startup = "offline";
      return true;
    },

    /** The Core has been reached anew, or has another owner: what was asked of it before is stale. */
    renew(targetId: string): void {
      const generation = ++lastGeneration;
      const renewed = (choice: Choice) => (choice.targetId === targetId ? { targetId, generation } : choice);
      for (const [windowId, choice] of own) own.set(windowId, renewed(choice));
      if (main.targetId === targetId) startup = undefined;
      main = renewed(main);
    },
  };
}
