/*
 * Leads goals through their whole life in one window, once for each runtime, with a model whose
 * answers are scripted. The answers are lined up before the action that makes the agent ask for
 * them, and the status in the Goal bar tells when a step is through. The steps build on each
 * other: rounds and ended goals add up, so a step that is added or left out changes the numbers
 * expected later.
 */
import { expect } from "vitest";
import type { Script } from "../tools/model-provider";
import { askAgent, reply } from "./frame/agent";
import { composerOf, editorOf, messagesOf } from "./frame/chat";
import { test } from "./frame/test";

/**
 * One round takes two answers: the call that reports the status, and the sentence that follows its
 * result. Callers spread the list so that several rounds can stand in a row.
 */
const report = (status: string, summary: string, evidence: string[] = []): Script[] => [
  reply({ call: "mcp__goal__update_goal", with: { status, summary, evidence } }),
  reply({ say: "本轮到此" }),
];

test.for(["pi", "claude"] as const)(
  "%s: a goal is written, interrupted, given more budget, replaced and proposed",
  async (runtime, { startAgent }) => {
    const { page, provider } = await startAgent({ runtime, permissionMode: "bypassPermissions" });
    const bar = page.getByRole("region", { name: "Goal", exact: true });
    const status = (text: string) => bar.getByRole("status").filter({ hasText: text }).waitFor();
    // A line break at the end of the text is typed as Enter and so sends it. A break within the
    // message needs Shift+Enter.
    const write = (text: string) => composerOf(page).pressSequentially(text);
    const press = (name: string) => page.getByRole("button", { name, exact: true }).click();

    // The list of Skills offers the command too. Alone it is no goal, and stays where it was written.
    await write("/go");
    await page.getByRole("option", { name: "/goal" }).waitFor();
    await page.keyboard.press("Enter");
    await page.getByRole("note").getByText("@verify:").waitFor();
    await page.keyboard.press("Enter");
    await page.getByText("目标不能为空，例如：/goal 完成登录页").waitFor();
    expect(await editorOf(page).innerText()).toContain("/goal");

    provider.play(reply({ say: "在写" }, "silence"));
    // The lone command is still in the composer. The caret goes behind it, so that the objective
    // completes it.
    await page.keyboard.press("End");
    await write(" 写一份说明");
    await page.keyboard.press("Shift+Enter");
    await write("@verify: 有三段\n");
    await status("进行中 · 第 1/50 轮");
    await messagesOf(page, "user").filter({ hasText: "@verify: 有三段" }).waitFor();
    await page.getByText("Goal 自动迭代 · 第 1 轮").waitFor();
    await messagesOf(page, "assistant").filter({ hasText: "在写" }).waitFor();

    // Whoever interrupts it has something to say, and then it goes on.
    await page.getByRole("button", { name: /^停止/ }).last().click();
    await status("已暂停 · 发消息即可继续");
    provider.play(reply({ say: "好，写短一些" }), ...report("blocked", "要给谁看？"));
    await askAgent(page, "写短一些");
    await status("需要输入 · 发消息补充后自动继续");

    await write("/goal edit\n");
    const editor = page.getByRole("dialog");
    // Two rounds are used up by now, so a limit of 2 is saved but leaves none to go on with.
    await editor.getByLabel("轮次上限（可选）").fill("2");
    await editor.getByRole("button", { name: "保存并恢复" }).click();
    await editor.getByText("修改已保存，但当前状态或预算仍不允许恢复").waitFor();
    await page.getByText("预算改为：最多 2 轮").waitFor();
    await editor.getByRole("button", { name: "取消" }).click();
    await press("提高预算");
    await editor.getByLabel("轮次上限（可选）").fill("");
    // With the limit of 2 gone, these two reports are rounds 3 and 4, hence the 4 in the status
    // below.
    provider.play(...report("continue", "快好了"), ...report("complete", "写好了", ["三段都在"]));
    await editor.getByRole("button", { name: "保存并恢复" }).click();
    await status("已完成 · 第 4 轮");
    await messagesOf(page, "assistant").filter({ hasText: "三段都在" }).last().waitFor();

    // One that is done makes room; one that is not is asked about.
    provider.play(...report("blocked", "缺少密码"));
    await write("/goal 连上数据库\n");
    await status("需要输入");
    await write("/goal 换成本地文件\n");
    // Lined up before the replacement is confirmed, since the new goal starts to ask at once.
    provider.play(...report("complete", "换好了", ["data.json"]));
    await page.getByRole("alertdialog").getByRole("button", { name: "替换" }).click();
    await bar.getByText("换成本地文件").waitFor();
    await status("已完成");

    // It was asked for while the agent had other work, and the person stops that.
    provider.play(reply({ say: "在看" }, "silence"));
    await write("看看目录\n");
    await messagesOf(page, "assistant").filter({ hasText: "在看" }).waitFor();
    await write("/goal 列一张清单\n");
    await bar.getByText("列一张清单").waitFor();
    await page.getByRole("button", { name: /^停止/ }).last().click();
    // The command shows up among the messages only now that the other work has been stopped.
    await messagesOf(page, "user").filter({ hasText: "/goal 列一张清单" }).waitFor();
    await write("/goal clear\n");
    await bar.getByText("列一张清单").waitFor({ state: "detached" });

    const proposal = { objective: "翻译全部文档", rationale: "有四十篇" };
    provider.play(reply({ call: "mcp__goal_proposal__propose_goal", with: proposal }), reply({ say: "先译第一篇" }));
    await askAgent(page, "把文档译成英文");
    provider.play(...report("complete", "都译好了", ["docs/en"]));
    await press("建立 Goal");
    await bar.getByText("翻译全部文档").waitFor();
    await status("已完成");
    await page.getByRole("button", { name: /^Goal，/ }).click();
    // The five are the note, the database that was replaced, the local file, the list that was
    // cleared, and the translation.
    await page.getByText("最近结束（5）").waitFor();
    await page.getByText("翻译全部文档").waitFor();
  },
);
