/** The person writes on while the agent works: what waits is sent with each end, whatever windows are open, and once. */
import { randomUUID } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promptTextOf } from "@riziro/shared/agent-messages";
import type { AgentMessage } from "@riziro/shared/waiting-messages";
import { heldPathOf } from "@riziro/shared/waiting-messages";
import { expect, test, type TestContext } from "vitest";
import { inJson, startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

/**
 * Starts a host and wraps the calls that the tests share. Here write puts a message on the waiting
 * list, whereas host.send begins a turn directly.
 */
async function begin({ onTestFinished }: Pick<TestContext, "onTestFinished">) {
  const host = await startAgentHost("pi");
  onTestFinished(host.end);
  const { sessionId, provider } = host;
  return {
    host,
    play: provider.play,
    async write(text: string, attachments: AgentMessage["attachments"] = []): Promise<string> {
      const id = randomUUID();
      await host.page.call("waiting-messages:add", sessionId, { id, text, attachments });
      return id;
    },
    // Gives the waiting texts in their order, and whether they rest, that is, are not sent when a
    // turn ends.
    waiting: async () => {
      const { messages, isResting } = await host.page.call("waiting-messages:read", sessionId);
      return { texts: messages.map(({ text }) => text), isResting };
    },
    // The person's words as the log has them, which shows what was really sent and in which order.
    prompts: async () => (await host.log()).flatMap((message) => promptTextOf(message) ?? []),
    stop: (runId?: string) => host.page.call("agent:stop", sessionId, runId),
  };
}

test("what waits is sent with its files though no page is there, one with each end", async (context) => {
  const { host, play, write } = await begin(context);
  const { page, sessionId, desktop } = host;
  const file = { sessionId, id: randomUUID() };
  await page.call("drafts:hold-file", file, Buffer.from("a,1"));
  // Its size is that of the three bytes held above, and its path is derived from the same session
  // and id.
  const table = { id: "1", filename: "表.csv", mediaType: "text/csv", size: 3, localPath: heldPathOf(file) };
  // A large one stays where it lies.
  const film = {
    id: "2",
    filename: "片.mp4",
    mediaType: "video/mp4",
    size: 4,
    localPath: join(host.layout.agentRunsPath, "../../片.mp4"),
  };
  writeFileSync(film.localPath, "film");
  // Holds the first answer open until the main window is closed, so both waiting messages are sent
  // without it.
  const left = Promise.withResolvers<void>();
  play(
    { steps: [{ say: "答" }, { after: left.promise }, { say: "一" }] },
    { steps: [{ say: "答二" }] },
    { steps: ["silence"] },
  );
  await host.send("第一问");
  await write("第二问", [table]);
  await write("第三问", [film]);
  // Opened first, so that a window is left when the main one closes.
  await page.call("planning:open-window");
  const [main] = desktop.windows.all();
  await main!.userCloses();
  expect(desktop.windows.all()).not.toContain(main);
  left.resolve();

  await until(() => host.asked().length === 3);
  // The third request holds the whole conversation in order, so each waiting message had an answer
  // of its own before the next was sent.
  expect(host.asked()[2]).toMatch(/第一问.*答.*第二问.*答二.*第三问/);
  // The path stands in JSON.
  const [, path] = /- 表\.csv: ((?:[^\\]|\\\\)+)/.exec(host.asked()[1]!)!;
  // The pattern takes doubled backslashes as part of the path and stops at a single one, such as
  // that of the line break. Parsing the piece as a JSON string gives the real path back.
  expect(readFileSync(JSON.parse(`"${path}"`) as string, "utf8")).toBe("a,1");
  // The large file is named by the path at which it was attached.
  expect(host.asked()[2]).toContain(`- 片.mp4: ${inJson(film.localPath)}`);
});

test("a stop lets what waits rest, but not what is written after it; and so does one that comes a moment late", async (context) => {
  const { host, play, write, waiting, prompts, stop } = await begin(context);
  // In order, these answer 一, 改一下, 二 and 三. The half second in the third keeps 二 running while 三
  // is written.
  play(
    { steps: ["silence"] },
    { steps: [{ say: "好" }] },
    { steps: [{ say: "好" }, { waitMs: 500 }] },
    { steps: ["silence"] },
  );
  await host.send("一");
  await write("二");
  // Not awaited, because the next message has to be written after the list has begun to rest but
  // before the stop is done.
  const stopped = stop();
  // From then on it is still under way.
  await until(async () => (await waiting()).isResting);
  await write("改一下");
  await stopped;
  await until(async () => (await prompts()).length === 3);
  // The message written after the stop goes first. Its end then lets the resting one go too.
  expect(await prompts()).toEqual(["一", "改一下", "二"]);

  await write("三");
  // The run of 二, which has ended by the time the stop below names it.
  const { runId } = host.events("external_run_started").at(-1)!;
  await until(async () => (await prompts()).length === 4);
  // What the person saw running when they pressed the button has just made way for the next.
  expect(await stop(runId)).toBe("stopped");
  await write("四");
  // The late stop has ended 三, and 四 has not been sent yet. The first three prompts are skipped.
  expect((await prompts()).slice(3)).toEqual(["三"]);
  play({ steps: [{ say: "好" }] });
  await until(async () => (await prompts()).at(-1) === "四");
  expect(await waiting()).toEqual({ texts: [], isResting: false });
});

test("a killed host has lost nothing, sends nothing by itself, and nothing twice", async (context) => {
  const { host, play, write, waiting, prompts } = await begin(context);
  const { sessionId } = host;
  // Without an answer the turn stays open, so the host is killed in the middle of it.
  play({ steps: ["silence"] });
  const first = randomUUID();
  await host.send("一", first);
  // As if the end had come between the agent's taking it and the list.
  await host.page.call("waiting-messages:add", sessionId, { id: first, text: "一", attachments: [] });
  await write("二");
  await host.restart({ isKilled: true });
  // After the restart both are still listed, and they rest until the person lets them go on.
  expect(await waiting()).toEqual({ texts: ["一", "二"], isResting: true });
  play({ steps: [{ say: "好" }] });
  await host.page.call("waiting-messages:go-on", sessionId);
  await until(async () => (await waiting()).texts.length === 0);
  // 一 stood in the log and in the list under one id, and is not sent a second time.
  expect(await prompts()).toEqual(["一", "二"]);
});

test("during a goal the person's word goes before the next round, and is not refused between two", async (context) => {
  const { host, play, write, prompts } = await begin(context);
  const { page, sessionId } = host;
  // Keeps the first round open until the person's message is on the list.
  const written = Promise.withResolvers<void>();
  play(
    { steps: [{ say: "还在做" }, { after: written.promise }] },
    { steps: [{ say: "改好了" }] },
    { steps: [{ say: "继续" }] },
    { steps: ["silence"] },
  );
  await page.call("agent:goal-start", sessionId, "整理资料");
  await until(() => host.asked().length === 1);
  await write("换成蓝色");
  written.resolve();
  await until(() => host.asked().length === 4);
  // Gives the number of the round for a message that begins one, and the text for one of the
  // person's.
  const rounds = (await host.log()).flatMap((message) => message._goalIteration ?? promptTextOf(message) ?? []);
  // The word comes between rounds 1 and 2, and the goal then goes on by itself to round 3.
  expect(rounds.slice(-4)).toEqual([1, "换成蓝色", 2, 3]);
  expect((await prompts()).at(-1)).toBe("换成蓝色");
});

test("a goal that the person lets go on from their plans ends the rest that a stop has brought to what waits", async (context) => {
  const { host, play, write } = await begin(context);
  const { page, sessionId, desktop } = host;
  // The first request is the one that gets stopped. The second is the resumed goal, and its end
  // has to send what waits as the third.
  play({ steps: ["silence"] }, { steps: [{ say: "还在做" }] }, { steps: ["silence"] });
  await page.call("agent:goal-start", sessionId, "整理资料");
  await until(() => host.asked().length === 1);
  await write("顺便看看这个");
  await page.call("planning:open-window");
  const [main] = desktop.windows.all();
  await main!.userCloses();
  // The plans window was opened last, and the main one is closed. Stop and resume therefore come
  // from a page other than the conversation's.
  const plans = desktop.windows.all().at(-1)!.page;
  await plans.call("agent:stop", sessionId);
  // Resuming needs a paused goal, and the pause may come after the stop has returned.
  await until(async () => (await plans.call("agent:goal-get", sessionId))?.status === "paused");
  await plans.call("agent:goal-resume", sessionId);
  await until(() => host.asked().length === 3);
  expect(host.asked()[2]!.includes("顺便看看这个")).toBe(true);
});
