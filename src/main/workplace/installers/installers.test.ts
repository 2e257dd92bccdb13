/*
 * Runs the installers against a loopback server with a real HTTP client and temporary folders;
 * only the opening of a file is mocked. Each test passes its own request listener to a shared
 * helper, which builds the installers around it and clears everything away when the test ends. The
 * tests follow an installer from manifest to launch, including failures, cancelling and parallel
 * downloads, and finish with the shell tool that is built on top.
 */
import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, symlinkSync, writeFileSync } from "node:fs";
import type { RequestListener, ServerResponse } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createHttpClient } from "@riziro/desktop/network";
import type { InstallerEntry, InstallerProgress } from "@riziro/shared/messages";
import { expect, onTestFinished, test, vi } from "vitest";
import { startLoopbackServer } from "../../../../tools/testing/loopback-server";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { knowsLinks } from "../../../../tools/testing/wine";
import { createInstallers, findInstallerEntry } from ".";
import { createWindowsShellTool, findShellInstaller } from "./windows-shell-tool";

/**
 * 13 characters times 20,000 make 260,000 bytes, enough to be sent in two parts further down.
 */
const content = Buffer.from("an installer ".repeat(20_000));
const sha256 = createHash("sha256").update(content).digest("hex");

/**
 * One listener answers for both the manifest and the files. The built-in list is empty unless a
 * test passes one, so no real installer address comes into play. The folder is not created here: a
 * download makes it, and a test that plants files must make it first.
 */
async function start(answer: RequestListener, builtIn: readonly InstallerEntry[] = []) {
  const { url, close } = await startLoopbackServer(answer);
  const home = mkdtempSync(join(tmpdir(), "riziro-installers-"));
  const folder = join(home, "installers");
  const http = createHttpClient({ proxyUrl: async () => undefined, userAgent: "Riziro/test" });
  onTestFinished(async () => {
    await http.close();
    await close();
    await removeFolder(home);
  });
  const openPath = vi.fn(async () => {});
  const ports = { http: () => http, folder, openPath, address: () => `${url}/manifest`, builtIn };
  // The platform need not be that of the machine, because download takes the entry as it is,
  // without a lookup.
  const entry = { id: "nodejs", platform: "linux", arch: "x64", version: "22.0.0", filename: "node.run", sha256 };
  return { ...createInstallers(ports), url, folder, home, openPath, entry: { ...entry, downloadUrl: `${url}/file` } };
}

// The server sends wrong content for /file and the right one for any other path. The first
// download has no second address and must fail; the next one fails at /file too and goes on to
// /other.
test("a file whose content is wrong never gets its name; the second address is asked, and only the right one starts", async () => {
  const riziro = await start(({ url }, response) => void response.end(url === "/file" ? "something else" : content));
  const told: InstallerProgress[] = [];
  const entry = { ...riziro.entry, fallbackUrl: `${riziro.url}/other` };
  await expect(riziro.download(riziro.entry, "k", () => {})).rejects.toThrow(`sha256 校验失败：期望 ${sha256}`);
  // An empty folder shows that the part file is gone as well.
  expect(readdirSync(riziro.folder)).toEqual([]);

  const { filePath } = await riziro.download(entry, "k", (progress) => told.push(progress));
  expect(readdirSync(riziro.folder)).toEqual(["node.run"]);
  expect(told.at(-1)).toEqual({ key: "k", downloaded: content.length, total: content.length, speed: 0 });
  await riziro.launch(filePath);
  expect(riziro.openPath).toHaveBeenCalledOnce();

  // The path is still on record as checked, so only hashing again at launch can notice the change.
  writeFileSync(filePath, "changed since");
  await expect(riziro.launch(filePath)).rejects.toThrow("没有通过校验");
  expect(riziro.openPath).toHaveBeenCalledOnce();
});

test("only files in the folder of installers are started", async () => {
  const { launch, folder, home } = await start(() => {});
  mkdirSync(folder);
  writeFileSync(join(home, "program"), "");
  // Lies in the right folder, so it passes the checks of the path, but no download has recorded a
  // checksum for it.
  writeFileSync(join(folder, "planted"), "");
  await expect(launch("")).rejects.toThrow("路径为空或包含非法字符");
  await expect(launch(join(folder, "none"))).rejects.toThrow("安装包不存在");
  await expect(launch(folder)).rejects.toThrow("路径指向目录");
  await expect(launch(join(home, "program"))).rejects.toThrow("不在安装包缓存目录内");
  await expect(launch(join(folder, "planted"))).rejects.toThrow("没有通过校验");
  if (!knowsLinks) return;
  // By its name the link is inside the folder; only its resolved target shows that it is not.
  symlinkSync(join(home, "program"), join(folder, "link"));
  await expect(launch(join(folder, "link"))).rejects.toThrow("不在安装包缓存目录内");
});

// The number in the path says how many redirects are left: /5 leads through /4, /3, /2 and /1 to
// /0, which sends the content. That makes five redirects, and /6 would need one more.
test("five redirects are followed and no sixth; nothing is asked for without a plain name and a checksum", async () => {
  let asked = 0;
  const { download, entry, url } = await start(({ url }, response) => {
    asked++;
    const left = Number(url!.slice(1));
    if (left > 0) response.writeHead(302, { location: `/${left - 1}` });
    response.end(left > 0 ? "" : content);
  });
  await download({ ...entry, downloadUrl: `${url}/5` }, "k", () => {});
  await expect(download({ ...entry, downloadUrl: `${url}/6` }, "k", () => {})).rejects.toThrow("重定向次数过多");
  // Counts afresh, so that the zero at the end speaks for the bad entries alone.
  asked = 0;
  for (const bad of [
    { filename: "../up" },
    { filename: ".." },
    { filename: "" },
    { sha256: "" },
    { downloadUrl: "" },
  ]) {
    // The pattern is the beginning that the messages for a bad name, a missing checksum and a
    // missing address share, and that a network error would not have.
    await expect(download({ ...entry, ...bad }, "k", () => {})).rejects.toThrow(/安装包清单/);
  }
  expect(asked).toBe(0);
});

test("a cancelled download says so and asks no other address", async () => {
  const addresses: string[] = [];
  const { download, cancel, entry, url } = await start(({ url }, response) => {
    addresses.push(url!);
    // Announces 100 bytes, sends five and never ends the answer, so the download can only end by
    // being cancelled.
    response.writeHead(200, { "content-length": "100" }).write("begun");
  });
  // The first progress report cancels the download, which makes sure that content was already
  // arriving. The exact message matters, as pages go by it.
  const running = download({ ...entry, fallbackUrl: `${url}/other` }, "k", () => cancel("k"));
  await expect(running).rejects.toThrow(/^cancelled$/);
  expect(addresses).toEqual(["/file"]);
});

// Holds back the end of both answers until both requests are in, so the two downloads are under
// way together and would spoil a shared part file.
test("two windows can fetch the same installer at once", async () => {
  const answers: ServerResponse[] = [];
  const { download, entry, folder } = await start((_, response) => {
    response.write(content.subarray(0, 100_000));
    answers.push(response);
  });
  const downloads = [download(entry, "k", () => {}), download(entry, "k", () => {})];
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  // The requests may have arrived in either order.
  answers[0]!.end(content.subarray(100_000));
  // One download finishes and takes the final name while the other still waits for its rest. The
  // second then replaces that file, and neither leaves a part file behind.
  await Promise.race(downloads);
  answers[1]!.end(content.subarray(100_000));
  await Promise.all(downloads);
  expect(readdirSync(folder)).toEqual(["node.run"]);
});

test("the list of the service is completed from the built-in one, which also stands in for it", async () => {
  let isUp = false;
  // Carries only what the lookup compares and a version to tell the entries apart, hence the cast.
  const own = (arch: string) => ({ id: "git-for-windows", platform: "win32", arch, version: "1" }) as InstallerEntry;
  const remote = { ...own("x64"), version: "2" };
  const { fetchInstallerManifest } = await start(
    (_, response) => void response.writeHead(isUp ? 200 : 503).end(JSON.stringify({ installers: [remote] })),
    [own("x64"), own("arm64")],
  );
  const versions = async () => {
    const manifest = await fetchInstallerManifest();
    return ["x64", "arm64"].map((arch) => findInstallerEntry(manifest, "git-for-windows", arch, "win32")?.version);
  };
  // The service answers 503, so both versions come from the built-in list.
  expect(await versions()).toEqual(["1", "1"]);
  isUp = true;
  // The service's x64 entry now wins over the built-in one. It lists no arm64, so that one is
  // still the built-in version 1.
  expect(await versions()).toEqual(["2", "1"]);
});

test("an agent without a shell gets the installer of this machine opened, and never an unchecked one", async () => {
  // The listener can use riziro although it is assigned only here, because no request comes in
  // before start has returned.
  const riziro = await start(({ url }, response) => {
    const git = { ...riziro.entry, id: "git-for-windows", platform: "win32", filename: "git.exe" };
    // The second entry keeps the arch x64 of the base entry and loses its checksum, so x64 stands
    // for an installer that cannot be checked.
    const installers = [
      { ...git, arch: "arm64" },
      { ...git, sha256: undefined },
    ];
    response.end(url === "/manifest" ? JSON.stringify({ schemaVersion: 1, installers }) : content);
  });
  const call = { toolUseId: "t", signal: new AbortController().signal };
  const run = (arch: string) => createWindowsShellTool({ installers: riziro, sessionId: "s", arch }).run({}, call);

  expect(JSON.stringify(await run("arm64"))).toContain("已下载并打开 Git for Windows 安装程序");
  expect(riziro.openPath).toHaveBeenCalledOnce();
  await expect(run("x64")).rejects.toThrow();
  // Replaces only the manifest with an empty one, to show what the tool does when there is no
  // installer to offer.
  const installers = { ...riziro, fetchInstallerManifest: async () => ({ schemaVersion: 1, installers: [] }) };
  expect([await findShellInstaller(riziro, "arm64"), await findShellInstaller(installers, "x64")]).toMatchObject([
    { id: "git-for-windows" },
    undefined,
  ]);
  const withoutAny = createWindowsShellTool({ installers, sessionId: "s", arch: "x64" }).run({}, call);
  await expect(withoutAny).rejects.toThrow("请让用户从 https://gitforwindows.org 下载");
  // Still the single call from arm64: neither the entry without a checksum nor the empty manifest
  // got anything opened.
  expect(riziro.openPath).toHaveBeenCalledOnce();
});
