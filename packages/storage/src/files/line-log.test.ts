/*
 * Runs a line log against real files in a fresh temporary folder, through paging, replacing,
 * flushing, torn lines and a full disk. Two functions of node:fs are wrapped around the real ones:
 * one counts the bytes read synchronously, the other can break off a write, both steered through
 * the shared `disk` object. The order of calls within a test decides what the log already knows:
 * its own append after a first page is learnt without reading, while a change by others has to be
 * noticed.
 */
import * as fs from "node:fs";
import { open, type FileHandle } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { knowsBirthTimes } from "../../../../tools/testing/wine";
import { createLineLog, type LineLog } from "./line-log";

/**
 * vi.mock is lifted above the imports and its factory uses this object, so a plain const would not
 * be there in time.
 */
const disk = vi.hoisted(() => ({ isFull: false, readAtOnce: 0 }));
vi.mock("node:fs", async (original) => {
  const actual = await original<typeof fs>();
  return {
    ...actual,
    readSync(file: number, bytes: Buffer, ...place: [number, number, number]) {
      const count = actual.readSync(file, bytes, ...place);
      disk.readAtOnce += count;
      return count;
    },
    writeFileSync(file: number, text: string) {
      if (!disk.isFull) return actual.writeFileSync(file, text);
      // Half of the data really reaches the file before the error, so that append has something to
      // cut off again.
      actual.writeFileSync(file, text.slice(0, text.length / 2));
      throw Object.assign(new Error("ENOSPC: no space left on device"), { code: "ENOSPC" });
    },
  };
});

type ReadResult = Awaited<ReturnType<FileHandle["read"]>>;

const { appendFileSync, existsSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } = fs;
let folder: string;
let path: string;
let log: LineLog;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "riziro-log-"));
  // The sessions folder does not exist yet: the first append meets ENOENT, makes the folder and
  // opens the file again.
  path = join(folder, "sessions", "log.jsonl");
  log = createLineLog(path);
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * `to` is left out: lines(5, 8) gives 5, 6 and 7.
 */
const lines = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => `{"消息":${from + index}}`);

async function all(): Promise<string[]> {
  const read: string[] = [];
  for await (const batch of log.readAll()) read.push(...batch);
  return read;
}

test("a log that nobody has written is empty, and stays so", async () => {
  log.append([]);
  expect(await log.readPage(60)).toEqual({ lines: [], startIndex: 0, total: 0 });
  expect(await all()).toEqual([]);
  expect(existsSync(path)).toBe(false);
});

test.each([
  [60, undefined, 40, 100],
  [60, 40, 0, 40],
  [7, 64, 57, 64],
  [1, 1, 0, 1],
  [5, 0, 0, 0],
  [5, 999, 95, 100],
])("of 100 lines the last %s before %s are %s to %s", async (count, before, start, end) => {
  log.append(lines(0, 100));
  const page = { lines: lines(start, end), startIndex: start, total: 100 };
  expect(await log.readPage(count, before)).toEqual(page);
  // The first call had to build the index; now the file is known and the page is read at once.
  // Both ways must agree.
  expect(await log.readPage(count, before)).toEqual(page);
});

test("pages follow what is appended, replaced and changed by others", async () => {
  log.append(lines(0, 40));
  expect((await log.readPage(2)).total).toBe(40);
  log.append(lines(40, 70));
  expect(await log.readPage(2)).toEqual({ lines: lines(68, 70), startIndex: 68, total: 70 });

  await log.replace(lines(5, 8));
  expect(await log.readPage(2)).toEqual({ lines: lines(6, 8), startIndex: 1, total: 3 });
  // Writing in place keeps the inode, so the index notices by its tail: the 39 bytes it knows no
  // longer match. The first and the last line are blank and do not count.
  writeFileSync(path, `\r\n${lines(0, 50).join("\r\n")}\r\n \r\n`);
  expect(await log.readPage(2)).toEqual({ lines: lines(48, 50), startIndex: 48, total: 50 });
  expect(await all()).toEqual(lines(0, 50));
});

test("what is appended while the log is replaced stays behind the new lines", async () => {
  log.append(lines(0, 3));
  const first = log.replace(lines(10, 12));
  log.append(lines(3, 4));
  const second = log.replace(lines(20, 22));
  log.append(lines(4, 6));
  await Promise.all([first, second]);
  expect(await all()).toEqual([...lines(20, 22), ...lines(4, 6)]);
});

test("lines that cannot be made leave the log as it was", async () => {
  log.append(lines(0, 3));
  async function* failing() {
    yield "one";
    throw new Error("source gone");
  }
  await expect(log.replace(failing())).rejects.toThrow("source gone");
  expect(await all()).toEqual(lines(0, 3));
  // No half-written temporary file may be left beside the log either.
  expect(readdirSync(join(path, ".."))).toEqual(["log.jsonl"]);
});

test.runIf(knowsBirthTimes)(
  "after the first page a page reads its own lines only, also while the log grows",
  async () => {
    // Three bytes a character make each line a little over 30,000 bytes, so reading any line too
    // many shows in the sums.
    const filling = "满".repeat(10_000);
    log.append(lines(0, 300).map((line) => line + filling));
    await log.readPage(1);

    const file = await open(path);
    const read = vi.spyOn(Object.getPrototypeOf(file) as FileHandle, "read");
    await file.close();
    log.append(lines(300, 600).map((line) => line + filling));
    disk.readAtOnce = 0;
    // Little is read at once, and more of it in the background.
    for (const count of [2, 20]) {
      expect((await log.readPage(count)).startIndex).toBe(600 - count);
      const bytes = await Promise.all(
        read.mock.results.map(async (result) => ((await result.value) as ReadResult).bytesRead),
      );
      const inBackground = bytes.reduce((sum, each) => sum + each, 0);
      // Two lines, about 60,000 bytes, stay under SMALL_BYTES and are read at once; twenty, about
      // 600,000, go through the file handle.
      expect(inBackground > 0).toBe(count === 20);
      // Both tallies run on through the loop, so the allowance of 70,000 also has to cover the
      // first page when the second is checked.
      expect(inBackground + disk.readAtOnce).toBeLessThan(count * 30_100 + 70_000);
    }
  },
);

// Windows flushes no folders.
test.skipIf(process.platform === "win32")(
  "lines are safe when the folder has the name of their file, also of one that has taken its place",
  async () => {
    log.append(lines(0, 1));
    const file = await open(path);
    // The log flushes its own file with datasync, so calls of sync stand for the folder alone.
    const folderFlush = vi.spyOn(Object.getPrototypeOf(file) as FileHandle, "sync");
    await file.close();
    const { promise: flushed, resolve: endFlush } = Promise.withResolvers<void>();
    folderFlush.mockReturnValueOnce(flushed);
    let safeCount = 0;
    const waits = [log.flush(), log.flush()].map((wait) => wait.then(() => safeCount++));
    await vi.waitFor(() => expect(folderFlush).toHaveBeenCalled());
    // Time for a flush that does not wait for the folder to give itself away.
    await pause(20);
    expect(safeCount).toBe(0);
    endFlush();
    await Promise.all(waits);

    writeFileSync(`${path}.next`, "{}\n");
    renameSync(`${path}.next`, path);
    // This append sees another identity and forgets that the folder was flushed; without it the
    // next flush would not repeat that.
    log.append(lines(1, 2));
    await log.flush();
    expect(folderFlush).toHaveBeenCalledTimes(2);
  },
);

test("a torn last line is a line of its own and takes no other with it", async () => {
  log.append(lines(0, 32));
  appendFileSync(path, '{"torn');
  expect(await log.readPage(2)).toEqual({ lines: [...lines(31, 32), '{"torn'], startIndex: 31, total: 33 });
  // The file is longer than the log left it and has no newline at its end, so append writes one
  // first.
  log.append(lines(33, 35));
  expect(await log.readPage(3)).toEqual({ lines: ['{"torn', ...lines(33, 35)], startIndex: 32, total: 35 });
});

test("lines longer than what is read at once stay whole", async () => {
  // In UTF-8 these take 900,000, 3 and 1,500,000 bytes, so chunks of 262,144 end inside lines and
  // even inside characters.
  const long = ["甲".repeat(300_000), "乙", "丙".repeat(500_000)];
  log.append(long);
  expect((await log.readPage(3)).lines).toEqual(long);
});

test("when the disk is full nothing of the new lines stays, and the failure is told", async () => {
  log.append(lines(0, 2));
  const before = readFileSync(path);
  disk.isFull = true;
  expect(() => log.append(lines(2, 50))).toThrow("ENOSPC");
  disk.isFull = false;
  expect(readFileSync(path)).toEqual(before);
});
