/**
 * Whoever comes from an earlier version finds everything. Each form of data that one of them has written, and that is read
 * in another way or from another place today, lies in this home.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { needs } from "../../../tools/testing/needs";
import { knowsLinks } from "../../../tools/testing/wine";
import { startAgentHost, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

// Called while the file loads, ahead of the test below, since the host that the test starts needs
// its home.
provideHome();

/**
 * A fixed moment in the past. The test expects the automation's updatedAt to equal it still, so
 * taking over the old data must not stamp the record anew.
 */
const LONG_AGO = 1_700_000_000_000;
/**
 * Repeats one hexadecimal digit into the shape of a UUID: "a" gives
 * aaaaaaaa-0000-4000-8000-aaaaaaaaaaaa. The ids stay the same from run to run and are easy to tell
 * apart.
 */
const id = (digit: string) => `${digit.repeat(8)}-0000-4000-8000-${digit.repeat(12)}`;
const [SESSION, OLDEST, TASK, PLUGIN] = [id("a"), id("b"), id("c"), "com.example.notes"];

/**
 * One stored message. The uuid matters: takeBack later names "q2" and "later" as the turns to go
 * back before.
 */
const said = (type: string, text: string, uuid: string) => ({
  type,
  uuid,
  message: { content: [{ type: "text", text }] },
  parent_tool_use_id: null,
});
/** The messages that ended the turns had no names, and equalled each other. */
const end = { type: "result", subtype: "success", is_error: false };
/**
 * Six messages in the order q1, a1, end, q2, a2, end. Going back before q2 therefore leaves three
 * of them, which is the number the test asks for.
 */
const turns = ["1", "2"].flatMap((turn) => [
  said("user", `问${turn}`, `q${turn}`),
  said("assistant", `答${turn}`, `a${turn}`),
  end,
]);
/**
 * One JSON object to a line, with a line break after the last one too, so that more lines can be
 * appended to the file.
 */
const lines = (...messages: object[]) => messages.map((message) => `${JSON.stringify(message)}\n`).join("");
/**
 * Spread into both sessions and into the automation. This is why lookAround may compare the preset
 * of the task with that of the session: both were written as "standard".
 */
const record = { createdAt: LONG_AGO, updatedAt: LONG_AGO, workspaceId: "w", agentRuntime: "pi", presetId: "standard" };
const plan = { sessionId: SESSION, mode: "conversation", target: { kind: "session-start" } };

/**
 * The keys are paths relative to the home, with forward slashes. A string is written as it stands
 * and an object as JSON, so the .jsonl files have to pass through lines() first.
 */
const home: Record<string, string | object> = {
  "agent-workspaces.json": { workspaces: [{ id: "w", name: "默认工作区", slug: "default", createdAt: LONG_AGO }] },
  "agent-sessions.json": {
    sessions: [
      { id: SESSION, title: "旧会话", ...record },
      { id: OLDEST, title: "最早的会话", ...record },
    ],
  },
  [`agent-sessions/${SESSION}.jsonl`]: lines(...turns),
  [`agent-sessions/${OLDEST}.jsonl`]: lines({ role: "user", content: "最早" }, said("user", "后来", "later")),
  // A session worked directly in the folder of its workspace, and a version in between has made it a second one.
  [`agent-workspaces/default/${SESSION}/报告.md`]: "旧的",
  [`agent-workspaces/default/sessions/${SESSION}/报告.md`]: "新的",
  "agent-workspaces/default/.claude/memory/客户.md": "最大的客户是海蓝公司",
  "agent-workspaces/default/agent-presets.json": {
    presets: [
      { id: "standard", name: "标准", updatedAt: LONG_AGO, promptSections: ["我改过的"] },
      { id: "code", name: "代码", updatedAt: 0, promptSections: ["那一版的说明"], enabledInWorkspace: false },
    ],
  },
  [`agent-rewind/${SESSION}/manifests/rewind-1.json`]: {
    recoveryId: "rewind-1",
    sessionId: SESSION,
    status: "committed",
    createdAt: Date.now(),
    refs: [],
    metadata: { plan, callerKey: "window" },
  },
  "automations.json": {
    version: 3,
    automations: [{ id: TASK, name: "周报", prompt: "写", scheduleType: "weekly", channelId: "c", ...record }],
  },
  "remote-identity.json": {
    deviceId: id("d"),
    bindings: [{ id: "phone", name: "手机", createdAt: LONG_AGO, credentialDigest: "0" }],
  },
  [`plugins/${PLUGIN}/plugin.json`]: {
    schemaVersion: 1,
    id: PLUGIN,
    name: "笔记",
    version: "1.0.0",
    permissions: ["context.read"],
    contributes: { pages: [{ id: "main", title: "主页", entry: "index.html" }] },
  },
  [`plugins/${PLUGIN}/index.html`]: "<!doctype html>",
  "plugins.json": { schemaVersion: 1, plugins: { [PLUGIN]: { enabled: true, installedAt: 1, updatedAt: 1 } } },
  "plugin-permissions.json": { [PLUGIN]: { permissions: ["context.read"], origins: [], revoked: false } },
};

/**
 * Handed to startAgentHost as an option, to fill the home with the old files. Folders are made as
 * needed, so the order of the entries does not matter.
 */
function moveIn(root: string): void {
  for (const [name, content] of Object.entries(home)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), typeof content === "string" ? content : JSON.stringify(content));
  }
}

/** What a person finds, and what an agent does. */
async function lookAround({ page, layout }: AgentHost) {
  // The calls go through the page, as those of a window do, so the checks see what the program
  // answers and not merely what lies on the disk.
  const presets = await page.call("agent:list-presets", "default", true);
  const session = await page.call("agent:get-session-meta", SESSION);
  const [task] = await page.call("automation:list");
  const [plugin] = await page.call("plugin:list");
  // Everything is gathered into one plain value, so that the same expectation can be polled for
  // first and compared again after the restart. The file filter keeps names that begin with an
  // ASCII word character or contain 报; names with a leading dot drop out. Chinese characters do
  // not match \w, hence the second half. A preset without the enabledInWorkspace field counts as
  // enabled.
  return {
    files: readdirSync((await page.call("agent:get-session-path", "w", SESSION))!).filter((name) =>
      /^\w|报/.test(name),
    ),
    atFormerPlace: readdirSync(join(layout.agentWorkspacesDir, "default", SESSION)).length > 0,
    notes: (await page.call("agent:search-memory-archive", "default", "海蓝")).length,
    presets: presets.map(({ name, scope, enabledInWorkspace }) => `${name} ${scope} ${enabledInWorkspace !== false}`),
    ofSession: presets.find((preset) => preset.id === session!.presetId)?.promptSections,
    task: [task!.updatedAt, task!.presetId === session!.presetId],
    plugin: [plugin!.grantedPermissions, plugin!.asks],
    rewinds: (await page.call("agent:rewind-recoveries", SESSION)).map(({ undoable }) => undoable),
    phones: await page.call("remote:bindings"),
  };
}

/**
 * Goes back in two steps: prepare answers with a plan, and execute has to name that plan with the
 * revision it was made for. The result counts the messages left. A tail of 9 is more than either
 * session holds, so it does not cut the count.
 */
async function takeBack({ page }: AgentHost, sessionId: string, turnId: string): Promise<number> {
  const target = { kind: "before-turn" as const, turnId };
  const { plan } = await page.call("agent:rewind-prepare", { sessionId, target, mode: "conversation" });
  await page.call("agent:rewind-execute", { sessionId, planId: plan.planId, expectedRevision: plan.revision });
  return (await page.call("agent:get-sdk-messages", sessionId, { tail: 9 })).messages.length;
}

test("a home of earlier versions is complete, also when the program was killed in the first minute", async ({
  skip,
}) => {
  skip(Boolean(process.env.ON_CORE), "a Core reads what this version has written");
  needs(knowsLinks, "link between folders");
  const host = await startAgentHost("pi", { moveIn });
  onTestFinished(() => host.end());
  // Both reports must survive although they had the same name, so one of them carries "-1". The
  // changed section of the standard preset is kept, whereas the code preset is expected as a
  // built-in one that is still switched off. Other presets may stand beside these two.
  const found = {
    files: ["报告-1.md", "报告.md"],
    atFormerPlace: true,
    notes: 1,
    presets: expect.arrayContaining(["标准 workspace true", "代码 builtin-meta false"]) as string[],
    ofSession: ["我改过的"],
    task: [LONG_AGO, true],
    plugin: [["context.read"], undefined],
    rewinds: [false],
    phones: [],
  };
  // Polled because the old data need not be in place as soon as the host has started. An error
  // inside lookAround, such as a folder that does not exist yet, also leads to another try until
  // the time is up.
  await expect.poll(() => lookAround(host), { timeout: 20_000 }).toEqual(found);
  // After the kill there is no polling: the first look must already find everything, and nothing
  // twice, such as a third report.
  await host.restart({ isKilled: true });
  expect(await lookAround(host)).toEqual(found);

  expect(await takeBack(host, SESSION, "q2")).toBe(3);
  // The first line of this session has the older form with role and content, and no uuid. Going
  // back before "later" must leave that one message.
  expect(await takeBack(host, OLDEST, "later")).toBe(1);
  // The rewind just made comes first and can be undone. The one from the earlier version stays
  // listed behind it and still cannot. The rewind of the other session does not appear here.
  expect((await lookAround(host)).rewinds).toEqual([true, false]);
});
