/**
 * Lets a process write and die, again and again, and sometimes fills its disk. What it confirmed must be there
 * afterwards, what it was doing must be done, not done or half done in a way that is allowed, and the next process
 * must be able to go on. One seed gives the same steps and the same deaths every time.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { createRandom } from "../testing/random";
import { createSmallDisk, type SmallDisk } from "./small-disk";
import { subjects } from "./subjects";
import { buildWriter, startWriter, type Writer } from "./writer-process";

interface TortureReport {
  steps: number;
  deaths: number;
  /** How often the disk had no room for a step. */
  refusals: number;
}

/** Something confirmed is lost, or nobody can go on. */
export class TortureFailure extends Error {}

/** However slow the machine is. */
const FEWEST_LIVES = 5;
const MOST_STEPS = 14;
const MOST_CALLS = 20;

interface TortureOptions {
  seed: number;
  seconds: number;
}

export async function torture(options: TortureOptions): Promise<TortureReport> {
  const disk = createSmallDisk();
  try {
    return await tortureOn(disk, options);
  } finally {
    disk.remove();
  }
}

async function tortureOn(disk: SmallDisk, { seed, seconds }: TortureOptions): Promise<TortureReport> {
  const random = createRandom(seed);
  const report = { steps: 0, deaths: 0, refusals: 0 };
  /** What may be found of each subject. Only after a death or a full disk there is more than one possibility. */
  const allowed = new Map(subjects.map(({ name, empty }) => [name, [empty]]));
  const history: string[] = [];

  const root = join(disk.folder, "root");
  const program = join(disk.folder, "writer.mjs");
  mkdirSync(root);
  buildWriter(program);
  const start = () => startWriter(program, root, disk.folder);

  function fail(problem: string, writer: Writer): never {
    const lastSteps = history.slice(-8).join("\n");
    throw new TortureFailure(`种子 ${seed}：${problem}\n最后的操作：\n${lastSteps}\n${writer.complaints()}`);
  }

  async function compare(writer: Writer, kind: "look" | "look-anew"): Promise<void> {
    const answer = await writer.ask({ kind });
    if (answer?.kind !== "seen") return fail("读取失败", writer);
    for (const [name, states] of allowed) {
      const found = answer.states[name];
      const state = states.find((candidate) => isDeepStrictEqual(candidate, found));
      if (state === undefined) {
        const differences = states.map((candidate) => differencesOf(candidate as object, found as object));
        fail(`${name} 与已确认的内容不符\n${differences.join("\n或者 ")}`, writer);
      }
      allowed.set(name, [state]);
    }
  }

  async function takeStep(writer: Writer, isLast: boolean): Promise<void> {
    const subject = random.pick(subjects);
    const [state] = allowed.get(subject.name)!;
    const step = subject.propose(state, random);
    const death = isLast
      ? { afterCalls: random.below(subject.mostCalls ?? MOST_CALLS), part: random.below(100) / 100 }
      : undefined;
    const isFull = random.onceIn(12) && disk.fill(writer.pid, random.below(40_000));
    history.push(`${JSON.stringify(step)}${isFull ? " 磁盘已满" : ""}${death ? ` ${JSON.stringify(death)}` : ""}`);

    const answer = await writer.ask({ kind: "perform", subject: subject.name, step, death });
    if (isFull) disk.makeRoom(writer.pid);
    const { done, refused = [], interrupted = [] } = subject.outcomes(state, step);
    report.steps++;
    if (answer?.kind === "done") {
      allowed.set(subject.name, [done]);
    } else if (answer?.kind === "refused") {
      if (!isFull) fail(`操作被拒绝：${answer.reason}`, writer);
      report.refusals++;
      allowed.set(subject.name, [state, ...refused]);
      if (!isLast) await compare(writer, "look");
    } else {
      if (!death) fail("写入进程意外结束", writer);
      allowed.set(subject.name, [state, done, ...refused, ...interrupted]);
    }
  }

  const endsAt = Date.now() + seconds * 1000;
  let next = start();
  try {
    while (report.deaths < FEWEST_LIVES || Date.now() < endsAt) {
      const writer = next;
      next = start(); // which takes longer than most lives
      try {
        await compare(writer, "look-anew");
        for (let left = random.below(MOST_STEPS); left >= 0; left--) {
          await takeStep(writer, left === 0);
          if (left > 0 && random.onceIn(8)) await compare(writer, "look");
        }
      } finally {
        await writer.kill();
      }
      report.deaths++;
    }
    return report;
  } finally {
    await next.kill();
  }
}

function differencesOf(expected: object, found: object): string {
  const [left, right] = [expected, found].map((state) => new Map<string, unknown>(Object.entries(state)));
  const keys = [...new Set([...left!.keys(), ...right!.keys()])];
  return keys
    .filter((key) => !isDeepStrictEqual(left!.get(key), right!.get(key)))
    .map((key) => `${key} 应为 ${JSON.stringify(left!.get(key))}，实为 ${JSON.stringify(right!.get(key))}`)
    .join("；");
}
