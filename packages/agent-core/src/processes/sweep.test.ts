/*
 * Checks which processes a sweep signals and which it lets live, on invented Windows tables. Each
 * test queues what successive looks return, and repeats a last state once the queue is empty. The
 * mocked process.kill records the ids without signalling anyone.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { readProcessTable, type ProcessEntry } from "./process-table";
import { sweep } from "./sweep";

vi.mock("./process-table", () => ({ readProcessTable: vi.fn() }));

test("on Windows a table that was opened for the person outlasts the work, and a program of the work does not", async () => {
  const kill = vi.spyOn(process, "kill").mockReturnValue(true);
  onTestFinished(() => kill.mockRestore());
  const shell = { pid: 10, parent: 1, startedAt: 100, mark: "a/" };
  const application = { pid: 20, parent: 10, startedAt: 200, mark: "a/", hasWindow: true };
  // Its parent 15 is in no look and it is no root, so its window spares it, and helper 31 with it
  // as its child.
  const table = { pid: 30, parent: 15, startedAt: 150, mark: "a/", hasWindow: true };
  const helper = { pid: 31, parent: 30, startedAt: 160, mark: "a/" };
  const looks = [
    [shell, application, table, helper],
    [application, table, helper],
    [table, helper],
  ];
  vi.mocked(readProcessTable).mockImplementation(async () => looks.shift() ?? [table, helper]);
  await sweep({ mark: "a/", roots: [{ ...shell }] });
  expect(new Set(kill.mock.calls.map(([pid]) => pid))).toEqual(new Set([10, 20]));
});

test("on Windows a program with a window outlasts the terminal from which the person has started it", async () => {
  const kill = vi.spyOn(process, "kill").mockReturnValue(true);
  onTestFinished(() => kill.mockRestore());
  const [shell, server] = [10, 20].map((pid) => ({ pid, parent: 10, startedAt: 100 }));
  const table = { pid: 30, parent: 10, startedAt: 100, hasWindow: true };
  const looks = [[shell!, server!, table]];
  vi.mocked(readProcessTable).mockImplementation(async () => looks.shift() ?? [table]);
  // All three are roots, and a root with a window is spared only because of isPersons.
  await sweep({ roots: [shell!, server!, table], isPersons: true });
  expect(kill.mock.calls.map(([pid]) => pid)).toEqual([10, 20]);
});

test("who gets the id of a program that has just been ended is let live", async () => {
  const kill = vi.spyOn(process, "kill").mockReturnValue(true);
  onTestFinished(() => kill.mockRestore());
  const [ours, child] = [
    { pid: 10, parent: 1, startedAt: 100 },
    { pid: 20, parent: 10, startedAt: 200 },
  ];
  // A second ahead puts the start behind the moment that sweep notes as the old program's end, so
  // the newcomer counts neither as the root nor as its child.
  const reborn = (entry: ProcessEntry) => ({ ...entry, startedAt: Date.now() + 1000 });
  const looks = [
    [ours, child],
    [reborn(ours), child],
    [reborn(ours), reborn(child)],
  ];
  vi.mocked(readProcessTable).mockImplementation(async () => looks.shift() ?? [reborn(ours), reborn(child)]);
  expect(await sweep({ roots: [ours] }, 0)).toBe("forced");
  // With 0 ms to tidy up, force comes at once and is repeated: 20 is still there at the second
  // look, while 10 has changed hands.
  expect(kill.mock.calls.map(([pid]) => pid)).toEqual([10, 20, 20]);
});
