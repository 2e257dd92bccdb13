/*
 * Puts one preset through wordsOf and compares each line a person would read, in the order of the
 * fields.
 */
import { expect, test } from "vitest";
import { wordsOf } from "./claim-words";

test("a preset of somebody else is shown in words, and nothing that counts is left out", () => {
  const preset = {
    name: "发布助手",
    id: "p-1",
    description: "",
    promptSections: ["先跑测试。", "再发布。"],
    permissionMode: "bypassPermissions",
    disabledTools: ["Bash", "plan"],
    skillSlugs: [],
    allowSubagents: false,
    basePresetReference: { presetId: "standard", presetScope: "builtin-meta" },
    newField: { any: 1 },
    createdAt: 1,
  };
  const { heading, details } = wordsOf({ kind: "preset", value: JSON.stringify(preset) });
  // Only the empty description and createdAt are missing. The empty skill list still says 无, and
  // what has no label, like newField, appears under its own name.
  expect([heading, ...details.map(({ label, text }) => `${label}：${text}`)]).toEqual([
    "发布助手",
    "编号：p-1",
    "专属提示词：先跑测试。\n\n再发布。",
    "权限模式：完全自动",
    "停用的单个工具：执行命令、plan",
    "可用 Skill：无",
    "子会话：不允许",
    "继承自：标准",
    'newField：{"any":1}',
  ]);
});
