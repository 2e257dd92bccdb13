/**
 * One life of the part of the host that keeps plugins: `node program.js <root> <what> [<changes until its death>]`. It
 * prints what a person finds there in the end.
 */
import { mkdirSync, readdirSync, writeFileSync, writeSync } from "node:fs";
import { join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { layoutOf } from "@riziro/storage/root";
import { createPlugins, type PluginsPorts } from "../../src/main/outside/plugins";
import { orderDeath, watchDiskChanges } from "./sudden-death";

const ID = "com.example.notes";
const [root = "", what, deathAfter] = process.argv.slice(2);
// Whoever starts this program parses its standard output as JSON, which a line of a log would
// break.
for (const level of ["info", "warn", "log"] as const) console[level] = () => {};

mkdirSync(root, { recursive: true });
watchDiskChanges();
const desktop = createMemoryDesktop();
const window = await desktop.windows.open({ address: "app://" });
const { page } = window;
const plugins = createPlugins({
  desktop,
  paths: { ...layoutOf(root), bridge: "" },
  secrets: {} as PluginsPorts["secrets"],
  http: {} as PluginsPorts["http"],
  host: {} as PluginsPorts["host"],
  applicationVersion: "1.0.0",
  mainWindow: () => window,
  openLinksOf: () => {},
  isDark: async () => true,
  nameOfWorkspace: () => undefined,
});

/** The second version wants more than the first. */
async function install(version: 1 | 2): Promise<void> {
  const source = join(root, `source-${version}`);
  mkdirSync(source, { recursive: true });
  const permissions = ["pluginStorage", "context.read", ...(version === 2 ? ["models.read"] : [])];
  const contributes = { pages: [{ id: "main", title: "主页", entry: "index.html" }] };
  const manifest = { schemaVersion: 1, id: ID, name: "笔记", version: `${version}.0.0`, permissions, contributes };
  writeFileSync(join(source, "plugin.json"), JSON.stringify(manifest));
  writeFileSync(join(source, "index.html"), `<p>${version}</p>`);
  desktop.dialogs.answerNext("openFiles", [source]);
  await page.call("plugin:select-package", "folder");
  // Counting starts only here: writing the source and choosing it are not among the changes at
  // which the program can die.
  beginToDie();
  await page.call("plugin:install", source, true);
}

/**
 * Leaves a plugin with its permissions granted and one stored text, the state from which updates
 * and removals start. The answer has to be laid ready before the call that asks for it.
 */
async function allow(): Promise<void> {
  desktop.dialogs.answerNext("showMessage", 1);
  await page.call("plugin:authorize", ID);
  const { id } = await page.call("plugin:open-view", ID, "main", { kind: "tab" }, "load");
  await page.call("plugin:page-request", id, "plugin-host:storage-set", ["text", "我的"]);
  plugins.flush();
}

/**
 * Without a third argument nothing is ordered and the step runs to its end. A count of 0 still
 * orders a death, because it is looked at as the string "0", which is truthy.
 */
function beginToDie(): void {
  if (deathAfter) orderDeath({ afterCalls: Number(deathAfter), part: 0.5 });
}

if (what === "install") await install(1);
if (what === "allow") await allow();
if (what === "update") await install(2);
if (what === "remove") {
  beginToDie();
  await page.call("plugin:remove", ID);
}
// A step with fewer changes than the count gets here alive. The order is taken back so that the
// look below cannot die of it, and its output tells the caller that the step was completed.
orderDeath(undefined);
const found = (await page.call("plugin:list")).map(({ manifest, grantedPermissions, asks }) => ({
  version: manifest.version,
  may: grantedPermissions,
  asks,
}));
const { pluginsDir, pluginDataDir } = layoutOf(root);
// Written synchronously, since the exit right after it would not wait for output still under way.
// An absent `asks` is left out of the JSON.
writeSync(1, JSON.stringify({ found, folders: namesIn(pluginsDir), data: namesIn(pluginDataDir) }));
process.exit(0);

/**
 * A folder that cannot be read counts as empty, as in a root where nothing was installed yet.
 */
function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
