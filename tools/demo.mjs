/** Riziro with a model provider on this machine and a home of its own: everything can be tried without a key. */
import { spawn } from "node:child_process";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { removeNpmFrom } from "./host-environment.mjs";
import { prepareToStart } from "./setup/prepare.mjs";
import { projectFolder } from "./setup/project.mjs";

// Has to finish before Vite is loaded, which is why Vite and the services are imported
// dynamically: static imports would be resolved before this line could run.
await prepareToStart();
const { runnerImport } = await import("vite");
/**
 * Runs a TypeScript file of the project through Vite and returns its exports. `configFile: false`
 * keeps the project's own Vite configuration out of it.
 */
const load = async (/** @type {string} */ file) =>
  (await runnerImport(path.join(projectFolder, file), { configFile: false, root: projectFolder, logLevel: "warn" }))
    .module;
const { startAccountService } = await load("tools/account-service/index.ts");
const { writeArtifacts } = await load("tools/core/start.ts");
const { startModelProvider } = await load("tools/model-provider/index.ts");
const { startPictureService } = await load("tools/picture-service/index.ts");
const { startShop } = await load("tools/shop/index.ts");
const { startSearchService } = await load("tools/search-service/index.ts");
const { provideKeychain } = await load("tools/testing/keychain.ts");

// Not in a folder that others can write to: what lies in a home is run.
const home = path.join(homedir(), ".riziro-demo");
// The mode gives access to the owner alone where the system honours it, and applies when the
// folder is created.
mkdirSync(home, { recursive: true, mode: 0o700 });
/**
 * One key for both sides: the services are started with it, and the settings written below present
 * it to them.
 */
const key = "sk-riziro-demo";
/**
 * These four do not depend on each other, so they start together, and a failure of one ends the
 * demo with code 1. The ports are fixed because their addresses are written into settings that
 * later runs keep; changing a port would leave an existing home pointing at the old one.
 */
const [provider, search, pictures, shop] = await Promise.all([
  startModelProvider({ key, port: 4020 }),
  startSearchService({ key, port: 4021 }),
  startPictureService({ key, port: 4022, drawingMs: 2000 }),
  startShop({ port: 4023 }),
]).catch((/** @type {Error} */ error) => {
  console.error(`演示模型无法启动，可能已经有一个演示在运行：${error.message}`);
  process.exit(1);
});
/**
 * Starts after the others because it needs the addresses of the model and picture services.
 */
const account = await startAccountService({
  port: 4024,
  models: { url: provider.url, key },
  pictures: { url: pictures.url, key },
});
account.addMember("demo@riziro.test", "demo");

/** What the person has changed in an earlier demo stays. */
function provide(/** @type {string} */ name, /** @type {object} */ content) {
  const file = path.join(home, ".riziro", name);
  // A file that exists is left untouched, even when the content given here has changed since. New
  // defaults show up only once the file or the whole demo home is deleted.
  if (existsSync(file)) return;
  // `name` may hold folders, as in `agent-workspaces/default/presets/demo.json`, so the parents
  // are made first.
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, JSON.stringify(content, undefined, 2));
}

const now = Date.now();
const models = [
  { id: "riziro-small", name: "Riziro Small", enabled: true },
  { id: "riziro-large", name: "Riziro Large", enabled: true },
];
const channel = { id: "demo", name: "演示模型", provider: "anthropic-compatible", baseUrl: provider.url, apiKey: key };
provide("channels.json", {
  version: 1,
  channels: [{ ...channel, models, enabled: true, createdAt: now, updatedAt: now }],
});
provide("chat-tools.json", {
  toolStates: { "web-search": { enabled: true }, "gpt-image": { enabled: true } },
  toolCredentials: {
    "web-search": { apiKey: key, baseUrl: search.url },
    "gpt-image": { provider: "openai", mode: "byok", openaiApiKeyEncrypted: key, openaiBaseUrl: pictures.url },
  },
});
// Under the built-in presets an agent asks for nothing, and neither plan nor permission would be seen.
provide("agent-workspaces/default/presets/demo.json", {
  id: "demo",
  name: "演示",
  description: "和“标准”一样，只是运行命令之前先请你批准",
  basePresetId: "standard",
  permissionMode: "auto",
});
// Makes the preset above the default one; its id has to match the `id` written there.
provide("agent-workspaces/default/presets/_config.json", { defaultPresetId: "demo" });
console.log(`演示数据保存在 ${home}，删除这个文件夹就能从头开始。`);
const addresses = path.join(home, "addresses.json");
// Written anew on each run, unlike what goes through `provide`, and handed to the host by
// `RIZIRO_ADDRESSES` below.
writeFileSync(addresses, JSON.stringify({ service: account.url }));
console.log("团队账号可以在“设置 → 账号”里试用：邮箱 demo@riziro.test，密码 demo。");
console.log("也可以注册一个：邮箱验证码 246810，在“立即订阅”里兑换 WELCOME。");
console.log("想看 Agent 工作：点窗口左上角的 Agent，发送“演示”“后台”“规划”“购物”或“图表”。");

/**
 * Both variables are set because Windows looks for the home in `USERPROFILE` and other systems in
 * `HOME`. `RIZIRO_CONFIG_DIR` is taken out, so a value from the caller's shell does not reach the
 * host. This process keeps its own environment.
 */
const { RIZIRO_CONFIG_DIR: _, ...environment } = removeNpmFrom({ ...process.env, HOME: home, USERPROFILE: home });
environment.RIZIRO_ADDRESSES = addresses;
if (process.platform !== "win32") {
  // A path that the caller has set is kept, and the artifacts are written to whichever path
  // results.
  environment.RIZIRO_CORE_PROGRAM ??= path.join(home, "core-program");
  await writeArtifacts(environment.RIZIRO_CORE_PROGRAM);
  console.log("想让会话在关闭窗口后继续：在“设置 → 远程连接 → Core”里启动这台电脑的内核。");
}
// Some features keep their keys nowhere else.
const hasKeychain = (environment.PATH ?? "").split(path.delimiter).some((each) => existsSync(`${each}/secret-tool`));
if (process.platform === "linux" && !hasKeychain) {
  // The replaced `PATH` must be in place before the host is spawned, since a child gets its
  // environment at the start.
  environment.PATH = provideKeychain(path.join(home, "keychain"), environment.PATH);
}
/**
 * Uses the same Node program that runs this script, and passes on the arguments that follow the
 * script's name.
 */
const host = spawn(process.execPath, ["dist/main/index.js", ...process.argv.slice(2)], {
  cwd: projectFolder,
  env: environment,
  stdio: "inherit",
});
// Listening for a signal turns off Node's default of ending at once. This process therefore
// outlives the host and can close the services in the exit handler below.
for (const signal of /** @type {const} */ (["SIGINT", "SIGTERM", "SIGHUP"]))
  process.on(signal, () => host.kill(signal));
// The services are closed before this process ends with the host's code. A host ended by a signal
// has the code null, which becomes 1; a normal end with 0 stays 0.
host.once(
  "exit",
  (code) =>
    void Promise.all([account, provider, search, pictures, shop].map((peer) => peer.close())).then(() =>
      process.exit(code ?? 1),
    ),
);
