/*
 * Tests the store of system prompts on a real file in a temporary folder. Each test may first
 * write a file as an earlier run would have left it, then works through the store's own methods
 * and looks at what it reads back.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { builtinPrompt, initialPromptConfig } from "@riziro/shared/system-prompts";
import { expect, onTestFinished, test } from "vitest";
import { startTestChat } from "../test-chat";
import { createSystemPrompts } from ".";

/**
 * `stored` is written as it is, before the store is created, so it may be broken JSON. Without it
 * there is no prompts file at first.
 */
async function start(stored?: string) {
  const { layout, end } = await startTestChat();
  onTestFinished(end);
  if (stored) writeFileSync(layout.systemPromptsPath, stored);
  return { prompts: createSystemPrompts({ path: layout.systemPromptsPath, changed() {} }), root: layout.configDir };
}

test("the built-in prompt is that of this version, cannot be changed, and follows a deleted default", async () => {
  const own = { id: "own", name: "译者", content: "翻译", isBuiltin: false };
  const old = { ...builtinPrompt, content: "旧版本的内容" };
  // The built-in prompt is stored second and with old content, yet must come back first and with
  // the current one.
  const { prompts } = await start(JSON.stringify({ prompts: [own, old], defaultPromptId: "own" }));
  expect(prompts.read()).toEqual({ ...initialPromptConfig, prompts: [builtinPrompt, own], defaultPromptId: "own" });

  expect(() => prompts.update(builtinPrompt.id, { name: "改" })).toThrow("内置提示词不可编辑");
  expect(() => prompts.remove(builtinPrompt.id)).toThrow("内置提示词不可删除");
  expect(() => prompts.setDefault("gone")).toThrow("提示词不存在: gone");
  expect(prompts.update("own", { content: "" })).toMatchObject({ name: "译者", content: "" });
  prompts.remove("own");
  expect(prompts.read()).toEqual(initialPromptConfig);
});

test("who has switched off the name on the old computer has it off on the new one", async () => {
  const { prompts } = await start();
  const packed = { ...initialPromptConfig, appendDateTimeAndUserName: false };
  const merge = () => prompts.merge(packed, { keepOwn() {} });
  // The first merge switches the setting off and reports a change; the second finds nothing left
  // to take in.
  expect([merge(), merge()]).toEqual([true, false]);
  expect(prompts.read()).toEqual(packed);
});

// In turn: JSON that breaks off, no `prompts`, a prompt that is `null`, and one without content.
test.each(['{"prompts":[{"id":"a","na', "[]", '{"prompts":[null]}', '{"prompts":[{"id":"a","name":"甲"}]}'])(
  "%s is set aside before anything is written",
  async (damaged) => {
    const { prompts, root } = await start(damaged);
    expect(prompts.read()).toEqual(initialPromptConfig);
    prompts.create({ name: "新", content: "" });
    const kept = readdirSync(root).filter((name) => name.includes(".damaged-"));
    expect(kept.map((name) => readFileSync(`${root}/${name}`, "utf8"))).toEqual([damaged]);
    // The built-in prompt and the new one; nothing of the damaged file is taken over.
    expect(prompts.read().prompts).toHaveLength(2);
  },
);
