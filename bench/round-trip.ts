/*
 * Measures how long a value takes from a page to the desktop host and back, against an echo over a
 * plain WebSocket. Each side prepares a browser page of its own and defines the same function on
 * its window. One shared loop then calls that function, so both are timed alike, with all
 * preparation before the clock starts and the clearing up after it.
 */
import { startChromiumDesktop } from "@riziro/desktop/chromium";
import { mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { chromium, type Page } from "playwright-core";
import { WebSocketServer } from "ws";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { removeFolder } from "../tools/testing/remove-folder";
import { attachToBrowser } from "../e2e/frame/riziro";
import { until } from "../e2e/frame/until";
import { projectFolder } from "../tools/setup/project.mjs";
import { installedBrowser } from "./installed-browser";
import type { Measurement } from "./measurement";

/**
 * Each side defines this function in its page before the shared loop runs; the declaration gives
 * code on both ends its type.
 */
declare global {
  interface Window {
    /** Sends a value to the other side, which sends it back. */
    roundTrip(value: string | Uint8Array): Promise<unknown>;
  }
}

interface Load {
  /** Size of the value; without it a word is sent. */
  bytes?: number;
  /**
   * Samples that are kept; the loop runs one more.
   */
  samples: number;
  /** Clocks in pages are coarse, so that short calls are timed together. */
  callsPerSample: number;
}

/**
 * Gives back a function, so nothing starts while the module loads. One side has finished before
 * the other begins, and they do not compete.
 */
const measureWith = (load: Load): Measurement["run"] => {
  return async () => ({ ours: await overTheLine(load), bare: await overPlainWebSocket(load) });
};

export const smallRoundTrip: Measurement = {
  title: "一个小消息从页面到主进程再返回",
  bare: "一条普通 WebSocket",
  aim: { atMostMs: 1 },
  run: measureWith({ samples: 50, callsPerSample: 40 }),
};

export const largeRoundTrip: Measurement = {
  title: "10 MB 从页面到主进程再返回",
  bare: "一条普通 WebSocket",
  aim: { atMostTimesBare: 2 },
  run: measureWith({ bytes: 10 * 1024 ** 2, samples: 15, callsPerSample: 1 }),
};

/** A real window of the desktop runtime, whose host does nothing but answer. */
async function overTheLine(load: Load): Promise<number[]> {
  const profileDirectory = mkdtempSync(path.join(tmpdir(), "riziro-bench-"));
  // No browser is there to attach to yet. The promise is therefore awaited only after the window
  // has been opened; awaiting it here would hold up the start.
  const attached = attachToBrowser(profileDirectory);
  const desktop = await startChromiumDesktop({ profileDirectory, browserPath: installedBrowser(), devtoolsPort: 0 });
  const { schemes, messages, windows, application } = desktop;
  // This is the built bridge, so the build must have put it into dist beforehand.
  const bridge = readFileSync(path.join(projectFolder, "dist/bridge.js"));
  schemes.serve("app", (request) =>
    request.path === "bridge.js"
      ? { status: 200, headers: { "Content-Type": "text/javascript" }, body: bridge }
      : { status: 200, headers: { "Content-Type": "text/html" }, body: '<script src="/bridge.js"></script>' },
  );
  // Its argument may be anything, and so may the answer here.
  messages.handle("remote:frp", (_, _action, value) => value as never);
  // The files and the handler are registered by now, because the page needs both as soon as it
  // loads.
  await windows.open({ address: schemes.addressOf("app", "") });
  const browser = await attached;

  // The page may be missing, or its script may fail while it is still loading; both count as "not
  // yet". On success the page itself is the answer.
  const page = await until("the window has its bridge", async () => {
    const [first] = browser.contexts()[0]!.pages();
    return (await first?.evaluate(() => "desktopAPI" in window).catch(() => false)) && first;
  });
  await page.evaluate(() => {
    // The handler above ignores the first argument and returns the second, which makes this call
    // an echo.
    window.roundTrip = (value) => window.desktopAPI.remoteFrp("status", value);
  });
  const times = await timesOf(page, load);

  // The listener is set before quitting, so that the end cannot be missed. The profile folder is
  // removed after it, when the application no longer needs it.
  const ended = new Promise<void>((resolve) => application.onEnded(resolve));
  application.quit();
  await ended;
  await removeFolder(profileDirectory);
  return times;
}

async function overPlainWebSocket(load: Load): Promise<number[]> {
  // One server gives out the empty page and carries the socket, so the page finds the socket at
  // its own host.
  const site = await startLoopbackServer((_, response) => response.setHeader("Content-Type", "text/html").end());
  // Compression is off, so that its cost does not enter the times. Passing on isBinary matters
  // because text arrives here as bytes too and would otherwise go back as binary.
  new WebSocketServer({ server: site.server, perMessageDeflate: false }).on("connection", (socket) =>
    socket.on("message", (data, isBinary) => socket.send(data, { binary: isBinary })),
  );
  const browser = await chromium.launch({ executablePath: installedBrowser() });
  try {
    const page = await browser.newPage();
    await page.goto(`${site.url}/`);
    await page.evaluate(async () => {
      const socket = new WebSocket(`ws://${location.host}`);
      socket.binaryType = "arraybuffer";
      await new Promise((resolve) => (socket.onopen = resolve));
      window.roundTrip = (value) =>
        new Promise((resolve) => {
          // Each call replaces the handler of the one before, so calls must not overlap; the loop
          // awaits every one.
          socket.onmessage = resolve;
          socket.send(value as Uint8Array<ArrayBuffer>);
        });
    });
    return await timesOf(page, load);
  } finally {
    await browser.close();
    await site.close();
  }
}

const timesOf = (page: Page, load: Load): Promise<number[]> =>
  page.evaluate(async ({ bytes, samples, callsPerSample }) => {
    // One call may fill at most 65,536 bytes with random values, so the large value repeats such a
    // block: its byte 65,536 equals byte 0.
    const value = bytes === undefined ? "一个小消息" : crypto.getRandomValues(new Uint8Array(65_536));
    const sent = typeof value === "string" ? value : new Uint8Array(bytes!).map((_, index) => value[index % 65_536]!);
    const times: number[] = [];
    // The first sample warms everything up.
    for (let sample = 0; sample <= samples; sample++) {
      const startedAt = performance.now();
      for (let call = 0; call < callsPerSample; call++) await window.roundTrip(sent);
      // Notes the mean of a sample: 40 calls that take 20 ms together count as 0.5 ms.
      if (sample > 0) times.push((performance.now() - startedAt) / callsPerSample);
    }
    return times;
  }, load);
