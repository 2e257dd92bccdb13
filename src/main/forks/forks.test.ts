/** Rewinds, forks and handoffs on the whole host, with both real runtimes: what counts is what the provider is told. */
import { randomUUID } from "node:crypto";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { afterAll, beforeAll, describe, test, vi } from "vitest";
import type { Script } from "../../../tools/model-provider";
import { startAgentHost, until, type AgentHost } from "../test-agent-host";

const home = mkdtempSync(join(tmpdir(), "riziro-home-"));
beforeAll(() => {
  // Set before a host starts, so that what is looked up through HOME lands in the temporary folder
  // and not in the real one.
  vi.stubEnv("HOME", home);
  for (const level of ["log", "info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterAll(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

const say = (text: string): Script => ({ steps: [{ say: text }] });
const write = (file_path: string, content: string): Script => ({
  steps: [{ call: "Write", with: { file_path, content } }],
});
const read = (path: string) => readFileSync(path, "utf8");

function storyOf(host: AgentHost) {
  const log = async (id: string) => (await host.page.call("agent:get-sdk-messages", id, { tail: 200 })).messages;
  // Received events pile up over the whole test, so a single run's end shows only as a rise in
  // this count.
  const idleCount = (id: string) =>
    host.page
      .received("agent:stream:event")
      .filter(
        ([{ sessionId, payload }]) =>
          sessionId === id && payload.kind === "riziro_event" && payload.event.type === "run_idle",
      ).length;

  async function send(sessionId: string, userMessage: string, ...scripts: Script[]): Promise<void> {
    // The scripts must be in place before the message goes out, since the model may be asked at
    // once.
    host.provider.play(...scripts);
    // Counted before sending: a run that ended quickly would otherwise be in the count already,
    // and the wait below would not end.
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
      // The last request holds the new question but not its answer, so the expected lists below
      // end with "问N".
      const { messages } = JSON.parse(host.asked().at(-1)!) as { messages: unknown };
      const body = JSON.stringify(messages);
      const { uuid } = (await log(sessionId)).findLast(({ type }) => type === "assistant")!;
      // `knew` boils the request down to its markers in order, such as "问1 答1 问4". File contents
      // like "一" leave no trace in it.
      return { uuid: uuid!, body, knew: body.match(/[问答]\d+|压缩后的摘要/g)!.join(" ") };
    },
  };
}

describe.for<AgentRuntime>(["pi", "claude"])("%s", { timeout: 240_000, concurrent: true }, (runtime) => {
  async function begin(onTestFinished: (end: () => Promise<void>) => void, project?: true) {
    const host = await startAgentHost(runtime, "orchestrator", project && { project });
    // Registered right after the start, so the host is ended even when a later step or an
    // expectation fails.
    onTestFinished(host.end);
    await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
    return { host, id: host.sessionId, ...storyOf(host) };
  }

  test("a rewind takes back files and turns, past a restart and a compaction", async ({ expect, onTestFinished }) => {
    const { host, id, turn, send, log } = await begin(onTestFinished);
    // Without a uuid the field is left out altogether, which clears the session.
    const rewind = (assistantMessageUuid?: string) =>
      host.page.call("agent:rewind-session", { sessionId: id, ...(assistantMessageUuid && { assistantMessageUuid }) });
    const [kept, added] = [join(host.cwd, "kept.txt"), join(host.cwd, "added.txt")];

    const first = await turn(id, 1, write(kept, "一"));
    // Claude's Write tool refuses to overwrite an existing file that has not been read first.
    const readFirst: Script = { steps: [{ call: "Read", with: { file_path: kept } }] };
    await turn(id, 2, readFirst, write(kept, "二"));
    await turn(id, 3, write(added, "三"));
    expect(read(kept)).toBe("二");
    expect((await rewind(first.uuid)).fileRewind).toMatchObject({ canRewind: true });
    // Turn 2 had changed kept.txt and turn 3 had created added.txt, so going back to turn 1
    // restores the one and deletes the other.
    expect([read(kept), existsSync(added)]).toEqual(["一", false]);
    expect((await log(id)).at(-1)!.uuid).toBe(first.uuid);

    // After a restart nothing is left in the host's memory, so turn 4 shows what the rewind left
    // on disk.
    await host.restart();
    const fourth = await turn(id, 4);
    expect(fourth.knew).toBe("问1 答1 问4");
    // `knew` would also match turns retold inside a text block; this rules out a retelling under
    // that name.
    expect(fourth.body).not.toContain("conversation_history");

    // Of a short conversation there is nothing to compact.
    await send(id, `问5 ${"a long text. ".repeat(10_000)}`, say("答5"));
    await turn(id, 6);
    // Bound to requests that want a summary, so that it does not stand in for an ordinary answer.
    const summary: Script = { ...say("压缩后的摘要"), when: ({ wantsSummary }) => wantsSummary };
    await send(id, "/compact", summary, summary);
    const seventh = await turn(id, 7);
    // Only the beginning is fixed here; how many turns stay beside the summary is left open, and
    // the checks below build on `seventh.knew`.
    expect(seventh.knew).toMatch(/^压缩后的摘要/);
    await turn(id, 8);
    const fork = await host.page.call("agent:fork-session", { sessionId: id, upToMessageUuid: seventh.uuid });
    // The fork knows what turn 7 knew, then its answer and the new question, but nothing of turn
    // 8. The rewind below must give the same.
    expect((await turn(fork.id, 9)).knew).toBe(`${seventh.knew} 答7 问9`);
    await rewind(seventh.uuid);
    expect((await turn(id, 9)).knew).toBe(`${seventh.knew} 答7 问9`);
    // Turn 4 lies before the compaction, so the summary has to go and the original messages must
    // come back. Turns 2 and 3 stay away, having been rewound earlier.
    await rewind(fourth.uuid);
    expect((await turn(id, 10)).knew).toBe("问1 答1 问4 答4 问10");

    expect(await rewind()).toMatchObject({ remainingMessages: 0, fileRewind: { canRewind: true } });
    // The first turn had created this file, so clearing the session deletes it.
    expect(existsSync(kept)).toBe(false);
    expect((await turn(id, 11)).knew).toBe("问11");
  });

  test("a fork goes its own way with its own files, and a handoff starts afresh", async ({
    expect,
    onTestFinished,
  }) => {
    const { host, id, turn, send, log } = await begin(onTestFinished);
    const first = await turn(id, 1, write(join(host.cwd, "notes.txt"), "一"));
    await turn(id, 2);
    const before = await log(id);

    const request = { sessionId: id, upToMessageUuid: first.uuid };
    const fork = await host.page.call("agent:fork-session", request);
    // The session's folder has its id in the path, so swapping the id gives the fork's folder.
    const forkCwd = host.cwd.replace(id, fork.id);
    // Changes the fork's copy alone; the comparison below would show "一改" twice if both sessions
    // shared one file.
    writeFileSync(join(forkCwd, "notes.txt"), `${read(join(forkCwd, "notes.txt"))}改`);
    await host.restart();
    const third = await turn(fork.id, 3);
    expect(third.knew).toBe("问1 答1 问3");
    expect(third.body).toContain(join(forkCwd, "notes.txt"));
    // The Write call copied from turn 1 named a path in the source's folder. Left as it was, it
    // would lead the fork's model back there.
    expect(third.body).not.toContain(host.cwd);
    expect([read(join(host.cwd, "notes.txt")), read(join(forkCwd, "notes.txt"))]).toEqual(["一", "一改"]);
    expect(await log(id)).toEqual(before);
    expect((await turn(id, 4)).knew).toBe("问1 答1 问2 答2 问4");

    // The fork is addressed with the uuid from the source's log, so copied messages must keep
    // their uuids.
    await host.page.call("agent:rewind-session", { sessionId: fork.id, assistantMessageUuid: first.uuid });
    expect((await turn(fork.id, 5)).knew).toBe("问1 答1 问5");

    const exploring = host.page.call("agent:fork-session", { ...request, explorationSourceLabel: "这里" });
    if (runtime === "claude") await expect(exploring).rejects.toThrow("探索分支目前仅支持 Pi Agent 会话");
    else
      expect(await exploring).toMatchObject({ explorationParentSessionId: id, explorationSourceMessageId: first.uuid });

    host.provider.play(say("## 目标\n写完笔记"));
    const handoff = await host.page.call("agent:create-handoff-session", { sessionId: id });
    const asked = host.provider.requests.at(-1)!.body as { tools?: unknown[] };
    expect(asked.tools ?? []).toEqual([]);
    // The conversation comes first and the request for a handoff after it. The dot suffices
    // between them, as JSON escapes line breaks.
    expect(JSON.stringify(asked)).toMatch(/答4.*riziro_session_handoff/);
    expect(read(handoff.handoffPath)).toMatch(/^# 会话交接文档\n[^]*源会话模型撰写\n\n---\n\n## 目标\n写完笔记\n$/);
    expect(handoff.session).toMatchObject({ agentRuntime: runtime, permissionMode: "bypassPermissions" });
    // Reading the handoff document has to work even in plan mode.
    await host.page.call("agent:update-session-permission-mode", handoff.session.id, "plan");
    await send(
      handoff.session.id,
      "读交接文档",
      { steps: [{ call: "Read", with: { file_path: handoff.handoffPath } }] },
      say("好"),
    );
    expect(host.asked().at(-1)).toContain("写完笔记");
    // The new session knows the document's words but none of the old conversation's messages.
    expect(host.asked().at(-1)).not.toContain("答4");

    // With ten refusals queued, no model writes the document, and it has to be made from the
    // transcript instead.
    host.provider.play(...Array.from({ length: 10 }, () => ({ refusal: { status: 400, message: "不行" } })));
    const fallback = await host.page.call("agent:create-handoff-session", { sessionId: id });
    expect(fallback.handoffSource).toBe("transcript");
    expect(read(fallback.handoffPath)).toMatch(/notes\.txt[^]*问4[^]*答4/);
  });

  test("a fork in a project outlives its source, and knows of a reply that was stopped", async ({
    expect,
    onTestFinished,
  }) => {
    const { host, id, turn, log } = await begin(onTestFinished, true);
    await turn(id, 1);
    host.provider.play({ steps: [{ say: "答2" }, "silence"] });
    const stopped = await host.send("问2");
    // Stopping before the text has arrived would leave no partial reply to fork from.
    await until(() => JSON.stringify(host.payloads()).includes("答2"));
    await host.page.call("agent:stop", id);
    await stopped.end();
    // Taken before turn 3, while the stopped reply is still the last one in the log.
    const upToMessageUuid = (await log(id)).findLast(({ type }) => type === "assistant")!.uuid!;
    await turn(id, 3);
    const fork = await host.page.call("agent:fork-session", { sessionId: id, upToMessageUuid });
    await host.page.call("agent:delete-session", id);
    // The fork's next turn must not start while the source's folder is still there to read from.
    await until(() => !existsSync(join(host.cwd, ".riziro", "sessions", id)));
    expect((await turn(fork.id, 4)).knew).toBe("问1 答1 问2 答2 问4");
  });
});
