/*
 * Runs the program from mac-host.ts, which believes it is on macOS, and checks what it does with
 * addresses handed to its browser and with the keys of that system. beforeAll builds the program
 * once, and both tests start the same build. A shell script stands for the person's own browser:
 * it starts the real browser when the program's profile comes first and otherwise writes down its
 * arguments, which the first test reads back through starts.
 */
import { spawnSync } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { findBrowser } from "@riziro/desktop/chromium";
import { beforeAll, expect, onTestFinished } from "vitest";
import { removeFolder } from "../tools/testing/remove-folder";
import { buildHost } from "./frame/build-host";
import { editorOf } from "./frame/chat";
import { startDisplay } from "./frame/display";
import { test } from "./frame/test";
import { until } from "./frame/until";
import { windowPlaceOf, placeWindow } from "./frame/window";

let program: string;
beforeAll(async () => {
  program = await buildHost("e2e/mac-host.ts");
});

/** The person's browser is the same program as ours. It notes how it is started without our profile. */
function personsBrowser() {
  // Each start without the profile adds one line, with the arguments joined by spaces in brackets,
  // so a start without any gives []. Before the first start there is no file, and starts returns
  // an empty list.
  const folder = mkdtempSync(path.join(tmpdir(), "riziro-browser-"));
  onTestFinished(() => removeFolder(folder));
  const [file, notes] = [path.join(folder, "browser"), path.join(folder, "starts")];
  const script = `#!/bin/sh
case "$1" in
  --user-data-dir=*) exec ${findBrowser().path} "$@" ;;
  *) echo "[$*]" >>${notes} ;;
esac`;
  // The script must be executable, because it is started as a program.
  writeFileSync(file, script, { mode: 0o755 });
  return { file, starts: () => (existsSync(notes) ? readFileSync(notes, "utf8").trim().split("\n") : []) };
}

test("what the system hands to the browser goes where the person means it", async ({ startRiziro, skip }) => {
  const display = await startDisplay();
  if (!display) return skip("There is no program for a screen of our own.");
  const browser = personsBrowser();
  const riziro = await startRiziro({ program, environment: { DISPLAY: display, RIZIRO_BROWSER: browser.file } });
  const page = await riziro.mainWindow();
  const hand = (...addresses: string[]) => {
    // This is the profile that the running program uses. Chromium passes a second start on the
    // same profile to the process that already holds it, so the addresses arrive in the program,
    // and spawnSync returns without a second browser staying open.
    const profile = `--user-data-dir=${path.join(riziro.root, "application/browser")}`;
    const env = { ...process.env, HOME: riziro.home, DISPLAY: display };
    spawnSync(browser.file, [profile, "--no-sandbox", "--test-type", ...addresses], { env, timeout: 20_000 });
  };

  // An address may change its spelling but not its meaning: 周报 arrives percent-encoded, and ?, &
  // and # are kept in a single argument. Sorting makes the order of the two starts irrelevant.
  hand("https://example.test/周报?a=1&b=2#c", "file:///etc/hostname");
  // Two programs start side by side, and the second one may be the first to note it.
  await expect
    .poll(() => browser.starts().sort())
    .toEqual(["[file:///etc/hostname]", "[https://example.test/%E5%91%A8%E6%8A%A5?a=1&b=2#c]"]);

  const windowState = async () => (await windowPlaceOf(page)).windowState;
  await placeWindow(page, { windowState: "minimized" });
  await expect.poll(windowState).toBe("minimized");
  // Without an address and with the window minimized, the window comes back and the person's
  // browser is left alone: the count is still 2.
  hand();
  await expect.poll(windowState).toBe("normal");
  expect(browser.starts()).toHaveLength(2);

  // Handed over again while the window is already in front, the same empty call goes to the
  // person's browser. It is repeated until that start appears, as a call soon after the window
  // came back does not count as such.
  await until("the window has been in front for a while", async () => {
    hand();
    return browser.starts().length > 2;
  });
  expect(browser.starts().at(-1)).toBe("[]");
  // The page that was handed over last may still be about to close.
  await expect.poll(() => riziro.windows().length).toBe(1);
  expect(riziro.windows()).toEqual([page]);
});

test("Ctrl and Option edit text, and Cmd+Q ends all windows", async ({ startChat }) => {
  const { riziro, page } = await startChat({ program });
  const session = await page.context().newCDPSession(page);
  // The page takes its system from there.
  const userAgent = "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 Chrome/150.0.0.0";
  // The page must be loaded again after this, as it would otherwise keep what it had learnt of the
  // system.
  await session.send("Emulation.setUserAgentOverride", { userAgent, platform: "MacIntel" });
  await page.reload();
  const composer = editorOf(page);
  await composer.fill("一二三");
  // The system names the command for a key, and the browser carries it out unless the page has taken the key.
  const press = (key: string, ...commands: string[]) =>
    session.send("Input.dispatchKeyEvent", {
      type: "rawKeyDown",
      key,
      code: `Key${key.toUpperCase()}`,
      windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0),
      modifiers: 2,
      commands,
    });
  // In the keyboard tests these keys lead to another part of the window. Here they must stay an
  // editing key, with the focus still in the message field.
  await composer.press("Alt+ArrowLeft");
  expect(await composer.evaluate((element) => element.contains(document.activeElement))).toBe(true);
  await composer.press("End");
  // From the end of 一二三 the caret goes back over 三, and deleting to the end of the paragraph
  // leaves 一二.
  await press("b", "moveBackward");
  await press("k", "deleteToEndOfParagraph");
  await expect.poll(() => composer.innerText()).toBe("一二");

  const id = await page.evaluate(async () => (await window.desktopAPI.createConversation("周报")).id);
  await page.evaluate(
    (id) => window.desktopAPI.openTabInNewWindow({ id, type: "chat", sessionId: id, title: "周报" }),
    id,
  );
  // Both windows must be there before the keys, or the end of the program would say nothing about
  // the second one.
  await until("there are two windows", () => riziro.windows().length === 2);
  await page.keyboard.press("Meta+q");
  expect((await riziro.exit).code).toBe(0);
});
