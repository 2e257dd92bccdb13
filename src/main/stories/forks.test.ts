/** Rewinds, forks and handoffs on the whole host, with both real runtimes: what counts is what the provider is told. */
import { randomUUID } from "node:crypto";
import {
  appendFileSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { describe, test } from "vitest";
import type { Script } from "../../../tools/model-provider";
import { rewind, startAgentHost, until, inJson, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

// Called for its effect alone: the stories take their paths from `host.cwd` and `host.layout`.
provideHome();

const say = (text: string): Script => ({ steps: [{ say: text }] });
/**
 * A script that ends in a tool call leaves the turn open, because the runtime asks the provider
 * again with the tool's result. Another script has to follow, and `turn` adds the closing answer
 * itself.
 */
const write = (file_path: string, content: string): Script => ({
  steps: [{ call: "Write", with: { file_path, content } }],
});
const look = (file_path: string): Script => ({ steps: [{ call: "Read", with: { file_path } }] });
const read = (path: string) => readFileSync(path, "utf8");

function storyOf(host: AgentHost) {
  const log = async (id: string) => (await host.page.call("agent:get-sdk-messages", id, { tail: 200 })).messages;
  // The received events pile up over the whole test and for all sessions, so the end of a turn can
  // only be told by this number growing.
  const idleCount = (id: string) =>
    host.page
      .received("agent:stream:event")
      .filter(
        ([{ sessionId, payload }]) =>
          sessionId === id && payload.kind === "riziro_event" && payload.event.type === "run_idle",
      ).length;

  // The scripts are queued and the count is taken before the message goes out. Otherwise a quick
  // turn could find no answer, or end before anyone counted.
  async function send(sessionId: string, userMessage: string, ...scripts: Script[]): Promise<void> {
    host.provider.play(...scripts);
    const before = idleCount(sessionId);
    await host.page.call("agent:send-message", { sessionId, userMessage, uuid: randomUUID() });
    await until(() => idleCount(sessionId) > before);
  }

  return {
    log,
    send,
    /** Asks "问N" and answers "答N". Resolves with the reply's uuid, and with the words that the model was shown. */
    async turn(sessionId: string, number: number, ...steps: Script[]) {
      await send(sessionId, `问${number}`, ...steps, say(`答${number}`));
      // The last request of a turn is the one answered with `答N`, so it carries the whole history
      // that the model was shown. Only `messages` is searched, not the rest of the request.
      const { messages } = JSON.parse(host.asked().at(-1)!) as { messages: unknown };
      const body = JSON.stringify(messages);
      const { uuid } = (await log(sessionId)).findLast(({ type }) => type === "assistant")!;
      // Reduces the history to its marks in order, for example `问1 答1 问2`. That makes a dropped,
      // doubled or misplaced turn visible in one string.
      return { uuid: uuid!, body, knew: body.match(/[问答]\d+|压缩后的摘要/g)!.join(" ") };
    },
  };
}

// Both runtimes run at the same time, so each test takes `expect` and `onTestFinished` from its
// own context and not from the import.
describe.for<AgentRuntime>(["pi", "claude"])("%s", { concurrent: true }, (runtime) => {
  async function begin(onTestFinished: (end: () => Promise<void>) => void, project?: true) {
    const host = await startAgentHost(runtime, project && { project });
    onTestFinished(host.end);
    // Lets the scripted Write calls run without a question that nobody here would answer.
    await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
    return { host, id: host.sessionId, ...storyOf(host) };
  }

  // One story, for hosts and turns are what costs: each turn proves the step before it, and is what a later one drops.
  test("forks, rewinds and handoffs, past a restart and a compaction", async ({ expect, onTestFinished }) => {
    const { host, id, turn, send, log } = await begin(onTestFinished);
    const [kept, added] = [join(host.cwd, "kept.txt"), join(host.cwd, "added.txt")];
    const besideLog = (sessionId: string, name: string) =>
      join(host.layout.agentSessionsDir, `${sessionId}-${name}.jsonl`);
    // Adds a task to the record beside the session's log. `earlier` comes after the first reply
    // and `later` after the second; a fork at the first reply has only `earlier`, so what happens
    // before the next question still belongs to that reply.
    function planTask(taskId: string): void {
      const event = {
        type: "task_created",
        taskId,
        timestamp: Date.now(),
        payload: { subject: taskId, dependsOn: [] },
      };
      appendFileSync(besideLog(id, "graph"), `${JSON.stringify(event)}\n`);
    }

    const first = await turn(id, 1, write(kept, "一"));
    planTask("earlier");
    await turn(id, 2, look(kept), write(kept, "二"));
    planTask("later");
    const before = await log(id);
    const request = { sessionId: id, upToMessageUuid: first.uuid };
    const fork = await host.page.call("agent:fork-session", request);
    expect(await log(id)).toEqual(before);
    expect(read(besideLog(fork.id, "graph")).match(/"taskId":"\w+"/g)).toEqual(['"taskId":"earlier"']);
    if (runtime === "pi") {
      expect(read(besideLog(fork.id, "pi-harness")).match(/goal_\w+/g)).toEqual(["goal_created", "goal_settled"]);
    }
    const exploring = host.page.call("agent:fork-session", { ...request, explorationSourceLabel: "这里" });
    if (runtime === "claude") await expect(exploring).rejects.toThrow("探索分支目前仅支持 Pi Agent 会话");
    else
      expect(await exploring).toMatchObject({ explorationParentSessionId: id, explorationSourceMessageId: first.uuid });
    // The fork has its own copy of the file, in the state of the moment of forking: the
    // conversation ends at turn one, yet the copy holds `二`, and `改` makes it `二改`.
    const keptByFork = kept.replace(id, fork.id);
    appendFileSync(keptByFork, "改");
    expect((await turn(id, 3, write(added, "三"))).knew).toBe("问1 答1 问2 答2 问3");

    expect(read(kept)).toBe("二");
    // Going back to the first reply restores `kept.txt` to `一` and removes `added.txt`, which only
    // turn three created. The fork's copy must not change with it.
    expect(await rewind(host, id, first.uuid)).toBe("committed");
    expect([read(kept), existsSync(added), read(keptByFork)]).toEqual(["一", false, "二改"]);
    expect((await log(id)).findLast(({ type }) => type === "assistant")!.uuid).toBe(first.uuid);

    await host.restart();
    const inFork = await turn(fork.id, 20);
    expect(inFork.knew).toBe("问1 答1 问20");
    expect(inFork.body).toContain(inJson(keptByFork));
    // The fork must be told of its own folder only; a leftover path would send its tools to the
    // files of the source session.
    expect(inFork.body).not.toContain(inJson(host.cwd));
    // Replies keep their uuid in a fork, so the one from the source session is valid here too.
    await rewind(host, fork.id, first.uuid);
    expect((await turn(fork.id, 21)).knew).toBe("问1 答1 问21");
    const fourth = await turn(id, 4);
    expect(fourth.knew).toBe("问1 答1 问4");
    // The runtime went on from its own record, also past the rewind and the restart; the history
    // was not told again as a block of text.
    expect(fourth.body).not.toContain("conversation_history");

    // Of a short conversation there is nothing to compact.
    await send(id, `问5 ${"a long text. ".repeat(10_000)}`, say("答5"));
    await turn(id, 6);
    // `when` reserves this script for a request that wants a summary, so no other request uses it
    // up.
    const summary: Script = { ...say("压缩后的摘要"), when: ({ wantsSummary }) => wantsSummary };
    await send(id, "/compact", summary, summary);
    const seventh = await turn(id, 7);
    expect(seventh.knew).toMatch(/^压缩后的摘要/);

    host.provider.play(say(`## 目标\n写完笔记\n${kept}`));
    const handoff = (await host.page.call("agent:create-handoff-session", { sessionId: id }))!;
    // The request for the document comes on top of the whole conversation, so `答7` stands before
    // it.
    expect(JSON.stringify(host.provider.requests.at(-1)!.body)).toMatch(/答7.*riziro_session_handoff/);
    const written = read(handoff.handoffPath);
    expect(written).toMatch(/^# 会话交接文档\n[^]*源会话模型撰写\n\n---\n\n## 目标\n写完笔记\n.+\n$/);
    // The model wrote a path in the source's folder. The document names the same file in the new
    // session's folder, which has a copy of it.
    expect(written).toContain(kept.replace(id, handoff.session.id));
    expect(handoff.session).toMatchObject({ agentRuntime: runtime, permissionMode: "bypassPermissions" });
    expect(await host.record()).toMatchObject({ permissionMode: "bypassPermissions" });
    expect(read(kept.replace(id, handoff.session.id))).toBe("一");
    await host.page.call("agent:update-session-permission-mode", handoff.session.id, "plan");
    await send(handoff.session.id, "读交接文档", look(handoff.handoffPath), say("好"));
    expect(host.asked().at(-1)).toContain("写完笔记");
    // The new session knows the work only through the document it has just read, and not through
    // the old conversation.
    expect(host.asked().at(-1)).not.toContain("答7");

    const lateFork = await host.page.call("agent:fork-session", { sessionId: id, upToMessageUuid: seventh.uuid });
    // The fork and the rewound source both end at the seventh reply, so both must go on from the
    // summary and carry nothing of the handoff request that came after it.
    await rewind(host, id, seventh.uuid);
    for (const one of [lateFork.id, id]) {
      const { knew, body } = await turn(one, 8);
      expect(knew).toBe(`${seventh.knew} 答7 问8`);
      expect(body).not.toContain("写完笔记");
    }
    // This goes back past the compaction: the model gets the original turns again and no summary.
    await rewind(host, id, fourth.uuid);
    expect((await turn(id, 9)).knew).toBe("问1 答1 问4 答4 问9");

    // Without a reply to go back to, the rewind empties the conversation and takes away the file
    // that turn one had created.
    expect(await rewind(host, id)).toBe("committed");
    expect(existsSync(kept)).toBe(false);
    expect((await turn(id, 10, write(added, "十"))).knew).toBe("问10");

    const { length } = await host.page.call("agent:list-sessions", true);
    // The answer starts and never ends, so the stop lands in the middle of the handoff. That has
    // to give null and leave no half-made session in the list.
    host.provider.play({ steps: [{ say: "写到一半" }, "silence"] });
    const handingOff = host.page.call("agent:create-handoff-session", { sessionId: id });
    await until(() => JSON.stringify(host.payloads()).includes("写到一半"));
    await host.page.call("agent:stop", id);
    expect(await handingOff).toBeNull();
    expect(await host.page.call("agent:list-sessions", true)).toHaveLength(length);

    // With each attempt refused the model writes no document, and one is put together from the
    // log: the files, then the questions and answers.
    host.provider.play(...Array.from({ length: 10 }, () => ({ refusal: { status: 400, message: "不行" } })));
    const fallback = (await host.page.call("agent:create-handoff-session", { sessionId: id }))!;
    expect(fallback.handoffSource).toBe("transcript");
    expect(read(fallback.handoffPath)).toMatch(/- added\.txt[^]*问10[^]*答10/);
  });

  test("turns that a power cut took from the runtime's own record are told again", async ({
    expect,
    onTestFinished,
  }) => {
    const { host, id, turn } = await begin(onTestFinished);
    await turn(id, 1);
    // Finds the runtime's own record by its content, since the two runtimes lay out their folders
    // differently.
    const [record] = readdirSync(host.layout.sdkConfigDir, { recursive: true, encoding: "utf8" })
      .map((name) => join(host.layout.sdkConfigDir, name))
      .filter((path) => path.endsWith(".jsonl") && read(path).includes("答1"));
    const flushed = readFileSync(record!);
    await turn(id, 2);
    await turn(id, 3);
    await host.restart();
    // The record goes back to its state after turn one, followed by 300 zero bytes, as a file can
    // look that had grown before its data reached the disk. Turns two and three are now only in
    // the host's log.
    writeFileSync(record!, Buffer.concat([flushed, Buffer.alloc(300)]));
    expect((await turn(id, 4)).knew).toBe("问1 答1 问2 答2 问3 答3 问4");
    expect((await turn(id, 5)).knew).toBe("问1 答1 问2 答2 问3 答3 问4 答4 问5");
    await host.restart();
    const { knew, body } = await turn(id, 6);
    // The last eight characters are `问5 答5 问6`. Three parts mean that `conversation_history`
    // occurs twice, as one opening and one closing tag do; a second retelling would raise the
    // number.
    expect([knew.slice(-8), body.split("conversation_history").length]).toEqual(["问5 答5 问6", 3]);
  });

  test("a fork in a project outlives its source, and knows of a reply that was stopped", async ({
    expect,
    onTestFinished,
  }) => {
    const { host, id, turn, log } = await begin(onTestFinished, true);
    await turn(id, 1);
    host.provider.play({ steps: [{ say: "答2" }, "silence"] });
    const stopped = await host.send("问2");
    // The stop has to wait until the words have arrived, or there would be no partial reply to
    // keep.
    await until(() => JSON.stringify(host.payloads()).includes("答2"));
    await host.page.call("agent:stop", id);
    await stopped.end();
    const lastReply = async (sessionId: string) =>
      (await log(sessionId)).findLast(({ type }) => type === "assistant")!.uuid!;
    // Read before turn three, so this is the uuid of the reply that was stopped.
    const upToMessageUuid = await lastReply(id);
    await turn(id, 3);
    const attachedDirectories = [realpathSync(mkdtempSync(join(dirname(host.cwd), "attached-")))];
    await host.page.call("agent:attach-directory", { sessionId: id, directoryPath: attachedDirectories[0]! });
    await host.page.call("agent:update-session-agent-effort", id, "low");
    const fork = await host.page.call("agent:fork-session", { sessionId: id, upToMessageUuid });
    expect(fork).toMatchObject({ attachedDirectories, agentEffort: "low" });
    await host.page.call("agent:delete-session", id);
    // The fork may go on only when the source's folder is really gone, or the turn below would not
    // prove that it manages without it.
    await until(() => !existsSync(join(host.cwd, ".riziro", "sessions", id)));
    expect((await turn(fork.id, 4)).knew).toBe("问1 答1 问2 答2 问4");

    // An import from another computer brings the log, and nothing of what the runtime has remembered.
    const memories = [host.layout.sdkConfigDir, join(host.cwd, ".riziro", "sessions", fork.id, "pi")];
    // One folder for each runtime's memory; `force` passes over one that does not exist.
    memories.forEach((folder) => rmSync(folder, { recursive: true, force: true }));
    const request = { sessionId: fork.id, upToMessageUuid: await lastReply(fork.id) };
    const next = await host.page.call("agent:fork-session", request);
    // With those memories gone, all that the new fork knows can come only from the log.
    expect((await turn(next.id, 5)).knew).toBe("问1 答1 问2 答2 问4 答4 问5");
  });
});
