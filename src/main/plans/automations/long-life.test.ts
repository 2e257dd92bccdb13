/** Weeks of a machine that sleeps, is killed and has its clock set: no due time runs twice, and the last one never not. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { wallTimesAfter, type Schedule } from "@riziro/shared/automations";
import { afterEach, expect, test, vi } from "vitest";
import { createRandom } from "../../../../tools/testing/random";
import { createAutomations, type AutomationsPorts } from ".";

const HOUR_MS = 3_600_000;
const STEPS = 30;

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each<[number, Schedule]>([
  [1, { scheduleType: "daily", timeOfDay: ["09:00", "09:10", "23:59"], timeZone: "America/New_York" }],
  // The clocks skip one of these in March, and repeat the other in November.
  [2, { scheduleType: "daily", timeOfDay: ["01:30", "02:30"], timeZone: "America/New_York" }],
  [3, { scheduleType: "weekly", dayOfWeek: [0, 3], timeOfDay: ["02:30"], timeZone: "America/New_York" }],
  [4, { scheduleType: "monthly", dayOfMonth: [31, 1], timeOfDay: ["00:00"], timeZone: "Asia/Shanghai" }],
])("life %i: %o", async (seed, schedule) => {
  // The seed decides the sleeps, kills, refusals and run lengths, so each row lives through its
  // own mix of trouble.
  const random = createRandom(seed);
  const folder = mkdtempSync(join(tmpdir(), "riziro-automations-"));
  // Odd seeds begin on 27 February and even ones on 27 October, at 03:00 UTC, so the lives in New
  // York start shortly before its clocks change.
  const begin = Date.UTC(2026, seed % 2 ? 1 : 9, 27, 3);
  vi.useFakeTimers({ now: begin });
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});

  // This lies outside start() and so outlives each host: a new life can look up what an earlier
  // one had begun.
  const ledger = new Map<string, { id: string; status: string; startedAt: number; finishedAt?: number }>();
  const ran: string[] = [];
  let living = 0;
  function start() {
    // Each start takes the next number, by which a run can tell later whether its host has been
    // replaced.
    const life = ++living;
    const automations = createAutomations({
      paths: { automations: join(folder, "automations.json"), recommendations: join(folder, "recommendations.json") },
      windows: { sendToAll() {} },
      presence: { onPower: () => () => {} },
      sessions: {
        listWorkspaces: () => [],
        getWorkspace: () => ({ id: "w" }),
        onWorkspaceDeleted() {},
        getSession: () => undefined,
        createSession: () => ({ id: crypto.randomUUID() }),
        updateSession() {},
      },
      runs: {
        isReady: () => !random.onceIn(10),
        findRunByTrigger: (triggerId: string) => ledger.get(triggerId),
        async runUnattended({ triggerId }: { triggerId: string }) {
          // Noted before anything is awaited, so a run that a kill cuts short counts as well, and
          // a second start under the same id shows up as a duplicate.
          ran.push(triggerId);
          const run = { id: triggerId, status: "running", startedAt: Date.now() };
          ledger.set(triggerId, run);
          // A run lasts up to 20 minutes, longer than the ten between 09:00 and 09:10, so one may
          // still be going when the next is due.
          await new Promise((resolve) => setTimeout(resolve, random.below(20 * 60_000)));
          // A killed host hears nothing more of its run: the promise stays open and the ledger
          // keeps saying "running".
          if (life !== living) return new Promise(() => {});
          ledger.set(triggerId, { ...run, status: "completed", finishedAt: Date.now() });
          return { status: "completed", run };
        },
      },
      presets: { referenceFor: () => undefined },
      whyUnreachable: async () => (random.onceIn(10) ? "没有网络" : undefined),
      childrenEnded: async () => {},
      waitsForPerson: () => false,
      reportRun: async () => {},
      tellPerson() {},
      chats: () => ({ reportRun: async () => {}, tellHindrance() {}, listChats: () => [], orderedIn: () => undefined }),
    } as unknown as AutomationsPorts);
    automations.start();
    return automations;
  }

  let host = start();
  // Later lives get the same paths but no create call, so they have to find the automation in what
  // the first one stored.
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  host.registerHandlers({ handle: (name: string, handler: never) => handlers.set(name, handler) } as never);
  handlers.get("automation:create")!({}, { name: "a", prompt: "p", channelId: "c", workspaceId: "w", ...schedule });
  // Moving the system time fires no timers, just as a sleeping machine runs nothing while its
  // clock goes on.
  const sleep = () => vi.setSystemTime(Date.now() + random.below(40 * HOUR_MS));
  for (let step = 0; step < STEPS; step++) {
    const event = random.below(10);
    // Of ten events five let time pass, two sleep, two kill and restart the host, and one sets the
    // clock back by less than five minutes.
    if (event < 5) await vi.advanceTimersByTimeAsync(random.below(30 * HOUR_MS));
    else if (event < 7) sleep();
    else if (event < 9) {
      host.stop();
      if (random.onceIn(2)) sleep();
      host = start();
    } else vi.setSystemTime(Date.now() - random.below(5 * 60_000));
  }
  const automation = () => host.presetUsers.listAutomations()[0]!;
  await vi.advanceTimersByTimeAsync(HOUR_MS);
  // Gives what is still pending up to 20 more waits of five minutes; the bound keeps a trigger
  // that never settles from hanging the test.
  for (let waits = 0; waits < 20 && automation().pendingTriggers!.length > 0; waits++) {
    await vi.advanceTimersByTimeAsync(HOUR_MS / 12);
  }
  host.stop();

  expect(ran.length).toBeGreaterThan(0);
  expect(new Set(ran).size).toBe(ran.length);
  const { active, nextRunAt, lastRunAt } = automation();
  expect({ active, nextRunAt }).toEqual({ active: true, nextRunAt: wallTimesAfter(schedule, Date.now()).next().value });
  const due = [...until(wallTimesAfter(schedule, begin), Date.now())];
  // A clock that was set back meanwhile may have been ahead by so much.
  expect(lastRunAt! + 5 * 60_000).toBeGreaterThanOrEqual(due.at(-1)!);
  rmSync(folder, { recursive: true });
});

/**
 * Needs rising times. One equal to the end still counts, and the first beyond it ends the loop, so
 * the source itself need not end.
 */
function* until(times: Iterable<number>, end: number): Generator<number> {
  for (const time of times) {
    if (time > end) return;
    yield time;
  }
}
