import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { PresetReference, PresetUpdate } from "@riziro/shared/messages";
import { presetReferenceTo } from "@riziro/shared/presets";
import { expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../../../tools/testing/remove-folder";
import { fileAt, startTestSessions } from "./test-sessions";

/** The end of the path that the disk takes no more writes for. */
const disk = vi.hoisted(() => ({ refuses: "" }));
vi.mock("@riziro/storage/files", async (original) => {
  const files = await original<typeof import("@riziro/storage/files")>();
  return {
    ...files,
    atomicWriteFileSync(...write: Parameters<typeof files.atomicWriteFileSync>) {
      if (disk.refuses && write[0].endsWith(disk.refuses)) throw new Error("磁盘已满");
      files.atomicWriteFileSync(...write);
    },
  };
});

async function start(root?: string) {
  const host = await startTestSessions(root);
  const workspace = await host.defaultWorkspace();
  const { page, layout } = host;
  const folder = join(layout.agentWorkspacesDir, "default", "presets");
  const list = () => page.call("agent:list-presets", "default", true);
  return {
    ...host,
    workspace,
    folder,
    defaultId: () => page.call("agent:get-default-preset", "default"),
    presetOf: async (id: string) => (await list()).find((preset) => preset.id === id),
    create: (input: object) => page.call("agent:create-preset", "default", { name: "审查", ...input }),
    report: (reference: PresetReference) => page.call("agent:get-preset-reference-report", reference),
    refusal: (work: Promise<unknown>) =>
      work.then(
        () => "",
        (error: Error) => error.message,
      ),
  };
}
const own = (presetId: string): PresetReference => ({ presetId, presetScope: "workspace", workspaceSlug: "default" });
const builtin = (presetId: string): PresetReference => ({ presetId, presetScope: "builtin-meta" });
const global = (presetId: string): PresetReference => ({ presetId, presetScope: "user-global" });

test("a preset keeps what is set, loses what is cleared, and takes its base's part when it leaves it", async () => {
  const { page, create, presetOf, folder } = await start();
  const { id } = await create({ skillSlugs: [], promptSections: [], disabledTools: ["Bash"], basePresetId: "code" });
  expect(await presetOf(id)).toMatchObject({ version: "1.0.0", skillSlugs: [], disabledTools: ["Bash"] });
  expect(await presetOf(id)).not.toHaveProperty("promptSections");

  const update = (updates: PresetUpdate) => page.call("agent:update-preset", "default", id, updates);
  await update({ name: " 细查 ", skillSlugs: null, basePresetId: null, scope: "user-global" } as PresetUpdate);
  const stored = JSON.parse(readFileSync(join(folder, `${id}.json`), "utf8")) as object;
  expect(stored).toMatchObject({ schema: "riziro.preset/1", name: "细查", effort: "high" });
  expect(stored).toMatchObject({ disabledTools: ["generate_image", "create_skin", "Bash"] });
  for (const field of ["skillSlugs", "basePresetId", "scope"]) expect(stored).not.toHaveProperty(field);

  const derived = await create({ name: "派生", basePresetReference: own(id) });
  expect(derived).toMatchObject({ basePresetReference: own(id) });
  await expect(update({ basePresetReference: own(derived.id) })).rejects.toThrow("检测到预设继承循环");
});

test("a preset whose base is broken can be repaired, and a base stays while others are built on it", async () => {
  const { page, folder, create, presetOf, newSession, sessions, refusal } = await start();
  fileAt(join(folder, "torn.json"), { id: "torn", name: "旧", basePresetId: "gone" });
  const update = (id: string, updates: PresetUpdate) => page.call("agent:update-preset", "default", id, updates);
  expect(await refusal(page.call("agent:set-default-preset-reference", "default", own("torn")))).toBe(
    "非法派生基座: gone",
  );
  expect(await update("torn", { name: "改名" })).toMatchObject({ migrationStatus: "invalid-base" });
  expect(await update("torn", { basePresetId: null })).not.toHaveProperty("migrationStatus");
  expect(await presetOf("torn")).toMatchObject({ name: "改名" });
  const session = await newSession();
  await page.call("agent:rebind-session-preset-reference", session.id, own("torn"));

  const { id } = await create({ permissionMode: "plan" });
  const derived = await create({ name: "派生", basePresetReference: own(id) });
  const remove = () => page.call("agent:delete-preset", "default", id);
  expect(await refusal(remove())).toBe("「派生」继承自这个预设，请先让它们改为继承别的预设");
  await page.call("agent:rebind-session-preset-reference", session.id, own(derived.id));
  await update(id, { permissionMode: "auto" });
  expect(sessions.getSession(session.id)).toMatchObject({ permissionMode: "auto", permissionModeSource: "preset" });
  await update(derived.id, { basePresetId: null });
  await remove();
  expect(await presetOf(derived.id)).toMatchObject({ permissionMode: "auto" });
});

test("a preset of a newer version is not said to be deleted while its file stays", async () => {
  const { page, folder, presetOf, refusal } = await start();
  fileAt(join(folder, "newer.json"), { schema: "riziro.preset/2", id: "newer", name: "新" });
  expect(await refusal(page.call("agent:delete-preset", "default", "newer"))).toContain("已按只读处理");
  expect(await presetOf("newer")).toBeDefined();
});

test.each([
  [{ name: " " }, "预设名称不能为空"],
  [{ disabledTools: ["Bash", "x", "y"] }, "预设的 disabledTools 含非法单工具短名: x, y"],
  [{ channelId: "c" }, "绑定 channelId 时必须同时提供 modelId"],
  [{ basePresetId: "gone" }, "必须是内置预设 ID（standard / code / minimal）"],
])("%j is refused: %s", async (input, refusal) => {
  const { create, folder } = await start();
  await expect(create(input)).rejects.toThrow(refusal);
  expect(readdirSync(folder)).toEqual([]);
});

test("a write that fails half-way leaves every file as it was", async () => {
  const { page, folder, create } = await start();
  const path = fileAt(join(folder, "mine.json"), { id: "mine", name: "我的" });
  const before = readFileSync(path, "utf8");
  disk.refuses = "_config.json";
  try {
    await expect(page.call("agent:update-preset", "default", "mine", { name: "新" })).rejects.toThrow("磁盘已满");
    await expect(create({})).rejects.toThrow("工作区预设写入失败");
  } finally {
    disk.refuses = "";
  }
  expect([readdirSync(folder), readFileSync(path, "utf8")]).toEqual([["mine.json"], before]);
});

test("what a person makes in a project needs no approval, and what came with it goes on waiting", async () => {
  const { page } = await start();
  const project = mkdtempSync(join(tmpdir(), "riziro-presets-"));
  onTestFinished(() => removeFolder(project));
  const own = fileAt(join(project, ".riziro/presets/own.json"), { id: "own", name: "自带" });
  fileAt(join(project, ".riziro/presets/_config.json"), { disabledGlobalPresetIds: ["code"] });
  const { workspace } = await page.call("agent:open-project-workspace", { rootPath: project });
  const { slug } = workspace;
  const made = await page.call("agent:create-preset", slug, { name: "我的" });
  await page.call("agent:disable-global-preset-in-workspace", slug, builtin("minimal"));
  const listed = await page.call("agent:list-presets", slug);
  expect(listed.map(({ id, enabledInWorkspace }) => [id, enabledInWorkspace])).toEqual([
    ["standard", true],
    ["code", true],
    ["minimal", false],
    [made.id, true],
  ]);
  expect(JSON.parse(readFileSync(own, "utf8"))).toEqual({ id: "own", name: "自带" });
});

test("a preset that sessions use is neither switched off nor deleted, until they have another", async () => {
  const { page, sessions, presetOf, newSession, create, report, refusal, defaultId } = await start();
  const { id } = await create({ permissionMode: "plan" });
  await page.call("agent:set-default-preset-reference", "default", own(id));
  const session = await newSession();
  sessions.updateSession(session.id, { archived: true });
  const draft = sessions.createSession({ workspaceId: session.workspaceId!, draft: true });
  expect(await report(own(id))).toMatchObject({
    blockers: [{ reason: "workspace-default" }, { reason: "session", objectIds: [session.id], status: "active" }],
    totalCount: 2,
    canDelete: false,
  });
  const refused = "预设仍被会话或自动任务引用，请先改绑";
  expect(await refusal(page.call("agent:set-workspace-preset-enabled", "default", id, false))).toBe(refused);
  expect(await refusal(page.call("agent:delete-preset", "default", id))).toBe(refused);

  await page.call("agent:rebind-session-preset-reference", session.id, builtin("code"));
  await page.call("agent:delete-preset", "default", id);
  expect([await presetOf(id), await defaultId()]).toEqual([undefined, "standard"]);
  expect(sessions.getSession(draft.id)).toMatchObject({ presetId: "standard" });
});

test("withdrawing a shared preset moves default and sessions to another one, or changes nothing", async () => {
  const { page, sessions, newSession, defaultId, refusal } = await start();
  const { id } = await page.call("agent:create-global-preset", { name: "通用" });
  await page.call("agent:set-default-preset-reference", "default", global(id));
  const [first, second] = [await newSession(), await newSession()];
  const archived = await page.call("agent:toggle-archive", first.id);
  const withdraw = (replacement?: PresetReference) =>
    page.call("agent:rebind-and-disable-global-preset-scope", "default", global(id), replacement);
  expect(await refusal(withdraw())).toBe("当前工作区仍有预设引用，必须选择替代预设");
  expect(await refusal(withdraw(global(id)))).toBe("替代预设不能与待解除作用域的预设相同");
  expect(await refusal(page.call("agent:delete-global-preset", global(id)))).toContain("请先解除或改绑");

  // The second session cannot be stored, so the first gets its preset back, and so does the workspace.
  const { updateSession } = sessions;
  sessions.updateSession = (changed, ...rest) => {
    if (changed === second.id) throw new Error("磁盘已满");
    return updateSession(changed, ...rest);
  };
  expect(await refusal(withdraw(builtin("code")))).toBe("磁盘已满");
  sessions.updateSession = updateSession;
  expect([await defaultId(), sessions.getSession(first.id)!.presetId]).toEqual([id, id]);
  expect(sessions.getSession(first.id)).toMatchObject({ archived: true });

  expect(await withdraw(builtin("code"))).toMatchObject({
    reboundDefaults: 1,
    reboundSessions: 2,
    scopeDisabled: true,
  });
  expect([await defaultId(), sessions.getSession(second.id)!.presetId]).toEqual(["code", "code"]);
  const { updatedAt } = archived;
  expect(sessions.getSession(first.id)).toMatchObject({ presetId: "code", archived: true, updatedAt });
  const inList = async () => (await page.call("agent:list-presets", "default")).some((preset) => preset.id === id);
  expect(await inList()).toBe(false);
  await page.call("agent:enable-global-preset-in-workspace", "default", global(id));
  expect(await inList()).toBe(true);
});

test("a new session begins with its preset's model, and one that is at work keeps its own", async () => {
  const { page, create, newSession, sessions } = await start();
  const channel = await page.call("channel:create", {
    name: "本机",
    provider: "anthropic-compatible",
    baseUrl: "http://127.0.0.1:9",
    apiKey: "k",
    enabled: true,
    models: [{ id: "deep", name: "deep", enabled: true }],
  });
  const { id: atWork } = await newSession();
  const { id } = await create({ channelId: channel.id, modelId: "deep" });
  await page.call("agent:set-default-preset-reference", "default", own(id));
  expect(await newSession()).toMatchObject({ channelId: channel.id, modelId: "deep" });
  // What goes on elsewhere with work that has begun stays with its provider.
  const { workspaceId } = sessions.getSession(atWork)!;
  const given = { channelId: "channel", modelId: "model", workspaceId: workspaceId! };
  expect(sessions.createSession(given)).toMatchObject({ presetId: id, ...given });
  await page.call("agent:rebind-session-preset-reference", atWork, own(id));
  expect(sessions.getSession(atWork)).toMatchObject({ presetId: id, channelId: "channel", modelId: "model" });
  await page.call("agent:update-preset", "default", id, { modelId: "gone" });
  expect(await newSession()).toMatchObject({ presetId: id, modelId: "model" });
});

test("a promotion that was cut off with the program is finished when it is tried again", async () => {
  const { page, sessions, newSession, create, folder } = await start();
  const preset = await create({ disabledTools: ["Bash"] });
  const session = await newSession();
  await page.call("agent:rebind-session-preset-reference", session.id, own(preset.id));
  const file = join(folder, `${preset.id}.json`);
  const content = readFileSync(file);
  const promote = () => page.call("agent:promote-workspace-preset-to-global", "default", preset.id, ["default"], false);
  const { id } = await promote();
  // So far it had come.
  writeFileSync(file, content);
  expect(await promote()).toMatchObject({ id });
  expect(await page.call("agent:list-global-presets")).toHaveLength(1);
  expect(sessions.getSession(session.id)!.presetReference).toMatchObject(global(id));
  expect(existsSync(file)).toBe(false);
});

test("a promoted preset goes on in the same sessions, and other workspaces can take a copy", async () => {
  const { page, sessions, newSession, create, presetOf, refusal } = await start();
  const preset = await create({ disabledTools: ["Bash"] });
  const session = await newSession();
  await page.call("agent:rebind-session-preset-reference", session.id, own(preset.id));
  const promoted = await page.call("agent:promote-workspace-preset-to-global", "default", preset.id, ["default"], true);
  expect(sessions.getSession(session.id)!.presetReference).toEqual(presetReferenceTo(promoted));
  expect(await presetOf(preset.id)).toMatchObject({ enabledInWorkspace: false });

  const other = await page.call("agent:create-workspace", "别处");
  expect(await page.call("agent:list-presets", other.slug)).toHaveLength(3);
  const [group] = await page.call("agent:get-other-workspace-presets", other.slug);
  expect(group).toMatchObject({ workspaceSlug: "default", presets: [{ id: preset.id, name: "审查" }] });
  const taken = await page.call("agent:import-preset-from-workspace", other.slug, "default", preset.id);
  expect(taken).toMatchObject({ name: "审查", disabledTools: ["Bash"], workspaceSlug: other.slug });
  expect(taken.id).not.toBe(preset.id);

  // Here it is in use, and would be deleted without another in its place.
  const used = await create({ name: "在用" });
  await page.call("agent:rebind-session-preset-reference", session.id, own(used.id));
  const promote = (target: string, keepsCopy: boolean) =>
    page.call("agent:promote-workspace-preset-to-global", "default", used.id, [target], keepsCopy);
  expect(await refusal(promote(other.slug, false))).toContain("「在用」仍被会话或自动任务使用");
  disk.refuses = "_config.json";
  expect(await refusal(promote("default", true)).finally(() => (disk.refuses = ""))).toContain("磁盘已满");
  expect(await page.call("agent:list-global-presets")).toHaveLength(1);
  expect(sessions.getSession(session.id)!.presetReference).toMatchObject(own(used.id));

  const draft = sessions.createSession({ workspaceId: session.workspaceId!, draft: true });
  const moved = await create({ name: "搬走" });
  await page.call("agent:rebind-session-preset-reference", draft.id, own(moved.id));
  const update = vi.spyOn(sessions, "updateSession").mockImplementationOnce(() => {
    throw new Error("磁盘已满");
  });
  const promotion = page.call("agent:promote-workspace-preset-to-global", "default", moved.id, [other.slug], false);
  expect(await refusal(promotion)).toContain("磁盘已满");
  update.mockRestore();
  const left = [...(await page.call("agent:list-global-presets")), await presetOf(moved.id)];
  expect(left.filter((one) => one?.name === "搬走")).toHaveLength(1);

  await page.call("agent:enable-global-preset-in-workspace", other.slug, global(promoted.id));
  const frozen = await page.call("agent:copy-preset-to-workspace", global(promoted.id), other.slug);
  expect(frozen).toMatchObject({ name: "审查 副本", sourcePresetId: promoted.id, sourcePresetScope: "user-global" });
});

test("a session keeps its preset when it moves, and each workspace gets one copy of that", async () => {
  const { page, sessions, presets, newSession, create, workspace } = await start();
  const project = mkdtempSync(join(tmpdir(), "riziro-presets-"));
  onTestFinished(() => removeFolder(project));
  const { workspace: opened } = await page.call("agent:open-project-workspace", { rootPath: project });
  const other = await page.call("agent:create-workspace", "别处");
  const base = await create({ name: "只读", disabledTools: ["generate_image"] });
  const limited = await create({ disabledTools: ["Bash"], basePresetReference: own(base.id) });
  const shared = await page.call("agent:create-global-preset", { name: "共用", disabledTools: ["create_skin"] });
  for (const { slug } of [opened, other]) {
    await page.call("agent:disable-global-preset-in-workspace", slug, global(shared.id));
  }
  const move = (sessionId: string, targetWorkspaceId: string) =>
    page.call("agent:move-session-to-workspace", { sessionId, targetWorkspaceId });
  for (const [reference, tools] of [
    [own(limited.id), ["Bash", "generate_image"]],
    [global(shared.id), ["create_skin"]],
  ] as const) {
    const ids = [(await newSession()).id, (await newSession()).id];
    for (const id of ids) await page.call("agent:rebind-session-preset-reference", id, reference);
    const policyOf = (id: string) => presets.policyOf(sessions.getSession(id)!);
    const before = policyOf(ids[0]!).preset.disabledTools;
    expect(before).toEqual(expect.arrayContaining([...tools]));
    for (const { id: target, slug } of [opened, other]) {
      for (const id of ids) await move(id, target);
      const [one, two] = ids.map((id) => policyOf(id));
      expect(one!.preset).toMatchObject({ workspaceSlug: slug, disabledTools: before });
      expect(two!.preset.id).toBe(one!.preset.id);
    }
  }
  const [back] = sessions.listSessions().filter(({ workspaceId }) => workspaceId === other.id);
  const { name } = presets.policyOf(back!).preset;
  await move(back!.id, workspace.id);
  expect((await page.call("agent:list-presets", "default", true)).filter((one) => one.name === name)).toHaveLength(1);
});

test("presets leave in a file and come back beside those of the same name", async () => {
  const { page, desktop, root, create, refusal } = await start();
  const { id } = await create({ effort: "high" });
  const path = join(root, "out.json");
  desktop.dialogs.answerNext("saveFile", path);
  expect(await page.call("agent:export-presets", "default", [id, "code"])).toBe(path);
  const load = (content?: object) => {
    if (content) writeFileSync(path, JSON.stringify(content));
    desktop.dialogs.answerNext("openFiles", [path]);
    return page.call("agent:import-presets", "default");
  };
  const loaded = await load();
  expect(loaded).toMatchObject({
    imported: [{ name: "代码（导入）" }, { name: "审查（导入）", effort: "high" }],
    renamedNames: ["代码", "审查"],
  });
  expect(await page.call("agent:import-presets", "default")).toBeNull();

  const file = { format: "riziro.agent-presets", version: 1 };
  const before = await page.call("agent:list-presets", "default");
  for (const [content, message] of [
    [[], "不是 Riziro 预设导出文件"],
    [{ ...file, version: 2 }, "导出文件版本不受支持: 2（当前支持 1）"],
    [{ ...file, presets: [] }, "导出文件不包含任何预设"],
    [{ ...file, presets: [{ name: "好" }, { name: "坏", effort: "?" }] }, "第 2 个预设的 effort 非法: ?（合法值: "],
    [{ ...file, presets: [{ name: "坏", channelId: "c" }] }, "第 1 个预设绑定 channelId 时必须同时提供 modelId"],
  ] as const) {
    expect(await refusal(load(content))).toContain(message);
  }
  expect(await page.call("agent:list-presets", "default")).toEqual(before);
});

test("what earlier versions kept under built-in ids gets ids of its own, and sessions follow", async () => {
  const { root, presets: firstPresets, sessions: firstSessions, layout, folder, newSession } = await start();
  rmSync(folder, { recursive: true });
  const [first, second] = [await newSession(), await newSession()];
  for (const [{ id }, presetId] of [
    [first, "standard"],
    [second, "minimal"],
  ] as const) {
    firstSessions.updateSession(id, { presetId, presetReference: undefined });
  }
  const legacy = {
    presets: [
      { id: "standard", name: "标准", description: "改过" },
      { id: "mine", name: "我的", basePresetId: "standard" },
      { id: "code", name: 7 },
    ],
  };
  const path = fileAt(join(layout.agentWorkspacesDir, "default", "agent-presets.json"), legacy);
  disk.refuses = join("default", "agent-presets.json");
  expect(firstPresets.ensurePresetSystemReady()).toMatchObject({ status: "failed", failures: ["default: 磁盘已满"] });
  disk.refuses = "";
  await firstSessions.flush(5000);

  const { presets, sessions, presetOf, defaultId, create } = await start(root);
  expect(sessions.getSession(first.id)).not.toHaveProperty("presetReference");
  const report = presets.ensurePresetSystemReady();
  expect(report).toMatchObject({ status: "completed", result: "migrated", completedWorkspaces: ["default"] });
  const { newId } = report.remappedIds[0]!;
  expect(await defaultId()).toBe(newId);
  expect(await presetOf("mine")).toMatchObject({ basePresetReference: builtin("standard") });
  expect(sessions.getSession(first.id)!.presetReference).toEqual(own(newId));
  expect(sessions.getSession(second.id)!.presetReference).toEqual(builtin("minimal"));
  expect(JSON.parse(readFileSync(`${path}.before-v3`, "utf8"))).toEqual(legacy);
  expect(presets.ensurePresetSystemReady()).toBe(report);
  expect(await create({})).toMatchObject({ name: "审查" });
  expect(await presetOf("mine")).toMatchObject({ name: "我的" });
});

test("a package of an earlier version brings its presets, beside those that are here in either form", async () => {
  const { root, presets, layout, folder, create } = await start();
  const own = join(layout.agentWorkspacesDir, "default");
  fileAt(join(own, "agent-presets.json"), { presets: [{ id: "here", name: "还在旧文件里" }] });
  rmSync(join(folder, "_config.json"), { force: true });
  const packed = join(root, "packed");
  const edited = { id: "standard", name: "标准", updatedAt: 5, description: "改过" };
  fileAt(join(packed, "config/agent-presets.json"), { presets: [edited, { id: "weekly", name: "周报" }] });
  await presets.renewPacked("default", packed);
  expect(existsSync(join(packed, "config/agent-presets.json"))).toBe(false);
  const standard = presets.presentIdOf("default", "standard");
  expect(standard).not.toBe("standard");
  const names = (place: string) =>
    readdirSync(place).filter((name) => name.endsWith(".json") && name !== "_config.json");
  expect(names(join(packed, "config/presets")).sort()).toEqual([`${standard}.json`, "weekly.json"].sort());
  // Nothing that comes beside them hides them any more.
  expect(names(folder)).toEqual(["here.json"]);
  expect(await create({})).toMatchObject({ name: "审查" });
});
