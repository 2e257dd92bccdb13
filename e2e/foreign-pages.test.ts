/*
 * Tries from several places to get at the host and the network: from the application's own page,
 * from frames embedded in it, from a previewed HTML file, and from another browser that uses the
 * same proxy. `reach` and `ownAddresses` are run inside the document in question and report what
 * they got, so the same probe can be compared between places. The link tests check that a click in
 * foreign content neither replaces it nor loses the reader's place.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { chromium } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { findBrowser } from "@riziro/desktop/chromium";
import { askAgent, reply } from "./frame/agent";
import { messagesOf } from "./frame/chat";
import { createPicker } from "./frame/picker";
import { processesOf } from "./frame/processes";
import { test } from "./frame/test";

/** What a document reaches from where it runs. */
async function reach() {
  // Playwright runs this function's source in the page, so it can use nothing from this module. A
  // failed request becomes a word, since a rejection would end the probe before the socket is
  // tried.
  const files = fetch("http://app.localhost/bridge.js").then(
    ({ status }) => status,
    () => "refused",
  );
  const socket = new WebSocket("ws://app.localhost/-/line");
  const line = new Promise((resolve) => {
    socket.onopen = () => resolve("open");
    socket.onerror = () => resolve("refused");
  });
  return { desktopAPI: typeof window.desktopAPI, files: await files, line: await line };
}

/** The addresses from which it could send packets to the world. */
async function ownAddresses(): Promise<string[]> {
  const connection = new RTCPeerConnection();
  const found: string[] = [];
  // A null candidate says that the search is over. The handler is set before the search starts, so
  // none is missed.
  const all = new Promise<void>((resolve) => {
    connection.onicecandidate = ({ candidate }) => (candidate ? found.push(candidate.candidate) : resolve());
  });
  // Without a channel or a track there is nothing to connect, and no address would be looked for.
  connection.createDataChannel("");
  await connection.setLocalDescription();
  await all;
  return found.filter((candidate) => / udp /i.test(candidate));
}

test("content embedded in a page of ours reaches nothing of the host, and sends no packets", async ({
  startRiziro,
}) => {
  const riziro = await startRiziro();
  const page = await riziro.mainWindow();
  // The counterpart to the refusals below: from the application's own page the same probe gets
  // through.
  expect(await page.evaluate(reach)).toMatchObject({ desktopAPI: "object", files: 200 });

  await page.evaluate(() => {
    const frame = document.createElement("iframe");
    // Scripts may run, but without `allow-same-origin` the frame has an origin of its own, unlike
    // that of the page around it.
    frame.sandbox.add("allow-scripts");
    frame.srcdoc = "<p>外来内容</p>";
    document.body.append(frame);
    return new Promise<void>((resolve) => (frame.onload = () => resolve()));
  });
  // The first frame is the page itself.
  const [, embedded] = page.frames();
  expect(await embedded!.evaluate(reach)).toEqual({ desktopAPI: "undefined", files: "refused", line: "refused" });
  expect(await embedded!.evaluate(ownAddresses)).toEqual([]);
});

test("a link in embedded content does not take the content away", async ({ startRiziro }) => {
  const riziro = await startRiziro();
  const page = await riziro.mainWindow();
  // Once with scripts allowed and once with no rights at all.
  for (const sandbox of ["allow-scripts", ""]) {
    await page.evaluate((rights) => {
      // The frame of the round before has to go, or the locator would find two.
      document.querySelector("iframe")?.remove();
      const frame = document.createElement("iframe");
      frame.setAttribute("sandbox", rights);
      // Covers the whole window, so nothing of the application lies over the link.
      frame.style.cssText = "position: fixed; inset: 0; z-index: 2147483647";
      frame.srcdoc = `<a href="https://example.com/">外来链接</a>`;
      document.body.append(frame);
      return new Promise<void>((resolve) => (frame.onload = () => resolve()));
    }, sandbox);
    const link = page.frameLocator("iframe").getByText("外来链接");
    // Listens before the click, as the request may fail before the click has returned.
    const refused = page.waitForEvent("requestfailed");
    await link.click({ noWaitAfter: true });
    expect((await refused).failure()?.errorText).toBe("net::ERR_ABORTED");
    expect(await link.isVisible()).toBe(true);
  }
});

test("a previewed page leads to its neighbours, and to the web only when the person agrees", async ({ startAgent }) => {
  const picker = createPicker();
  // Registered at once, so the picker also ends when a later step fails.
  onTestFinished(picker.end);
  const { page, provider, cwd } = await startAgent({
    environment: picker.environment,
    files: {
      "a.html": `<script src="a.js"></script><a href="https://example.com/">外来链接</a> <a href="b.html" target="_blank">下一页</a><p style="height: 3000px">`,
      "b.html": "<h1>第二页</h1>",
    },
  });
  provider.play(reply({ say: `[a.html](<${cwd}/a.html>)` }));
  await askAgent(page, "做好了吗？");
  await messagesOf(page, "assistant").last().getByText("a.html").click();
  // The preview is a frame within a frame, and the file's own content is in the inner one.
  const content = page.frameLocator("iframe[title$='a.html']").frameLocator("iframe");
  await content.getByText("外来链接").click();
  // The page follows what it is made of, and the reader stays where they are.
  await content.locator("p").evaluate(() => scrollTo(0, 700));
  // The page has named this script from the start, but the file appears only now. Its text can
  // show up only if the page is loaded again.
  writeFileSync(path.join(cwd, "a.js"), `document.write("新的脚本")`);
  await content.getByText("新的脚本").waitFor();
  // The tall paragraph makes room for 700 pixels, and the reloaded page must return to them.
  await expect.poll(() => content.locator("p").evaluate(() => scrollY)).toBe(700);
  await content.getByText("新的脚本").click({ button: "right" });
  await page.getByRole("menuitem", { name: "复制完整路径" }).waitFor();
  await page.keyboard.press("Escape");
  // The link asks for a new window, yet the neighbour has to appear in the same preview.
  await content.getByText("下一页").click();
  await content.getByText("第二页").waitFor();
});

test("a browser that is not ours is refused, whatever host it asks for", async ({ startRiziro }) => {
  const riziro = await startRiziro();
  await riziro.mainWindow();
  // The proxy's address stands in the command line of one of the browser processes. `find` skips
  // those without it, and the destructuring takes the captured group.
  const [, server] = processesOf(riziro.home)
    .map(({ command }) => command.match(/--proxy-server=(\S+)/))
    .find(Boolean)!;

  const installed = findBrowser();
  // Chromium keeps loopback addresses away from a proxy by default. `<-loopback>` lifts that, so
  // the requests to `localhost` names really go to the server under test.
  const other = await chromium.launch({
    executablePath: "path" in installed ? installed.path : "",
    proxy: { server: server!, bypass: "<-loopback>" },
  });
  try {
    const page = await other.newPage();
    expect(await page.evaluate(reach)).toEqual({ desktopAPI: "undefined", files: "refused", line: "refused" });
    // The application's own host, one that merely begins like it, and one for files with a made-up
    // name.
    for (const address of [
      "http://app.localhost/",
      "http://app.localhost.example.com/",
      "http://guessed.riziro-file.localhost/settings.json",
    ]) {
      expect((await page.request.get(address)).status()).toBe(403);
    }
  } finally {
    await other.close();
  }
});
