import type { Page } from "playwright-core";
import { createPicker, type Picker } from "../e2e/frame/picker";
import { installPluginCopies } from "../e2e/frame/plugins";
import { removeFolder } from "../tools/testing/remove-folder";
import { startRiziro } from "../e2e/frame/riziro";
import { until } from "../e2e/frame/until";
import { prepareEmptyWindow } from "./empty-window";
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
    const [{ home: full }, { home: empty }] = [
      await openRiziro(undefined, (page, picker) => installPluginCopies(page, picker, 5)),
      await openRiziro(),
    ];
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

async function openRiziro(home?: string, prepare?: (page: Page, picker: Picker) => Promise<void>): Promise<Opened> {
  const picker = createPicker();
  const startedAt = Date.now();
  const riziro = await startRiziro({ home, environment: picker.environment });
  const usableAt = await until("the cover is gone", () => riziro.windows()[0] && whenUncovered(riziro.windows()[0]!));
  await prepare?.(await riziro.mainWindow(), picker);
  await riziro.stop();
  picker.end();
  return { home: riziro.home, elapsed: usableAt - startedAt };
}

/**
 * The page itself notes the moment, so that the time does not contain how we look. Undefined while the window still has
 * the empty page that it begins with.
 */
const whenUncovered = (page: Page): Promise<number | undefined> =>
  page
    .evaluate(
      () =>
        new Promise<number | undefined>((resolve) => {
          if (!document.querySelector("#root")) return resolve(undefined);
          const look = () => {
            if (!document.querySelector("#boot-sheet")) resolve(performance.timeOrigin + performance.now());
          };
          new MutationObserver(look).observe(document.body, { childList: true });
          look();
        }),
    )
    .catch(() => undefined); // Its document is just being loaded.
