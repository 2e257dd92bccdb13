/**
 * Icon, menus and system-wide keys on Windows. Its own process waits for them (`program.ts`). Orders are written into its
 * input, and a message to its window says that one is there.
 */
import { createRequire } from "node:module";
import { homedir } from "node:os";
import { createInterface } from "node:readline";
import { createJob, startProcess } from "../../../processes";
import { systemFunctions } from "../../../processes/windows/library";
import type { Release } from "../../../runtime";
import { runDesk, type DeskNews, type DeskOrder } from "./program";

export interface Desk {
  order(order: DeskOrder): void;
  hear(listener: (news: DeskNews) => void): Release;
  /** Resolves with the next news that the function takes. Rejects when the process ends before that. */
  answer<Answer>(take: (news: DeskNews) => Answer | undefined): Promise<Answer>;
}

const ORDER = 0x8000;
const START_LIMIT_MS = 30_000;
const { PostMessageW } = systemFunctions("user32.dll", {
  PostMessageW: "int PostMessageW(uintptr_t, uint32_t, uintptr_t, intptr_t)",
});

let running: Promise<Desk> | undefined;

/** The one process, started when it is first needed. */
export function desk(): Promise<Desk> {
  const forget = () => (running = undefined);
  return (running ??= startDesk(forget).catch((error: unknown) => {
    forget();
    throw error;
  }));
}

async function startDesk(onEnd: () => void): Promise<Desk> {
  const koffi = JSON.stringify(createRequire(import.meta.url).resolve("koffi"));
  const program = await startProcess(process.execPath, ["--eval", `(${runDesk.toString()})(require(${koffi}))`], {
    cwd: homedir(),
    // Ends with the host, however that ends.
    job: createJob({ withoutChildren: true }),
  });
  const listeners = new Set<(news: DeskNews) => void>();
  let lastWords = "";
  program.stderr.setEncoding("utf8").on("data", (text: string) => (lastWords = (lastWords + text).slice(-1_000)));
  createInterface(program.stdout).on("line", (line) => {
    const news = JSON.parse(line) as DeskNews;
    for (const listener of listeners) listener(news);
  });
  const ended = program.exited.then(({ exitCode }) => {
    onEnd();
    if (exitCode !== 0) console.warn("[桌面] 托盘与全局快捷键的程序已退出:", lastWords.trim());
    throw new Error("托盘与全局快捷键的程序已退出");
  });
  ended.catch(() => {});

  function answer<Answer>(take: (news: DeskNews) => Answer | undefined): Promise<Answer> {
    const { promise, resolve } = Promise.withResolvers<Answer>();
    const listener = (news: DeskNews) => {
      const found = take(news);
      if (found !== undefined) resolve(found);
    };
    listeners.add(listener);
    return Promise.race([promise, ended]).finally(() => listeners.delete(listener));
  }

  const limit = setTimeout(() => void program.stop(), START_LIMIT_MS);
  const window = await answer((news) => (news.kind === "ready" ? news.window : undefined)).finally(() =>
    clearTimeout(limit),
  );
  return {
    hear(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    answer,
    order(order) {
      program.stdin.write(`${JSON.stringify(order)}\n`, (error) => error || PostMessageW(window, ORDER, 0, 0));
    },
  };
}
