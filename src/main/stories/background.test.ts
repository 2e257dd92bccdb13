/** Work that goes on behind an agent's reply, on the whole host with both real runtimes. */
import { spawn } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { isTaskEnd, promptTextOf } from "@riziro/shared/agent-messages";
import { isProcessAlive } from "@riziro/storage/root";
import { describe, test, type TestContext } from "vitest";
import type { Script, ScriptStep } from "../../../tools/model-provider";
import { startSearchService } from "../../../tools/search-service";
import { needs } from "../../../tools/testing/needs";
import { endsHeardBy, startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

/**
 * The folder is needed at once, as the program below is written into it before any test begins.
 */
const home = provideHome();

/** This program has a child, and says who they are once it listens. Nothing in its name gives a server away. */
const LISTENER = join(home, "app.cjs");
// It prints its line before it writes the file, and the file holds its own pid first and its
// child's second. Tests rely on that order. The file name is relative, so it lands in the folder
// where the command runs.
writeFileSync(
  LISTENER,
  `const child = require("child_process").spawn("sleep", ["600"], { stdio: "ignore" });
  const server = require("net").createServer().listen(0, "127.0.0.1", () => {
    console.log("正在监听");
    require("fs").writeFileSync(process.argv[2], JSON.stringify({ pids: [process.pid, child.pid], port: server.address().port }));
  });`,
);
function listen(name: string): string {
  // This is asked when a test wants a listener, so tests that start none do not depend on the
  // platform.
  needs(process.platform === "linux", "way to see the processes of a shell's programs as Linux shows them");
  return `"${process.execPath}" ${LISTENER} ${name}`;
}
/**
 * It goes on only when the file "go" is there, so a test decides when it ends. The lines before
 * and after the wait tell partial output from the whole.
 */
const BUILD = "echo 开始构建; until [ -e go ]; do sleep 0.05; done; echo 构建产物就绪";

const say = (text: string): Script => ({ steps: [{ say: text }] });
/**
 * Several steps in one script are several tool calls in one answer, while separate scripts answer
 * separate requests.
 */
const calls = (...steps: ScriptStep[]): Script => ({ steps });
const inBackground = (command: string, description?: string) => ({
  call: "Bash",
  with: { command, description, run_in_background: true },
});

// The tests in here run at the same time. So each takes expect from its own context and starts a
// host of its own.
describe.each(["pi", "claude"] as const)("%s", (runtime) => {
  async function begin({ onTestFinished }: TestContext) {
    const host = await startAgentHost(runtime);
    onTestFinished(host.end);
    const { sessionId, cwd } = host;
    // Commands run without a question. The one test about permission sets the mode back for
    // itself.
    await host.page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");
    const processes = () => host.page.call("agent:list-session-processes", { sessionId });
    const ends = () => endsHeardBy(host.page);
    // A missing file gives false and an empty one an empty string. Both keep a wait going, so a
    // file just being created is not parsed too early.
    const text = (name: string) => existsSync(join(cwd, name)) && readFileSync(join(cwd, name), "utf8");
    const listener = async (name: string) =>
      JSON.parse(await until(() => text(name))) as { pids: number[]; port: number };
    return {
      host,
      sessionId,
      processes,
      ends,
      listener,
      // A script is only used for a request that offers tools, so a request without any does not
      // take one out of the order.
      play: (...scripts: Script[]) =>
        host.provider.play(
          ...scripts.map((script): Script => ({ ...script, when: ({ toolNames }) => toolNames.length > 0 })),
        ),
      rowOn: (port: number) => until(async () => (await processes()).find(({ ports }) => ports.includes(port))),
      output: (taskId: string) => host.page.call("agent:get-task-output", { sessionId, taskId }),
      /** `chosen` are files that have changed while a command ran. */
      async takeFilesBack(...chosen: string[]) {
        // Taking back goes in three steps: the offered plan names the files, refining adds the
        // chosen ones by their item ids, and executing carries the refined plan's revision.
        // Without chosen files only what the plan takes by itself goes back.
        const { plan: offered } = await host.page.call("agent:rewind-prepare", {
          sessionId,
          mode: "files",
          target: { kind: "session-start" },
        });
        const { plan } = await host.page.call("agent:rewind-refine", {
          sessionId,
          previousPlanId: offered.planId,
          excludedItemIds: [],
          includedItemIds: offered.files!.filter(({ path }) => chosen.includes(path)).map(({ itemId }) => itemId),
        });
        await host.page.call("agent:rewind-execute", {
          sessionId,
          planId: plan.planId,
          expectedRevision: plan.revision,
        });
      },
      // Splitting gives one piece more than there are occurrences: "a-b-c" split at "-" gives
      // three pieces, so two. Only the latest request is searched, and as it carries the
      // conversation so far, 1 means said once and not repeated.
      timesHeard: (words: string) => host.asked().at(-1)!.split(words).length - 1,
    };
  }

  test.concurrent("a build wakes the agent, and a server lives on until it is stopped", async (context) => {
    const { expect, onTestFinished } = context;
    const { host, sessionId, processes, ends, listener, play, rowOn, output, timesHeard, takeFilesBack } =
      await begin(context);
    play(calls(inBackground(listen("ours"), "预览服务"), inBackground(BUILD, "构建")), say("等构建完成"));
    await host.send("启动服务并构建");
    await until(() => ends().length > 0);
    // The reply has ended but the build has not, so the end says that something is still to come.
    expect(ends()).toMatchObject([{ backgroundTasksPending: true }]);

    // This listener runs in the same folder but was started by the test. Being detached it leads a
    // process group of its own, and the negative pid ends it together with its child.
    const own = spawn(process.execPath, [LISTENER, "theirs"], { cwd: host.cwd, detached: true, stdio: "ignore" });
    onTestFinished(() => void process.kill(-own.pid!));
    const [ours, theirs] = [await listener("ours"), await listener("theirs")];
    const server = await rowOn(ours.port);
    const build = (await processes()).find(({ command }) => command === BUILD)!;
    // Exactly two rows: the foreign listener is not among them although it has a port open in the
    // same folder. What listens counts as a service, the build does not.
    expect(await processes()).toMatchObject([{ isService: true }, { isService: false }]);
    await until(async () => (await output(server.task!.id)).output === "正在监听\n");

    // While it waits it can be spoken to, and waits on.
    play(say("还在构建"));
    await host.page.call("agent:queue-message", { sessionId, uuid: "u2", userMessage: "进度如何", interrupt: false });
    await until(() => ends().length === 2);
    const report = { call: "Write", with: { file_path: join(host.cwd, "report"), content: "好了" } };
    play(calls({ call: "TaskOutput", with: { task_id: server.task!.id } }, report), say("构建好了"));
    // A program would go on at once.
    await setTimeout(2000);
    writeFileSync(join(host.cwd, "go"), "");
    await until(() => ends().length === 3);
    // The build's end carries on the run of the second reply, as the shared run id shows, instead
    // of opening a new one.
    expect(ends()[2]).toMatchObject({ outcomeStatus: "completed", runId: ends()[1]!.runId });
    // The server is still running at the third end, yet nothing is pending any more: only the
    // build was waited for.
    expect(ends().map((end) => end.backgroundTasksPending)).toEqual([true, true, undefined]);
    expect(host.events("run_resumed")).toHaveLength(1);
    await until(() => host.events("run_idle").length === 2);
    // The requests are JSON text, so a line break in the output stands there as a backslash and an
    // n, which is what the doubled backslash looks for.
    expect(["启动服务并构建", "进度如何", "构建产物就绪\\n</", "正在监听"].map(timesHeard)).toEqual([1, 1, 1, 1]);
    const log = await host.log();
    // The waking is not written down as something the person said.
    expect(log.flatMap((message) => promptTextOf(message) ?? [])).toEqual(["启动服务并构建", "进度如何"]);
    expect(log).toContainEqual(expect.objectContaining({ message: "后台任务已完成：构建", task_id: build.task!.id }));
    expect(await output(build.task!.id)).toMatchObject({ status: "completed", output: "开始构建\n构建产物就绪\n" });

    const filesLeft = () => ["report", "go", "theirs"].filter((name) => existsSync(join(host.cwd, name)));
    expect(filesLeft()).toHaveLength(3);
    // The report came from the Write tool and goes back by itself. The other two appeared while
    // commands ran and stay until they are chosen by name.
    await takeFilesBack();
    expect(filesLeft()).toEqual(["go", "theirs"]);
    await takeFilesBack(join(host.cwd, "go"), join(host.cwd, "theirs"));
    expect(filesLeft()).toEqual([]);

    const kill = ({ pid, startTime }: { pid: number; startTime: number }) =>
      host.page.call("agent:kill-process", { sessionId, pid, startTime });
    // A process that the session did not start is refused, even though it is alive.
    expect(await kill({ pid: own.pid!, startTime: Date.now() })).toMatchObject({ ok: false });
    // The system gives pids out again, so a pid counts only together with its start time. Five
    // seconds off is taken for another process.
    expect(await kill({ ...server, startTime: server.startTime - 5_000 })).toMatchObject({ ok: false });
    expect(ours.pids.filter(isProcessAlive)).toEqual(ours.pids);
    expect(await kill(server)).toEqual({ ok: true, message: `已优雅结束进程 ${server.pid}` });
    // Stopping the server takes its child along, though only the server's pid was named.
    expect(ours.pids.filter(isProcessAlive)).toEqual([]);
    expect(await processes()).toEqual([]);

    // What an ordinary command leaves behind is in sight too, and ends with the program.
    const leaving = [`${listen("plain")} &`, `setsid -f ${listen("left")} > /dev/null 2>&1`];
    play(calls(...leaving.map((command) => ({ call: "Bash", with: { command } }))), say("好"));
    await host.turn("再开一个");
    expect(timesHeard(`${server.task!.id}（预览服务）已停止`)).toBe(1);
    const left = await listener("left");
    expect(await rowOn(left.port)).toMatchObject({ pid: left.pids[0] });
    const plain = await listener("plain");
    const { task } = await rowOn(plain.port);
    await until(async () => (await output(task!.id)).output === "正在监听\n");
    await host.restart();
    // Comparing with the foreign pids says two things at once: all that the agent left behind is
    // gone, and what the test started lives on.
    expect([...left.pids, ...plain.pids, ...theirs.pids].filter(isProcessAlive)).toEqual(theirs.pids);
    play(say("我重新启动"), say("好"));
    await host.turn("服务还在吗，请看一下");
    expect(timesHeard(`后台任务 ${task!.id}（`)).toBe(1);
    expect(timesHeard("已不在运行：Riziro 曾经退出")).toBe(1);
    // Another turn is needed to see that the news is not given again: the count stays at 1 where a
    // repetition would make it 2.
    await host.turn("好，请继续");
    expect(timesHeard("已不在运行：Riziro 曾经退出")).toBe(1);
  });

  test.concurrent("a stop ends what its turn has started, a deletion the rest", async (context) => {
    const { expect } = context;
    const { host, sessionId, processes, ends, listener, play, timesHeard, takeFilesBack } = await begin(context);
    play(calls(inBackground(listen("first")), inBackground(listen("second"))), say("都开了"));
    await host.turn("开两个服务");
    const [first, second] = [await listener("first"), await listener("second")];

    // A service that dies finds its session idle, and begins a turn.
    const note = join(host.cwd, "崩溃记录.txt");
    play(calls({ call: "Write", with: { file_path: note, content: "143" } }), say("它崩溃了"));
    process.kill(second.pids[1]!);
    // The default signal is SIGTERM, number 15, and a shell reports such a death as 128 + 15 =
    // 143, the code looked for below.
    process.kill(second.pids[0]!);
    await until(() => host.events("run_idle").length === 2);
    expect([timesHeard("已失败：退出码 143"), existsSync(note)]).toEqual([1, true]);
    await takeFilesBack();
    expect(existsSync(note)).toBe(false);

    // Earlier turns have left ends of their own, so the wait is for one more than there were.
    const before = ends().length;
    play(calls(inBackground(BUILD)), say("等着"));
    const turn = await host.send("构建");
    await until(() => ends().length > before);
    const build = (await processes()).find(({ isService }) => !isService)!;
    await host.page.call("agent:stop", sessionId);
    expect(await turn.end()).toMatchObject({ stoppedByUser: true });
    // The build belongs to the stopped turn and is gone. The first service came from an earlier
    // turn and keeps running.
    expect([build.pid, ...first.pids].filter(isProcessAlive)).toEqual(first.pids);

    await host.page.call("agent:delete-session", sessionId);
    await until(() => !first.pids.some(isProcessAlive));
    // Three runs were started: for the two services, by the crash, and for the build.
    expect(host.events("external_run_started")).toHaveLength(3);
  });

  test.concurrent(
    "a task is allowed as any command is, and its end reaches an agent that is at work",
    async (context) => {
      const { expect } = context;
      const { host, sessionId, ends, play, timesHeard } = await begin(context);
      await host.page.call("agent:update-session-permission-mode", sessionId, "auto");
      // The shell works out the sum, so the output says 2 where the command says $((1+1)). Finding
      // "编译2处出错" therefore proves that the output was heard and not merely the command.
      const failing = "until [ -e go ]; do sleep 0.05; done; echo 编译$((1+1))处出错; exit 2";
      // It lets the failing task end and then holds the agent in this command until the end is in
      // the log. So the news finds it at work.
      const meanwhile = "touch go; until [ -e told ]; do sleep 0.05; done";
      play(
        calls(inBackground(failing)),
        calls({ call: "Bash", with: { command: meanwhile } }),
        say("看到了"),
        say("看到了"),
      );
      const turn = await host.send("构建一下");
      for (const [index, command] of [failing, meanwhile].entries()) {
        // Picking the event by its index keeps the second round from answering the first question
        // again.
        const { request } = await until(() => host.events("permission_request")[index]);
        expect(request).toMatchObject({ toolName: "Bash", toolInput: { command } });
        await host.page.call("agent:permission:respond", {
          ...request,
          behavior: "allow",
          alwaysAllow: false,
        });
      }
      await until(async () => (await host.log()).some(isTaskEnd));
      writeFileSync(join(host.cwd, "told"), "");
      await turn.end();
      // One end in all means that the failure was taken into the running turn and started none of
      // its own.
      expect([ends().length, timesHeard("已失败：退出码 2"), timesHeard("编译2处出错")]).toEqual([1, 1, 1]);
      expect(JSON.stringify(await host.log())).not.toContain("mcp__");
    },
  );

  test.concurrent("what turns have started ends when they are taken back, and writes no more", async (context) => {
    const { expect } = context;
    const { host, sessionId, processes, listener, play, timesHeard } = await begin(context);
    const serve = (name: string) => inBackground(listen(name), name);
    // With its output sent away and the loop in the background, the Bash call returns at once. The
    // loop is left behind, and late.txt would betray that it had survived.
    const late = "(until [ -e go ]; do sleep 0.05; done; echo 1 > late.txt) > /dev/null 2>&1 &";
    play(
      calls(serve("kept")),
      say("开了"),
      calls(serve("second"), { call: "Bash", with: { command: late } }),
      say("好"),
    );
    await host.turn("开一个");
    const again = crypto.randomUUID();
    await (await host.send("再开一个", again)).end();
    const [kept, second] = [await listener("kept"), await listener("second")];

    // The plan is returned before anything is carried out, so a test can first see which commands
    // it would end.
    const takeBack = async (mode: "files" | "both", turnId = again) => {
      const target = { kind: "before-turn", turnId } as const;
      const { plan } = await host.page.call("agent:rewind-prepare", { sessionId, mode, target });
      const { planId, revision } = plan;
      return {
        plan,
        execute: () => host.page.call("agent:rewind-execute", { sessionId, planId, expectedRevision: revision }),
      };
    };
    // A server only shows the files as they are then.
    expect((await takeBack("files")).plan.runningCommands).toEqual([late]);
    // When the conversation goes too, the server of that turn is listed as well, as nobody would
    // know of it any more.
    const both = await takeBack("both");
    expect(both.plan.runningCommands).toEqual(["second", late]);
    const { recoveryId, stillRunning } = await both.execute();
    expect([stillRunning, second.pids.filter(isProcessAlive)]).toEqual([undefined, []]);
    expect([await processes(), kept.pids.filter(isProcessAlive)]).toMatchObject([
      [{ task: { intent: "kept" } }],
      kept.pids,
    ]);
    // A surviving loop would see this within 50 ms, so half a second covers about ten of its
    // looks.
    writeFileSync(join(host.cwd, "go"), "");
    await setTimeout(500);
    expect(existsSync(join(host.cwd, "late.txt"))).toBe(false);

    // Who remembers it again hears that it has ended.
    const [record] = await host.page.call("agent:rewind-recoveries", sessionId);
    await host.page.call("agent:rewind-undo", { sessionId, recoveryId, expectedRevision: record!.revision! });
    play(say("好"));
    await host.turn("怎么样了");
    // The restored turn remembers starting the second server, so its end is news. The kept one
    // still runs and there is nothing to say.
    expect(["（kept）", "（second）已停止"].map(timesHeard)).toEqual([0, 1]);

    // What it has ended itself is news when the turn goes that did so.
    const [server] = await processes();
    // The agent stops the server itself and knows it from this turn. Once the turn is taken back
    // that knowledge is gone, and the next turn has to be told.
    play(calls({ call: "TaskStop", with: { task_id: server!.task!.id } }), say("停了"));
    const stopping = crypto.randomUUID();
    await (await host.send("都停掉", stopping)).end();
    await (await takeBack("both", stopping)).execute();
    play(say("好"));
    await host.turn("服务还在吗");
    expect(timesHeard("（kept）已停止")).toBe(1);
  });

  test.concurrent("an agent that its tasks keep waking ends at the person's limit", async (context) => {
    const { expect } = context;
    const { host, ends, play, timesHeard } = await begin(context);
    await host.page.call("settings:update", { agentMaxTurns: 3 });
    // The number is both the file the command waits for and the last digit of its exit code, so
    // round 1 ends with 11 and round 2 with 12.
    const round = (count: number) => [
      calls(inBackground(`until [ -e ${count} ]; do sleep 0.05; done; exit 1${count}`)),
      say("等"),
    ];
    // The first round takes two requests and the start of the second is the third, which reaches
    // the limit. The last script is left for the turn the person begins afterwards.
    play(...round(1), ...round(2).slice(0, 1), say("知道了"));
    await host.send("修到能过为止");
    for (const count of [1, 2]) {
      await until(() => ends().length === count);
      writeFileSync(join(host.cwd, String(count)), "");
    }
    // The third request was the last, and who is woken once more does not ask.
    await until(() => ends().length === 3);
    expect(ends().map(({ endReason }) => endReason)).toEqual([undefined, "max_turns", "max_turns"]);
    const limit = [expect.stringContaining("已达到 Agent 最大轮次限制（3）")];
    expect(ends().map(({ resultErrors }) => resultErrors)).toEqual([undefined, limit, limit]);
    expect(host.asked()).toHaveLength(3);
    await host.turn("怎么样了");
    // The second failure came when no request was allowed any more, yet it is not lost: the
    // person's next turn brings both.
    expect(["退出码 11", "退出码 12"].map(timesHeard)).toEqual([1, 1]);
  });

  test.concurrent("Riziro's own tools come with their features, and no file is replaced unseen", async (context) => {
    const { expect, onTestFinished } = context;
    const { host, play, timesHeard } = await begin(context);
    const pages = [{ title: "节气", url: "https://example.com/a", content: "种瓜点豆" }];
    const search = await startSearchService({ key: "key", pages });
    onTestFinished(search.close);
    await host.page.call("chat-tool:update-credentials", "web-search", { apiKey: "key", baseUrl: search.url });
    await host.page.call("chat-tool:update-state", "web-search", { enabled: true });
    // The name directly followed by its description is how a tool is defined in a request, so a
    // mere mention of the name does not count.
    const offersDeckTools = () => host.asked().at(-1)!.includes('audit_ppt_delivery","description');

    const file_path = join(host.cwd, "notes.txt");
    const write = calls({ call: "Write", with: { file_path, content: "覆盖" } });
    play(
      calls({ call: "Bash", with: { command: "echo 原文 > notes.txt" } }),
      calls({ call: "Read", with: { file_path } }),
      calls({ call: "clipboard_write_text", with: { text: "复制😀" } }),
      calls({ call: "WebSearch", with: { query: "节气" } }),
      say("好"),
    );
    await host.turn("看看笔记");
    expect(await host.desktop.clipboard.readText()).toBe("复制😀");
    // The emoji counts as one character although it takes two units in a JavaScript string, so
    // "复制😀" makes 3 and not 4.
    expect([timesHeard("已写入 3 个字符"), timesHeard("种瓜点豆") > 0, offersDeckTools()]).toEqual([1, true, false]);

    // The agent has read the file in the turn before, and this change comes after it, so what it
    // knows is out of date when it writes.
    writeFileSync(file_path, "用户后来改的");
    play(
      write,
      calls({ call: "plan_ppt_visuals", with: { deckIntent: "复盘", slides: [{ title: "增长趋势" }] } }),
      say("好"),
    );
    await host.turn("做一份 PPT");
    expect([readFileSync(file_path, "utf8"), timesHeard('slidePurpose\\": ')]).toEqual(["用户后来改的", 1]);
    // Reading again makes the same Write go through, so the refusal depends on the changed content
    // and not on the file.
    play(calls({ call: "Read", with: { file_path } }), write, say("好"));
    await host.turn("再试试");
    expect([readFileSync(file_path, "utf8"), offersDeckTools()]).toEqual(["覆盖", true]);
  });
});
