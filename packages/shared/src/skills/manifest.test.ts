/*
 * Runs whole cards through `validateSkillManifest` and pins what survives and what is reported.
 * The cases go from a faultless card, over cards refused as a whole and cards with one slip, to a
 * card that only earns warnings. The issues are compared as complete lists, so a second report for
 * the same slip fails a case too.
 */
import { expect, test } from "vitest";
import { skillManifestToRoutingHints, validateSkillManifest } from ".";

test("a full card is kept, trimmed and without repetitions", () => {
  // Apart from the blanks around the name and the repeated keyword, the validator must hand back
  // what it was given, so the expectation below is built from the card itself.
  const card = {
    schemaVersion: 1,
    slug: "weekly-report-2",
    name: " 周报 ",
    version: "1.2.3-beta.1",
    interface: { displayName: "周报", icon: "./assets/icon.svg", brandColor: "#0aF" },
    policy: { implicit: false, surfaces: ["desktop"] },
    triggers: { keywords: [" 周报", "周报", "总结"] },
    dependencies: { toolGroups: ["web"], tools: ["WebSearch"], mcpServers: ["notes"], commands: ["git"] },
    requires: { hostClasses: ["desktop"] },
    provenance: { kind: "user" },
  };
  const { manifest, issues } = validateSkillManifest(card);
  expect(issues).toEqual([]);
  expect(manifest).toEqual({ ...card, name: "周报", triggers: { keywords: ["周报", "总结"] } });
  // `commands` and `surfaces` are in the card but give no hint. `implicit: false` must come
  // through, which a plain test for truthiness would lose.
  expect(skillManifestToRoutingHints(manifest)).toEqual({
    keywords: ["周报", "总结"],
    implicit: false,
    requiredTools: ["WebSearch"],
    requiredMcpServers: ["notes"],
    requiredToolGroups: ["web"],
  });
  expect(skillManifestToRoutingHints(undefined)).toEqual({});
});

// An array must not pass for an object, and neither 1.5 nor the text "1" is rounded or converted
// to a version.
test.each<[card: unknown, code: string, message: string]>([
  [[], "not-an-object", "SKILL.json 顶层应为对象"],
  [{ schemaVersion: 1.5 }, "invalid-field", "schemaVersion 应为正整数"],
  [{ schemaVersion: "1" }, "invalid-field", "schemaVersion 应为正整数"],
  [{ schemaVersion: 2 }, "unsupported-schema-version", "schemaVersion 2 高于当前支持的 1，已忽略清单"],
])("%j is refused as a whole", (card, code, message) => {
  const result = validateSkillManifest(card);
  expect(result.manifest).toBeUndefined();
  expect(result.issues).toEqual([expect.objectContaining({ code, message, severity: "error" })]);
});

// `rest` is what remains besides the two fields that every card gets below. A bad field leaves its
// group behind as an empty object, whereas a group that is no object disappears. Provenance is the
// exception: a missing or unknown kind is reported, and `bundled` takes its place.
test.each<[card: Record<string, unknown>, code: string, field: string, message: string, rest?: object]>([
  [{ slug: "My-Skill" }, "invalid-field", "slug", "slug 只能是小写字母、数字与连字符"],
  [{ name: " " }, "invalid-field", "name", "name 应为 1-200 字符的非空字符串"],
  [{ version: "1.2" }, "invalid-field", "version", "version 应为 semver（如 1.2.3）"],
  [{ colour: "red" }, "unknown-field", "colour", "未知字段: colour"],
  [
    { interface: { icon: "../icon.png" } },
    "unsafe-path",
    "interface.icon",
    "icon 必须是 Skill 目录内的相对路径",
    { interface: {} },
  ],
  [{ interface: "卡片" }, "invalid-field", "interface", "interface 应为对象"],
  [{ policy: { implicit: "no" } }, "invalid-field", "policy.implicit", "implicit 应为布尔值", { policy: {} }],
  [
    { policy: { surfaces: ["desktop", "watch"] } },
    "invalid-field",
    "policy.surfaces",
    "未知表面: watch",
    { policy: {} },
  ],
  [
    { triggers: { keywords: ["a", ""] } },
    "invalid-field",
    "triggers.keywords",
    "triggers.keywords 应为不超过 100 项的短字符串数组",
    { triggers: {} },
  ],
  [
    { dependencies: { toolGroups: ["web", "x", "y"] } },
    "invalid-field",
    "dependencies.toolGroups",
    "未知能力组: x、y",
    { dependencies: {} },
  ],
  [
    { requires: { hostClasses: ["a b"] } },
    "invalid-field",
    "requires.hostClasses",
    "宿主语义类不能包含空白字符",
    { requires: {} },
  ],
  [
    { provenance: {} },
    "invalid-field",
    "provenance.kind",
    "provenance.kind 不能为空",
    { provenance: { kind: "bundled" } },
  ],
  [
    { provenance: { kind: "found" } },
    "invalid-field",
    "provenance.kind",
    "未知来源类型: found",
    { provenance: { kind: "bundled" } },
  ],
])("%j loses one field and keeps the rest", (card, code, field, message, rest = {}) => {
  // The schema version keeps its own warning out of the issues, and the description shows that a
  // neighbour of the bad field survives.
  const { manifest, issues } = validateSkillManifest({ schemaVersion: 1, description: "写周报", ...card });
  expect(issues).toEqual([expect.objectContaining({ code, field, message })]);
  expect(manifest).toEqual({ schemaVersion: 1, description: "写周报", ...rest });
});

test("warnings cost nothing", () => {
  const card = { description: "长", interface: { shortDescription: "短" } };
  const { manifest, issues } = validateSkillManifest(card);
  // The missing schema version is filled in as 1, and both descriptions stay although they differ.
  expect(manifest).toEqual({ schemaVersion: 1, ...card });
  // The order is that of the checks: the schema version is read before the descriptions are
  // compared.
  expect(issues.map(({ code, severity }) => [code, severity])).toEqual([
    ["missing-schema-version", "warning"],
    ["duplicate-description", "warning"],
  ]);
});
