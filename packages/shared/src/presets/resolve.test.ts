/*
 * Checks how references are validated, looked up in a store and merged along their chain of bases,
 * and how a child session gets its preset. Small builders make presets and references, and
 * `storeOf` serves them from memory as the global and workspace views that the resolver reads. The
 * built-in presets are not put into that store, so cases that name "code" or "standard" rely on
 * the real contents and versions of those presets.
 */
import { expect, test } from "vitest";
import { resolveDelegationPresetReference } from "./delegation";
import type { AgentPreset, PresetReference } from "./preset";
import { validatePresetReference } from "./reference";
import { resolvePresetReference, type GlobalPresets, type PresetStoreView, type WorkspacePresets } from "./resolve";

const preset = (id: string, fields: Partial<AgentPreset> = {}): AgentPreset => ({
  id,
  name: id,
  description: "",
  version: "1.0.0",
  ...fields,
});
const builtin = (presetId: string): PresetReference => ({ presetId, presetScope: "builtin-meta" });
const global = (presetId: string): PresetReference => ({ presetId, presetScope: "user-global" });
/**
 * Without a slug the reference depends on the workspace it is resolved in, and is refused when
 * there is none.
 */
const local = (presetId: string, workspaceSlug?: string): PresetReference => ({
  presetId,
  presetScope: "workspace",
  ...(workspaceSlug && { workspaceSlug }),
});

function storeOf(
  globals: Partial<GlobalPresets> = {},
  workspaces: Record<string, Partial<WorkspacePresets>> = {},
): PresetStoreView {
  // A workspace that a test does not mention reads as empty, with nothing switched off.
  const none = { presets: [], disabledGlobalPresetIds: [], disabledWorkspacePresetIds: [] };
  return {
    readGlobal: () => ({ presets: [], workspaceScopes: {}, ...globals }),
    readWorkspace: (slug) => ({ ...none, ...workspaces[slug] }),
  };
}

test.each<[reference: unknown, code: string]>([
  [undefined, "PRESET_UNKNOWN_REFERENCE"],
  [{ ...global(" "), presetScope: "user-global" }, "PRESET_UNKNOWN_REFERENCE"],
  [{ ...global("a"), presetVersion: "" }, "PRESET_UNKNOWN_REFERENCE"],
  [{ ...global("a"), presetVersion: "1".repeat(513) }, "PRESET_UNKNOWN_REFERENCE"],
  [{ presetId: "a", presetScope: "team" }, "PRESET_UNKNOWN_REFERENCE"],
  [local("a"), "PRESET_WORKSPACE_REQUIRED"],
  [{ ...global("a"), workspaceSlug: "w" }, "PRESET_SCOPE_MISMATCH"],
])("the reference %j is refused with %s", (reference, code) => {
  // No workspace is passed here, so `local("a")` finds a slug neither in itself nor in the
  // context. The version of 513 characters is one over the limit.
  expect(() => validatePresetReference(reference as PresetReference)).toThrow(expect.objectContaining({ code }));
});

test("a workspace reference means the preset of the workspace in which it is resolved", () => {
  const store = storeOf(
    {},
    { a: { presets: [preset("x", { name: "A" })] }, b: { presets: [preset("x", { name: "B" })] } },
  );
  // The context "b" wins over the "a" written in the reference. With no context the written slug
  // counts, and the spaces around the id are trimmed.
  expect(resolvePresetReference(local("x", "a"), "b", store).name).toBe("B");
  expect(resolvePresetReference(local(" x ", "a"), undefined, store).name).toBe("A");
});

test("a preset adds to its base and has the last word; the result cannot be changed", () => {
  // The chain runs from top through middle to code. "minimal" must be ignored, because
  // `basePresetReference` wins over `basePresetId`.
  const store = storeOf(
    { presets: [preset("middle", { basePresetId: "code", skillSlugs: ["pdf"], disabledTools: ["WebFetch"] })] },
    {
      w: {
        presets: [
          preset("top", {
            basePresetReference: global("middle"),
            basePresetId: "minimal",
            promptSections: ["自己的"],
            disabledToolGroups: ["browser", "web"],
            skillSlugs: [],
            effort: "" as never,
          }),
        ],
      },
    },
  );
  const result = resolvePresetReference(local("top", "w"), "w", store);
  // The empty effort falls through to the "high" of code, while the empty Skill list holds against
  // middle's ["pdf"].
  expect(result).toMatchObject({ id: "top", effort: "high", skillSlugs: [] });
  expect(result.promptSections).toEqual([expect.stringContaining("## 代码任务模式"), "自己的"]);
  // Inherited entries come first and repeats collapse: "browser" keeps its inherited place
  // although top names it again, and only "web" is added at the end.
  expect(result.disabledToolGroups).toEqual(["automation", "browser", "clipboard", "ppt-materials", "web"]);
  expect(result.disabledTools).toEqual(["generate_image", "create_skin", "WebFetch"]);
  expect(() => (result.disabledTools as string[]).push("Read")).toThrow(TypeError);
});

test.each<[what: string, reference: PresetReference, code: string, message: string]>([
  ["an unknown preset", global("nowhere"), "PRESET_NOT_FOUND", "预设不存在: user-global/nowhere"],
  [
    "a preset whose base is gone",
    global("orphan"),
    "PRESET_NOT_FOUND",
    "预设不存在: user-global/gone。「orphan」继承自它，请让「orphan」改为继承别的预设",
  ],
  ["a built-in preset that is off here", builtin("code"), "PRESET_NOT_FOUND", "预设不存在或已在当前工作区禁用: code"],
  ["a preset of the workspace that is off", local("off"), "PRESET_NOT_FOUND", "预设不存在或已在当前工作区禁用: off"],
  [
    "a preset of other workspaces",
    global("elsewhere"),
    "PRESET_UNKNOWN_REFERENCE",
    "全局预设已解除当前工作区生效范围: elsewhere",
  ],
  [
    "another version",
    { ...global("plain"), presetVersion: "0.9.0" },
    "PRESET_CONCURRENT_UPDATE",
    "预设版本已变化: plain",
  ],
  ["a lost base", global("lost"), "PRESET_INVALID_BASE", "预设基座无效: lost"],
  ["its own base", global("self"), "PRESET_INVALID_BASE", "检测到预设继承循环: user-global::self"],
  ["a ring of two", local("ring"), "PRESET_INVALID_BASE", "检测到预设继承循环: workspace:w:ring"],
])("%s does not resolve", (_, reference, code, message) => {
  // Each preset here fails for one reason. "elsewhere" is limited to the workspace "other" while
  // everything resolves in "w", and "plain" is sound but has version 1.0.0 against the pinned
  // 0.9.0.
  const store = storeOf(
    {
      presets: [
        preset("plain"),
        preset("elsewhere"),
        preset("lost", { migrationStatus: "invalid-base" }),
        preset("self", { basePresetReference: global("self") }),
        preset("orphan", { basePresetReference: global("gone") }),
      ],
      workspaceScopes: { elsewhere: ["other"] },
    },
    {
      w: {
        presets: [
          preset("off"),
          preset("ring", { basePresetReference: local("ring-2") }),
          preset("ring-2", { basePresetReference: local("ring") }),
        ],
        disabledGlobalPresetIds: ["code"],
        disabledWorkspacePresetIds: ["off"],
      },
    },
  );
  // The cycle messages name the identity at which the chain closes: a global one has an empty
  // slug, hence the double colon, and a workspace one carries the slug taken from the context.
  expect(() => resolvePresetReference(reference, "w", store)).toThrow(expect.objectContaining({ code, message }));
});

test("a base works on where it is switched off, and an old reference to a built-in preset means the current one", () => {
  const store = storeOf(
    { presets: [preset("mine", { basePresetId: "code" })] },
    { w: { disabledGlobalPresetIds: ["code"] } },
  );
  // Switching "code" off in a workspace stops direct references to it, but presets that derive
  // from it must keep working.
  expect(resolvePresetReference(global("mine"), "w", store).effort).toBe("high");
  expect(resolvePresetReference({ ...builtin("standard"), presetVersion: "0.1.0" }, "w", store).id).toBe("standard");
});

test("a child session takes the only preset there is, and is asked to choose among several", () => {
  const all = ["standard", "code", "minimal"];
  // Every store also holds "broken", whose base does not exist, and "own", which is switched off.
  // Neither may count as a choice, so only the built-in presets left on decide the outcome.
  const choose = (disabled: string[], reference?: PresetReference, slug: string | undefined = "w") =>
    resolveDelegationPresetReference(
      reference,
      slug,
      storeOf(
        { presets: [preset("broken", { basePresetReference: global("nowhere") })] },
        { w: { presets: [preset("own")], disabledGlobalPresetIds: disabled, disabledWorkspacePresetIds: ["own"] } },
      ),
    );
  // The chosen reference comes back with its version pinned.
  expect(choose(["code", "minimal"])).toEqual({ ...builtin("standard"), presetVersion: "1.2.0" });
  expect(() => choose(all)).toThrow("当前工作区没有可用于派工的预设");
  const choices = [
    { name: "标准", presetReference: { ...builtin("standard"), presetVersion: "1.2.0" } },
    { name: "代码", presetReference: { ...builtin("code"), presetVersion: "1.5.0" } },
  ];
  expect(() => choose(["minimal"])).toThrow(`可选预设：${JSON.stringify(choices)}`);

  // An explicit reference to a built-in preset is returned as given, even where that preset is
  // switched off. A workspace preset gets no such leave: it must belong to the parent's workspace
  // and be switched on there.
  expect(choose(all, builtin("code"))).toEqual(builtin("code"));
  expect(() => choose([], local("own", "other"))).toThrow("目标工作区预设必须提供父工作区的 workspaceSlug");
  expect(() => choose([], local("own", "w"))).toThrow("目标预设已在当前工作区禁用: own");
});
