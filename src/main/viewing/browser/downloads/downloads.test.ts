/*
 * Tests how files from web pages reach the person's disk: the names they get, the question where
 * to save them, the running download and its end. openTab sets up a page, a window and the
 * downloads that follow them, and each test then hands over a file with give or fetches an address
 * with saveLink. What happened is read from the told statuses, the declined names and the files in
 * a fresh folder. Much of the work goes on after the call returns, so results are polled.
 */
import { mkdir, mkdtemp, readdir, readFile, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { createHttpClient } from "@riziro/desktop/network";
import type { BrowserDownloadStatus, BrowserDownloadUse } from "@riziro/shared/messages";
import { afterEach, beforeEach, expect, test } from "vitest";
import { startLoopbackServer } from "../../../../../tools/testing/loopback-server";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { createDownloads } from ".";
import { downloadName } from "./download-name";

// The suggested name wins over the address, and just the part after the last slash or backslash is
// kept. What cannot be decoded stays as it is, as with %zz. Names of Windows devices count even
// with an ending, so CON.txt becomes download. A long name is shortened before its ending: 78
// characters of three bytes each and five for .docx make 239 bytes in UTF-8.
test.each([
  ["https://a.example/x/%E6%8A%A5%E5%91%8A.pdf", undefined, "报告.pdf"],
  ["https://a.example/%zz", undefined, "%zz"],
  ["https://a.example/", undefined, "download"],
  ["https://a.example/", "..\\..\\evil?.txt", "evil_.txt"],
  ["https://a.example/", "/etc/passwd", "passwd"],
  ["https://a.example/", "a\u202egpj.exe", "agpj.exe"],
  ["https://a.example/", "CON.txt", "download"],
  ["https://a.example/", "lpt1", "download"],
  ["https://a.example/", "com².a", "download"],
  ["https://a.example/", " a. . ", "a"],
  ["https://a.example/", "..", "download"],
  ["https://a.example/", `${"长".repeat(300)}.docx`, `${"长".repeat(78)}.docx`],
])("%s as %o is saved as %s", (address, suggested, expected) => {
  expect(downloadName(address, suggested)).toBe(expected);
});

let folder: string;
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), "riziro-downloads-"))));
/**
 * Whatever a test starts puts its own end here. The list is emptied while it is run, so the next
 * test begins without old entries, and the folder is removed last, when nothing writes there any
 * more.
 */
const ends: (() => unknown)[] = [];
afterEach(async () => {
  for (const end of ends.splice(0)) await end();
  await removeFolder(folder);
});

/**
 * The default address has a port where nobody is expected to listen, which suits tests whose files
 * come from the page itself and not from a server.
 */
async function openTab(address = "http://127.0.0.1:1/") {
  const desktop = createMemoryDesktop();
  const window = await desktop.windows.open({ address: "http://app.localhost/" });
  await desktop.webPages.open({ profile: "a", proxyAddress: "" });
  const page = desktop.webPages.all()[0]!;
  const http = createHttpClient({ proxyUrl: async () => undefined, userAgent: "test" });
  ends.push(http.close);
  const told: Omit<BrowserDownloadStatus, "sessionId" | "tabId">[] = [];
  const declined: string[] = [];
  const tab = {
    page,
    told,
    declined,
    isInFront: true,
    pageAddress: address,
    address: () => tab.pageAddress,
    isOnlyForFile: () => false,
    isOperated: () => !tab.isInFront,
    windowInFront: () => (tab.isInFront ? window : undefined),
    tell: (status: (typeof told)[number]) => void told.push(status),
  };
  const downloads = createDownloads({
    dialogs: desktop.dialogs,
    homeDir: folder,
    http,
    // Plays the check that refuses an address; one test relies on this word to get a failure by
    // policy.
    checkLink: async (link) => {
      if (link.includes("secret")) throw new Error("refused");
    },
    openFile: desktop.system.openPath,
    showInFolder: desktop.system.showInFolder,
  });
  downloads.registerHandlers(desktop.messages);
  // The copied functions still read tab, so a test that changes isInFront or pageAddress there
  // changes what the downloads see.
  const target = { ...tab, declined: (name: string) => void declined.push(name), windowInFront: tab.windowInFront };
  ends.push(downloads.follow(target));

  const fromBrowser = join(folder, "from-browser");
  await writeFile(fromBrowser, "whole");
  return {
    desktop,
    page,
    // Acts on the download told of last, so a status must have arrived before this is called.
    use: (action: BrowserDownloadUse["action"]) =>
      window.page.call("agent:use-browser-download", { id: told.at(-1)!.id, action }),
    tab,
    told,
    declined,
    saveLink: (link: string) => downloads.saveLink(target, link),
    // More than five bytes received means a file that never becomes complete, so the download
    // keeps running until something stops it. The function given back tells whether the browser's
    // own copy has been thrown away.
    give(received = 5, from = "blob:http://127.0.0.1:1/1") {
      let isDiscarded = false;
      page.give({
        address: from,
        suggestedName: "a.txt",
        file: received > 5 ? new Promise(() => {}) : Promise.resolve(fromBrowser),
        // Reports once, at once, with a total of 0, and never again.
        onProgress(listener) {
          listener(received, 0);
          return () => {};
        },
        discard: () => void (isDiscarded = true),
      });
      return () => isDiscarded;
    },
  };
}
const statuses = (told: readonly { status: string; reason?: string }[]) =>
  told.map(({ status, reason }) => (reason ? `${status}: ${reason}` : status));

// The steps build on each other: a file is saved over an older one, the person then refuses one,
// and the next is discarded without a new status. The rest covers a file that is too large and a
// tab that is no longer in front.
test("a page's file goes where the person says, and nowhere when they look at something else", async () => {
  const { desktop, give, told, tab, declined, page } = await openTab();
  const path = join(folder, "chosen.txt");
  await writeFile(path, "older");
  desktop.dialogs.answerNext("saveFile", path);
  give();
  await expect.poll(() => statuses(told)).toEqual(["started", "saved"]);
  expect(await readFile(path, "utf8")).toBe("whole");

  desktop.dialogs.answerNext("saveFile", undefined);
  const isDiscarded = give();
  await expect.poll(() => statuses(told).at(-1)).toBe("cancelled");
  expect(isDiscarded()).toBe(true);
  // No answer is prepared for a dialog, because after a refusal the page's next file is dropped
  // without asking.
  const isRefused = give();
  await expect.poll(isRefused).toBe(true);
  expect(statuses(told).at(-1)).toBe("cancelled");
  // New use of the page by the person ends the effect of the refusal, so the next file may ask
  // again.
  page.usedAt = performance.now();

  desktop.dialogs.answerNext("saveFile", path);
  // The file itself never arrives; the reported size of 2 to the power of 40 bytes is enough to
  // end the download.
  give(2 ** 40);
  await expect.poll(() => statuses(told).at(-1)).toBe("failed: too-large");

  tab.isInFront = false;
  const isDeclined = give();
  await expect.poll(() => declined).toEqual(["a.txt"]);
  expect(isDeclined()).toBe(true);
  expect(told).toHaveLength(5);
});

test("files that come at once are asked for one after the other, until the person says no", async () => {
  const { desktop, give, told, tab, declined } = await openTab();
  const path = join(folder, "chosen.txt");
  const answers: ((path?: string) => void)[] = [];
  // Each dialog stays open until the test calls its answer, so the length of the list shows how
  // many questions have been asked.
  desktop.dialogs.saveFile = () => new Promise((answer) => answers.push(answer));
  const gifts = [give(), give(), give()];
  await expect.poll(() => answers).toHaveLength(1);
  answers[0]!(path);
  await expect.poll(() => answers).toHaveLength(2);
  // Answering without a path is a no. It also settles the third file, which is discarded without a
  // question, so two dialogs are all there are.
  answers[1]!();
  await expect.poll(() => gifts.map((isDiscarded) => isDiscarded())).toEqual([true, true, true]);
  expect(answers).toHaveLength(2);
  // Sorted, because the first file is still being saved while the second question is answered, and
  // the order of the statuses may vary.
  expect(statuses(told).sort()).toEqual(["cancelled", "saved", "started"]);

  tab.page.usedAt = performance.now();
  declined.length = 0;
  give();
  give();
  await expect.poll(() => answers).toHaveLength(3);
  // The person leaves while one dialog is open and another file waits. The chosen file is not
  // declined, but the waiting one is, so the name appears once.
  tab.isInFront = false;
  answers[2]!(path);
  await expect.poll(() => declined).toEqual(["a.txt"]);
});

// The first question is never answered, so the files pile up behind it. Of eleven, one is told as
// failed, and the others say nothing as long as they wait.
test("who wants more files at once than can wait hears that some are missing", async () => {
  const { desktop, give, told } = await openTab();
  desktop.dialogs.saveFile = () => new Promise(() => {});
  for (let count = 0; count < 11; count++) give();
  await expect.poll(() => statuses(told)).toEqual(["failed: too-many"]);
});

test("what the person has saved is saved, wherever the page and they have gone meanwhile", async () => {
  const { desktop, give, told, tab, saveLink } = await openTab();
  const path = join(folder, "chosen.txt");
  const { saveFile } = desktop.dialogs;
  // Moves the person and the page away while the dialog is open, which is after the question was
  // allowed and before the path is known.
  desktop.dialogs.saveFile = async (asked) => {
    tab.isInFront = false;
    tab.pageAddress = "http://127.0.0.1:1/next";
    return saveFile(asked);
  };
  desktop.dialogs.answerNext("saveFile", path);
  give();
  await expect.poll(() => statuses(told)).toEqual(["started", "saved"]);
  expect(await readFile(path, "utf8")).toBe("whole");

  // A question needs a window in front, so the tab comes back before the link is tried. Nobody
  // answers at that address, so the download starts and then fails as a request.
  tab.isInFront = true;
  desktop.dialogs.answerNext("saveFile", path);
  await saveLink("http://127.0.0.1:1/nobody-there");
  expect(statuses(told).slice(2)).toEqual(["started", "failed: request"]);
});

// Cancelling is tried on both kinds of download, a file given by the page and a link fetched from
// a server. Opening is refused for the cancelled one and works for the one saved at the end.
test("a download can be stopped while it runs, and its file is found afterwards", async () => {
  const { desktop, give, told, use, saveLink, page } = await openTab();
  const path = join(folder, "chosen.txt");
  desktop.dialogs.answerNext("saveFile", path);
  const isDiscarded = give(1000);
  await expect.poll(() => statuses(told)).toEqual(["started"]);
  await use("cancel");
  await expect.poll(() => statuses(told)).toEqual(["started", "cancelled"]);
  expect(isDiscarded()).toBe(true);
  await expect(use("open")).rejects.toThrow("文件已不在保存的位置");

  // Promises 8 bytes, sends 4 at once and 1 more after 600 ms, and never ends. The download thus
  // stands at 5 of 8 when it is cancelled, and the later status shows that progress is told while
  // it runs.
  const { url: site, close } = await startLoopbackServer((_, answer) => {
    answer.writeHead(200, { "content-length": 8 }).write("half");
    setTimeout(() => answer.write("a"), 600);
  });
  ends.push(close);
  desktop.webPages.answer((name) => (name === "Network.getCookies" ? { cookies: [] } : { userAgent: "test" }));
  desktop.dialogs.answerNext("saveFile", path);
  const saving = saveLink(`${site}/slow`);
  await expect.poll(() => told.at(-1)).toMatchObject({ status: "started", received: 5, total: 8 });
  await use("cancel");
  await saving;
  expect(statuses(told).at(-1)).toBe("cancelled");
  // Neither the chosen file nor any partial one is left after the two cancelled downloads.
  expect(await readdir(folder)).toEqual(["from-browser"]);

  page.usedAt = performance.now();
  desktop.dialogs.answerNext("saveFile", path);
  give();
  await expect.poll(() => statuses(told).at(-1)).toBe("saved");
  await use("open");
  await use("show");
  expect(desktop.system.opened).toEqual([
    { by: "openPath", target: path },
    { by: "showInFolder", target: path },
  ]);
});

// Both files are discarded, but one status covers them, so a page cannot flood the person with
// messages.
test("what is no page of the web gives no files, and says so once in a while", async () => {
  const { give, told } = await openTab("about:blank");
  const gifts = [give(), give()];
  await expect.poll(() => gifts.map((isDiscarded) => isDiscarded())).toEqual([true, true]);
  expect(statuses(told)).toEqual(["blocked"]);
});

test("a link is saved whole or not at all, with the logins of its own site alone", async () => {
  const { url: site, close } = await startLoopbackServer(({ url, headers }, answer) => {
    if (url === "/moved") answer.writeHead(302, { location: "/file" });
    if (url === "/part") answer.writeHead(206);
    if (url === "/large") answer.writeHead(200, { "content-length": 2 ** 40 });
    // The else belongs to this condition alone, so the answers begun above get their body and end
    // there. Here 10 bytes are promised, 4 are sent and the connection is then broken.
    if (url === "/cut") answer.writeHead(200, { "content-length": 10 }).write("half", () => answer.destroy());
    else answer.end(url === "/large" ? undefined : `login ${headers.cookie}`);
  });
  ends.push(close);
  const { desktop, saveLink, told } = await openTab(`${site}/page`);
  desktop.webPages.answer((name) =>
    name === "Network.getCookies" ? { cookies: [{ name: "a", value: "b" }] } : { userAgent: "test" },
  );
  const path = join(folder, "chosen");
  const save = async (link: string, to = path) => {
    desktop.dialogs.answerNext("saveFile", to);
    await saveLink(link);
    return statuses(told).at(-1);
  };
  // A leftover of an earlier download, dated to 1970 so that it counts as old. The last check of
  // this test expects it to be gone.
  const leftBehind = join(folder, ".riziro-download-abc");
  await mkdir(leftBehind);
  await utimes(leftBehind, 1, 1);
  expect(await save(`${site}/file`)).toBe("saved");
  expect(await readFile(path, "utf8")).toBe("login a=b");
  // The same server under another host name is a different site from the page's, so the cookie is
  // not sent and the server writes undefined.
  expect(await save(`${site.replace("127.0.0.1", "localhost")}/file`)).toBe("saved");
  expect(await readFile(path, "utf8")).toBe("login undefined");
  // A redirect is not followed and a partial answer is not accepted, so both fail as requests. The
  // broken transfer fails while saving, the large one by its announced length and the last one in
  // checkLink.
  for (const [link, expected] of [
    ["/moved", "request"],
    ["/part", "request"],
    ["/cut", "save"],
    ["/large", "too-large"],
    ["/secret", "policy"],
  ]) {
    expect(await save(site + link!)).toBe(`failed: ${expected}`);
  }
  expect(await save(`${site}/file`, join(folder, "missing", "a"))).toBe("failed: save");
  // All these failures aimed at the same path or a missing folder, yet the file still holds what
  // the last good download wrote: a failed one does not touch it.
  expect(await readFile(path, "utf8")).toBe("login undefined");
  expect((await readdir(folder)).filter((name) => name.startsWith("."))).toEqual([]);
});
