export interface Run {
  text: string;
  /** None for the colour of ordinary text. */
  color: string | undefined;
}

export interface ColourQuestion {
  block: number;
  group: number;
  text: string;
  grammar: string;
  theme: string;
}

export interface ColourAnswer {
  block: number;
  /** Null where there is no grammar for it. */
  runs: Run[] | null;
}

export type WorkerMessage = ColourQuestion | { forget: number };

/** A group of lines with its colours. The lines may have grown since. */
export interface ColouredGroup {
  text: string;
  runs: readonly Run[];
}

export interface Colouring {
  /** The groups of lines as they are now. */
  update(groups: readonly string[]): void;
  dispose(): void;
}

let worker: Worker | undefined;
let lastBlock = 0;
const listeners = new Map<number, (runs: Run[] | null) => void>();

function startWorker(): Worker {
  const started = new Worker(new URL("./highlight-worker.ts", import.meta.url), { type: "module" });
  started.onmessage = ({ data }: MessageEvent<ColourAnswer>) => listeners.get(data.block)?.(data.runs);
  started.onerror = ({ message }) => console.error("[Highlighter] 加载失败，代码保持无色:", message);
  return started;
}

/**
 * Answers for one text the colours of its groups of lines, one question at a time. What is open at the end of a group
 * (a string, a comment) is known for the next one, and otherwise taken for nothing.
 */
export function openColours(grammar: string, theme: string) {
  const block = ++lastBlock;
  const send = (message: WorkerMessage) => (worker ??= startWorker()).postMessage(message);
  return {
    ask(group: number, text: string, answer: (runs: Run[] | null) => void): void {
      listeners.set(block, answer);
      send({ block, group, text, grammar, theme });
    },
    dispose(): void {
      if (listeners.delete(block)) send({ forget: block });
    },
  };
}

/** Colours one block of code, group by group. One question is under way at a time, about the newest text. */
export function startColouring(
  grammar: string,
  theme: string,
  show: (coloured: readonly ColouredGroup[]) => void,
): Colouring {
  const colours = openColours(grammar, theme);
  let groups: readonly string[] = [];
  let coloured: readonly ColouredGroup[] = [];
  let isWaiting = false;
  let pause = 0;

  function askNext() {
    const group = groups.findIndex((text, index) => coloured[index]?.text !== text);
    if (isWaiting || group < 0) return;
    const text = groups[group]!;
    isWaiting = true;
    colours.ask(group, text, (runs) => {
      if (!runs) return;
      // The text behind this group may begin inside another string or comment now.
      coloured = [...coloured.slice(0, group), { text, runs }];
      show(coloured);
      // One group in a frame: colours take longer to lay out than to find.
      pause = requestAnimationFrame(() => {
        isWaiting = false;
        askNext();
      });
    });
  }

  return {
    update(next) {
      groups = next;
      askNext();
    },
    dispose() {
      cancelAnimationFrame(pause);
      colours.dispose();
    },
  };
}
