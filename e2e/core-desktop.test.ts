/*
 * Tests the way back from a Core to the desktop that uses it. In the first test a Core is started
 * within the test and joined by invitation, and the test then sends requests in the name of a
 * running session, which the desktop must show, inspect, carry out or refuse. In the second an
 * agent at home needs a permission while the window is turned to a Core, and a notice has to lead
 * the person back. Both depend on a scripted provider that holds the agent at the right moment.
 */
import { createHash } from "node:crypto";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createCertificate, createKey } from "@riziro/desktop/certificates";
import { messageOf } from "@riziro/shared";
import type { HostRequest } from "@riziro/shared/core";
import { writeInvitationLink, type CoreInvitation } from "@riziro/shared/core";
import { expect } from "vitest";
import { startCore } from "../tools/core";
import { pdfWith } from "../tools/sample-files/pdf";
import { pngOf } from "../tools/sample-files/png";
import { askedCommand } from "../tools/testing/asked-command";
import { provideKeychain } from "../tools/testing/keychain";
import { removeFolder } from "../tools/testing/remove-folder";
import { startNoticeService } from "../tools/testing/notice-service";
import { bannerOf, bash, reply, showAgents } from "./frame/agent";
import { CHAT_KEY, messagesOf, send } from "./frame/chat";
import { startCoreOfTest } from "./frame/core";
import { createPicker } from "./frame/picker";
import { test } from "./frame/test";
import { openSettings } from "./frame/settings-dialog";
import { until } from "./frame/until";

test("agents of a Core to which somebody was invited show, see and browse on the guest's desktop", async ({
  startAgent,
  onTestFinished,
}) => {
  const folder = mkdtempSync(path.join(tmpdir(), "riziro-core-"));
  const picker = createPicker();
  onTestFinished(picker.end);
  const key = createKey();
  const cert = createCertificate({ commonName: "Core", days: 1, key, addresses: ["127.0.0.1"] });
  const core = await startCore({
    root: path.join(folder, ".riziro"),
    token: "t0ken",
    coreId: "studio",
    name: "工作室",
    sharedIdentity: { key, cert },
  });
  // The Core closes before its folder goes, since its root lies inside that folder.
  onTestFinished(async () => {
    await core.close();
    await removeFolder(folder);
  });
  // The desktop starts at home and reaches the Core only through the invitation below.
  const { page, provider } = await startAgent({
    onCore: false,
    settings: { browserRiskAcknowledged: true },
    environment: { PATH: provideKeychain(path.join(folder, "keychain"), picker.environment.PATH) },
  });
  // The channel is created on the Core itself, because the agent runs there and needs a model of
  // its own; it points to the scripted provider of this test.
  await core.page.call("channel:create", {
    name: "那边",
    provider: "anthropic-compatible",
    baseUrl: provider.url,
    apiKey: CHAT_KEY,
    enabled: true,
    models: [{ id: "riziro-small", name: "riziro-small", enabled: true }],
  });
  const link = writeInvitationLink(core.sharing.run("createInvitation", [600]) as CoreInvitation);
  await page.evaluate((invitation) => window.desktopAPI.pairAndSelectCoreInvitation(invitation), link);
  await page.getByRole("button", { name: "当前内核：工作室" }).waitFor();
  await showAgents(page);
  // The silence keeps the session under way while the test makes requests in its name.
  provider.play(reply({ say: "在做了。" }, "silence"));
  await send(page, "做点东西");
  await messagesOf(page, "assistant").filter({ hasText: "在做了。" }).waitFor();
  const [session] = await core.page.call("agent:list-sessions");

  // Requests go straight from the Core to the desktop, so each operation can be tried without
  // scripting a model to call it.
  const ask = (operation: HostRequest["operation"], payload: object) =>
    core.askDesktop(session!.id, operation, payload);
  // Length, hash and base64 are all taken from the same bytes, not from the characters. For "#
  // 第一版" that is 2 bytes plus 3 times 3, so byteLength is 11 although the text has 5 characters.
  const contentOf = (name: string, given: string | Buffer) => {
    const bytes = Buffer.from(given);
    const sha256 = createHash("sha256").update(bytes).digest("hex");
    return { content: { name, base64: bytes.toString("base64"), byteLength: bytes.length, sha256 } };
  };
  const preview = page.getByRole("tabpanel").last();

  await ask("preview.open", contentOf("说明.md", "# 第一版"));
  await page.getByText("第一版").first().waitFor();
  // A second document under the same name must replace the content of the open tab, so the count
  // of tabs stays at 1.
  await ask("preview.open", contentOf("说明.md", "# 第二版"));
  await page.getByText("第二版").first().waitFor();
  expect(await page.getByRole("tab", { name: "说明.md" }).count()).toBe(1);
  await ask("preview.open", contentOf("红.png", pngOf([255, 0, 0])));
  await preview.getByRole("img", { name: "红.png" }).first().waitFor();
  await ask("preview.open", contentOf("报告.pdf", pdfWith("季度报告")));
  await page.getByRole("tab", { name: "报告.pdf" }).waitFor();

  // The page is sent as text and has no file on the desktop. Its heading can be found in the
  // extracted text, and mode "both" must return an image beside it.
  const html = '<!doctype html><title>蓝</title><body style="background:#00f"><h1>蓝色的页面</h1>';
  const seen = JSON.stringify(
    await ask("preview.inspect", { ...contentOf("页.html", html), options: { mode: "both" } }),
  );
  expect(seen).toContain("蓝色的页面");
  expect(seen).toContain('"type":"image"');
  expect(JSON.stringify(await ask("preview.inspect", contentOf("报告.pdf", pdfWith("季度报告"))))).toContain(
    "季度报告",
  );

  // The answer is laid ready first, because ask does not return until the desktop has dealt with
  // the request.
  picker.answerNext("允许");
  await ask("clipboard.write", { text: "抄下来" });
  await ask("browser.preview", contentOf("页.html", html));
  const read = await ask("browser.invoke", { tool: "BrowserExtract", input: { mode: "text", selector: "h1" } });
  expect(JSON.stringify(read)).toContain("蓝色的页面");
  // The Core knows the session by its bare id; the desktop puts "core:", the Core's id and another
  // colon before it, here core:studio: and then the id.
  const shown = await page.evaluate((id) => window.desktopAPI.getAgentBrowserState(id), `core:studio:${session!.id}`);
  expect(JSON.stringify(shown)).toContain("预览本地文件 页.html");
  // The desktop checks the tool name it is given, so a browser request cannot be used to run a
  // command.
  await expect(ask("browser.invoke", { tool: "Bash", input: { command: "id" } })).rejects.toThrow("浏览器工具名无效");

  await openSettings(page, "远程连接");
  await page.getByRole("button", { name: /^Core/ }).click();
  await page.getByRole("switch", { name: "允许使用这台电脑的浏览器和剪贴板" }).click();
  // The switch has to hold for the session already running. The catch turns a refusal into its
  // text; as long as the write is still allowed the comparison fails, and the poll asks again.
  await expect.poll(() => ask("clipboard.write", { text: "再抄" }).catch(messageOf)).toContain("用户不允许");
});

test("who works with a Core hears of an agent at home that waits for them, and a click leads there", async ({
  startAgent,
  onTestFinished,
}) => {
  const notices = await startNoticeService();
  const core = await startCoreOfTest({});
  onTestFinished(() => Promise.all([notices.close(), core.end()]).then(() => {}));
  const { page, provider } = await startAgent({
    onCore: false,
    permissionMode: "auto",
    environment: { ...notices.environment, ...core.environment },
  });
  // This promise holds back the command until the window has turned to the Core. Were it to come
  // earlier, the question could appear in front of the person, and nothing would prove that a
  // notice reaches them elsewhere.
  const isElsewhere = Promise.withResolvers<void>();
  provider.play(
    reply({ say: "先想想。" }, { after: isElsewhere.promise }, bash(askedCommand("a"))),
    reply({ say: "建好了。" }),
  );
  await send(page, "建一个文件");
  await messagesOf(page, "assistant").filter({ hasText: "先想想。" }).waitFor();
  await core.select(page);
  isElsewhere.resolve();
  // The notice is recognised by the command in its body, so an unrelated one cannot satisfy the
  // test.
  const notice = await until("it is told", () => notices.shown.find(({ body }) => body.includes(askedCommand("a"))));
  notice.click();
  // The banner belongs to the session at home, so finding it shows that the click has turned the
  // window back. Only after the permission does the second reply follow.
  await bannerOf(page).getByRole("button", { name: "允许", exact: true }).click();
  await messagesOf(page, "assistant").filter({ hasText: "建好了。" }).waitFor();
});
