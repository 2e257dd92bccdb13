/*
 * Measures a backup of the agent's workspace files: its time against the zip program, the longest
 * delay of the host while it runs, and the host's peak memory for 800 MB against 80 MB. withAgent
 * starts an application whose file dialog is answered from here and hands the work a function that
 * makes one backup and deletes it. Time and delay come from the same runs over twenty thousand
 * small files, while memory is measured in an agent of its own.
 */
import { spawnSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { startAgent, type Agent } from "../e2e/frame/agent";
import { createPicker } from "../e2e/frame/picker";
import { hostDelaysDuring, withDelayProbe } from "./host-delays";
import { once, type Measurement, type Times } from "./measurement";
import { workWith } from "./work-with";

const SMALL_FILES = 20_000;
const RUNS = 3;
const MEGABYTE = 2 ** 20;

async function withAgent<Result>(work: (agent: Agent, backUp: () => Promise<void>) => Promise<Result>) {
  const picker = createPicker();
  try {
    const environment = { ...withDelayProbe, ...picker.environment };
    // The await matters: without it the finally block would end the picker while the agent still
    // needs it.
    return await workWith(await startAgent({ environment }), (agent) => {
      const file = path.join(agent.riziro.home, "bench.riziro-backup");
      // The answer is set before the export starts, because the export begins by opening the
      // dialog. Removing the file lets the next backup start from nothing at the same path.
      return work(agent, async () => {
        picker.answerNext(file);
        await exportFrom(agent.page);
        rmSync(file);
      });
    });
  } finally {
    picker.end();
  }
}

const exportFrom = (page: Page) =>
  page.evaluate(async () => {
    const outputPath = await window.desktopAPI.migrationSaveFileDialog("personal");
    const result = await window.desktopAPI.migrationExportV2({
      mode: "personal",
      components: ["sessions", "skills", "mcp", "channels", "chattools"],
      outputPath: outputPath!,
    });
    // A backup that failed early would otherwise count as a very quick one.
    if (!result.success) throw new Error("The backup was not made.");
  });

const filesOf = ({ riziro }: Agent) => path.join(riziro.root, "agent-workspaces/default/workspace-files");

const manySmallFiles = once(() =>
  withAgent(async (agent, backUp) => {
    const folder = filesOf(agent);
    // This module's own text fills the files, so they compress as source code does. The number in
    // front makes each one different.
    const text = readFileSync(import.meta.filename, "utf8");
    for (let number = 0; number < SMALL_FILES; number++) {
      // The remainder spreads the files over 200 folders of 100 each. The numbers below 200 meet
      // each folder for the first time, so that is when it is made.
      const place = path.join(folder, `${number % 200}`);
      if (number < 200) mkdirSync(place, { recursive: true });
      writeFileSync(path.join(place, `${number}.ts`), `${number}\n${text}`);
    }
    const times: Times = { ours: [], bare: [] };
    const delays: number[] = [];
    for (let run = 0; run < RUNS; run++) {
      let startedAt = performance.now();
      const packed = path.join(agent.riziro.home, "bare.zip");
      // The archive is written outside the folder being packed, so it cannot take itself in.
      spawnSync("zip", ["-r", "-q", packed, "."], { cwd: folder });
      times.bare.push(performance.now() - startedAt);
      rmSync(packed);
      startedAt = performance.now();
      // A single backup gives both the time and the delays.
      const heard = await hostDelaysDuring(agent.riziro, backUp);
      times.ours.push(performance.now() - startedAt);
      // Keeps the worst delay of the run, so there are three values in the end and not thousands.
      delays.push(Math.max(...heard));
    }
    return { times, delays };
  }),
);

const packing: Measurement = {
  title: "备份两万个小文件",
  bare: "zip -r",
  aim: { atMostTimesBare: 1.2 },
  run: async () => (await manySmallFiles()).times,
};

const longestDelay: Measurement = {
  title: "备份两万个小文件时，主机最久多晚才应答",
  bare: "一帧",
  aim: { atMostMs: 50 },
  // The bare side is a constant, the 16.7 ms of one frame at 60 per second.
  run: async () => ({ ours: (await manySmallFiles()).delays, bare: [1000 / 60] }),
};

/** The most that the host has held at a time since the last look. */
function peakMemory({ id }: { id: number }): number {
  // VmHWM is the peak of the resident memory in kB, as Linux keeps it for each process.
  const [, kilobytes] = /VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${id}/status`, "utf8"))!;
  // Writing 5 sets that peak back to what the process holds now, so the next call reports just
  // what came after this one.
  writeFileSync(`/proc/${id}/clear_refs`, "5");
  return Number(kilobytes) / 1024;
}

const memory: Measurement = {
  title: "备份 800 MB 时，主机最多占用的内存",
  bare: "备份 80 MB",
  unit: "MB",
  aim: { atMostTimesBare: 1.2 },
  run: () =>
    withAgent(async (agent, backUp) => {
      const peak = async (megabytes: number) => {
        const folder = filesOf(agent);
        mkdirSync(folder, { recursive: true });
        // Random bytes hardly compress, so the backup has to carry the full amount.
        const piece = randomBytes(40 * MEGABYTE);
        // 80 MB makes 2 files and 800 MB makes 20. The larger set writes over the smaller one, so
        // the sizes do not add up.
        for (let number = 0; number < megabytes / 40; number++)
          writeFileSync(path.join(folder, `${number}.bin`), piece);
        // Called for its reset alone: what the host held before the backup must not count as its
        // peak.
        peakMemory(agent.riziro);
        await backUp();
        return peakMemory(agent.riziro);
      };
      // The first backup is left out, so that what the host takes up once for its first backup
      // does not raise the bare figure.
      await peak(80);
      const bare = [await peak(80)];
      // The large backup comes last, so that memory it leaves behind cannot raise the figure for
      // the small one.
      return { bare, ours: [await peak(800)] };
    }),
};

export const backupMeasurements = [packing, longestDelay, memory];
