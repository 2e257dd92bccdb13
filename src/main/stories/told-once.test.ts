/** Turns that end in every other way than well, with both real runtimes: the next request tells all that the person sees, once. */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import * as path from "node:path";
import { test } from "vitest";
import type { Script } from "../../../tools/model-provider";
import { startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

// Holds one long conversation per runtime with a scripted model, and breaks its turns off by
// queued messages, stops and kills. Questions carry numbered markers: ask sends one and waits
// until the session is idle, toldWith sends another and reads the markers back from the request
// that the model got. The steps build on each other, so their order matters.
provideHome();

const say = (text: string): Script => ({ steps: [{ say: text }] });
const bash = (command: string): Script => ({ steps: [{ call: "Bash", with: { command } }] });

test.concurrent.for(["pi", "claude"] as const)("%s", async (runtime, { expect, onTestFinished }) => {
  const host = await startAgentHost(runtime);
  onTestFinished(host.end);
  const { provider, cwd } = host;
  // The fork below puts its own id here. The helpers read it at each call, so they follow to the
  // new session.
  let id = host.sessionId;
  const isBusy = () => host.page.call("agent:get-session-activity", id);
  const stop = () => host.page.call("agent:stop", id);
  const kill = () => host.restart({ isKilled: true });
  await host.page.call("agent:update-session-permission-mode", id, "bypassPermissions");

  async function ask(userMessage: string, script: Script, during?: () => Promise<unknown>): Promise<void> {
    provider.play(script);
    await host.page.call("agent:send-message", { sessionId: id, userMessage, uuid: randomUUID() });
    if (during) {
      // A stop or kill has to meet a turn whose question has reached the model, so the step in
      // between waits for that request.
      await until(() => host.asked().at(-1)?.includes(userMessage));
      await during();
    }
    await until(async () => !(await isBusy()));
  }
  /** What the model has read of questions, and of what commands have printed, when it is asked once more. */
  async function toldWith(question: string): Promise<string> {
    await ask(question, say("好"));
    const { messages } = JSON.parse(host.asked().at(-1)!) as { messages: unknown };
    // Order and repeats are kept, so one comparison finds a marker that is missing as well as one
    // told twice.
    return JSON.stringify(messages)
      .match(/[问插印]\d+/g)!
      .join(" ");
  }

  const join = (userMessage: string, interrupt: boolean) =>
    host.page.call("agent:queue-message", { sessionId: id, userMessage, uuid: randomUUID(), interrupt });

  await ask("问1", { steps: [{ say: "说" }, "silence"] }, async () => {
    provider.play({ steps: [{ say: "慢慢地说".repeat(100) }], piecesPerSecond: 20 });
    await join("插1", true);
    await until(() => JSON.stringify(host.payloads()).includes("慢慢地说"));
    provider.play(say("听到了"));
    await Promise.all([join("插2", false), join("插3", false)]);
  });
  expect(await toldWith("问3")).toBe("问1 插1 插2 插3 问3");

  await ask("问4", { steps: ["silence"] }, stop);
  await ask("问5", { steps: ["silence"] }, kill);
  expect(await toldWith("问6")).toBe("问1 插1 插2 插3 问3 问4 问5 问6");

  const messages = async () => (await host.page.call("agent:get-sdk-messages", id, { tail: 200 })).messages;
  const lastReply = (await messages()).findLast(({ type }) => type === "assistant")!;
  // The fork ends at the reply to 问6, so it starts with the eight markers up to there.
  ({ id } = await host.page.call("agent:fork-session", { sessionId: id, upToMessageUuid: lastReply.uuid! }));
  await ask("问7", { steps: ["silence"] }, kill);
  expect(await toldWith("问8")).toBe("问1 插1 插2 插3 问3 问4 问5 问6 问7 问8");

  // It takes longer to end than anybody waits who has pressed "stop".
  const stubborn = "printf '印%s' 9; trap 'sleep 0.5; exit' TERM; touch stubborn; while :; do sleep 0.05; done";
  await ask("问9", bash(stubborn), async () => {
    // The file is touched after the print and the trap, so the stop finds both done.
    await until(() => existsSync(path.join(cwd.replace(host.sessionId, id), "stubborn")));
    await stop();
  });
  // The command itself says 印%s, which the pattern passes over. 印9 can come only from what it
  // printed.
  expect((await toldWith("问10")).split("问8 ")[1]).toBe("问9 印9 问10");
  expect(JSON.stringify((await messages()).filter(({ type }) => type === "user"))).toContain("印9");
});
