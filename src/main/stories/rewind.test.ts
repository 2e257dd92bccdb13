/** Turns are taken back on the whole host, with both real runtimes and real captures. */
import { execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { isTaskEnd } from "@riziro/shared/agent-messages";
import type { RewindMode, RewindPlan, RewindTarget } from "@riziro/shared/messages";
import { expect, onTestFinished, test, vi } from "vitest";
import type { Script } from "../../../tools/model-provider";
import type { ConversationWriter } from "../way-back/forks";
import { MODEL, startAgentHost, until, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

/** What happens to a session between the rewind of its files and that of its conversation. */
const beforeCut = vi.hoisted(() => new Map<string, () => unknown>());
vi.mock("../way-back/forks", async (original) => {
  const forks = await original<typeof import("../way-back/forks")>();
  function createConversationWriter(...parts: Parameters<typeof forks.createConversationWriter>): ConversationWriter {
    const writer = forks.createConversationWriter(...parts);
    return {
      ...writer,
      async cutConversation(sessionId, keptCount) {
        await beforeCut.get(sessionId)?.();
        return writer.cutConversation(sessionId, keptCount);
      },
    };
  }
  return { ...forks, createConversationWriter };
});

provideHome();

const call = (name: string, input: object): Script => ({ steps: [{ call: name, with: input }] });
const lines = (first: string, last: string) => `${first}\n二\n三\n四\n五\n六\n${last}\n`;
const BINARY = Buffer.from([0, 0xff, 0xfe, 1, 13, 10]);

function driverOf(host: AgentHost) {
  const { sessionId } = host;
  const at = (name: string) => join(host.cwd, name);
  const settings = ["user.name=a", "user.email=a@b", "core.quotePath=false"].flatMap((setting) => ["-c", setting]);
  return {
    at,
    git: (...words: string[]) => execFileSync("git", [...settings, ...words], { cwd: host.cwd, encoding: "utf8" }),
    read: (name: string) => readFileSync(at(name), "utf8"),
    files: () =>
      readdirSync(host.cwd, { withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map(({ name }) => [name, readFileSync(at(name), "hex"), statSync(at(name)).mode]),
    async turn(prompt: string, ...work: Script[]): Promise<RewindTarget> {
      const scripts = [...work, { steps: [{ say: `答${prompt.slice(0, 3)}` }] }];
      host.provider.play(...scripts.map((script): Script => ({ ...script, when: (q) => q.toolNames.length > 0 })));
      const turnId = randomUUID();
      await (await host.send(prompt, turnId)).end();
      return { kind: "before-turn", turnId };
    },
    prepare: async (target: RewindTarget, mode: RewindMode = "both") =>
      (await host.page.call("agent:rewind-prepare", { sessionId, target, mode })).plan,
    execute: ({ planId, revision }: RewindPlan) =>
      host.page.call("agent:rewind-execute", { sessionId, planId, expectedRevision: revision }),
    records: () => host.page.call("agent:rewind-recoveries", sessionId),
    async undoLast() {
      const { recoveryId, revision = { session: 0, files: 0, state: 0 } } = (await this.records())[0]!;
      return host.page.call("agent:rewind-undo", { sessionId, recoveryId, expectedRevision: revision });
    },
  };
}

const effectsOf = (items: RewindPlan["files"]) =>
  Object.fromEntries(items!.map(({ relativePath, action, reason }) => [relativePath, `${action} ${reason}`]));

test.concurrent.for(["pi", "claude"] as const)(
  "%s: what the plan says happens, the model forgets, and an undo brings all of it back",
  async (runtime, { expect, onTestFinished }) => {
    const host = await startAgentHost(runtime, { project: true });
    onTestFinished(host.end);
    const way = driverOf(host);
    const { at, read } = way;
    const edit = (name: string, old_string: string, new_string: string) => [
      call("Read", { file_path: at(name) }),
      call("Edit", { file_path: at(name), old_string, new_string }),
    ];
    // What can be taken back is not asked about.
    await host.page.call("agent:update-session-permission-mode", host.sessionId, "auto");
    for (const name of ["merged.txt", "clash.txt"]) writeFileSync(at(name), lines("一", "七"));
    writeFileSync(at("old.bin"), BINARY);

    await way.turn("第一问：请记住苹果");
    const second = await way.turn(
      `第二问：请修改文件${"。".repeat(70_000)}结尾`,
      ...edit("merged.txt", "一", "壹"),
      ...edit("clash.txt", "一", "壹"),
      call("Write", { file_path: at("made.sh"), content: "echo 1\n" }),
    );
    // To take away a file of the person's would be asked about.
    await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
    await way.turn("第三问：请运行命令", call("Bash", { command: "rm old.bin; printf '\\0\\377' > new.bin" }));

    const early = await way.prepare(second);
    writeFileSync(at("merged.txt"), lines("壹", "我的七"));
    writeFileSync(at("clash.txt"), lines("我的壹", "七"));
    chmodSync(at("merged.txt"), 0o764);
    const [files, log] = [way.files(), await host.log()];
    await expect(way.execute(early)).rejects.toMatchObject({ code: "CONFLICT" });

    const plan = await way.prepare(second);
    expect(plan.prompts.map((prompt) => prompt.slice(0, 3))).toEqual(["第二问", "第三问"]);
    expect(effectsOf(plan.files)).toEqual({
      "merged.txt": "restore clean-merge",
      "clash.txt": "keep conflict-kept-current",
      "made.sh": "delete restored-verbatim",
      "new.bin": "delete restored-verbatim",
      "old.bin": "restore restored-verbatim",
    });
    expect(way.files()).toEqual(files);
    const { status, undoable, items } = await way.execute(plan);
    expect([status, undoable, effectsOf(items)]).toEqual(["committed", true, effectsOf(plan.files)]);
    expect([read("merged.txt"), read("clash.txt")]).toEqual([lines("一", "我的七"), lines("我的壹", "七")]);
    expect([existsSync(at("made.sh")), readFileSync(at("old.bin"))]).toEqual([false, BINARY]);
    await expect(way.execute(plan)).rejects.toMatchObject({ code: "PLAN_STALE" });
    expect(await host.page.call("agent:restore-active-streams", [host.sessionId])).toEqual([]);

    // An undo writes over nothing, and survives a restart.
    await host.restart();
    expect(await way.records()).toMatchObject([{ undoable: true }]);
    writeFileSync(at("made.sh"), "mine");
    await until(() => host.page.received("agent:workspace-files-changed").length > 0);
    expect(await way.records()).toMatchObject([{ undoable: true, changedFiles: ["made.sh"] }]);
    rmSync(at("made.sh"));
    await way.undoLast();
    expect([way.files(), await host.log()]).toEqual([files, log]);
    await way.turn("第四问：你还记得什么");
    for (const known of ["第三问", "结尾", "printf"]) expect(host.asked().at(-1)).toContain(known);
    expect(host.asked().at(-1)).not.toContain("workspace_rewind_notice");

    await way.execute(await way.prepare(second));
    await way.turn("第五问：现在还记得什么");
    expect(host.asked().at(-1)).toMatch(/苹果.*答第一问.*<workspace_rewind_notice>.*恢复 2 个.*clash\.txt.*第五问/);
    expect(host.asked().at(-1)).not.toMatch(/第[二三四]问/);
    // Once the conversation has gone on, the files that nobody has changed can still come back.
    expect(await way.records()).toMatchObject([{ undoable: true, isCurrent: false }, { state: "undone" }]);
    writeFileSync(at("made.sh"), "mine");
    const fifth = await host.log();
    expect(await way.undoLast()).toMatchObject({ mode: "files", changedFiles: ["made.sh"] });
    expect([read("made.sh"), read("merged.txt"), existsSync(at("old.bin"))]).toEqual([
      "mine",
      lines("壹", "我的七"),
      false,
    ]);
    expect(await host.log()).toEqual(fifth);

    const sixth = await way.turn("第六问：再写一个文件", call("Write", { file_path: at("six.txt"), content: "6" }));
    expect(host.asked().at(-1)).toMatch(/恢复 2 个.*第五问.*用户撤销了刚才的文件回退.*第六问/);
    const refined = {
      previousPlanId: (await way.prepare(sixth)).planId,
      sessionId: host.sessionId,
      excludedItemIds: [],
    };
    await expect(
      host.page.call("agent:rewind-refine", {
        ...refined,
        includedItemIds: [`shadow:${host.workspace.id}:merged.txt`],
      }),
    ).rejects.toMatchObject({ code: "TARGET_NOT_FOUND" });
    const whole = await host.log();
    await way.execute(await way.prepare(sixth, "files"));
    expect([existsSync(at("six.txt")), await host.log()]).toEqual([false, whole]);
    await way.undoLast();
    await way.execute(await way.prepare({ kind: "session-start" }, "conversation"));
    expect([read("six.txt"), await host.log()]).toEqual(["6", []]);
    await way.turn("第七问：从头开始");
    expect(host.asked().at(-1)).not.toMatch(/第[一五六]问/);
  },
);

test.concurrent(
  "a rewind has the session to itself, and one that fails or is killed on its way is said and can be finished",
  async ({ expect, onTestFinished }) => {
    const host = await startAgentHost("pi");
    onTestFinished(host.end);
    const way = driverOf(host);
    await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
    const first = await way.turn("第一问：写一个文件", call("Write", { file_path: way.at("a.txt"), content: "a" }));
    const log = await host.log();

    beforeCut.set(host.sessionId, async () => {
      await expect(host.send("插进来的话")).rejects.toThrow("会话正在回退，请稍候再试");
      throw new Error("写不了");
    });
    const failed = await way.execute(await way.prepare(first));
    expect(failed).toMatchObject({ status: "recovery-required", error: "写不了", undoable: true });
    await way.undoLast();
    await expect(way.execute(await way.prepare(first, "conversation"))).rejects.toThrow("写不了");
    expect([way.read("a.txt"), await way.records()]).toMatchObject(["a", [{ state: "undone" }]]);

    await host.page.call("agent:confirm-working-done", host.sessionId);
    // The disk is taken as it is at this moment; the quit waits for the rewind.
    const restarted = new Promise((resolve) =>
      beforeCut.set(host.sessionId, () => resolve(host.restart({ isKilled: true }))),
    );
    way.execute(await way.prepare(first)).catch(() => {});
    await restarted;
    beforeCut.delete(host.sessionId);
    await until(async () => (await host.record()).completedButUnconfirmed);
    expect((await way.records())[0]).toMatchObject({
      state: "unfinished",
      isCurrent: true,
      undoable: false,
      target: first,
    });
    expect([existsSync(way.at("a.txt")), await host.log()]).toEqual([false, log]);

    const rest = await way.prepare(first);
    host.provider.play({ when: ({ toolNames }) => toolNames.length > 0, steps: ["silence"] });
    const asked = host.asked().length;
    const running = await host.send("第二问：一直不答");
    await until(() => host.asked().length > asked);
    expect(host.asked().at(-1)).toContain("可能有一部分已经回退");
    await expect(way.execute(rest)).rejects.toThrow("会话正在运行中，请停止后再回退");
    await host.page.call("agent:stop", host.sessionId);
    await running.end();
    expect(await way.execute(await way.prepare(first))).toMatchObject({ status: "committed", items: [] });
    expect(await host.log()).toEqual([]);
  },
);

test.concurrent(
  "in a repository nothing that goes stays staged, and commits are told of",
  async ({ expect, onTestFinished }) => {
    const host = await startAgentHost("pi", { project: true });
    onTestFinished(host.end);
    const way = driverOf(host);
    const { git } = way;
    const status = () => git("status", "--porcelain", "--", ":!.riziro");
    await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
    for (const name of ["旧.md", "mine.md", "plan.md"]) writeFileSync(way.at(name), `${name}\n`);
    for (const args of [
      ["init", "-q"],
      ["add", "旧.md", "mine.md", "plan.md"],
      ["commit", "-qm", "一"],
    ])
      git(...args);
    writeFileSync(way.at("mine.md"), "mine\n");
    git("add", "mine.md");

    const move = "git mv 旧.md 新.md; echo more >> plan.md; git add plan.md";
    const moved = await way.turn("第一问：改名", call("Bash", { command: move }));
    expect(status()).toBe("M  mine.md\nM  plan.md\nR  旧.md -> 新.md\n");
    const plan = await way.prepare(moved);
    expect(plan.commits).toBe(0);
    await way.execute(plan);
    expect(status()).toBe("M  mine.md\n");

    writeFileSync(way.at("plan.md"), "mine too\n");
    writeFileSync(way.at("neu.md"), "new\n");
    const all = await way.turn("第二问：全部暂存", call("Bash", { command: "echo x > 旧.md; git add -A" }));
    expect(status()).toBe("M  mine.md\nA  neu.md\nM  plan.md\nM  旧.md\n");
    await way.execute(await way.prepare(all));
    expect(status()).toBe("M  mine.md\n M plan.md\n?? neu.md\n");

    const commit = "sleep 1; echo x > x.md; git add x.md; git -c user.name=a -c user.email=a@b commit -qm 二 x.md";
    const committed = await way.turn("第三问：提交", call("Bash", { command: commit }));
    expect(await way.prepare(committed)).toMatchObject({ commits: 1 });
  },
);

test.concurrent(
  "a server that ends because its files are taken back is no news to an agent that has forgotten it",
  async ({ expect, onTestFinished }) => {
    const host = await startAgentHost("pi");
    onTestFinished(host.end);
    const way = driverOf(host);
    const { sessionId, page } = host;
    await page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");
    const server = { command: "while [ -e app.js ]; do sleep 0.02; done; exit 1", run_in_background: true };
    const served = await way.turn(
      "第一问：启动服务",
      call("Write", { file_path: way.at("app.js"), content: "1" }),
      call("Bash", { ...server, keeps_running: true }),
    );
    const processes = () => page.call("agent:list-session-processes", { sessionId });
    expect(await processes()).toHaveLength(1);

    beforeCut.set(sessionId, () => until(async () => (await processes()).length === 0));
    expect(await way.execute(await way.prepare(served))).toMatchObject({ status: "committed" });
    await way.turn("第二问：重新开始");
    expect([host.events("external_run_started").length, (await host.log()).filter(isTaskEnd)]).toEqual([2, []]);
  },
);

test.concurrent.for(["pi", "claude"] as const)(
  "%s: a rewind names what stays outside for as long as it is there, and what was only proposed goes with its turn",
  async (runtime, { expect, onTestFinished }) => {
    const host = await startAgentHost(runtime);
    onTestFinished(host.end);
    const way = driverOf(host);
    const { page } = host;
    await page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
    const daily = { name: "早报", prompt: "写早报", scheduleType: "daily", timeOfDay: "09:00" };
    const target = await way.turn(
      "每天九点写早报",
      call("mcp__automation__create_automation", daily),
      call("mcp__planning__create_todo", { title: "看早报" }),
      call("mcp__planning__create_todo", { title: "" }),
      call("mcp__planning__list_todos", {}),
      call("Bash", { command: "git push 2> /dev/null; true" }),
      call("mcp__goal_proposal__propose_goal", { objective: "办一份报纸", rationale: "要很多天" }),
    );
    const outside = async () => (await way.prepare(target)).leftOutside;
    const pushed = "执行命令「git push」";
    expect(await outside()).toEqual(["创建定时任务「早报」", "创建待办「看早报」", pushed]);
    const [automation] = await page.call("automation:list");
    await page.call("automation:delete", automation!.id);
    expect(await outside()).toEqual(["创建待办「看早报」", pushed]);

    const proposals = async () => (await page.call("agent:goal-proposals")).map(({ objective }) => objective);
    expect(await proposals()).toEqual(["办一份报纸"]);
    await way.execute(await way.prepare(target));
    expect(await proposals()).toEqual([]);
    await way.undoLast();
    expect(await proposals()).toEqual(["办一份报纸"]);
    expect((await way.prepare(target, "files")).leftOutside).toBeUndefined();
  },
);

test("a rewind is undone also where a folder has taken a file's place, unless the person has put something there", async () => {
  const host = await startAgentHost("pi", { project: true });
  onTestFinished(host.end);
  const way = driverOf(host);
  for (const folder of ["丙", "丁", "空"]) mkdirSync(way.at(folder));
  for (const name of ["甲", "乙", "丙/内", "丁/内"]) writeFileSync(way.at(name), "旧");
  await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
  const command =
    "rm 甲 乙; mkdir 甲 乙; rm -r 丙 丁; for f in 甲/内 乙/内 丙 丁; do echo 新 > $f; done; rmdir 空; mkdir -p 新/空";
  const emptyFolders = () => ["空", "新", "新/空"].filter((path) => existsSync(way.at(path)));
  const target = await way.turn("换位", call("bash", { command }));
  await way.execute(await way.prepare(target));
  expect(["甲", "乙", "丙/内", "丁/内"].map(way.read)).toEqual(["旧", "旧", "旧", "旧"]);
  expect(emptyFolders()).toEqual(["空"]);

  writeFileSync(way.at("乙"), "我的");
  writeFileSync(way.at("丁/我的"), "我的");
  await way.undoLast();
  expect(["甲/内", "乙", "丙", "丁/我的"].map(way.read)).toEqual(["新\n", "我的", "新\n", "我的"]);
  expect(emptyFolders()).toEqual(["新", "新/空"]);
});

test.each(["merge", "cherry-pick", "rebase"])(
  "a %s that stops half-way goes with its turn, and an undo lets it go on with all that it had staged",
  async (operation) => {
    const host = await startAgentHost("pi", { project: true });
    onTestFinished(host.end);
    const way = driverOf(host);
    const { git } = way;
    const commit = (files: Record<string, string>) => {
      for (const [name, text] of Object.entries(files)) writeFileSync(way.at(name), text);
      git("add", ...Object.keys(files));
      git("commit", "-qm", "-");
    };
    git("init", "-qb", "main");
    commit({ "a.txt": "旧", ".gitignore": ".riziro" });
    git("checkout", "-qb", "other");
    commit({ "a.txt": "甲", "new.txt": "新" });
    git("checkout", "-q", "main");
    commit({ "a.txt": "乙" });
    const state = () => git("status", "--branch", "--short") + git("rev-parse", "HEAD");
    const before = state();
    await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
    const command = `git -c user.name=a -c user.email=a@b ${operation} other`;
    const target = await way.turn("合并", call("bash", { command }));
    const stopped = state();
    expect(stopped).toContain("a.txt");

    await way.execute(await way.prepare(target));
    expect(state()).toBe(before);
    await way.undoLast();
    expect(state()).toBe(stopped);
  },
);

/** Each can be merged into the other, which changes no file. */
const TWO_BRANCHES = [
  "git init -qb main",
  "git config user.name a",
  "git config user.email a@b",
  "git commit -q --allow-empty -m 1",
  "git checkout -qb other",
  "git commit -q --allow-empty -m 2",
  "git checkout -q main",
  "git commit -q --allow-empty -m 3",
].join(" && ");

test("a merge that has changed no file is called off with its turn, and goes on after an undo, also when the rewind has failed", async () => {
  const host = await startAgentHost("pi", { project: true });
  onTestFinished(host.end);
  const way = driverOf(host);
  execFileSync("bash", ["-c", TWO_BRANCHES], { cwd: host.cwd });
  await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
  const target = await way.turn("合并", call("bash", { command: "git merge --no-commit other" }));
  const isOpen = () => existsSync(way.at(".git/MERGE_HEAD"));
  expect(isOpen()).toBe(true);
  beforeCut.set(host.sessionId, () => {
    throw new Error("写不了");
  });
  onTestFinished(() => void beforeCut.delete(host.sessionId));
  expect(await way.execute(await way.prepare(target))).toMatchObject({ status: "recovery-required", undoable: true });
  expect(isOpen()).toBe(false);
  await way.undoLast();
  expect(isOpen()).toBe(true);
});

test("a merge that somebody else begins during a turn goes on, and one of its own that git does not let go is told of", async () => {
  const host = await startAgentHost("pi", { project: true });
  onTestFinished(host.end);
  const way = driverOf(host);
  execFileSync("bash", ["-c", TWO_BRANCHES], { cwd: host.cwd });
  await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
  const isOpen = () => existsSync(way.at(".git/MERGE_HEAD"));
  const merge = ["merge", "--no-commit", "other"];

  const [begun, over] = ["begun", "over"].map((name) => join(host.cwd, "..", name)) as [string, string];
  const running = way.turn(
    "写一个文件",
    call("bash", { command: "git status" }),
    call("bash", { command: `touch '${begun}'; until [ -e '${over}' ]; do sleep 0.05; done; echo 1 > a.txt` }),
  );
  await until(() => existsSync(begun));
  way.git(...merge);
  writeFileSync(over, "");
  await way.execute(await way.prepare(await running));
  expect([existsSync(way.at("a.txt")), isOpen()]).toEqual([false, true]);

  way.git("merge", "--abort");
  const own = await way.turn("合并", call("bash", { command: `git ${merge.join(" ")}` }));
  writeFileSync(way.at(".git/index.lock"), "");
  expect(await way.execute(await way.prepare(own))).toMatchObject({ openOperations: [{ kind: "merge" }] });
  expect(isOpen()).toBe(true);
});

test("where git stands elsewhere after a turn, its rewind says so", async () => {
  const host = await startAgentHost("pi", { project: true });
  onTestFinished(host.end);
  const way = driverOf(host);
  execFileSync("bash", ["-c", `${TWO_BRANCHES} && git checkout -qB main other~1`], { cwd: host.cwd });
  await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
  const headsAfter = async (command: string) =>
    (await way.prepare(await way.turn("更新", call("bash", { command: `sleep 1; ${command}` })))).movedHeads;
  expect(await headsAfter("git switch -q other; git switch -q main; git stash")).toEqual([]);
  for (const command of ["git pull -q . other", "git merge -q other"]) {
    expect(await headsAfter(command)).toMatchObject([{ head: "main" }]);
    way.git("reset", "-q", "--hard", "HEAD~1");
  }
  expect(await headsAfter("git switch -q other")).toMatchObject([{ head: "other" }]);
});

test("what a turn has taken out of git's stash lies there again after its rewind, and an undo takes it out", async () => {
  const host = await startAgentHost("pi", { project: true });
  onTestFinished(host.end);
  const way = driverOf(host);
  const { git } = way;
  for (const [name, text] of Object.entries({ "a.txt": "旧", ".gitignore": ".riziro" }))
    writeFileSync(way.at(name), text);
  for (const words of ["init -q", "add .", "commit -qm -"]) git(...words.split(" "));
  await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
  const target = await way.turn("看看", call("bash", { command: "ls" }));
  for (const name of ["a.txt", "new.txt"]) writeFileSync(way.at(name), "我的");
  // What a capture has seen is known to be the person's.
  await way.turn("再看看", call("bash", { command: "ls" }));
  git("stash", "-u");
  const state = () => [git("stash", "list"), git("status", "--short")];
  const before = state();
  await way.turn("取出", call("bash", { command: "git stash pop" }));
  await way.turn("再来", ...["sleep 1; git stash -u", "git stash pop"].map((command) => call("bash", { command })));
  const after = state();
  expect(after).toEqual(["", " M a.txt\n?? new.txt\n"]);

  await way.execute(await way.prepare(target));
  expect(state()).toEqual(before);
  await way.undoLast();
  expect(state()).toEqual(after);

  // What the rewind has left may be gone by the time of the undo.
  writeFileSync(way.at("new.txt"), "我的，又改过");
  await way.execute(await way.prepare(target));
  rmSync(way.at("new.txt"));
  await way.undoLast();
  expect(state()).toEqual([before[0], " M a.txt\n"]);
});

test("what somebody saves while an undo goes on stays, and all else comes back", async () => {
  const host = await startAgentHost("pi", { project: true });
  onTestFinished(host.end);
  const way = driverOf(host);
  const names = Array.from({ length: 200 }, (_, place) => `${1000 + place}.txt`);
  for (const name of names) writeFileSync(way.at(name), "旧");
  await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
  const target = await way.turn("改写", call("bash", { command: "for f in *.txt; do printf 新 > $f; done" }));
  await way.execute(await way.prepare(target));

  const undone = way.undoLast();
  await until(() => way.read(names[0]!) === "新");
  writeFileSync(way.at(names.at(-1)!), "我的");
  await undone;
  expect(names.map(way.read)).toEqual([...names.slice(1).map(() => "新"), "我的"]);
  expect(await host.log()).not.toEqual([]);
});

test("what an undo writes while another session's command runs is not that one's work, nor what the person reverts", async () => {
  const host = await startAgentHost("pi", { project: true });
  onTestFinished(host.end);
  const way = driverOf(host);
  const { page, provider, channelId, workspace } = host;
  const other = await page.call("agent:create-session", "另一个", channelId, workspace.id);
  for (const id of [host.sessionId, other.id])
    await page.call("agent:update-session-permission-mode", id, "bypassPermissions");
  for (const name of ["旧.md", "提交.md"]) writeFileSync(way.at(name), "旧");
  const commit = "git init -q; git add 提交.md; git -c user.name=a -c user.email=a@b commit -qm 一; echo 改 > 提交.md";
  execFileSync("bash", ["-c", commit], { cwd: host.cwd });
  await way.execute(await way.prepare(await way.turn("删除", call("bash", { command: "rm 旧.md" }))));

  const [begun, over] = ["begun", "over"].map((name) => join(host.cwd, "..", name)) as [string, string];
  provider.play(
    call("bash", { command: `touch '${begun}'; until [ -e '${over}' ]; do sleep 0.05; done; echo 1 > 新.md` }),
    { steps: [{ say: "好" }] },
  );
  const message = { sessionId: other.id, userMessage: "等一等", channelId, modelId: MODEL, uuid: randomUUID() };
  await page.call("agent:send-message", message);
  await until(() => existsSync(begun));
  await way.undoLast();
  expect(existsSync(way.at("旧.md"))).toBe(false);
  await page.call("git:revert-file", { dirPath: host.cwd, filePath: "提交.md", sessionId: host.sessionId });
  expect(way.read("提交.md")).toBe("旧");
  writeFileSync(over, "");
  const target = { kind: "session-start" as const };
  const prepare = () => page.call("agent:rewind-prepare", { sessionId: other.id, target, mode: "both" });
  await until(async () => existsSync(way.at("新.md")) && (await prepare().catch(() => undefined))?.plan.files?.length);
  expect(effectsOf((await prepare()).plan.files)).toEqual({
    "新.md": "delete restored-verbatim",
    "旧.md": "keep unconfirmed-change",
    "提交.md": "keep unconfirmed-change",
  });
  const { title } = (await page.call("agent:list-sessions")).find(({ id }) => id === other.id)!;
  const writers = await page.call("agent:get-file-writers", host.sessionId, way.at("新.md"));
  expect(writers).toEqual([{ sessionId: other.id, title }]);
});

test.concurrent.for(["pi", "claude"] as const)(
  "%s: what the person saves while a command runs stays, also where the command changes the same files",
  async (runtime, { expect, onTestFinished }) => {
    const host = await startAgentHost(runtime, { project: true });
    onTestFinished(host.end);
    const way = driverOf(host);
    const [bash = "", ...names] = [
      runtime === "pi" ? "bash" : "Bash",
      ...Array.from("甲乙丙丁戊己", (name) => `${name}.md`),
    ];
    for (const name of names) writeFileSync(way.at(name), "第一章\n\n正文\n");
    await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");

    const [begun, saved] = ["begun", "saved"].map((name) => join(host.cwd, "..", name)) as [string, string];
    const command = `touch '${begun}'; until [ -e '${saved}' ]; do sleep 0.05; done; sed -i 's/第/No./' *.md`;
    const running = way.turn("改名", call(bash, { command }));
    await until(() => existsSync(begun));
    for (const name of ["甲.md", "丙.md"]) writeFileSync(way.at(name), `${way.read(name)}我写的\n`);
    await setTimeout(500);
    // Only Linux tells that the command has not made it.
    const newNames = process.platform === "linux" ? ["新.md"] : [];
    for (const name of newNames) writeFileSync(way.at(name), "第二章\n");
    // Nobody sees at once what is saved.
    await setTimeout(3000);
    writeFileSync(saved, "");
    const target = await running;
    expect(way.read("甲.md")).toBe("No.一章\n\n正文\n我写的\n");

    await way.execute(await way.prepare(target));
    expect(["甲.md", "乙.md", "丙.md", ...newNames].map(way.read)).toEqual([
      "第一章\n\n正文\n我写的\n",
      "第一章\n\n正文\n",
      "第一章\n\n正文\n我写的\n",
      ...newNames.map(() => "第二章\n"),
    ]);
  },
);
