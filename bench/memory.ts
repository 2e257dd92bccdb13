/*
 * Reads how much memory the app's host process and its page hold, in units of 2^20 bytes. The host
 * must have been started with the probe in its environment: a signal asks it, and its log brings
 * the answer. The page is asked through the browser's DevTools protocol.
 */
import path from "node:path";
import { pathToFileURL } from "node:url";
import type { Chat } from "../e2e/frame/chat";
import { until } from "../e2e/frame/until";
import { projectFolder } from "../tools/setup/project.mjs";

type Subject = Pick<Chat, "riziro" | "page">;

/** The environment of a host whose memory is to be measured. */
export const withMemoryProbe = {
  NODE_OPTIONS: `--import=${pathToFileURL(path.join(projectFolder, "bench/host-memory-probe.mjs")).href}`,
};

/** What both hold on to, in megabytes. */
export const memoryOf = async (subject: Subject) => ({
  host: await hostMemory(subject),
  page: await pageMemory(subject),
});

async function hostMemory({ riziro }: Subject): Promise<number> {
  // Searching only what is logged from here on keeps an answer to an earlier signal from being
  // taken for this one.
  const from = riziro.log().length;
  process.kill(riziro.id, "SIGUSR2");
  // The line break in the pattern makes sure that the number has been written to its end.
  const told = await until(
    "the host tells its memory",
    () => /host memory: (\d+)\n/.exec(riziro.log().slice(from))?.[1],
  );
  return Number(told) / 2 ** 20;
}

/** Of its scripts and its elements together. */
async function pageMemory({ page }: Subject): Promise<number> {
  const session = await page.context().newCDPSession(page);
  // Garbage goes first, so that the figure counts what is still held.
  await session.send("HeapProfiler.collectGarbage");
  const { usedSize, embedderHeapUsedSize, backingStorageSize } = await session.send("Runtime.getHeapUsage");
  await session.detach();
  return (usedSize + embedderHeapUsedSize + backingStorageSize) / 2 ** 20;
}
