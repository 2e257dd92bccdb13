/*
 * Plays the built-in demo to its end, with its question, its plan and two approved commands, and
 * then kills the host in the middle of a command. The first half relies on the demo's own replies,
 * the second on a scripted one. Both run once for each runtime.
 */
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect } from "vitest";
import { askAgent, bannerOf, bash, isRead, reply, turnHasEnded } from "./frame/agent";
import { messagesOf, send } from "./frame/chat";
import { processesOf } from "./frame/processes";
import { test } from "./frame/test";
import { until } from "./frame/until";

test.for(["pi", "claude"] as const)(
  "%s: the demo asks, plans and mends, and a host that is killed leaves no command behind",
  async (runtime, { startAgent }) => {
    const { page, provider, home, cwd, killHost } = await startAgent({ runtime, permissionMode: "auto" });
    const banner = bannerOf(page);
    // Waits for the banner to name the expected command before allowing it. The text awaited
    // between the two check.mjs calls keeps the second from answering the first request again.
    async function allow(text: string): Promise<void> {
      await banner.getByText(text).first().waitFor();
      await isRead(page);
      await banner.getByRole("button", { name: "允许", exact: true }).click();
    }
    await askAgent(page, "你好");
    expect(await messagesOf(page, "assistant").last().innerText()).toContain("发送 演示");

    await send(page, "演示");
    await banner.getByText("合计支出").click();
    await banner.getByRole("button", { name: "提交" }).click();
    await banner.getByText("批准并自动审批").click();
    await allow("node check.mjs");
    await page.getByText("少算了 30 元").waitFor();
    await allow("node check.mjs");
    await turnHasEnded(page);
    expect(await messagesOf(page, "assistant").last().innerText()).toContain("做好了");
    expect(readFileSync(path.join(cwd, "total.mjs"), "utf8")).not.toContain("slice");

    // One sleeper gets a session of its own through setsid, the other stays with the shell, so
    // ending the shell's process group alone would miss one. The file begun is touched after both
    // ids are written.
    provider.play(reply(bash("setsid sleep 600 & echo $! > a; sleep 600 & echo $! > b; touch begun; sleep 600")));
    await send(page, "等一等");
    await allow("setsid sleep 600");
    await until("the command runs", () => existsSync(path.join(cwd, "begun")));
    const sleepers = ["a", "b"].map((name) => Number(readFileSync(path.join(cwd, name), "utf8")));
    // One that is just turning into its program has neither a command nor an environment.
    await expect.poll(() => processesOf(home).map(({ id }) => id)).toEqual(expect.arrayContaining(sleepers));
    await killHost();
    await expect.poll(() => processesOf(home)).toEqual([]);
  },
);
