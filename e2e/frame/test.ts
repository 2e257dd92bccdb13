import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { test as plainTest } from "vitest";
import { projectFolder } from "../../tools/setup/project.mjs";
import { startAgent, type Agent, type AgentOptions } from "./agent";
import { startChat, type Chat, type ChatOptions } from "./chat";
import { removeFolder } from "../../tools/testing/remove-folder";
import { startHostProcess, type HostOptions, type HostProcess } from "./host-process";
import { startRiziro, type Riziro } from "./riziro";

const failuresFolder = path.join(projectFolder, "dist/test-results/failures");

/**
 * Starts for one test, as many as it wants. Whatever it started ends with it, and what a failed test saw last is kept
 * in dist/test-results/failures.
 */
export const test = plainTest.extend<{
  startRiziro: typeof startRiziro;
  startHostProcess: typeof startHostProcess;
  startChat: (options?: ChatOptions) => Promise<Chat>;
  startAgent: (options?: AgentOptions) => Promise<Agent>;
}>({
  startRiziro: async ({ task }, use) => {
    const started: Riziro[] = [];
    await use(async (options: HostOptions = {}) => {
      // Started again in its home, it finds everything as it was.
      const before = started.findLast(({ home }) => home === options.home);
      const riziro = await startRiziro({ ...(before && { environment: before.environment }), ...options });
      started.push(riziro);
      return riziro;
    });
    if (task.result?.state === "fail") await keepWhatWasSeen(task.name, started);
    await endAll(started);
  },
  startChat: async ({ startRiziro }, use) => {
    const started: Chat[] = [];
    await use(async (options) => {
      const chat = await startChat(options, startRiziro);
      started.push(chat);
      return chat;
    });
    await Promise.all(started.map(({ provider }) => provider.close()));
  },
  startAgent: async ({ startRiziro }, use) => {
    const started: Agent[] = [];
    await use(async (options) => {
      const agent = await startAgent(options, startRiziro);
      started.push(agent);
      return agent;
    });
    await Promise.all(started.flatMap(({ provider, core }) => [provider.close(), core?.end()]));
  },
  // eslint-disable-next-line no-empty-pattern -- vitest reads the names of the fixtures that are needed
  startHostProcess: async ({}, use) => {
    const started: HostProcess[] = [];
    await use((options) => {
      const host = startHostProcess(options);
      started.push(host);
      return host;
    });
    await endAll(started);
  },
});

async function endAll(hosts: HostProcess[]): Promise<void> {
  await Promise.all(hosts.map((host) => host.end()));
  await Promise.all(Array.from(new Set(hosts.map((host) => host.home)), removeFolder));
}

export async function keepWhatWasSeen(testName: string, started: Riziro[]): Promise<void> {
  const folder = path.join(failuresFolder, testName.replaceAll(/[^\p{L}\p{N}]+/gu, "-"));
  mkdirSync(folder, { recursive: true });
  for (const [index, riziro] of started.entries()) {
    writeFileSync(path.join(folder, `${index}.log`), riziro.log());
    console.error(`${testName}\n${riziro.log().split("\n").slice(-30).join("\n")}`);
    const pictures = riziro.windows().map((page, number) =>
      page.screenshot({ path: path.join(folder, `${index}-${number}.png`), timeout: 5_000 }).catch(() => {
        // The window is gone or does not paint; the log is there all the same.
      }),
    );
    await Promise.all(pictures);
  }
}
