/*
 * Measures two costs of capturing in a project of 20,000 files. A shadow thread's capture of one
 * changed file is timed against git status on the same tree. The wait from sending a question to
 * its arrival at the model is timed against the same session in an empty project. The latter is
 * recorded for eight turns, from which two measurements take the first turn and the later ones.
 */
import { appendFileSync } from "node:fs";
import path from "node:path";
import { findProgram } from "@riziro/desktop/processes";
import { startShadowThread } from "@riziro/storage/shadow-git";
import { askAgent, reply, startAgent, type Agent } from "../e2e/frame/agent";
import { projectFolder } from "../tools/setup/project.mjs";
import { fileOf, withLargeProject } from "./large-project";
import { once, type Measurement, type Times } from "./measurement";
import { workWith } from "./work-with";

async function timeOf(work: () => unknown): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

const oneChangedFile: Measurement = {
  title: "两万个文件的项目里，采集改了一个文件的一轮",
  bare: "git status",
  aim: { atMostTimesBare: 2 },
  run: () =>
    withLargeProject(async ({ folder, home, git }) => {
      const setup = { gitPath: findProgram("git")!, shadowDir: path.join(home, "shadow"), workspaceId: "bench" };
      const thread = await startShadowThread(path.join(projectFolder, "dist/shadow-thread.js"), setup);
      const capture = () =>
        thread.call("capture", "turn-after", [{ rootId: "bench", rootPath: folder, kind: "project" }]);
      const times: Times = { ours: [], bare: [] };
      try {
        // Both sides run once untimed. The first capture takes in the whole project, so that later
        // ones find one change, and git status refreshes its index.
        await capture();
        git("status");
        for (let run = 0; run < 15; run++) {
          // Each run changes another file. Nothing is committed, so git status lists 15 files by
          // the last run, while a capture must still report one.
          appendFileSync(path.join(folder, fileOf(run)), "// more\n");
          times.bare.push(await timeOf(() => git("status", "--porcelain")));
          times.ours.push(
            await timeOf(async () => {
              if ((await capture()).changes.length !== 1) throw new Error("The capture has not seen the one change.");
            }),
          );
        }
        return times;
      } finally {
        await thread.end();
      }
    }),
};

/** From the sending to the question's arrival, for each of a session's turns. */
async function untilAsked({ page, provider }: Agent): Promise<number[]> {
  const times: number[] = [];
  for (let turn = 0; turn < 8; turn++) {
    // The push is the measuring itself. It returns the new length, so the condition holds for a
    // request with tools; one without tools leaves no time.
    const when = ({ toolNames }: { toolNames: string[] }) =>
      toolNames.length > 0 && times.push(performance.now() - sentAt) > 0;
    provider.play({ ...reply({ say: "好" }), when });
    const sentAt = performance.now();
    await askAgent(page, `第 ${turn} 问`);
  }
  return times;
}

const turns = once(() =>
  withLargeProject(async ({ folder }): Promise<Times> => ({
    ours: await workWith(await startAgent({ project: folder }), untilAsked),
    bare: await workWith(await startAgent({ project: true }), untilAsked),
  })),
);

const beforeTheModel = (which: string, from: number, to?: number): Measurement => ({
  title: `两万个文件的项目里，${which}从发送到询问模型（采集同时进行）`,
  bare: "空项目",
  aim: { atMostTimesBare: 1.3 },
  async run() {
    const { ours, bare } = await turns();
    // With eight turns, slice(0, 1) gives one sample and slice(1) the other seven.
    return { ours: ours.slice(from, to), bare: bare.slice(from, to) };
  },
});

export const captures = [oneChangedFile, beforeTheModel("第一轮", 0, 1), beforeTheModel("之后的一轮", 1)];
