/**
 * `npm run controls`: every control in every state on one page, for people who work on them. Saves pictures of the
 * page in both themes; in a terminal the page then stays open and follows every edit until Ctrl+C.
 */
import path from "node:path";
import { prepareToDevelop } from "../setup/prepare.mjs";
import { projectFolder } from "../setup/project.mjs";

await prepareToDevelop();
const { serveControls, startBrowser } = await import("./browse.mjs");

/** What shows only when somebody asks for it, and how to ask. */
const moments = {
  menu: (page) => page.getByRole("button", { name: "菜单" }).click(),
  select: (page) => page.getByRole("combobox", { name: "思考强度" }).click(),
  "long-select": (page) => page.getByRole("combobox", { name: "默认模型" }).click(),
  dialog: (page) => page.getByRole("button", { name: "对话框" }).click(),
  confirmation: (page) => page.getByRole("button", { name: "确认", exact: true }).click(),
  tooltip: async (page) => {
    await page.getByRole("button", { name: "更多操作" }).hover();
    await page.getByRole("tooltip").waitFor();
  },
  // Last, because it stays for a while.
  toast: (page) => page.getByRole("button", { name: "通知" }).click(),
};
const sizes = { "": { width: 1280, height: 900 }, "-narrow": { width: 480, height: 900 } };

const controls = await serveControls();
await savePictures();
if (process.stdout.isTTY) console.log(`控件页面：${controls.address}（按 Ctrl+C 结束）`);
else await controls.close();

async function savePictures() {
  const browser = await startBrowser();
  for (const theme of ["light", "dark"]) {
    const page = await browser.newPage({ deviceScaleFactor: 2 });
    const save = async (name, options) => {
      const file = path.join(projectFolder, `dist/controls/${theme}${name}.png`);
      await page.screenshot({ path: file, ...options });
      console.log(path.relative(projectFolder, file));
    };
    await page.goto(`${controls.address}?theme=${theme}`);
    for (const [name, size] of Object.entries(sizes).reverse()) {
      await page.setViewportSize(size);
      await save(name, { fullPage: true, animations: "disabled" });
    }
    for (const [name, ask] of Object.entries(moments)) {
      await ask(page);
      await page.waitForTimeout(200);
      await save(`-${name}`);
      await page.keyboard.press("Escape");
      await page.mouse.move(0, 0);
      await page.waitForTimeout(200);
    }
  }
  await browser.close();
}
