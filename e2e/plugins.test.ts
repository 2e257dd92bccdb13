import { writeFileSync } from "node:fs";
import path from "node:path";
import { strToU8, zipSync } from "fflate";
import { expect, onTestFinished } from "vitest";
import { createPicker } from "./frame/picker";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

const manifest = {
  schemaVersion: 1,
  id: "com.example.notebook",
  name: "笔记本",
  version: "1.0.0",
  permissions: ["pluginStorage", "context.read"],
  contributes: { pages: [{ id: "notes", title: "我的笔记", entry: "index.html", placements: ["settings", "tab"] }] },
};
const notesPage = `<!doctype html>
<title>笔记</title>
<textarea aria-label="笔记"></textarea>
<output></output>
<script type="module">
  const [text, output] = [document.querySelector("textarea"), document.querySelector("output")];
  text.value = (await riziro.storage.get("text")) ?? "";
  text.oninput = async () => {
    await riziro.storage.set("text", text.value);
    output.value = "已保存";
  };
  const { plugin, theme, surface } = await riziro.getContext();
  output.value = [plugin.name, theme, surface].join();
</script>`;

test("a person installs a plugin, allows it something, and its page keeps what they write", async ({ startRiziro }) => {
  const picker = createPicker();
  onTestFinished(picker.end);
  const riziro = await startRiziro({ environment: picker.environment });
  const page = await riziro.mainWindow();
  const archive = path.join(riziro.home, "notebook.zip");
  writeFileSync(
    archive,
    zipSync({
      "notebook/plugin.json": strToU8(JSON.stringify(manifest)),
      "notebook/index.html": strToU8(notesPage),
      "__MACOSX/notebook/._index.html": strToU8("x"),
    }),
  );

  await page.evaluate(() => window.desktopAPI.updateSettings({ developerModeEnabled: true }));
  await openSettings(page, "插件");
  await page.getByText("还没有插件").waitFor();
  picker.answerNext(archive, "允许");
  await page.getByRole("button", { name: "从 ZIP 安装…" }).click();
  await page.getByText("读取打开它的对话 · 已授权").waitFor();

  await page.getByRole("button", { name: "我的笔记" }).last().click();
  await page.getByRole("tab", { name: "我的笔记" }).waitFor();
  const notes = page.frameLocator("iframe[title=我的笔记]");
  await notes.getByText("笔记本,light,tab").waitFor();
  await notes.getByRole("textbox", { name: "笔记" }).fill("写给下一次");
  await notes.getByText("已保存").waitFor();
  expect(await riziro.stop()).toBe(0);

  const next = await startRiziro({ home: riziro.home });
  const later = await next.mainWindow();
  await later.getByRole("button", { name: "我的笔记" }).click();
  const again = later.frameLocator("iframe[title=我的笔记]").getByRole("textbox", { name: "笔记" });
  await again.waitFor();
  await expect.poll(() => again.inputValue()).toBe("写给下一次");
});
