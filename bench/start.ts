/*
 * Measures how long a start takes, from launching the host process until the page carries a
 * "usable" mark. Both measurements collect seven pairs of times and return them as ours and bare:
 * one compares with an empty browser window, the other compares a home with five plugins with a
 * home without any. openRiziro does one whole start and stop and returns the home, so that later
 * starts can use the same folders.
 */
import path from "node:path";
import { startHostProcess } from "../e2e/frame/host-process";
import { createPicker } from "../e2e/frame/picker";
import { installPluginCopies } from "../e2e/frame/plugins";
import { removeFolder } from "../tools/testing/remove-folder";
import { attachToBrowser, startRiziro } from "../e2e/frame/riziro";
import { until } from "../e2e/frame/until";
import { aloneMs, prepareEmptyWindow } from "./empty-window";
import type { Measurement } from "./measurement";

const runs = 7;

interface Opened {
  home: string;
  elapsed: number;
}

/** People start Riziro every day, so the first start with its new folders does not count, for neither side. */
export const start: Measurement = {
  title: "从启动到窗口可用",
  bare: "空白浏览器窗口",
  aim: { atMostTimesBare: 2 },
  async run() {
    const emptyWindow = prepareEmptyWindow();
    await emptyWindow.open();
    const { home } = await openRiziro();
    const ours: number[] = [];
    const bare: number[] = [];
    for (let run = 0; run < runs; run++) {
      // The two sides take turns within a run, so a slow spell of the machine is likely to touch
      // both.
      bare.push(await emptyWindow.open());
      ours.push((await openRiziro(home)).elapsed);
    }
    await emptyWindow.remove();
    await removeFolder(home);
    return { ours, bare };
  },
};

/** Plugins wait until they are opened. */
export const startWithPlugins: Measurement = {
  title: "装了 5 个插件时的启动",
  bare: "没有插件的启动",
  aim: { atMostTimesBare: 1.05 },
  async run() {
    const [{ home: full }, { home: empty }] = [await openRiziro(), await openRiziro()];
    await installPlugins(full);
    const ours: number[] = [];
    const bare: number[] = [];
    for (let run = 0; run < runs; run++) {
      bare.push((await openRiziro(empty)).elapsed);
      ours.push((await openRiziro(full)).elapsed);
    }
    await Promise.all([full, empty].map(removeFolder));
    return { ours, bare };
  },
};

async function openRiziro(home?: string): Promise<Opened> {
  const picker = createPicker();
  const startedAt = Date.now();
  const host = startHostProcess({ home, environment: picker.environment });
  const browser = await attachToBrowser(path.join(host.root, "application/browser"), undefined, aloneMs);
  const usableAt = await until(
    "the cover is gone",
    () =>
      browser
        .contexts()[0]!
        .pages()[0]
        ?.evaluate(whenUsable)
        .catch(() => undefined), // Its document is just being loaded.
  );
  // The end has been read by now, so stopping is not part of the elapsed time.
  await host.stop();
  picker.end();
  return { home: host.home, elapsed: usableAt - startedAt };
}

/**
 * Runs in the page. startTime counts from timeOrigin, so the sum is a time since the epoch that
 * can be compared with Date.now(): a start at 999,500, an origin of 1,000,000 and a mark at 850
 * give 1,350 ms. Without the mark it returns undefined.
 */
function whenUsable(): number | undefined {
  const [mark] = performance.getEntriesByName("usable");
  return mark && performance.timeOrigin + mark.startTime;
}

/**
 * Installs through a running application and stops it again, so that the measured starts find the
 * plugins already in the home.
 */
async function installPlugins(home: string): Promise<void> {
  const picker = createPicker();
  const riziro = await startRiziro({ home, environment: picker.environment });
  await installPluginCopies(await riziro.mainWindow(), picker, 5);
  await riziro.stop();
  picker.end();
}
