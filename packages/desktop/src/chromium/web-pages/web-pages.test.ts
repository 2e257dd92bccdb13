import { once } from "node:events";
import { mkdtemp } from "node:fs/promises";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import type { ViewAction } from "@riziro/shared/web-view";
import type { WebSocket } from "ws";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { findBrowser } from "../find-browser.mjs";
import { startBrowser } from "../browser-process";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { createWebPages } from "./index";

/** Stands for the whole web: a proxy is asked for whole addresses. */
const web = createServer((request: IncomingMessage, response) => {
  response.setHeader("content-type", "text/html; charset=utf-8");
  response.end(`<title>${request.url}</title><body onclick="document.title = '点过'">`);
});
let folder: string;
let connectView: (socket: WebSocket) => void;
let all: ReturnType<typeof createWebPages>;

beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), "riziro-web-"));
  vi.stubEnv("HOME", folder);
  await once(web.listen(0, "127.0.0.1"), "listening");
  all = createWebPages({
    folder,
    idleMs: 200,
    async start(profileDirectory, proxyAddress) {
      const settings = { profileDirectory, proxyAddress, isHeadless: true, density: 1 };
      return { browser: await startBrowser(findBrowser().path!, settings), density: 1 };
    },
    chooseFiles: async () => [],
    look: { isDark: () => true, onChanged: () => () => {} },
    admitView(connect) {
      connectView = connect;
      return { ticket: "ticket", end: () => {} };
    },
  });
});
afterAll(async () => {
  await all.end();
  web.close();
  vi.unstubAllEnvs();
  await removeFolder(folder);
});

/** The window's end of a view. */
function openView() {
  const pictures: Buffer[] = [];
  let take: (text: Buffer) => void = () => {};
  const socket = {
    send: (picture: Buffer | string) => typeof picture !== "string" && pictures.push(picture),
    on: (event: string, listener: typeof take) => event === "message" && (take = listener),
  };
  connectView(socket as never);
  return { pictures, send: (action: ViewAction) => take(Buffer.from(JSON.stringify(action))) };
}

test("a window sees the page and works in it", async () => {
  const proxyAddress = `127.0.0.1:${(web.address() as AddressInfo).port}`;
  const page = await all.pages.open({ profile: "a", proxyAddress });
  page.createViewTicket();
  await page.devtools.send("Page.navigate", { url: "http://example.test/seite" });
  const view = openView();
  view.send({ kind: "place", width: 400, height: 300, density: 2, isShown: true });
  await vi.waitFor(() => expect(view.pictures[0]?.subarray(0, 2).toString("hex")).toBe("ffd8"), 10_000);

  const at = { x: 100, y: 100, button: 0, modifiers: 0, clicks: 1 };
  view.send({ kind: "pointer", event: "pressed", buttons: 1, ...at });
  view.send({ kind: "pointer", event: "released", buttons: 0, ...at });
  await vi.waitFor(async () => {
    const { result } = await page.devtools.send("Runtime.evaluate", { expression: "document.title" });
    expect(result.value).toBe("点过");
  });
  page.close();
});
