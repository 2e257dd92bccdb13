/** The terminal against a page with nothing but the same emulator, which gets what the shell writes as it comes. */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { spawn } from "@lydell/node-pty";
import { chromium, type Locator, type Page } from "playwright-core";
import { WebSocketServer } from "ws";
import { startAgent } from "../e2e/frame/agent";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { removeFolder } from "../tools/testing/remove-folder";
import { until } from "../e2e/frame/until";
import { projectFolder } from "../tools/setup/project.mjs";
import { installedBrowser } from "./installed-browser";
import { once, type Measurement, type Times } from "./measurement";
import { workWith } from "./work-with";

const rounds = 3;
const size = { width: 1280, height: 800 };

/**
 * Both measurements go through this one function, and each picks its part of what record returns.
 */
const recorded = once(record);

export const terminalMeasurements: Measurement[] = [
  {
    title: "终端里 seq 1 1000000，到最后一行",
    bare: "只有终端模拟器的页面",
    aim: { atMostTimesBare: 1.2 },
    run: async () => (await recorded()).output,
  },
  {
    title: "终端里从按键到画面",
    bare: "只有终端模拟器的页面",
    aim: { atMostMs: 17 },
    run: async () => (await recorded()).keys,
  },
];

/**
 * Runs the same measure in the application's terminal and then in the bare page, one after the
 * other. The results come back grouped by what was measured, not by side, which is the shape the
 * two measurements need.
 */
async function record(): Promise<Record<"output" | "keys", Times>> {
  const folder = mkdtempSync(path.join(tmpdir(), "riziro-terminal-"));
  // The script takes EPOCHREALTIME without its dot, which gives whole microseconds: 12.250000
  // becomes 12250000. ESC[6n asks the emulator for the cursor position. That answer ends in R,
  // where read stops, and the emulator gets to the question only after all the numbers before it.
  const program = path.join(folder, "print.sh");
  const times = path.join(folder, "times");
  // Who has drawn everything answers where the cursor is, so the shell itself can tell how long that took.
  writeFileSync(
    program,
    `from=\${EPOCHREALTIME/./}; seq 1 1000000; printf '\\033[6n'; IFS= read -rsd R
     to=\${EPOCHREALTIME/./}; echo $((to - from)) >> ${times}`,
  );
  // measured() reads this file before the script has appended its first line, and reading a file
  // that does not exist would throw.
  writeFileSync(times, "");
  const measured = () => readFileSync(times, "utf8").split("\n").filter(Boolean).map(Number);

  async function measure(page: Page) {
    const field = page.locator(".xterm-helper-textarea");
    const output: number[] = [];
    for (let round = 0; round < rounds; round++) {
      // The count from before tells a new line from those of earlier rounds, so the wait cannot
      // end with an old time.
      const before = measured().length;
      await field.pressSequentially(`bash ${program}\n`);
      await until("everything has been printed", () => measured().length > before, 120_000);
      // From microseconds to milliseconds: 1234567 becomes 1234.567.
      output.push(measured().at(-1)! / 1000);
    }
    return { output, keys: await echoTimes(field) };
  }

  try {
    // These numbers are replaced by the real size of the application's terminal before the bare
    // page gets them, so both emulators lay out the same rows and columns.
    const cells = { cols: 80, rows: 24 };
    const ours = await workWith(await startAgent({ environment: { SHELL: "/bin/bash" } }), async ({ page }) => {
      await page.setViewportSize(size);
      await page.keyboard.press("Control+`");
      await page.locator(".xterm-screen").waitFor();
      // The first line is an answer of the shell, so that it is there.
      const sizeFile = path.join(folder, "size");
      await page.locator(".xterm-helper-textarea").pressSequentially(`stty size > ${sizeFile}; clear\n`);
      const [rows, cols] = await until("the shell answers", () => {
        // The flag a+ creates the file if the shell has not done so yet, so an early read gives no
        // digits instead of an error. stty prints the rows first: "24 80" becomes rows 24 and cols
        // 80.
        const answer = readFileSync(sizeFile, { encoding: "utf8", flag: "a+" });
        return /\d/.test(answer) && answer.split(" ").map(Number);
      });
      Object.assign(cells, { rows, cols });
      return measure(page);
    });
    const bare = await inBarePage(cells, measure);
    return {
      output: { ours: ours.output, bare: bare.output },
      keys: { ours: ours.keys, bare: bare.keys },
    };
  } finally {
    // Both sides write to the same folder, so it goes only after the second one, or when either
    // has failed.
    await removeFolder(folder);
  }
}

/** Each from the key to the end of the frame that shows its echo. The field for input follows the cursor. */
async function echoTimes(field: Locator): Promise<number[]> {
  const times: number[] = [];
  for (const key of "thequickbrownfoxjumpsoverthelazydog") {
    // The promise is wrapped in an object because evaluateHandle would wait for a bare one. That
    // wait would never end, since the key it listens for is pressed only after this call returns.
    const next = await field.evaluateHandle((element) => ({
      time: new Promise<number>((resolve) => {
        const pressed = ({ timeStamp }: Event) => {
          // A change of the field's style means that the cursor has moved on, so the echo has been
          // handled. The observer stops at the first change, and one key gives one time.
          const echo = new MutationObserver(() => {
            echo.disconnect();
            // The callback of requestAnimationFrame runs before the frame is painted. The timeout
            // set in it runs as a task of its own afterwards, so the work of that frame is counted
            // too.
            requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - timeStamp)));
          });
          echo.observe(element, { attributeFilter: ["style"] });
        };
        // The emulator lets nobody hear the key after it.
        window.addEventListener("keydown", pressed, { once: true, capture: true });
      }),
    }));
    await field.press(key);
    times.push(await next.evaluate(({ time }) => time));
  }
  return times;
}

/**
 * Connects a page that holds only the emulator to a real bash: keys go over a WebSocket to the
 * shell, and its output comes back the same way. Server, shell and browser live for one call of
 * work and are ended even if it throws.
 */
async function inBarePage<Result>(
  cells: { cols: number; rows: number },
  work: (page: Page) => Promise<Result>,
): Promise<Result> {
  // The files of the library are put into the document itself, so the page has nothing else to
  // fetch. A "</script" inside the code would end the script element early. With a backslash
  // before the slash it still means the same in a JavaScript string.
  const library = (file: string) => readFileSync(path.join(projectFolder, "node_modules/@xterm/xterm", file), "utf8");
  const document = `<!doctype html><style>${library("css/xterm.css")}</style><div id="terminal"></div>
    <script>${library("lib/xterm.js").replaceAll("</script", "<\\/script")}</script><script>
      const terminal = new Terminal({ ...${JSON.stringify(cells)}, fontSize: 13, lineHeight: 1.25, scrollback: 5000 });
      terminal.open(document.getElementById("terminal"));
      const line = new WebSocket("ws://" + location.host);
      line.onmessage = ({ data }) => terminal.write(data);
      terminal.onData((data) => line.send(data));
    </script>`;
  // Any path gets the same document. The WebSocket below uses the same server, which is why the
  // page can find it through location.host.
  const site = await startLoopbackServer((_, response) =>
    response.setHeader("Content-Type", "text/html; charset=utf-8").end(document),
  );
  // The shell gets the columns and rows that the page's emulator was made with. If they differed,
  // lines would wrap at another place than the shell expects.
  const shell = spawn("/bin/bash", ["-l"], { ...cells, name: "xterm-256color" });
  new WebSocketServer({ server: site.server, perMessageDeflate: false }).on("connection", (socket) => {
    socket.on("message", (data) => shell.write(String(data)));
    shell.onData((data) => socket.send(data));
  });
  // Without a DISPLAY there is no screen to open a window on, so the browser runs headless.
  const browser = await chromium.launch({ executablePath: installedBrowser(), headless: !process.env.DISPLAY });
  try {
    const page = await browser.newPage({ viewport: size });
    await page.goto(`${site.url}/`);
    return await work(page);
  } finally {
    await browser.close();
    await site.close();
    shell.kill();
  }
}
