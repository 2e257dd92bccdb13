/**
 * `npm run controls`: every control in every state on one page, for people who work on them. Saves pictures of the
 * page in both themes; in a terminal the page then stays open and follows every edit until Ctrl+C.
 */
import path from "node:path";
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
    await page.goto(`${address}?theme=${theme}`);
    const file = path.join(projectFolder, `dist/controls/${theme}.png`);
    await page.screenshot({ path: file, fullPage: true, animations: "disabled" });
    console.log(path.relative(projectFolder, file));
  }
  await browser.close();
}
