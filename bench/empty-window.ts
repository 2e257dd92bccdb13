import { spawn } from "node:child_process";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { removeFolder } from "../tools/testing/remove-folder";
import { attachToBrowser } from "../e2e/frame/riziro";
import { until } from "../e2e/frame/until";
import { installedBrowser } from "./installed-browser";

const page = "data:text/html,<p>Empty";

/** Enough for any window to be there. Its page notes the moment. */
export const aloneMs = 3_000;

/** The browser that Riziro uses too, with a window that shows one word. */
export function prepareEmptyWindow() {
  const profile = mkdtempSync(path.join(tmpdir(), "riziro-bench-"));
  const flags = [
    `--user-data-dir=${profile}`,
    "--no-first-run",
    "--disable-background-networking",
    "--remote-debugging-port=0",
    `--app=${page}`,
    ...(process.env.DISPLAY ? [] : ["--headless=new"]),
    ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
  ];

  return {
    /** Milliseconds from the start of the program until its page has painted. */
    async open(): Promise<number> {
      const startedAt = Date.now();
      const program = spawn(installedBrowser(), flags, { stdio: "ignore" });
      const browser = await attachToBrowser(profile, undefined, aloneMs);
      const paintedAt = await until("the page has painted", () =>
        browser
          .contexts()[0]!
          .pages()[0]
          ?.evaluate(() => {
            const [paint] = performance.getEntriesByName("first-contentful-paint");
            return paint && performance.timeOrigin + paint.startTime;
          }),
      );
      const closed = new Promise((resolve) => program.once("exit", resolve));
      await (await browser.newBrowserCDPSession()).send("Browser.close");
      await closed;
      return paintedAt - startedAt;
    },
    remove: () => removeFolder(profile),
  };
}
