import type { FindOptions } from "@riziro/shared/text-search";
import type { PreviewFinder } from "../preview-view";

interface Expression {
  question: number;
  query: string;
  options: FindOptions;
}

/**
 * Nobody can look into a page of another origin, so the one in the attached frame searches itself, and what it says goes
 * to `hear`. `refused`: it runs no foreign script.
 */
export function createPageFinder(refused: () => void) {
  let frame: HTMLIFrameElement | null = null;
  const post = (message: object | string) => frame?.contentWindow?.postMessage(message, "*");
  let question = 0;
  let answer: ((matches: number | undefined) => void) | undefined;
  /** The page has not come back from it yet. */
  let sought: Expression | undefined;
  /** It had not when the reader had it loaded anew. */
  let endless: Expression | undefined;
  let changed: (() => void) | undefined;
  let [matches, nearest, active] = [0, 0, -1];

  const finder: PreviewFinder = {
    async find(query, options) {
      finder.clear();
      if (!query) return 0;
      if (endless?.query === query && endless.options === options) throw new Error("表达式太费时");
      question++;
      if (options.regex) sought ??= { question, query, options };
      post({ find: { id: question, query, ...options } });
      return new Promise((resolve) => (answer = resolve));
    },
    async step(direction) {
      if (matches === 0) return undefined;
      const next = active < 0 ? nearest : active + (direction === "next" ? 1 : -1);
      active = (next + matches) % matches;
      post({ show: active });
      return active;
    },
    clear() {
      answer?.(undefined);
      answer = undefined;
      [matches, active] = [0, -1];
      question++;
      post({ find: { id: question, query: "" } });
    },
    selectAll() {
      frame?.focus();
      post("selectAll");
    },
    watch(callBack) {
      changed = callBack;
      return () => (changed = undefined);
    },
  };
  return {
    finder,
    attach(shown: typeof frame): void {
      frame = shown;
      if (sought) [endless, sought] = [sought, undefined];
    },
    hear(said: Readonly<Record<string, unknown>>): void {
      if (said.isOther) changed?.();
      if (sought && Number(said.question) >= sought.question) sought = undefined;
      if (said.question !== question || !answer) return;
      [matches, nearest] = [said.matches, said.nearest].map((count) =>
        Number.isSafeInteger(count) ? Math.max(0, Number(count)) : 0,
      ) as [number, number];
      if (said.matches === undefined) refused();
      else answer(matches);
      answer = undefined;
    },
  };
}
