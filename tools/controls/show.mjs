/**
 * `npm run controls`: every control in every state on one page, for people who work on them. Saves pictures of the
 * page in both themes; in a terminal the page then stays open and follows every edit until Ctrl+C.
 */
import path from "node:path";
// By its path, because plain Node.js cannot read the package's TypeScript.
// eslint-disable-next-line riziro/import-direction
import { findBrowser } from "../../packages/desktop/src/chromium/find-browser.mjs";
import { prepareToDevelop } from "../setup/prepare.mjs";
import { projectFolder } from "../setup/project.mjs";

await prepareToDevelop();
const [{ createServer }, { default: react }, { default: tailwindcss }, { chromium }] = await Promise.all([
  import("vite"),
  import("@vitejs/plugin-react"),
  import("@tailwindcss/vite"),
  import("playwright-core"),
]);

/** What shows only when somebody asks for it, and how to ask. */
const moments = {
  menu: (page) => page.getByRole("button", { name: "菜单" }).click(),
  select: (page) => page.getByRole("combobox", { name: "思考强度" }).click(),
  "long-select": (page) => page.getByRole("combobox", { name: "默认模型" }).click(),
  dialog: (page) => page.getByRole("button", { name: "对话框" }).click(),
  confirmation: (page) => page.getByRole("button", { name: "确认", exact: true }).click(),
  toast: (page) => page.getByRole("button", { name: "通知" }).click(),
  tooltip: async (page) => {
    await page.getByRole("button", { name: "更多操作" }).hover();
    await page.getByRole("tooltip").waitFor();
  },
};

const server = await createServer({
  configFile: false,
  root: path.join(import.meta.dirname, "page"),
  cacheDir: path.join(projectFolder, "node_modules/.vite-controls"),
  plugins: [react(), tailwindcss()],
  server: { host: "127.0.0.1", port: 0, fs: { allow: [projectFolder] } },
  logLevel: "warn",
});
await server.listen();
const address = server.resolvedUrls.local[0];

await savePictures();
if (process.stdout.isTTY) console.log(`控件页面：${address}（按 Ctrl+C 结束）`);
else await server.close();

async function savePictures() {
  const browser = await chromium.launch({ executablePath: findBrowser().path });
  for (const theme of ["light", "dark"]) {
    const page = await browser.newPage({ viewport: { width: 1280, height: 900 } });
    const save = async (name, options) => {
      const file = path.join(projectFolder, `dist/controls/${name}.png`);
      await page.screenshot({ path: file, ...options });
      console.log(path.relative(projectFolder, file));
    };
    await page.goto(`${address}?theme=${theme}`);
    await save(theme, { fullPage: true, animations: "disabled" });
    for (const [name, ask] of Object.entries(moments)) {
      await ask(page);
      await page.waitForTimeout(200);
      await save(`${theme}-${name}`);
      await page.reload();
    }
  }
  await browser.close();
}
