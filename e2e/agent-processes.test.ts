import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect } from "vitest";
import type { Question, Script } from "../tools/model-provider";
import { reply, turnHasEnded } from "./frame/agent";
import { editorOf, messagesOf, send } from "./frame/chat";
import { processesOf } from "./frame/processes";
import { test } from "./frame/test";

const SERVER = `require("net").createServer().listen(0, "127.0.0.1", () => console.log("服务已就绪"));`;
const inBackground = (description: string, command: string) => ({
  call: "Bash",
  with: { command, description, run_in_background: true },
});

function answer({ text, toolNames, results }: Question): Script | undefined {
  if (toolNames.length === 0) return undefined;
  if (text.includes("产物已生成")) return reply({ say: "构建完成了。" });
  if (text.includes("到哪了")) return reply({ say: "还在构建。" });
  if (results.length > 0) return reply({ say: "等构建结束。" });
  return reply(
    inBackground("预览", `"${process.execPath}" server.cjs preview-service`),
    inBackground("接口", `"${process.execPath}" server.cjs other-service`),
    inBackground("构建", "echo 正在编译; until [ -e go ]; do sleep 0.1; done; echo 产物已生成"),
  );
}

test("the person follows background work, stops a service, and none outlives a host that is killed", async ({
  startAgent,
}) => {
  const { page, home, cwd, killHost } = await startAgent({
    answer,
    permissionMode: "bypassPermissions",
    files: { "server.cjs": SERVER },
  });
  const chipOf = (strip: string, name: string) =>
    page.getByRole("region", { name: strip }).getByRole("listitem").filter({ hasText: name });
  const isRunning = (name: string) => processesOf(home).some(({ command }) => command.includes(name));
  const waiting = page.getByText("本轮已答复，后台任务仍在执行");

  await send(page, "启动服务并构建");
  await waiting.waitFor();
  await send(page, "到哪了");
  await messagesOf(page, "assistant").getByText("还在构建。").waitFor();
  await waiting.waitFor();
  await page.reload();
  await waiting.waitFor();

  await chipOf("运行中任务", "构建")
    .getByRole("button", { name: /的输出/ })
    .click();
  await page.getByRole("dialog").getByText("正在编译").waitFor();
  writeFileSync(path.join(cwd, "go"), "");
  await page.getByRole("dialog").getByText("产物已生成").waitFor();
  await page.keyboard.press("Escape");
  await messagesOf(page, "assistant").getByText("构建完成了。").waitFor();
  await turnHasEnded(page);
  await page.getByText("后台任务已完成：构建").waitFor();
  await waiting.waitFor({ state: "detached" });

  const preview = chipOf("运行中服务", "预览");
  await preview.getByText(/端口 \d+/).waitFor();
  await preview.getByRole("button", { name: /停止服务/ }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "停止服务" }).click();
  await page.getByText("服务已停止").waitFor();
  await preview.waitFor({ state: "detached" });
  await expect.poll(() => editorOf(page).evaluate((field) => field === document.activeElement)).toBe(true);
  await expect.poll(() => ["preview-service", "other-service"].map(isRunning)).toEqual([false, true]);

  await killHost();
  await expect.poll(() => isRunning("other-service")).toBe(false);
});

test("a sub-agent that has gone astray is stopped alone", async ({ startAgent }) => {
  const { page, provider } = await startAgent({ runtime: "claude", permissionMode: "bypassPermissions" });
  const task = { description: "看看", prompt: "列出文件", subagent_type: "general-purpose", run_in_background: false };
  provider.play(
    reply({ call: "Agent", with: task }),
    reply({ call: "Bash", with: { command: "sleep 600" } }),
    reply({ say: "那我自己来。" }),
  );
  await send(page, "让别人看看");
  // Stopped before it has asked the model, it would leave its answer to the agent.
  await expect.poll(() => provider.requests.some(({ body }) => JSON.stringify(body).includes(task.prompt))).toBe(true);
  await page.getByRole("button", { name: "停止这个子代理" }).click();
  await messagesOf(page, "assistant").filter({ hasText: "那我自己来。" }).waitFor();
  await turnHasEnded(page);
});
