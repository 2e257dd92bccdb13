/**
 * A week in a few minutes: people use everything in the real application, others write to them, and now and then
 * something goes wrong. After each fault all that was taken has to be there once, and after each quit nothing runs and
 * nothing lies about. A seed repeats what is done and what goes wrong; the moments are the machine's.
 */
import { appendFileSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import path from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { memoryOf } from "../../../bench/memory";
import { processesOf } from "../../../e2e/frame/processes";
import { until } from "../../../e2e/frame/until";
import { projectFolder } from "../../setup/project.mjs";
import { createRandom, type Random } from "../../testing/random";
import { TortureFailure } from "../torture";
import { startComputer, type Computer } from "./computer";
import { createDeeds, type Deed } from "./deeds";
import { createFaults } from "./faults";
import { createLedger } from "./ledger";
import { pairPhone, startOthers, type Others } from "./others";
import { damagedFiles, findTexts, leftOverFiles } from "./remains";

/**
 * Alternates between work and trouble until the time is up. tortureWeek starts the surroundings
 * and then the computer; useAllWeek lets the people act side by side for a while, causes one
 * fault, and has check compare the ledger with what the program holds. Refused deeds are only
 * counted and told, whereas whatever note collects makes the run fail at the end. The fault
 * functions receive work and quit from here, so people can go on during a fault and a deliberate
 * quit is examined like the last one.
 */
const PEOPLE = 3;
/** Whoever waits longer for an answer gives up. */
const PATIENCE_MS = 60_000;

/** What the program told in all its lives, and what people did meanwhile and how long they waited. */
function openRecords(seed: number) {
  const folder = path.join(projectFolder, "dist/torture");
  mkdirSync(folder, { recursive: true });
  const diary = path.join(folder, `week-${seed}.diary`);
  // Lines are only ever appended, so an earlier run with the same seed would otherwise be mixed
  // into this one.
  rmSync(diary, { force: true });
  return {
    log: path.join(folder, `week-${seed}.log`),
    write: (line: string) => appendFileSync(diary, `${new Date().toISOString()} ${line}\n`),
  };
}

/**
 * Meant for a race: it never resolves, and it does not stop the deed that it overtakes. The timer
 * is not referenced, so the many that lose their race do not keep the process alive.
 */
const tooLong = () =>
  wait(PATIENCE_MS, undefined, { ref: false }).then(() =>
    Promise.reject(new Error(`${PATIENCE_MS / 1000} 秒没有回应`)),
  );

interface WeekOptions {
  seed: number;
  seconds: number;
  tell(news: string): void;
}

export async function tortureWeek(options: WeekOptions) {
  const { log, write } = openRecords(options.seed);
  const others = await startOthers();
  try {
    // The await matters: without it the finally block would close the others while the week is
    // still running.
    return await useAllWeek(await startComputer(others, log), others, write, options);
  } finally {
    await others.close();
  }
}

async function useAllWeek(
  computer: Computer,
  others: Others,
  write: (line: string) => void,
  { seed, seconds, tell: tellAtOnce }: WeekOptions,
) {
  const random = createRandom(seed);
  // Each person draws from a generator of their own, seeded from the main one. Who happens to be
  // faster therefore does not change what the others choose.
  const people = Array.from({ length: PEOPLE }, () => createRandom(random.below(2 ** 32)));
  const ledger = createLedger();
  const phone = await pairPhone(computer.code);
  const deeds = Object.entries(createDeeds(computer, others, phone));
  const faults = Object.entries(createFaults({ computer, others, random, work, quit }));
  const report = { deeds: 0, refusals: 0, faults: 0 };
  // From the problem's text to the moment it was first seen. A loss that is found again after
  // every later fault is thus reported once, with the fault that it first followed.
  const problems = new Map<string, string>();
  const refusals = new Set<string>();

  function tell(news: string): void {
    write(news);
    tellAtOnce(news);
  }
  function note(when: string, found: readonly string[]): void {
    for (const problem of found) {
      if (problems.has(problem)) continue;
      problems.set(problem, when);
      tell(`  ！${problem}`);
    }
  }

  // The time limits only the start of deeds. One that is under way is finished or given up first,
  // so a stretch can last longer than asked.
  async function work(ms: number): Promise<void> {
    const endsAt = Date.now() + ms;
    await Promise.all(
      people.map(async (person) => {
        while (Date.now() < endsAt) await act(person);
      }),
    );
  }
  async function act(person: Random): Promise<void> {
    const [name, deed] = person.pick(deeds);
    report.deeds++;
    // A refusal is caught here so that it ends neither this person's work nor the stretch for
    // everybody.
    await Promise.race([perform(name, deed, person), tooLong()]).catch((error: Error) => {
      report.refusals++;
      // Only the first line counts, and numbers become #, so that messages differing in an id or a
      // mark are told once. "60 秒没有回应" becomes "# 秒没有回应"; the count in the report still rises each
      // time.
      const refusal = `${name}：${error.message.split("\n")[0]!.replaceAll(/\d+/g, "#")}`;
      if (refusals.has(refusal)) return;
      refusals.add(refusal);
      tell(`  ${refusal}`);
    });
    await wait(person.below(400));
  }
  async function perform(name: string, { place, isTaken, perform, isRefused }: Deed, person: Random): Promise<void> {
    // The entry exists before the deed begins, so a text that arrives although its deed was broken
    // off is still known and must not appear twice.
    const entry = place && ledger.begin(place, name, isRefused);
    const mark = entry?.mark ?? "";
    const began = performance.now();
    const record = (how: string) => () =>
      write(`  ${name}${mark}${how}：${Math.round(performance.now() - began)} 毫秒`);
    const performed = Promise.resolve(perform(person, mark));
    // Both outcomes are written to the diary, even those that come after the person has given up
    // waiting.
    performed.then(record("完成"), record("失败"));
    // For "perhaps" the entry stays untaken even on success, so a missing text is accepted. Deeds
    // without a place have no entry, and their result passes through unchanged.
    const taken = isTaken === "perhaps" ? performed : performed.then(entry?.taken);
    // Who has not been heard by the end of the week is of no interest.
    if (isTaken) taken.catch(() => {});
    else await taken;
  }

  async function quit(): Promise<void> {
    const code = await computer.riziro.stop();
    // Read anew at each call: first to wait, then to list whoever is left after fifteen seconds.
    const running = () => processesOf(computer.home);
    await until("nothing runs any more", () => running().length === 0, 15_000).catch(() => {}); // It is told below.
    // Comes after the wait because the files can be judged only when nobody is writing them any
    // more.
    note("退出", [
      ...(code === 0 ? [] : [`退出码为 ${code}`]),
      ...running().map(({ command }) => `仍在运行：${command.slice(0, 200)}`),
      ...damagedFiles(computer).map((file) => `文件损坏：${file}`),
      ...leftOverFiles(computer).map((file) => `遗留文件：${file}`),
    ]);
  }

  async function check(when: string): Promise<void> {
    // What came while an agent was busy is given to it later.
    let missing: readonly string[] = [];
    // Keeps the latest differences outside, so that when patience runs out the note names what is
    // still wrong then and not what was wrong at first.
    const isComplete = async () => (missing = await ledger.compare(() => findTexts(computer))).length === 0;
    await until("everything has arrived", isComplete, PATIENCE_MS).catch(() => note(when, missing));
    const { host, page } = await memoryOf(computer);
    const files = readdirSync(`/proc/${computer.riziro.id}/fd`).length;
    const processes = processesOf(computer.home).length;
    tell(`  主机 ${host.toFixed()} MB，页面 ${page.toFixed()} MB，打开 ${files} 个文件，${processes} 个进程`);
  }

  try {
    const waiting: typeof faults = [];
    // The end is fixed once at the start, and at least one fault happens however short the time. A
    // round that has begun is completed, including its check.
    for (const endsAt = Date.now() + seconds * 1000; report.faults === 0 || Date.now() < endsAt; report.faults++) {
      await work(8000);
      // Refilled only when empty, so every fault has its turn before one is repeated, in an order
      // that the seed decides.
      if (waiting.length === 0) waiting.push(...faults);
      const [[name, happen]] = waiting.splice(random.below(waiting.length), 1) as [(typeof faults)[number]];
      tell(name);
      await happen();
      await wait(1000);
      await check(name);
    }
    await quit();
  } catch (error) {
    // An unexpected end becomes one more problem, so those found before it are still reported.
    note("", [`无法继续：${String(error)}`]);
  } finally {
    await computer.end();
  }
  if (problems.size > 0) {
    // The seed comes first, since it is what repeats the choices.
    throw new TortureFailure(
      [`种子 ${seed}`, ...Array.from(problems, ([what, when]) => `${when}：${what}`)].join("\n"),
    );
  }
  return report;
}
