/*
 * Checks the pure functions behind the preset editor: which bases are offered, what an edit sends,
 * and what comes down a chain of bases. Presets are built by a small helper or taken from the
 * built-in ones, so no host is needed. The expected labels and keys are written out, so a change
 * of wording or of the identity format shows up here.
 */
import { BUILTIN_AGENT_PRESETS, type AgentPreset } from "@riziro/shared/presets";
import { expect, test } from "vitest";
import { buildPresetBaseOptions, changesBetween, inheritedFrom, toPresetFormValues } from "./form-values";

/**
 * A workspace preset whose name equals its id, so that labels are easy to foretell. Later fields
 * in `more` override these.
 */
const own = (id: string, more: Partial<AgentPreset> = {}): AgentPreset => ({
  id,
  name: id,
  description: "",
  scope: "workspace",
  workspaceSlug: "here",
  ...more,
});

test("a base is offered once, can be used, and is not the preset itself", () => {
  const edited = own("edited");
  const unusable = [own("broken", { migrationStatus: "invalid-base" }), own("off", { enabledInWorkspace: false })];
  const shared = own("all", { scope: "user-global", workspaceSlug: undefined });
  // "mine" stands here twice to show that the second is dropped; the edited preset and both
  // unusable ones must vanish as well.
  const presets = [...BUILTIN_AGENT_PRESETS.slice(0, 1), shared, own("mine"), own("mine"), edited, ...unusable];
  const labels = (excludes: boolean) =>
    buildPresetBaseOptions(presets, "here", excludes, edited).map(({ label }) => label);
  expect(labels(false)).toEqual(["独立预设（不继承其他预设）", "标准（内置）", "all（全局）", "mine（本工作区）"]);
  // With workspace presets excluded, "mine" goes too and the global one stays.
  expect(labels(true)).toEqual(["独立预设（不继承其他预设）", "标准（内置）", "all（全局）"]);
});

test("only what was changed is sent, and an allow-list without entries is not the same as none", () => {
  const bases = buildPresetBaseOptions(BUILTIN_AGENT_PRESETS, "here", false, undefined);
  const before = toPresetFormValues({
    name: "a",
    promptSections: ["一", "二"],
    skillSlugs: [],
    effort: "high",
    basePresetId: "code",
  });
  // An empty allow-list stays empty while an absent one becomes null, and sections are joined by a
  // blank line.
  expect(before).toMatchObject({ promptText: "一\n\n二", skillSlugs: [], mcpServerNames: null, allowSubagents: "" });
  expect(changesBetween(before, before, bases)).toEqual({});
  const after = {
    ...before,
    effort: "",
    skillSlugs: null,
    allowSubagents: "no" as const,
    promptText: " ",
    baseKey: "",
  };
  // Cleared fields are sent as null and not left out, since a field left out means unchanged. A
  // prompt of one space counts as cleared.
  expect(changesBetween(before, after, bases)).toEqual({
    effort: null,
    skillSlugs: null,
    allowSubagents: false,
    promptSections: null,
    basePresetId: null,
  });
  // Only the base differs here, so name, prompt and the rest must not be sent along.
  const based = changesBetween(before, { ...before, baseKey: "builtin-meta::minimal" }, bases);
  expect(based).toEqual({ basePresetReference: { presetId: "minimal", presetScope: "builtin-meta" } });
});

test("what a preset takes over comes from the nearest base that names it", () => {
  const careful = own("careful", { permissionMode: "plan", effort: "low" });
  const quick = own("quick", {
    effort: "max",
    basePresetReference: { presetId: "careful", presetScope: "workspace", workspaceSlug: "here" },
  });
  const { baseKey } = toPresetFormValues({
    basePresetReference: { presetId: "quick", presetScope: "workspace", workspaceSlug: "here" },
  });
  // "quick" names an effort of its own, so "max" beats the "low" of "careful"; the permission
  // mode, which "quick" lacks, comes through from below.
  expect(inheritedFrom(baseKey, [careful, quick], "here")).toMatchObject({ permissionMode: "plan", effort: "max" });
  expect(inheritedFrom("", [careful, quick], "here")).toEqual({});
});
