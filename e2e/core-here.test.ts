/*
 * Runs a Core on the same computer as the desktop and checks that the conversations move between
 * the two without losing a question. The first test starts the Core from the settings, kills it,
 * restarts the whole program, and finally stops the Core in mid-answer; after each step the
 * earlier answers must be on the page. The second freezes the Core process and ends it through the
 * page's API. Both read the process id from core-connection.json in the program's root folder,
 * which is how they reach a process they did not start themselves.
 */
import { existsSync, mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect } from "vitest";
import { writeArtifacts } from "../tools/core/start";
import { provideKeychain } from "../tools/testing/keychain";
import { askAgent, reply, turnHasEnded } from "./frame/agent";
import { composerOf, editorOf, messagesOf, send } from "./frame/chat";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";
import { until } from "./frame/until";

test("a Core on this computer goes on with the same sessions, also after it was killed, and gives them back", async ({
  startAgent,
  startRiziro,
  onTestFinished,
}) => {
  const program = path.join(import.meta.dirname, "../dist/core/program");
  await writeArtifacts(program);
  // What it guards, both can read.
  const keychain = mkdtempSync(path.join(tmpdir(), "riziro-keychain-"));
  const environment = { RIZIRO_CORE_PROGRAM: program, PATH: provideKeychain(keychain) };
  const { riziro, provider, ...first } = await startAgent({ onCore: false, environment });
  // Assigned anew after the restart further down. The helpers below read the variable at each
  // call, so they follow to the new window.
  let { page } = first;
  const said = (text: string) => messagesOf(page, "assistant").filter({ hasText: text });
  // Reads the file afresh each time, because the Core gets a new pid with each start. A missing or
  // half-written file counts as no Core.
  const pidOfCore = (): number | undefined => {
    try {
      return (JSON.parse(readFileSync(path.join(riziro.root, "core-connection.json"), "utf8")) as { pid: number }).pid;
    } catch {
      return undefined;
    }
  };
  // A Core runs as its own process, so a test that fails halfway would leave it behind. Without a
  // pid there is nothing to end.
  onTestFinished(() => void (pidOfCore() && process.kill(pidOfCore()!, "SIGKILL")));
  provider.play(reply({ say: "桌面的回答。" }));
  await askAgent(page, "第一句");
  await said("桌面的回答。").waitFor();

  // Presses one of the Core buttons in the settings and waits for its notice. Stopping asks once
  // more, hence the second click. Escape closes the dialog again, so that the composer can be
  // reached.
  const change = async (button: string, notice: string) => {
    await openSettings(page, "远程连接");
    await page.getByRole("button", { name: /^Core/ }).click();
    await page.getByRole("button", { name: button, exact: true }).first().click();
    if (button === "停止") await page.getByRole("button", { name: "停止内核" }).click();
    await page.getByText(notice).waitFor();
    await page.keyboard.press("Escape");
  };
  await change("启动", "内核已启动");
  await said("桌面的回答。").waitFor();
  provider.play(reply({ say: "内核的回答。" }));
  await askAgent(page, "第二句");
  await said("内核的回答。").waitFor();
  await turnHasEnded(page);

  // Kept before the kill, to tell the next process from this one.
  const killed = pidOfCore()!;
  await composerOf(page).fill("还没有发送的话");
  process.kill(killed, "SIGKILL");
  // The file can still name the killed process for a while, so a pid alone proves nothing; it has
  // to be a different one.
  await until("it runs again", () => pidOfCore() !== undefined && pidOfCore() !== killed);
  // Where that takes longer, a bar says so.
  await page.getByText(/(正在启动|连不上)这台电脑上的内核/).waitFor({ state: "detached" });
  expect(await editorOf(page).innerText()).toContain("还没有发送的话");
  provider.play(reply({ say: "又回来了。" }));
  await composerOf(page).press("Enter");
  await said("又回来了。").waitFor();
  await turnHasEnded(page);

  await riziro.stop();
  // The computer is switched off: nobody is there to start it again.
  process.kill(pidOfCore()!, "SIGTERM");
  // The next start has to find the Core gone, and the lock disappearing is the sign of that.
  await until("it has ended", () => !existsSync(path.join(riziro.root, ".core-execution-lock")));
  const next = await startRiziro({ home: riziro.home });
  page = await next.mainWindow();
  await said("又回来了。").waitFor();
  // With "silence" after the text the turn stays open, so the stop below hits an answer that is
  // still being written.
  provider.play(reply({ say: "写到一半。" }, "silence"));
  await send(page, "写长一点");
  await said("写到一半。").waitFor();
  await change("停止", "内核已停止");
  await turnHasEnded(page);
  await said("写到一半。").waitFor();
  expect(pidOfCore()).toBeUndefined();
  expect(readFileSync(path.join(riziro.root, "channels.json"), "utf8")).toContain("riziross1:");
  provider.play(reply({ say: "桌面接着回答。" }));
  await askAgent(page, "最后一句");
  await said("桌面接着回答。").waitFor();
  const questions = await messagesOf(page, "user").allInnerTexts();
  // The lists are compared as a whole: a question that was lost, asked twice or moved fails here.
  // Only the text around each question in its bubble is left open.
  const asked = ["第一句", "第二句", "还没有发送的话", "写长一点", "最后一句"];
  expect(questions).toEqual(asked.map((text) => expect.stringContaining(text) as string));
});

test("a Core on this computer that hangs can be ended, and its sessions come back", async ({
  startAgent,
  onTestFinished,
}) => {
  const program = path.join(import.meta.dirname, "../dist/core/program");
  await writeArtifacts(program);
  const keychain = mkdtempSync(path.join(tmpdir(), "riziro-keychain-"));
  const environment = { RIZIRO_CORE_PROGRAM: program, PATH: provideKeychain(keychain) };
  const { riziro, page, provider } = await startAgent({ onCore: false, environment });
  await page.evaluate(() => window.desktopAPI.startLocalCore());
  const { pid } = JSON.parse(readFileSync(path.join(riziro.root, "core-connection.json"), "utf8")) as { pid: number };
  // SIGSTOP freezes the process without ending it. The pid stays alive but nothing answers any
  // more, unlike after the SIGKILL of the test above.
  process.kill(pid, "SIGSTOP");
  // /proc shows whether the process still exists; killing a pid that is gone would throw. SIGKILL
  // also ends a process that is stopped.
  onTestFinished(() => void (existsSync(`/proc/${pid}`) && process.kill(pid, "SIGKILL")));
  await page.getByText("连不上这台电脑上的内核").waitFor();
  await page.evaluate(() => window.desktopAPI.endLocalCore());
  await page.getByText("连不上这台电脑上的内核").waitFor({ state: "detached" });
  provider.play(reply({ say: "桌面接着回答。" }));
  await askAgent(page, "又能写了");
  await messagesOf(page, "assistant").filter({ hasText: "桌面接着回答。" }).waitFor();
});
