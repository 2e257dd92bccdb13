/**
 * One life of a whole host whose work travels: `node program.js <root> <what> <package> [<fault>]`. The fault is a number
 * of changes until its death, or of bytes that are left on the disk (`full:<bytes>`). It prints what a person has there in
 * the end, and what went wrong.
 */
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { layoutOf } from "@riziro/storage/root";
import { promptTextOf } from "@riziro/shared/agent-messages";
import { createHost } from "../../src/main/app";
import { trialGround } from "../testing/trial-ground";
import { fillDisk } from "./small-disk";
import { orderDeath, watchDiskChanges } from "./sudden-death";

/**
 * The last argument may be left out: an empty fault means a life that is neither killed nor short
 * of room.
 */
const [root = "", what, file = "", fault = ""] = process.argv.slice(2);
const layout = layoutOf(root);
/**
 * Written straight to the descriptor, so the text has left the process before the exit at the end.
 */
const say = (value: unknown) => writeSync(1, JSON.stringify(value));
// The parent parses stdout as one JSON value, and a line from console.log or console.info would
// break it. console.error keeps working, so stderr can still explain a life that failed.
for (const level of ["info", "warn", "log"] as const) console[level] = () => {};

// The wrappers go in before the host starts, but they count nothing until beginFault orders a
// death. The start itself is therefore never cut.
watchDiskChanges();
const desktop = createMemoryDesktop({ missing: [["secure-storage", "没有钥匙串"]] });
await createHost({ ground: trialGround(root), desktop, shadowThreadProgram: "" }).start();
const { page } = desktop.windows.all()[0]!;
/**
 * Splitting "full:4000" gives "" and "4000", so bytesLeft is "4000" and the disk is filled.
 * Splitting "37" gives one piece, bytesLeft stays undefined, and the process dies at the change
 * after 37 others. Both "0" and "full:0" count as faults, because a non-empty string is truthy.
 */
function beginFault(): void {
  const [, bytesLeft] = fault.split("full:");
  // The root lies two folders below the disk's own, as in <disk>/new/root, so going up twice
  // reaches the folder whose ballast is removed near the end.
  if (bytesLeft) fillDisk(join(root, "../.."), Number(bytesLeft));
  else if (fault) orderDeath({ afterCalls: Number(fault), part: 0.5 });
}

const writeFiles = (folder: string, files: Record<string, string>) => {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
};

/**
 * Makes something of each kind that state() reads back, except the drafts, which exportTo hands
 * over. Whatever is added here shows up in the comparison only if state() reads it too.
 */
async function fill(): Promise<void> {
  const [home] = await page.call("agent:list-workspaces");
  const side = await page.call("agent:create-workspace", "客户");
  const rootPath = join(process.env.HOME!, "report");
  writeFiles(rootPath, { "a.md": "甲", "b/c.md": "乙" });
  const { workspace: project } = await page.call("agent:open-project-workspace", { rootPath });
  for (const { id, name } of [home!, side, project]) {
    const session = await page.call("agent:create-session", `在${name}`, undefined, id);
    const log = { type: "user", uuid: "u", message: { content: [{ type: "text", text: `写在${name}` }] } };
    // A project keeps its session logs inside its own folder, the other workspaces share
    // agentSessionsDir. An undefined path selects the shared place two lines below.
    const path = id === project.id ? join(rootPath, ".riziro/sessions", session.id, "messages.jsonl") : undefined;
    mkdirSync(layout.agentSessionsDir, { recursive: true });
    appendFileSync(path ?? join(layout.agentSessionsDir, `${session.id}.jsonl`), `${JSON.stringify(log)}\n`);
  }
  // state() compares names and lengths, so a copy of the long file that was cut off shows up as a
  // number below 100000.
  writeFiles(join(layout.agentWorkspacesDir, home!.slug), {
    "workspace-files/一.txt": "1",
    "workspace-files/深/二.txt": "2".repeat(100_000),
    "skills/weekly/SKILL.md": "---\nname: 周报\ndescription: 写周报\n---\n",
  });
  await page.call("planning:create-todo", { title: "写周报" });
  await page.call("agent:create-global-preset", { name: "审查" });
  await page.call("agent:write-global-memory-file", "people.md", "老板姓王");
}

async function exportTo(outputPath: string): Promise<void> {
  desktop.dialogs.answerNext("saveFile", outputPath);
  await page.call("migration:saveFileDialog", "personal");
  // The fault begins after the dialog, so the changes that are counted start with the export.
  beginFault();
  await page.call("migration:exportV2", {
    mode: "personal",
    components: ["sessions", "skills", "mcp", "channels", "chattools"],
    outputPath,
    drafts: { chat: {}, agent: { nobody: "还没有想好" } },
  });
}

async function importFrom(path: string): Promise<void> {
  desktop.dialogs.answerNext("openFiles", [path]);
  await page.call("migration:openFileDialog");
  // A death may already fall into the unpacking, so its count starts before the parse. A full disk
  // waits until the parse is over.
  if (!fault.startsWith("full")) beginFault();
  const { tempDir, manifest } = await page.call("migration:parseImportFile", path);
  // A disk that is full before is told before.
  if (fault.startsWith("full")) beginFault();
  await page.call("migration:confirmImport", { tempDir, manifest, pathMappings: {} });
}

/** Without what is different at each start, and on each computer. */
async function state() {
  // Sorted by name and title, because the order of the lists must not decide whether two lives are
  // equal.
  const workspaces = (await page.call("agent:list-workspaces")).toSorted((a, b) => a.name.localeCompare(b.name));
  const sessions = (await page.call("agent:list-sessions")).toSorted((a, b) => a.title.localeCompare(b.title));
  const logs = sessions.map(async ({ id, title }) => {
    const { messages } = await page.call("agent:get-sdk-messages", id, { tail: 9 });
    return [title, JSON.stringify(messages.map(promptTextOf))];
  });
  // Gives pairs of file name and text length, and an empty list for a folder that does not exist.
  // Paths with .riziro are left out, since the session logs that lie there are named after ids.
  // Nothing is merged, so a file that was imported twice appears twice.
  const textsIn = (folder: string) =>
    existsSync(folder)
      ? readdirSync(folder, { recursive: true, withFileTypes: true })
          .filter((entry) => entry.isFile() && !entry.parentPath.includes(".riziro"))
          .map(({ name, parentPath }) => [name, readFileSync(join(parentPath, name), "utf8").length])
          .sort()
      : [];
  // Everything here is a list or a plain value that survives JSON. A project's rootPath becomes
  // true or false, because the path itself contains the home folder and differs between computers.
  return {
    workspaces: workspaces.map(({ name, slug, rootPath }) => [name, slug, Boolean(rootPath)]),
    logs: await Promise.all(logs),
    files: textsIn(join(layout.agentWorkspacesDir, "default", "workspace-files")),
    projects: workspaces.flatMap(({ rootPath }) => (rootPath ? [textsIn(rootPath)] : [])),
    skills: (await page.call("agent:get-capabilities", "default")).skills.flatMap(({ slug }) =>
      slug === "weekly" ? [slug] : [],
    ),
    todos: (await page.call("planning:list-todos")).map(({ title }) => title),
    presets: (await page.call("agent:list-global-presets")).map(({ name }) => name).sort(),
    memory: await page.call("agent:read-global-memory-file", "people.md").catch(() => null),
    drafts: await page.call("migration:get-drafts"),
  };
}

// With "look" none of the three branches runs, and the life only starts, waits and prints its
// state.
if (what === "fill") await fill();
/**
 * An export or import that is refused becomes a message, and the life goes on to its state. On
 * success the problem is undefined, which JSON.stringify leaves out, so a life without trouble has
 * no such key when the parent compares it.
 */
const problem = await (what === "export" ? exportTo(file) : what === "import" ? importFrom(file) : undefined)?.then(
  () => undefined,
  (error: Error) => error.message,
);
// Room is made before the wait below, since an import that is still under way needs the disk to
// finish.
if (fault.startsWith("full")) rmSync(join(root, "../../ballast"));
// What was cut off goes on by itself.
while (existsSync(layout.importsDir) && readdirSync(layout.importsDir).length > 0) await wait(20);
// An ordered death stays in force through the wait and the reading of the state. Printing comes
// last, so empty output tells the parent that the life was killed.
say({ problem, ...(await state()) });
// Nothing here ends the host, so the process is ended by hand.
process.exit(0);
