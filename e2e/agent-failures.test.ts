/*
 * Lets requests fail in three ways, with a refused key, an overloaded service and a broken
 * connection, and checks the advice in the last reply. It then kills the host during a command and
 * starts the program again on the same home folder.
 */
import { expect } from "vitest";
import type { Script } from "../tools/model-provider";
import { askAgent, bash, reply } from "./frame/agent";
import { lastAsked, messagesOf, send } from "./frame/chat";
import { processesOf } from "./frame/processes";
import { test } from "./frame/test";
import { until } from "./frame/until";

/** The first request, and the three repetitions of it. */
const everyTime = (script: Script) => Array.from({ length: 4 }, () => script);

test.for(["pi", "claude"] as const)(
  "%s: failures say what to do, and a killed host leaves no process and a session that goes on",
  async (runtime, { startAgent, startRiziro }) => {
    // Shortens the base of the waiting time between repeated requests, so that the failures that
    // are repeated do not hold up the test.
    const { page, provider, riziro, home, core, killHost } = await startAgent({
      runtime,
      environment: { RIZIRO_RETRY_BASE_MS: "10" },
    });
    const lastReply = messagesOf(page, "assistant").last();

    provider.play({ refusal: { status: 401, message: "invalid x-api-key" } });
    await askAgent(page, "看看这个文件夹");
    // The class [^] also matches line breaks, so the advice may stand in a later line than the
    // cause.
    await expect.poll(() => lastReply.innerText()).toMatch(/认证失败[^]*请检查/);

    provider.play(...everyTime({ refusal: { status: 529, message: "Overloaded" } }));
    await askAgent(page, "再看一次");
    await expect.poll(() => lastReply.innerText()).toMatch(/服务繁忙[^]*稍后再试/);
    await page.getByText("官方服务繁忙").waitFor();

    provider.play(...everyTime(reply({ say: "这个文件夹里" }, "cut")));
    await askAgent(page, "第三次");
    await expect.poll(() => lastReply.innerText()).toMatch(/网络异常[^]*检查网络/);

    provider.play(reply({ say: "我先等一等。" }, bash("sleep 600 & sleep 600")));
    await send(page, "暗号是红樱桃，等着");
    // Compares the whole command, which leaves out the shell whose own line merely contains it.
    // Two are expected, one in the background and one in the foreground.
    const sleepers = () => processesOf(home).filter(({ command }) => command === "sleep 600");
    await until("the commands run", () => sleepers().length === 2);
    await page.getByText("sleep 600").first().waitFor();
    await killHost();
    await until("the commands have ended", () => sleepers().length === 0);

    await riziro.end();
    await core?.startAgain();
    // Taken before the restart: an equal count afterwards shows that the interrupted turn was not
    // resumed by itself.
    const asked = provider.requests.length;
    const again = await (await startRiziro({ home: riziro.home })).mainWindow();
    await again.getByText("任务被中断").first().waitFor();
    expect(provider.requests).toHaveLength(asked);
    provider.play(reply({ say: "接着来。" }));
    await askAgent(again, "继续");
    await again.getByText("接着来。").waitFor();
    // The words come from the message before the kill, so the new turn still has the earlier
    // conversation.
    expect(lastAsked(provider)).toContain("暗号是红樱桃");
  },
);
