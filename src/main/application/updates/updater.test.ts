/*
 * Runs the updater against a real folder, a real server and a signed feed, and looks at what lies
 * on the disk afterwards. The helper start lays out version 1.0.0, writes a feed for the offered
 * release and collects every status in a list, whose last entry the updater reads back as its
 * present state. A test then spoils the key, the feed, the package or the pace of the server,
 * calls check and compares the final status with the installation. Since the download goes on
 * after the updater's own check has resolved, the check made here waits for an outcome.
 */
import { generateKeyPairSync } from "node:crypto";
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { createHttpClient } from "@riziro/desktop/network";
import { openInstallation } from "@riziro/storage/installation";
import type { UpdateStatus } from "@riziro/shared/messages";
import { feedFileFor, type Release, type ReleasePart } from "@riziro/shared/release-feed";
import { expect, onTestFinished, test, vi } from "vitest";
import { publicKeyOf, writeFeed } from "../../../../tools/release/feed";
import { startUpdateServer } from "../../../../tools/release/serve";
import { createUpdater } from "./updater";
import { needs } from "../../../../tools/testing/needs";
import { hasTar } from "../../../../tools/testing/wine";

const PLATFORM = "linux-x64";
const newKey = () => generateKeyPairSync("ed25519").privateKey.export({ type: "pkcs8", format: "pem" }).toString();
/**
 * The id is the number padded with zeros to 32 digits, so two parts with the same number count as
 * the same content.
 */
const part = (name: string, number: number, bytes = 9): ReleasePart => ({
  id: String(number).padStart(32, "0"),
  entries: [name],
  bytes,
});
/**
 * Both releases name this part with the same id, so an update has no reason to fetch it.
 */
const library = part("lib", 1);
const release = (version: string, parts: ReleasePart[], publicKey?: string): Release => ({
  version,
  parts,
  platform: PLATFORM,
  date: "2026-01-01",
  notes: "更快了",
  dataFormat: 1,
  ...(publicKey && { publicKey }),
});

/** An installation of a few small files, and a server that offers the version after it. */
async function start(
  offered = release("1.1.0", [library, part("dist", 3)]),
  key = newKey(),
  signedWith = key,
  options: { stallMs?: number } = {},
) {
  needs(hasTar, "program that unpacks updates");
  const folder = mkdtempSync(join(tmpdir(), "riziro-updates-"));
  const feed = join(folder, "feed");
  const write = (path: string, text: string | Buffer) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  };
  write("app/versions/1.0.0/lib/code.js", "unchanged");
  write("app/versions/1.0.0/dist/main.js", "old");
  write("app/versions/1.0.0/release.json", JSON.stringify(release("1.0.0", [library, part("dist", 2)])));
  write("new/dist/main.js", "new");
  // So that it comes in several pieces.
  write("new/dist/picture", Buffer.from(Array.from({ length: 300_000 }, () => Math.random() * 256)));
  const installation = openInstallation(join(folder, "app"));
  installation.choose({ current: "1.0.0" });
  // The folder with the new files has no lib, and the last argument is false for that part alone.
  await writeFeed(feed, join(folder, "new"), offered, signedWith, ({ id }) => id !== library.id);
  const server = await startUpdateServer(feed);
  const http = createHttpClient({ proxyUrl: async () => undefined, userAgent: "test" });
  // The updater asks for the present status before its first check, so the list must not be empty.
  const seen: UpdateStatus[] = [{ status: "unchecked" }];
  const updater = createUpdater({
    ...options,
    installation,
    http,
    version: "1.0.0",
    platform: PLATFORM,
    publicKey: publicKeyOf(key),
    releasePage: "https://riziro.test/new",
    sources: [{ id: "domestic", label: "国内更新服务器", url: server.url }],
    setStatus: (status) => void seen.push(status),
    status: () => seen.at(-1)!,
    isEnding: () => false,
    isTidy: async () => {},
    recordEvent: () => {},
  });
  // The updater is closed first, so that a download under way is aborted before its client, its
  // server and its folder go.
  onTestFinished(async () => {
    updater.close();
    await http.close();
    await server.close();
    rmSync(folder, { recursive: true, force: true });
  });
  return {
    installation,
    server,
    seen,
    updater,
    feed,
    async check(): Promise<UpdateStatus> {
      await updater.check();
      // Checking, available and downloading are passed over, as they are followed by something
      // else.
      await vi.waitFor(() => expect(["downloaded", "error", "not-available"]).toContain(seen.at(-1)!.status));
      return seen.at(-1)!;
    },
  };
}

test("a version comes to lie beside the old one; only what has changed is fetched, from where it broke off", async () => {
  const { installation, server, check, seen, updater } = await start();
  // Random bytes hardly shrink when packed, so the package is far longer than this and the second
  // try has something to go on from.
  server.behaviour.breaksAfter = 100_000;
  const reason = expect.stringContaining("下载更新失败") as string;
  expect(await check()).toMatchObject({ status: "error", error: reason, version: "1.1.0" });
  expect(existsSync(installation.folderOf("1.1.0"))).toBe(false);

  delete server.behaviour.breaksAfter;
  seen.push({ status: "unchecked" });
  // Two that ask at once get one answer.
  const [, status] = await Promise.all([updater.check(), check()]);
  expect(status).toEqual({ status: "downloaded", version: "1.1.0", releaseNotes: "更快了" });
  // The first request is for the whole package, the second for the rest of it. The unchanged
  // library is not asked for at all.
  expect(server.requests.filter((request) => request.includes("parts"))).toEqual([
    expect.stringMatching(/gz$/) as string,
    expect.stringMatching(/ from \d+$/) as string,
  ]);
  const read = (version: string, file: string) => readFileSync(join(installation.folderOf(version), file), "utf8");
  expect([read("1.0.0", "dist/main.js"), read("1.1.0", "dist/main.js")]).toEqual(["old", "new"]);
  const [before, after] = ["1.0.0", "1.1.0"].map((each) => statSync(join(installation.folderOf(each), "lib/code.js")));
  // The same inode means that the unchanged file is linked into the new version and takes no room
  // twice.
  expect(after!.ino).toBe(before!.ino);
  // Nothing is switched before the person says so.
  expect(installation.choice()).toEqual({ current: "1.0.0" });
});

test("a fetched version is fetched again only if it has been damaged", async () => {
  // The size is what really lies in dist: 3 bytes of main.js and 300,000 of the picture make
  // 300,003.
  const { installation, server, check, seen } = await start(release("1.1.0", [library, part("dist", 3, 300_003)]));
  const packages = () => server.requests.filter((request) => request.includes("parts")).length;
  const checkAgain = () => {
    // With downloaded as the last status the updater would skip the check, and nothing would be
    // looked at on the disk.
    seen.push({ status: "unchecked" });
    return check();
  };
  await check();
  expect([await checkAgain(), packages()]).toMatchObject([{ status: "downloaded" }, 1]);
  const file = join(installation.folderOf("1.1.0"), "dist/main.js");
  // One file is missing and then one is empty. Each damage costs one more package, which makes
  // three with the first download.
  for (const damage of [() => rmSync(file), () => writeFileSync(file, "")]) {
    damage();
    expect(await checkAgain()).toMatchObject({ status: "downloaded" });
    expect(readFileSync(file, "utf8")).toBe("new");
  }
  expect(packages()).toBe(3);
});

// Each row gives a function and not a started installation, because the cleanup that start
// registers has to belong to the test that is running.
test.each<[string, string, () => ReturnType<typeof start>]>([
  ["signed by somebody else", "签名无效", () => start(undefined, newKey(), newKey())],
  [
    "changed after it was signed",
    "签名无效",
    async () => {
      const started = await start();
      const file = join(started.feed, feedFileFor(PLATFORM));
      // The signature was made over the old text, so a changed version number no longer fits it.
      writeFileSync(file, readFileSync(file, "utf8").replace("1.1.0", "1.2.0"));
      return started;
    },
  ],
  [
    "with another content than was signed",
    "内容与签名不符",
    async () => {
      const started = await start();
      const file = join(started.feed, `parts/${part("dist", 3).id}.tar.gz`);
      const bytes = readFileSync(file);
      // Flipping one bit leaves the length as it was, so the size cannot give the change away.
      bytes[1000]! ^= 1;
      writeFileSync(file, bytes);
      return started;
    },
  ],
  [
    "that has grown",
    "更大",
    async () => {
      const started = await start();
      appendFileSync(join(started.feed, `parts/${part("dist", 3).id}.tar.gz`), "more");
      return started;
    },
  ],
  ["that the disk has no room for", "磁盘空间不足", () => start(release("1.1.0", [library, part("dist", 3, 1e15)]))],
])("an update %s is refused, and nothing is left of it", async (_, reason, begin) => {
  const { installation, check } = await begin();
  expect(await check()).toMatchObject({ status: "error", error: expect.stringContaining(reason) as string });
  expect(existsSync(installation.folderOf("1.1.0"))).toBe(false);
  expect(installation.choice()).toEqual({ current: "1.0.0" });
});

test.each([
  ["the same version", "1.0.0"],
  ["an older one", "0.9.9"],
  ["a beta, which has no updates", "1.1.0-beta.1"],
  ["one of the house", "1.1.0+internal.1"],
  ["a newer number of an older branch, which cannot read the data,", "1.0.1", 0],
])("%s is no update", async (_, version, dataFormat = 1) => {
  // The data format is set after the spread and so replaces that of the release. Version 1.0.1 is
  // newer than 1.0.0 and is turned down for its format 0 alone.
  const { check } = await start({ ...release(version, [library, part("dist", 3)]), dataFormat });
  expect(await check()).toEqual({ status: "not-available" });
});

test("a version that the person has left is found again when they ask, also while it looks by itself", async () => {
  const { installation, updater, check, seen } = await start();
  installation.choose({ current: "1.0.0", left: "1.1.0" });
  await updater.check({ isAutomatic: true });
  expect(seen.at(-1)).toEqual({ status: "not-available", left: "1.1.0" });
  // This is not awaited, so the person's check meets an automatic one under way. Joining it would
  // give not-available again; it has to wait and then look for itself.
  const own = updater.check({ isAutomatic: true });
  expect(await check()).toMatchObject({ status: "downloaded" });
  await own;
});

test("a server that falls silent is given up", async () => {
  // The usual limit of a minute would outlast the wait in check, which by default gives up after a
  // second.
  const { server, check } = await start(undefined, undefined, undefined, { stallMs: 300 });
  server.behaviour.bytesPerSecond = 1;
  expect(await check()).toMatchObject({ error: expect.stringContaining("下载停滞超时") as string });
});
