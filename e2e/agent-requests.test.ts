import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect } from "vitest";
import { askedCommand } from "../tools/testing/asked-command";
import { bannerOf, bash, isRead, reply, turnHasEnded } from "./frame/agent";
import { composerOf, editorOf, lastAsked, send } from "./frame/chat";
import { test } from "./frame/test";

const runtimes = ["pi", "claude"] as const;
const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
const hasFocus = (page: Page) => editorOf(page).evaluate((field) => field === document.activeElement);

test.for(runtimes)(
  "%s: a call waits for the person, and nothing but a real answer lets it run",
  async (runtime, { startAgent }) => {
    const { page, provider, home, cwd } = await startAgent({
      runtime,
      homeFiles: { ".ssh/one": "密文 one", ".ssh/two": "密文 two" },
      permissionMode: "auto",
      files: { ".env": `${"行\n".repeat(40)}旧的一行\n` },
    });
    const banner = bannerOf(page);
    const exists = (name: string) => existsSync(path.join(cwd, name));
    const file_path = path.join(cwd, ".env");
    provider.play(
      reply(bash(askedCommand("allowed"))),
      reply(bash(askedCommand("refused"))),
      reply({ call: "Read", with: { file_path } }),
      reply({ call: "Edit", with: { file_path, old_string: "旧的一行", new_string: "新的一行" } }),
      reply(bash(askedCommand("always"))),
      reply(bash(askedCommand("always"))),
      reply(...["one", "two"].map((name) => ({ call: "Read", with: { file_path: path.join(home, ".ssh", name) } }))),
      reply({ call: "mcp__planning__create_calendar_event", with: { title: "客户评审", startAt: "2099-01-05 14:00" } }),
      reply(bash("rm -rf always ~/别处")),
    );
    async function isAsked(request: Locator): Promise<void> {
      await request.waitFor();
      await isRead(page);
    }
    await send(page, "开始");

    // The banner leaves the keys to the composer, and takes none with a modifier or held down.
    await banner.getByText(askedCommand("allowed"), { exact: true }).waitFor();
    expect(await hasFocus(page)).toBe(true);
    await page.keyboard.press("Enter");
    await page.keyboard.type("1 还在写");
    await page.keyboard.press("Escape");
    for (const key of ["Control+Enter", "Shift+Enter", "Alt+Enter"]) await page.keyboard.press(key);
    await banner.dispatchEvent("keydown", { key: "Enter", repeat: true });
    await page.reload();
    await isAsked(banner.getByText(askedCommand("allowed"), { exact: true }));
    expect(exists("allowed")).toBe(false);
    await banner.press("Enter");

    await isAsked(banner.getByText(askedCommand("refused"), { exact: true }));
    expect(exists("allowed")).toBe(true);
    expect(await editorOf(page).innerText()).toBe("1 还在写");
    await button(page, "拒绝").press("Enter");

    await isAsked(banner.locator("[data-line=added]").filter({ hasText: "41" }));
    expect(await banner.getByTitle(file_path).innerText()).toBe("编辑文件：./.env");
    expect(await banner.innerText()).toContain("旧的一行");
    await button(page, "允许").click();

    await isAsked(banner.getByText(askedCommand("always"), { exact: true }));
    expect(readFileSync(file_path, "utf8")).toContain("行\n新的一行\n");
    await button(page, "本次会话总是允许").click();

    // The second half of a double click is not an answer to the next request.
    await isAsked(banner.getByText("(+1)"));
    const [first, second] = (await banner.innerText()).includes(".ssh/one") ? ["one", "two"] : ["two", "one"];
    await button(page, "允许").click();
    await banner.getByText(`.ssh/${second}`).waitFor();
    await button(page, "允许").dispatchEvent("click", { detail: 2 });
    await isRead(page);
    await button(page, "拒绝").click();

    await isAsked(banner.getByText("客户评审"));
    expect((await banner.innerText()).replaceAll(/\s+/g, " ")).toContain(
      "创建日程 标题 客户评审 开始 2099-01-05 14:00",
    );
    await button(page, "允许").click();

    await isAsked(page.getByRole("region", { name: "危险操作需要确认" }).getByText("rm -rf always ~/别处"));
    expect(lastAsked(provider).match(/密文 \w+/g)).toEqual([`密文 ${first}`]);
    expect(await button(page, "本次会话总是允许").count()).toBe(0);
    await button(page, "关闭并终止 Agent").click();
    await turnHasEnded(page);
    await banner.waitFor({ state: "detached" });
    await expect.poll(() => hasFocus(page)).toBe(true);
    expect(["refused", "always"].filter(exists)).toEqual(["always"]);
  },
);

const questions = [
  {
    question: "用哪种**格式**？",
    header: "格式",
    multiSelect: false,
    options: [
      { label: "表格", description: "便于比较" },
      { label: "列表", description: "便于阅读" },
    ],
  },
  {
    question: "包括哪些部分？",
    header: "范围",
    multiSelect: true,
    options: [
      { label: "收入", description: "按季度" },
      { label: "成本", description: "按部门" },
    ],
  },
];

test.for(runtimes)(
  "%s: questions, a plan that is revised and approved, and plan mode in mid-turn",
  async (runtime, { startAgent }) => {
    const { page, provider, cwd } = await startAgent({ runtime, permissionMode: "plan" });
    const banner = bannerOf(page);
    const planOutline = page.locator(".plan-mode-border");
    provider.play(
      reply({ call: "AskUserQuestion", with: { questions: questions.slice(0, 1) } }),
      reply({ call: "AskUserQuestion", with: { questions } }),
      reply({ call: "ExitPlanMode", with: { plan: "# 第一版\n\n直接改" } }),
      reply({ call: "ExitPlanMode", with: { plan: "# 第二版\n\n先备份" } }),
      reply(bash(askedCommand("approved"))),
      { steps: [{ say: "还要再写一个。" }, bash(askedCommand("second"))] },
      reply(bash(askedCommand("third"))),
      reply({ say: "只能先做计划了。" }),
    );
    await planOutline.waitFor();
    await send(page, "写一份报告");

    // Somebody else answers while the person is writing: the sentence goes on in the composer.
    await banner.getByRole("option", { name: "其他..." }).click();
    await page.keyboard.type("一份带图");
    await page.evaluate(async () => {
      const [request] = (await window.desktopAPI.getPendingRequests()).askUsers;
      await window.desktopAPI.respondAskUser({ ...request!, answers: { [request!.questions[0]!.question]: "表格" } });
    });
    await expect.poll(() => editorOf(page).innerText()).toBe("一份带图");
    await page.keyboard.type("的报告");
    await expect.poll(() => editorOf(page).innerText()).toBe("一份带图的报告");
    await composerOf(page).fill("");

    await banner.getByText("1-单选：格式").waitFor();
    expect(await button(page, "下一题").isDisabled()).toBe(true);
    await isRead(page);
    for (const key of ["Escape", "2", "Enter"]) await page.keyboard.press(key);
    await banner.getByText("2-多选：范围").waitFor();
    await banner.getByRole("option", { name: "成本" }).click();
    await page.keyboard.press("3");
    await page.keyboard.type("利润 1");
    // What is begun is still there after a look at something else.
    await page.getByRole("button", { name: /^Todo，/ }).click();
    await banner.waitFor({ state: "detached" });
    await page.getByRole("button", { name: "返回" }).first().click();
    await banner.getByRole("textbox").press("Enter");

    await banner.getByRole("heading", { name: "第一版" }).waitFor();
    expect(lastAsked(provider)).toContain("成本, 利润 1");
    await isRead(page);
    for (const key of ["Escape", "ArrowUp", "ArrowUp", "Enter", "Enter"]) await page.keyboard.press(key);
    await page.keyboard.type("请先备份 2 份");
    await page.keyboard.press("Enter");

    await banner.getByRole("heading", { name: "第二版" }).waitFor();
    expect(lastAsked(provider)).toContain("请先备份 2 份");
    await banner.getByRole("option", { name: "批准并自动审批" }).click();

    await banner.getByText(askedCommand("approved"), { exact: true }).waitFor();
    await planOutline.waitFor({ state: "detached" });
    await button(page, "允许").click();

    // What waits, and what comes after it, is refused from the moment of the switch.
    await banner.getByText(askedCommand("second"), { exact: true }).waitFor();
    await button(page, /^自动审批：/).click();
    await page.getByRole("option", { name: "计划模式" }).click();
    await planOutline.waitFor();
    await page.getByText("只能先做计划了。").waitFor();
    await turnHasEnded(page);
    expect(["approved", "second", "third"].filter((name) => existsSync(path.join(cwd, name)))).toEqual(["approved"]);
  },
);

test("what is written below a question or a plan answers it, unless it was begun before", async ({ startAgent }) => {
  const { page, provider } = await startAgent({ permissionMode: "plan" });
  const isBegun = Promise.withResolvers<void>();
  provider.play(
    { steps: [{ after: isBegun.promise }, { call: "AskUserQuestion", with: { questions } }] },
    reply({ call: "ExitPlanMode", with: { plan: "# 第一版" } }),
    reply({ call: "ExitPlanMode", with: { plan: "# 第二版" } }),
  );
  await send(page, "写一份报告");
  await composerOf(page).fill("顺便检查错字");
  isBegun.resolve();
  await bannerOf(page).waitFor();
  await composerOf(page).press("Enter");
  await page.getByText("本轮结束后自动发送；现在 Agent 在等你答复").waitFor();
  await isRead(page);
  await send(page, "2");
  await bannerOf(page).getByText("2-多选：范围").waitFor();
  await send(page, "只要利润");
  await bannerOf(page).getByRole("heading", { name: "第一版" }).waitFor();
  expect(lastAsked(provider)).toMatch(/列表.*只要利润/);
  await isRead(page);
  await send(page, "/srv/data 请先备份");
  await bannerOf(page).getByRole("heading", { name: "第二版" }).waitFor();
  expect(lastAsked(provider)).toContain("/srv/data 请先备份");
});

test("what asks back about an answer in words does not lie on the request", async ({ startAgent }) => {
  const { page, provider } = await startAgent({ permissionMode: "auto" });
  await page.setViewportSize({ width: 900, height: 560 });
  provider.play(reply(bash("rm -rf ~/别处 ~/第二个")));
  await send(page, "开始");
  await bannerOf(page).waitFor();
  await isRead(page);
  await send(page, "先别急，我看看");
  const notice = page.locator("[data-sonner-toast]").filter({ hasText: "这还不算回答" });
  await notice.waitFor();
  const request = (await bannerOf(page).boundingBox())!;
  await expect
    .poll(async () => {
      const { y, height } = (await notice.boundingBox())!;
      return y + height;
    })
    .toBeLessThanOrEqual(request.y);
});
