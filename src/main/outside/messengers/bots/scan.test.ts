/*
 * Checks how a scan keeps, drops or replaces a bot, with a platform whose answers each test
 * releases by hand. The store is empty and saving is a mock, so a full disk can be imitated by
 * letting it throw. The order of calls matters: each start adds one entry to the list of scans,
 * unless a bot is still waiting to be saved.
 */
import { expect, test, vi } from "vitest";
import type { ScannedBot, ScanningParts } from "../platform";
import type { Bot, BotStore, GivenBot } from "./bot-store";
import { createScan } from "./scan";

const made: ScannedBot = { account: "app", secret: "s", allowedUserIds: ["甲"] };

function setUp(save = vi.fn<(bot: GivenBot) => Bot>()) {
  vi.spyOn(console, "error").mockImplementation(() => {});
  // One entry for each time the platform was asked, holding both what it was given and the means
  // to answer.
  const scans: (ScanningParts & PromiseWithResolvers<ScannedBot>)[] = [];
  const platform = {
    source: "feishu" as const,
    scan(parts: ScanningParts) {
      const answer = Promise.withResolvers<ScannedBot>();
      scans.push({ ...parts, ...answer });
      return answer.promise;
    },
  };
  const store = { list: () => [] as Bot[], only: () => undefined } as unknown as BotStore;
  return { scans, save, scan: createScan({ platform, store, save, changed: vi.fn() }) };
}

test("a bot that could not be saved is saved by the next try, and forgotten when the person gives up", async () => {
  const { scans, save, scan } = setUp();
  save.mockImplementation(() => {
    throw new Error("磁盘已满");
  });
  const first = scan.start();
  scans[0]!.resolve(made);
  await expect(first).rejects.toThrow("磁盘已满");
  expect(scan.state()).toEqual({ isMade: true, failure: "磁盘已满" });
  save.mockReset();
  expect(await scan.start()).toBe(true);
  expect(save).toHaveBeenCalledWith(expect.objectContaining({ ...made, name: "飞书助手", enabled: true }));
  // The second start has saved the bot it still held, so the platform was asked only once.
  expect(scans).toHaveLength(1);
  expect(scan.state()).toBeUndefined();

  save.mockImplementationOnce(() => {
    throw new Error("磁盘已满");
  });
  const second = scan.start();
  scans[1]!.resolve(made);
  await expect(second).rejects.toThrow();
  scan.cancel();
  void scan.start();
  // Giving up has dropped the unsaved bot, so this start asks the platform a third time. The
  // request goes out before the first await, which is why nothing needs to be awaited here.
  expect(scans).toHaveLength(3);
});

test("only the latest scan brings a bot", async () => {
  const { scans, save, scan } = setUp();
  const first = scan.start();
  const second = scan.start();
  scans[0]!.resolve(made);
  expect(await first).toBe(false);
  expect(save).not.toHaveBeenCalled();
  // The replaced scan has an aborted signal, which throws before its progress could overwrite what
  // the newer one shows.
  expect(() => scans[0]!.tell("已扫码")).toThrow();
  scans[1]!.resolve({ ...made, account: "other" });
  expect(await second).toBe(true);
  expect(save.mock.calls).toMatchObject([[{ account: "other" }]]);
});
