/*
 * Runs the start page against a real file in a temporary folder and real HTTP on the loopback
 * address; only the desktop is kept in memory. Requests go through the registered message
 * handlers, as a page would send them, while visits are recorded directly. All start pages of one
 * test share `path`, so opening a second one shows what a restart would find in the file.
 */
import { mkdtemp, readdir, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createHttpClient } from "@riziro/desktop/network";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { afterEach, beforeEach, expect, test } from "vitest";
import { startLoopbackServer } from "../../../../../tools/testing/loopback-server";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { createStartPage, type StartPage } from ".";

/**
 * Enough for `fetchSiteIcon`, which asks only that the bytes are not empty and do not begin like
 * an HTML page.
 */
const icon = Buffer.from("00000100", "hex");
const http = createHttpClient({ proxyUrl: async () => undefined, userAgent: "test" });
const ends: (() => unknown)[] = [];
let folder: string;
let path: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "riziro-start-"));
  path = join(folder, "browser-start-page.json");
});
afterEach(async () => {
  // The start pages end before their folder goes, so that no delayed save writes into a removed
  // folder. `splice(0)` also empties the list for the next test.
  for (const end of ends.splice(0)) await end();
  await removeFolder(folder);
});

/** A site that answers "/favicon.ico" with a page, and a service that knows its icon. */
async function serve(): Promise<string> {
  const { url, close } = await startLoopbackServer(({ url = "" }, response) => {
    // The site's own "<html>" is refused as an icon, which makes the search go on to the service.
    const isService = url.startsWith("/s2/favicons?domain=");
    response.setHeader("content-type", isService ? "image/png" : "text/html");
    response.end(isService ? icon : "<html>");
  });
  ends.push(close);
  return url;
}

async function open(service?: string) {
  const desktop = createMemoryDesktop();
  let home: string | undefined;
  const startPage: StartPage = createStartPage({
    path,
    http,
    homeUrl: () => home ?? "",
    setHomeUrl: (url) => void (home = url),
    iconService: () => service,
  });
  ends.push(startPage.end);
  startPage.registerHandlers(desktop.messages);
  const { page } = await desktop.windows.open({ address: "http://app.localhost/" });
  return { startPage, page };
}

test("an address is one bookmark, with its last name and the icon that its site or the service gives", async () => {
  const { page } = await open(await serve());
  const site = await serve();
  await page.call("agent:add-browser-bookmark", { url: site, title: " " });
  const { bookmarks } = await page.call("agent:add-browser-bookmark", { url: ` ${site} `, title: "店" });
  expect(bookmarks).toMatchObject([{ url: site, title: "店" }]);
  // An empty title must not overwrite "店", the name given before.
  await page.call("agent:add-browser-bookmark", { url: site, title: "" });
  // The icon comes after the call has been answered, so the file is read until it is there.
  await expect
    .poll(async () => JSON.parse(await readFile(path, "utf8")))
    .toMatchObject({
      bookmarks: [{ title: "店", favicon: `data:image/png;base64,${icon.toString("base64")}` }],
    });
  expect((await page.call("agent:remove-browser-bookmark", bookmarks[0]!.id)).bookmarks).toEqual([]);
  await expect(page.call("agent:add-browser-bookmark", { url: "file:///etc/passwd", title: "x" })).rejects.toThrow(
    "协议",
  );
});

test("a page that was seen again stands first once, and the last visits outlive the program", async () => {
  const { startPage, page } = await open();
  for (const url of ["http://a/", "http://b/", "http://a/"]) startPage.recordVisit({ url, title: "" });
  startPage.recordVisit({ url: "http://a/", title: "甲" });
  // Saves at once. Without this the second start page could read the file before the delay of a
  // second is over.
  startPage.end();
  const next = await open();
  const { recentHistory } = await next.page.call("agent:get-browser-start-page");
  expect(recentHistory).toEqual([
    { url: "http://a/", title: "甲" },
    { url: "http://b/", title: "" },
  ]);
  await page.call("agent:update-browser-home-url", "localhost:3000");
  expect(await page.call("agent:get-browser-start-page")).toMatchObject({ homeUrl: "http://localhost:3000/" });
  await page.call("agent:clear-browser-history");
  expect(JSON.parse(await readFile(path, "utf8"))).toEqual({ bookmarks: [], history: [] });
});

test("a damaged file gives an empty page, and is set aside before anything takes its place", async () => {
  await writeFile(path, "{torn");
  const { page } = await open();
  expect(await page.call("agent:get-browser-start-page")).toEqual({ homeUrl: "", bookmarks: [], recentHistory: [] });
  // This is the first write after the damaged read, and the torn text has to survive it under
  // another name.
  await page.call("agent:clear-browser-history");
  const aside = (await readdir(folder)).filter((name) => name.includes("damaged"));
  expect(await readFile(join(folder, aside[0]!), "utf8")).toBe("{torn");
});
