/*
 * Runs the preset calls against a started host and checks which presets a workspace lists, which
 * one is its default, and under which policy a session then runs. The tests put preset and config
 * files straight into the workspace's folders, then ask through `page.call` or `policyOf`, so what
 * is checked is how the host reads files it did not write. Where a test also writes, it reads the
 * files back to see what was kept. The helpers at the top hold no state between tests, and each
 * test has to call `start` first.
 */
import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync, rmSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { endMoment } from "@riziro/storage/files";
import { expect, test } from "vitest";
import { fileAt, startTestSessions } from "./test-sessions";

/**
 * Awaits the default workspace before handing anything back, since the paths from `at` lie in that
 * workspace's folder. `policyOf` fetches the session anew on each call, so a test sees the effect
 * of an update made just before.
 */
async function start() {
  const host = await startTestSessions();
  await host.defaultWorkspace();
  const at = (...names: string[]) => join(host.layout.agentWorkspacesDir, "default", ...names);
  const policyOf = (id: string) => host.presets.policyOf(host.sessions.getSession(id)!);
  return { ...host, at, policyOf, configPath: at("presets", "_config.json") };
}
/**
 * The only preset here with a mode of its own that is shared by the tests: "plan" in a result
 * shows that this preset, or one built on it, was applied.
 */
const careful = { id: "careful", name: "谨慎", permissionMode: "plan", version: "1" };
const builtIn = ["standard", "code", "minimal"];
const jsonAt = (path: string): unknown => JSON.parse(readFileSync(path, "utf8"));

test("a workspace lists built-in, global and its own presets, and passes over what it cannot use", async () => {
  const { page, layout, at, configPath } = await start();
  const presets = ["everywhere", "elsewhere"].map((id) => ({ id, name: id }));
  // "elsewhere" is scoped to another workspace. It is therefore missing from the plain list below
  // and turns up, as not enabled, only when all presets are asked for.
  fileAt(layout.agentPresetsPath, { presets, workspaceScopes: { elsewhere: ["other"] } });
  // `a` and `b` carry the same id, which must give one entry. `code` claims a built-in id, `torn`
  // is no JSON and `up` has an id that climbs out of the folder, so none of these adds an entry.
  // `off` is well formed and stays listed, but switched off by the config.
  const files = {
    a: careful,
    b: careful,
    code: { id: "code", name: "假" },
    torn: "{",
    off: { id: "off", name: "关" },
    up: { id: "../up", name: "上" },
  };
  for (const [name, content] of Object.entries(files)) fileAt(at("presets", `${name}.json`), content);
  // The host would stand still in front of a pipe, and a run through such depths ends in the middle.
  if (process.platform !== "win32") execFileSync("mkfifo", [at("presets", "pipe.json")]);
  fileAt(at("presets", "deep.json"), `{"id":"deep","name":"深","x":${"[".repeat(50_000)}${"]".repeat(50_000)}}`);
  fileAt(configPath, { disabledGlobalPresetIds: ["minimal"], disabledWorkspacePresetIds: ["off"] });
  // A leading minus marks a preset that is not enabled, so one array comparison checks both order
  // and state.
  const list = async (slug: string, all?: boolean) =>
    (await page.call("agent:list-presets", slug, all)).map(({ id, enabledInWorkspace }) =>
      enabledInWorkspace ? id : `-${id}`,
    );
  expect(await list("default")).toEqual(["standard", "code", "-minimal", "everywhere", "careful", "-off"]);
  expect(await list("default", true)).toContain("-elsewhere");
  // A slug written as a path must not lead to the presets of a workspace.
  expect(await list("../agent-workspaces/default")).not.toContain("careful");
});

// A reference that can be resolved wins over `defaultPresetId`: "careful" is taken although the id
// says "code". If the reference names a preset that is gone, the id counts again. With neither,
// the first enabled preset in list order is taken, so switching off "standard" gives "code", and
// switching off all three built-in ones gives "careful".
test.each<[config: object, expected: string]>([
  [{}, "standard"],
  [{ disabledGlobalPresetIds: ["standard"] }, "code"],
  [{ disabledGlobalPresetIds: builtIn }, "careful"],
  [{ disabledGlobalPresetIds: builtIn, disabledWorkspacePresetIds: ["careful"] }, ""],
  [{ defaultPresetId: "code", defaultPresetReference: { presetId: "careful", presetScope: "workspace" } }, "careful"],
  [{ defaultPresetId: "code", defaultPresetReference: { presetId: "gone", presetScope: "user-global" } }, "code"],
  [{ defaultPresetId: "code", defaultPresetExplicitlyCleared: true }, ""],
])("the default of %j is '%s'", async (config, expected) => {
  const { page, at, configPath } = await start();
  fileAt(at("presets", "careful.json"), careful);
  fileAt(configPath, config);
  expect(await page.call("agent:get-default-preset", "default")).toBe(expected);
});

test("a workspace can have no default preset, and have one again", async () => {
  const { page } = await start();
  for (const id of ["", "code"]) {
    await page.call("agent:set-default-preset", "default", id);
    expect(await page.call("agent:get-default-preset", "default")).toBe(id);
  }
  await expect(page.call("agent:set-default-preset", "default", "gone")).rejects.toThrow("预设不存在");
});

test("a session runs under its preset: with its mode, until the person chooses one", async () => {
  const { page, sessions, at, configPath, newSession, policyOf } = await start();
  fileAt(at("presets", "careful.json"), careful);
  await page.call("agent:set-default-preset-reference", "default", { presetId: "careful", presetScope: "workspace" });
  const { id } = await newSession();
  expect(policyOf(id)).toMatchObject({ permissionMode: "plan", preset: { id: "careful" } });
  sessions.updateSession(id, { permissionMode: "auto", permissionModeSource: "user" });
  // The file changes after the session was made, and the policy reports version 1.1 at once. The
  // mode stays "auto" although the file still says "plan", because its source is the user.
  fileAt(at("presets", "careful.json"), { ...careful, version: "1.1" });
  expect(policyOf(id)).toMatchObject({ permissionMode: "auto", presetReference: { presetVersion: "1.1" } });

  // The revision is the one the caller believes the session to have. It stands at 1 here, so 0 is
  // refused as outdated, while 1 is accepted and gives 2.
  const rebind = (revision: number) =>
    page.call("agent:rebind-session-preset-reference", id, { presetId: "code", presetScope: "builtin-meta" }, revision);
  await expect(rebind(0)).rejects.toThrow("会话已在别处更新");
  expect(await rebind(1)).toMatchObject({ presetId: "code", revision: 2 });

  // The session is still bound to "code", which is now switched off, so its policy falls back to
  // "careful", the one preset left enabled. Revision 2 is current, so the refusal below is about
  // the preset alone.
  fileAt(configPath, { disabledGlobalPresetIds: builtIn });
  expect(policyOf(id).preset.id).toBe("careful");
  await expect(rebind(2)).rejects.toThrow("预设不存在或已在当前工作区禁用: code");
  rmSync(at("presets", "careful.json"));
  endMoment();
  // With no preset left, a session cannot get a policy, yet a new session can still be created,
  // bound to none.
  expect(() => policyOf(id)).toThrow("AGENT_PRESET_REQUIRED");
  expect(await newSession()).toMatchObject({ presetId: null });
});

// Columns: mode before, its source, the new preset, mode after, its source. A mode that came from
// a preset gives way to that of the new one. A mode set by user or agent stays, unless the new
// preset is stricter: the user's "auto" becomes "plan" under "careful", while "plan" is not
// loosened by "code".
test.each([
  ["auto", "user", "code", "auto", "user"],
  ["plan", "user", "careful", "plan", "user"],
  ["plan", "agent", "code", "plan", "agent"],
  ["auto", "user", "careful", "plan", "preset"],
  ["plan", "preset", "code", "bypassPermissions", "preset"],
  ["auto", "preset", "code", "bypassPermissions", "preset"],
  ["bypassPermissions", "preset", "code", "bypassPermissions", "preset"],
] as const)("%s from the %s, then the preset %s: %s from the %s", async (old, oldSource, presetId, mode, source) => {
  const { page, sessions, at, newSession, policyOf } = await start();
  fileAt(at("presets", "careful.json"), careful);
  const { id } = await newSession();
  sessions.updateSession(id, { permissionMode: old, permissionModeSource: oldSource });
  const presetScope = presetId === "code" ? "builtin-meta" : "workspace";
  const rebound = await page.call("agent:rebind-session-preset-reference", id, { presetId, presetScope });
  expect(rebound).toMatchObject({ presetId, permissionMode: mode, permissionModeSource: source });
  expect(policyOf(id).permissionMode).toBe(mode);
});

test("a preset that came from somebody else finds its base in this workspace", async () => {
  const { at, page, newSession, policyOf } = await start();
  fileAt(at("presets", "careful.json"), careful);
  // The slug names a workspace that this test never creates. The base is looked up in the
  // workspace that holds the file, which shows in the inherited "plan" and in the rewritten slug.
  const basePresetReference = { presetId: "careful", presetScope: "workspace", workspaceSlug: "theirs" };
  fileAt(at("presets", "derived.json"), { id: "derived", name: "派生", basePresetReference });
  await page.call("agent:set-default-preset-reference", "default", { presetId: "derived", presetScope: "workspace" });
  expect(policyOf((await newSession()).id)).toMatchObject({
    permissionMode: "plan",
    preset: { basePresetReference: { workspaceSlug: "default" } },
  });
});

test("what a hand has misspelt in a preset never loosens it, and its sessions run", async () => {
  const { at, page, newSession, policyOf } = await start();
  // A bare string counts as a list of one, and "no" as false, so each limit still applies.
  // Dropping the misspelt values instead would leave the session with fewer limits than were
  // written down.
  const limits = { disabledTools: "Bash", skillSlugs: "weekly", allowSubagents: "no", promptSections: "先看改动" };
  const wrong = { version: 2, effort: "most", channelId: 5, modelId: [] };
  fileAt(at("presets", "hand.json"), { id: "hand", name: "手写", ...limits, ...wrong });
  await page.call("agent:set-default-preset-reference", "default", { presetId: "hand", presetScope: "workspace" });
  const { id } = await newSession();
  expect(policyOf(id)).toMatchObject({
    disabledTools: ["Bash"],
    allowedSkillSlugs: ["weekly"],
    allowSubagents: false,
    preset: { promptSections: ["先看改动"] },
  });
  expect(policyOf(id)).not.toHaveProperty("effort");

  expect(await page.call("agent:list-damaged-presets", "default")).toEqual([]);
  // Valid JSON, but an array instead of an object, so the whole file counts as damaged.
  // `hand.json` does not, as only single fields of it are wrong.
  fileAt(at("presets", "broken.json"), ["名字"]);
  expect(await page.call("agent:list-damaged-presets", "default")).toEqual(["broken.json"]);
});

test("the first write takes over the one file of earlier versions and loses nothing of it", async () => {
  const { page, at, configPath } = await start();
  fileAt(at("agent-presets.json"), {
    presets: [{ ...careful, own: 1 }],
    disabledGlobalPresetIds: ["minimal"],
    more: 2,
  });
  await page.call("agent:set-default-preset-reference", "default", { presetId: "careful", presetScope: "workspace" });
  expect(readdirSync(at("presets")).sort()).toEqual(["_config.json", "careful.json"]);
  // Fields the program does not know, `own` here and `more` in the config, survive the move into
  // separate files.
  expect(jsonAt(at("presets", "careful.json"))).toEqual({ schema: "riziro.preset/1", ...careful, own: 1 });
  expect(jsonAt(configPath)).toMatchObject({
    defaultPresetId: "careful",
    disabledGlobalPresetIds: ["minimal"],
    more: 2,
    legacySource: { file: "agent-presets.json" },
  });
  expect(await page.call("agent:get-default-preset", "default")).toBe("careful");
});

test.each([
  ["presets/_config.json", "{ torn", "_config.json 无法解析"],
  ["presets/_config.json", "[]", "不是 JSON 对象"],
  ["presets/_config.json", '{"schema":"riziro.presets/2"}', "未知 schema: riziro.presets/2"],
  ["agent-presets.json", "{ torn", "agent-presets.json 无法解析"],
  ["presets/.lock", `{"pid":7,"createdAt":"2999-01-01","operation":"deletePreset"}`, "pid 7 正在执行 deletePreset"],
])("%s with %s refuses a write and stays", async (name, content, refusal) => {
  const { page, at } = await start();
  const path = fileAt(at(name), content);
  await expect(
    page.call("agent:set-default-preset-reference", "default", { presetId: "code", presetScope: "builtin-meta" }),
  ).rejects.toThrow(refusal);
  expect([readFileSync(path, "utf8"), await page.call("agent:get-default-preset", "default")]).toEqual([
    content,
    "standard",
  ]);
});

test("a damaged file of global presets is not written over, and its sessions do not run under another preset", async () => {
  const { page, layout, at, newSession, policyOf } = await start();
  fileAt(layout.agentPresetsPath, { presets: [careful], workspaceScopes: { careful: ["other"] } });
  // Both times of this lock lie just after 1970, and the writes below go through in spite of it.
  // The lock in the test before, dated 2999, stops a write.
  utimesSync(fileAt(at("presets", ".lock"), { pid: 7, createdAt: 1 }), 1, 1);
  const choose = (presetId: string, presetScope: "user-global" | "builtin-meta") =>
    page.call("agent:set-default-preset-reference", "default", { presetId, presetScope });
  await choose("careful", "user-global");
  // Making a global preset the default also adds this workspace to its scope, and "other" keeps
  // its place there.
  expect(jsonAt(layout.agentPresetsPath)).toEqual({
    presets: [careful],
    workspaceScopes: { careful: ["other", "default"] },
  });
  const { id } = await newSession();

  // `rmSync` without `force` throws on a missing path, so this also shows that the write above
  // left a `.bak` beside the file.
  for (const ending of ["", ".bak"]) rmSync(layout.agentPresetsPath + ending);
  fileAt(layout.agentPresetsPath, "{ torn");
  // An unreadable file is not treated like a missing preset: the session gets an error, not the
  // fallback to another preset. Built-in presets do not depend on this file, so choosing one still
  // works below.
  expect(() => policyOf(id)).toThrow("全局预设文件无法读取");
  await expect(page.call("agent:list-global-presets")).rejects.toThrow("全局预设文件无法读取");
  await choose("code", "builtin-meta");
  expect(policyOf((await newSession()).id).preset.id).toBe("code");
  expect(readFileSync(layout.agentPresetsPath, "utf8")).toBe("{ torn");
});
