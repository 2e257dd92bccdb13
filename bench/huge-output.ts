/** Whether the window stays usable while a command prints far more than anybody can read. */
import { setTimeout as wait } from "node:timers/promises";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { askAgent, bash, reply, startAgent } from "../e2e/frame/agent";
import { messagesOf } from "../e2e/frame/chat";
import { watch } from "./agent-streams";
import { withDelayProbe } from "./host-delays";
import { once, slowest, type Measurement, type Times } from "./measurement";
import { workWith } from "./work-with";

/**
 * Without head, yes would print forever. The echo comes after all the output, so its words on the
 * page show that the end has arrived.
 */
const PRINT = "yes '正在编译 src/module.ts, 0123456789 abcdefghijklmnopqrstuvwxyz' | head -c 200M; echo 打印完毕";

export const hugeOutput = (["pi", "claude"] as const).flatMap((runtime): Measurement[] => {
  // Frames and delays come from the same recording, so both describe the same flood of output.
  const recorded = once(() => record(runtime));
  const measurement = (of: "frames" | "delays", name: string, bare: string): Measurement => ({
    title: `Agent（${runtime}）的命令输出 200 MB 时（前台和后台各一次），最长的${name}`,
    bare,
    aim: { atMostMs: 150 },
    run: async () => slowest(1, (await recorded())[of]),
  });
  return [measurement("frames", "帧", "静止窗口的帧"), measurement("delays", "主进程延迟", "空闲的主进程")];
});

async function record(runtime: AgentRuntime): Promise<Record<"frames" | "delays", Times>> {
  // Permissions are bypassed so that no question holds up the commands.
  const started = await startAgent({ runtime, permissionMode: "bypassPermissions", environment: withDelayProbe });
  return workWith(started, async (agent) => {
    const { page, provider } = agent;
    await askAgent(page, "先热一下身");
    const bare = await watch(agent, () => wait(3_000));
    // The second makes the output begin after the command has gone to the background.
    const inBackground = { call: "Bash", with: { command: `sleep 1; ${PRINT}`, run_in_background: true } };
    // One reply for each request in turn: the foreground command, the background command, a word
    // while it prints, and a last word.
    const replies = [bash(PRINT), inBackground, { say: "等它打印" }, { say: "都打印完了" }];
    provider.play(
      ...replies.map((step) => ({
        ...reply(step),
        // A request that offers no tools is not one of these steps and must not use up a reply.
        when: ({ toolNames }: { toolNames: string[] }) => toolNames.length > 0,
      })),
    );
    // Watching goes on until the end of the background output is on the page, so opening and
    // showing it counts too.
    const ours = await watch(agent, async () => {
      await askAgent(page, "请打印");
      await messagesOf(page, "assistant").getByText("都打印完了").waitFor();
      await page.getByRole("button", { name: "查看输出" }).click();
      await page.getByLabel("任务输出").getByText("打印完毕").waitFor();
    });
    return { frames: { ours: ours.frames, bare: bare.frames }, delays: { ours: ours.delays, bare: bare.delays } };
  });
}
