/** Riziro with a model provider on this machine and a home of its own: everything can be tried without a key. */
import { spawn } from "node:child_process";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { removeNpmFrom } from "./host-environment.mjs";
import { prepareToStart } from "./setup/prepare.mjs";
import { projectFolder } from "./setup/project.mjs";

await prepareToStart();
const { runnerImport } = await import("vite");
const load = async (/** @type {string} */ file) =>
  (await runnerImport(path.join(projectFolder, file), { configFile: false, root: projectFolder, logLevel: "warn" }))
    .module;
const { startModelProvider } = await load("tools/model-provider/index.ts");
const { startSearchService } = await load("tools/search-service/index.ts");

// Not in a folder that others can write to: what lies in a home is run.
const home = path.join(homedir(), ".riziro-demo");
mkdirSync(home, { recursive: true, mode: 0o700 });
const key = "sk-riziro-demo";
const [provider, search] = await Promise.all([
  startModelProvider({ key, port: 4020 }),
  startSearchService({ key, port: 4021 }),
]).catch((/** @type {Error} */ error) => {
  console.error(`演示模型无法启动，可能已经有一个演示在运行：${error.message}`);
  process.exit(1);
});

const channels = path.join(home, ".riziro/channels.json");
if (!existsSync(channels)) {
  const now = Date.now();
  const models = [
    { id: "riziro-small", name: "Riziro Small", enabled: true },
    { id: "riziro-large", name: "Riziro Large", enabled: true },
  ];
  const channel = {
    id: "demo",
    name: "演示模型",
    provider: "anthropic-compatible",
    baseUrl: provider.url,
    apiKey: key,
    models,
    enabled: true,
    createdAt: now,
    updatedAt: now,
  };
  mkdirSync(path.dirname(channels), { recursive: true });
  writeFileSync(channels, JSON.stringify({ version: 1, channels: [channel] }, undefined, 2));
}
const tools = path.join(home, ".riziro/chat-tools.json");
if (!existsSync(tools)) {
  const toolStates = { "web-search": { enabled: true } };
  const toolCredentials = { "web-search": { apiKey: key, baseUrl: search.url } };
  writeFileSync(tools, JSON.stringify({ toolStates, toolCredentials }, undefined, 2));
}
console.log(`演示数据保存在 ${home}，删除这个文件夹就能从头开始。`);

const { RIZIRO_CONFIG_DIR: _, ...environment } = removeNpmFrom({ ...process.env, HOME: home, USERPROFILE: home });
const host = spawn(process.execPath, ["--enable-source-maps", "dist/main/index.js", ...process.argv.slice(2)], {
  cwd: projectFolder,
  env: environment,
  stdio: "inherit",
});
for (const signal of /** @type {const} */ (["SIGINT", "SIGTERM", "SIGHUP"]))
  process.on(signal, () => host.kill(signal));
host.once("exit", (code) => void Promise.all([provider.close(), search.close()]).then(() => process.exit(code ?? 1)));
