/**
 * What the person sees in a conversation is what the model gets, whatever has come between two turns. Everybody in this
 * conversation numbers their words, and the requests to the provider are laid beside the log.
 */
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { textsIn } from "@riziro/shared";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { test } from "vitest";
import type { Question, Script, ScriptStep } from "../../../tools/model-provider";
import { MODEL, rewind, startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

const bash = (command: string, more?: object) => ({ call: "Bash", with: { command, ...more } });
/**
 * What comes before or instead of a plain answer. 问1 and 问3 are answered and then fall silent, so
 * their turns are still open when they are stopped; 问4 gets no word at all. 问6 waits for the file
 * `go`, which gives the test time to add a message. The description of the background command
 * brings the number 10 into the conversation without anybody asking it.
 */
const work: Record<string, ScriptStep[]> = {
  问1: [{ say: "答1" }, "silence"],
  问3: [{ say: "答3" }, "silence"],
  问4: ["silence"],
  问6: [bash("until [ -e go ]; do sleep 0.05; done")],
  问9: [bash("sleep 1", { run_in_background: true, description: "问10" })],
};

/** The model answers the newest number, after the work that this asks for. */
function answer({ text, results, wantsSummary, toolNames }: Question): Script | undefined {
  if (wantsSummary) return { steps: [{ say: "摘要" }] };
  // A request that offers no tools gets no script from here. Otherwise the last number in the text
  // counts.
  const asked = toolNames.length > 0 && text.match(/问\d+/g)?.at(-1);
  // The work is done only while there are no results yet. 问9 first gets its command, and the
  // request that carries the result gets 答9. A number without work, such as 问5, is answered at
  // once with 答5.
  return asked ? { steps: (results.length === 0 && work[asked]) || [{ say: asked.replace("问", "答") }] } : undefined;
}

/**
 * Each word counts once, and sorting makes the two sides comparable, so the order in which things
 * were told is not checked. Text without numbers gives an empty list.
 */
const wordsIn = (text: string) => [...new Set(text.match(/[问答]\d+/g))].sort();

function saidIn(message: SDKMessage): string {
  if (message.type === "system") return message.message ?? "";
  if (message.type !== "user" && message.type !== "assistant") return "";
  return textsIn(message.message.content).join();
}

test.concurrent.for(["pi", "claude"] as const)("%s", async (runtime, { expect, onTestFinished }) => {
  const host = await startAgentHost(runtime, { project: true, answer });
  onTestFinished(host.end);
  const { sessionId, channelId } = host;
  await host.page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");

  const isShown = (words: string) => until(() => JSON.stringify(host.payloads()).includes(words));
  const add = (userMessage: string, interrupt = false) =>
    host.page.call("agent:queue-message", { sessionId, userMessage, uuid: randomUUID(), interrupt });
  const logOf = async (id: string) => (await host.page.call("agent:get-sdk-messages", id, { tail: 200 })).messages;
  const lastReply = async () => (await logOf(sessionId)).findLast(({ type }) => type === "assistant")!.uuid!;

  /** Asks the next question, and compares what its request tells with what the conversation shows. */
  async function compare(after: string, number: number, id = sessionId): Promise<void> {
    const uuid = randomUUID();
    // The two texts differ, so the check of `_promptText` below can tell that the log keeps the
    // full one.
    const request = { sessionId: id, uuid, userMessage: `问${number}（附说明）`, rawUserMessage: `问${number}` };
    await host.page.call("agent:send-message", request);
    // An empty or unfinished log gives `false`, and the wait goes on until one message consists of
    // exactly the expected answer.
    const log = await until(async () => {
      const messages = await logOf(id);
      return messages.some((message) => saidIn(message) === `答${number}`) && messages;
    });
    // The answer can be in the log before the session is at rest, and the next step needs it at
    // rest.
    await until(async () => !(await host.page.call("agent:get-session-activity", id)));
    expect(log.find((message) => message.uuid === uuid)?._promptText).toBe(request.userMessage);
    const { messages: told } = JSON.parse(host.asked().at(-1)!) as { messages: unknown };
    // The request was sent before its answer existed, so that answer is taken out of what the log
    // shows.
    const seen = wordsIn(log.map(saidIn).join()).filter((word) => word !== `答${number}`);
    // `after` stands first on both sides only so that a failure names its case.
    expect([after, ...wordsIn(JSON.stringify(told))]).toEqual([after, ...seen]);
  }

  const stopped = await host.send("问1");
  await isShown("答1");
  // Added while the turn is open and stopped before the model gets to it, so 问2 is left without an
  // answer.
  await add("问2");
  await host.page.call("agent:stop", sessionId);
  await stopped.end();
  const owed = await host.page.call("agent:fork-session", { sessionId, upToMessageUuid: await lastReply() });
  // Number 16 is spoken in the fork alone and must not turn up in the later comparisons.
  await compare("a fork that is owed a word", 16, owed.id);
  const interrupted = await host.send("问3");
  await isShown("答3");
  await add("问4", true);
  await host.page.call("agent:stop", sessionId);
  await interrupted.end();
  await compare("two stops", 5);
  // The reply 答5, to which both the fork and the rewind further down go back.
  const early = await lastReply();

  // With one turn allowed, the command of 问6 uses up the limit, and 问7 is still waiting when the
  // run ends.
  await host.page.call("settings:update", { agentMaxTurns: 1 });
  const limited = await host.send("问6");
  await isShown("-e go");
  await add("问7");
  writeFileSync(join(host.cwd, "go"), "");
  await limited.end();
  // Set back before 问9, which needs a second request after its command.
  await host.page.call("settings:update", { agentMaxTurns: 0 });
  await compare("a limit", 8);

  await (await host.send("问9")).end();
  await compare("a wake-up", 11);

  const fork = await host.page.call("agent:fork-session", { sessionId, upToMessageUuid: early });
  await compare("a fork", 12, fork.id);
  // What was said after 答5 must now be missing from the log and from the request alike.
  expect(await rewind(host, sessionId, early)).toBe("committed");
  await compare("a rewind", 13);

  const models = [MODEL, "riziro-large"].map((id) => ({ id, name: id, enabled: true }));
  await host.page.call("channel:update", channelId, { models });
  await host.page.call("agent:update-session-model", sessionId, channelId, "riziro-large");
  await compare("a change of model", 14);
  // A killed host cannot put anything in order first, so the next request rests on what was
  // already on disk.
  await host.restart({ isKilled: true });
  await compare("a restart", 15);
});

test("what pi remembers from before its transcripts lay with their sessions goes on, and is deleted with them", async ({
  expect,
  onTestFinished,
}) => {
  const host = await startAgentHost("pi", { answer });
  onTestFinished(host.end);
  const { sessionId, layout } = host;
  await host.turn("问7");
  const [own, shared] = [join(layout.sdkConfigDir, "pi-sessions", sessionId), join(layout.sdkConfigDir, "sessions/pi")];
  mkdirSync(shared, { recursive: true });
  const [name] = readdirSync(own).filter((one) => one.endsWith(".jsonl"));
  // Puts the transcript where it used to lie, in a folder shared by sessions, and under another
  // name, so that it can be recognised after the move.
  renameSync(join(own, name!), join(shared, "前.jsonl"));

  await host.restart();
  await until(() => readdirSync(shared).length === 0);
  expect(readdirSync(own)).toContain("前.jsonl");
  await host.turn("问8");
  // The next turn is written to the same file, so the old transcript was continued and not
  // replaced by a new one.
  expect(readFileSync(join(own, "前.jsonl"), "utf8")).toContain("答8");
  await host.page.call("agent:delete-session", sessionId);
  await until(() => !existsSync(own));
});
