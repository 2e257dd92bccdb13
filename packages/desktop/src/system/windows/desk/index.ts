/**
 * Icon, menus and system-wide keys on Windows. Its own process waits for them (`program.ts`). Orders are written into its
 * input, and a message to its window says that one is there. When it ends by itself another one takes its place.
 */
import { createRequire } from "node:module";
import { homedir } from "node:os";
import { createInterface } from "node:readline";
import { textOf } from "@riziro/shared";
import { createJob, startProcess } from "../../../processes";
import { systemFunctions } from "../../../processes/windows/library";
import type { Release } from "../../../runtime";
import { openShell } from "../shell-process";
import { runDesk, type DeskNews, type DeskOrder } from "./program";

interface Desk {
  order(order: DeskOrder): void;
  /** Rejects when the process ends before there is an answer. */
  answer<Answer>(take: (news: DeskNews) => Answer | undefined): Promise<Answer>;
}

const ORDER = 0x8000;
const START_LIMIT_MS = 30_000;
/** Where it ends again and again, nobody is helped by more of them. */
const RENEWAL_PAUSE_MS = 60_000;
const { PostMessageW } = systemFunctions("user32.dll", {
  PostMessageW: "int PostMessageW(uintptr_t, uint32_t, uintptr_t, intptr_t)",
});

let running: Promise<Desk> | undefined;
const listeners = new Set<(news: DeskNews) => void>();
const lasting = new Set<DeskOrder>();
let renewedAt = -Infinity;

/** The one process, started when it is first needed. */
function desk(): Promise<Desk> {
  if (running) return running;
  const started = (running = startDesk());
  // By then another one may have taken its place.
  started.catch(() => running === started && (running = undefined));
  return started;
}

/** Resolves once the order is on its way. */
export const order = async (order: DeskOrder): Promise<void> => (await desk()).order(order);

/** For what matters only while the process runs. */
export function tell(order: DeskOrder): void {
  running?.then((desk) => desk.order(order)).catch(() => {});
}

/** Resolves with the next news that the function takes for an answer. */
export async function ask<Answer>(question: DeskOrder, take: (news: DeskNews) => Answer | undefined): Promise<Answer> {
  const { answer, order } = await desk();
  const answered = answer(take);
  order(question);
  return answered;
}

/** What has been ordered is ordered again of a process that takes the place of this one, until that is taken back. */
export function repeat(order: DeskOrder): Release {
  lasting.add(order);
  return () => void lasting.delete(order);
}

export function hear(listener: (news: DeskNews) => void): Release {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

async function startDesk(): Promise<Desk> {
  const koffi = JSON.stringify(createRequire(import.meta.url).resolve("koffi"));
  const text = `${textOf(runDesk)}(${textOf(openShell)}(require(${koffi})))`;
  const program = await startProcess(process.execPath, ["--eval", text], {
    cwd: homedir(),
    // Ends with the host, however that ends.
    job: createJob({ withoutChildren: true }),
  });
  let lastWords = "";
  program.stderr.setEncoding("utf8").on("data", (text: string) => (lastWords = (lastWords + text).slice(-1_000)));
  createInterface(program.stdout).on("line", (line) => {
    const news = JSON.parse(line) as DeskNews;
    for (const listener of listeners) listener(news);
  });
  const ended = program.exited.then(() => {
    running = undefined;
    console.warn("[桌面] 托盘与全局快捷键的程序已退出:", lastWords.trim());
    if (performance.now() - renewedAt > RENEWAL_PAUSE_MS) {
      renewedAt = performance.now();
      for (const one of lasting) order(one).catch(() => {});
    }
    throw new Error("托盘与全局快捷键的程序已退出");
  });
  ended.catch(() => {});

  function answer<Answer>(take: (news: DeskNews) => Answer | undefined): Promise<Answer> {
    const { promise, resolve } = Promise.withResolvers<Answer>();
    const release = hear((news) => {
      const found = take(news);
      if (found !== undefined) resolve(found);
    });
    return Promise.race([promise, ended]).finally(release);
  }

  const limit = setTimeout(() => void program.stop(), START_LIMIT_MS);
  const window = await answer((news) => (news.kind === "ready" ? news.window : undefined)).finally(() =>
    clearTimeout(limit),
  );
  return {
    answer,
    order(order) {
      program.stdin.write(`${JSON.stringify(order)}\n`, (error) => error || PostMessageW(window, ORDER, 0, 0));
    },
  };
}
