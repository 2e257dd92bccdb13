/*
 * Plays scripted tool calls through whole agent turns and checks what the tools answer, what the
 * host was asked and what is on disk afterwards. Apart from the test of `limitOutput`, a test
 * opens a bench, queues calls with `bench.provider.play` and only then runs `bench.turn`.
 * `answersIn` gives one text per call, beginning with "got" or "failed", in the order of the
 * calls. Turns of one bench share its folder and session, so later steps of a test often lean on
 * what earlier ones have read or written.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, statSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import path from "node:path";
import type { AgentTool } from "@riziro/agent-core/contract";
import { createProcessGuard } from "@riziro/agent-core/processes";
import iconv from "iconv-lite";
import { describe, expect, it, vi } from "vitest";
import * as z from "zod";
import { slowness } from "../../../../tools/testing/wine";
import { answersIn, call, KEY, openBench, outline, SESSION } from "../test-bench";
import { limitOutput } from "./bash-tool";

const containing = (text: string) => expect.stringContaining(text) as string;
/**
 * Puts several calls into one step of the model, for what depends on tools being called in the
 * same batch.
 */
const together = (...calls: [string, object][]) => ({
  steps: calls.map(([name, input]) => ({ call: name, with: input })),
});

describe("the host's verdict", () => {
  it("is asked for the file that will really be touched, also in bypass mode, and a refusal holds", async () => {
    const bench = await openBench();
    // Every request is refused, so whatever still happens on disk would have gone past the host.
    bench.decide = async () => ({ behavior: "deny", message: "不行" });
    // The paths are written in the ways that need resolving: a mention before a home folder, a
    // file URL beside a harmless-looking `file_path`, and no path at all, which means the working
    // folder.
    bench.provider.play(
      call("read", { path: "@~/.ssh/id_rsa" }),
      call("write", { path: `file://${bench.cwd}/a`, file_path: "harmless", content: "" }),
      call("grep", { pattern: "x" }),
      call("Bash", { command: "touch a" }),
    );
    const messages = await bench.turn("做", { permissionMode: () => "bypassPermissions" });
    expect(answersIn(messages)).toEqual(Array(4).fill("failed 不行"));
    expect(bench.asked).toMatchObject([
      ["Read", { file_path: path.join(homedir(), ".ssh/id_rsa") }],
      ["Write", { file_path: path.join(bench.cwd, "a") }],
      ["Grep", { path: bench.cwd }],
      ["Bash", { command: "touch a" }],
    ]);
    // Neither the write nor the `touch` has run, although the turn was in bypass mode.
    expect(existsSync(path.join(bench.cwd, "a"))).toBe(false);
  });

  it("may change the input, and is not waited for after a stop", async () => {
    const bench = await openBench();
    // The write is sent to another file by the host. For the command the verdict never comes: the
    // session is aborted and the promise stays open, so the turn can end only if the wait itself
    // gives way to the abort.
    bench.decide = async (tool, input) => {
      if (tool === "Write") return { behavior: "allow", updatedInput: { ...input, file_path: "other" } };
      bench.adapter.abort(SESSION);
      return new Promise(() => {});
    };
    bench.provider.play(call("write", { path: "one", content: "1" }), call("bash", { command: "true" }));
    expect(outline(await bench.turn("做")).at(-1)).toBe("failed Operation aborted");
    // The new path is relative, so it has to be resolved against the working folder again after
    // the host's answer.
    expect(readFileSync(path.join(bench.cwd, "other"), "utf8")).toBe("1");
  });
});

it("of output without end, the beginning and the last words are kept", () => {
  let kept = "";
  const output = limitOutput((piece) => (kept += piece.toString()), 5);
  for (const text of ["start", "x".repeat(1_000_000), "end"]) output.take(Buffer.from(text));
  output.end();
  // 1,000,008 bytes go in. The first 5 and the last 65,536 are kept, which are 65,533 times "x"
  // and "end", so 1,000,008 - 5 - 65,536 = 934,467 are dropped.
  expect(kept).toMatch(/^start\n\[934467 bytes of output were dropped here\]\nx{65533}end$/);
});

it("output that is too long for the model lies with the session, for its owner only, also after a timeout", async () => {
  const bench = await openBench();
  bench.provider.play(
    call("bash", { command: "seq 5000" }),
    call("bash", { command: "seq 5000; sleep 600", timeout: 3 * slowness }),
  );
  // An answer that names no file makes the match null and fails the test right here.
  const files = answersIn(await bench.turn("做")).map((answer) => /Full output: (.+)\]/.exec(answer)![1]!);
  expect(files).toEqual([containing("command-output"), containing("command-output")]);
  for (const file of files) {
    // The file has all the numbers from 1 to 5000, also for the command that was stopped while it
    // slept.
    expect(readFileSync(file, "utf8")).toMatch(/^1\n2\n[^]*5000\n$/);
    // The output must not lie directly in the shared temporary folder.
    expect(existsSync(path.join(tmpdir(), path.basename(file)))).toBe(false);
    // No permission bit may be set for group or others. Windows has no such bits to check.
    if (process.platform !== "win32") expect(statSync(file).mode & 0o077).toBe(0);
  }
});

describe("files", () => {
  it("are found by a name that looks like theirs, but never through a link that the host has not judged", async () => {
    const bench = await openBench();
    // The name has a narrow no-break space where the call below has a plain one; both are the same
    // once `asTyped` has evened them out.
    writeFileSync(path.join(bench.cwd, "9.30\u202fAM.txt"), "上午");
    writeFileSync(path.join(bench.cwd, "key"), "秘密");
    // This name would match "it's" just as well, but the entry is a link and no plain file, so the
    // read ends with the error for the missing path.
    symlinkSync("key", path.join(bench.cwd, "it\u2019s"));
    bench.provider.play(call("read", { path: "9.30 AM.txt" }), call("read", { path: "it's" }));
    expect(answersIn(await bench.turn("读"))).toEqual([containing("上午"), containing("ENOENT")]);
  });

  it("are replaced only by who has read all of them as they are", async () => {
    const bench = await openBench();
    const file = path.join(bench.cwd, "第一章\u3000开头.txt");
    writeFileSync(file, "一\n二\n");
    const write = call("Write", { file_path: file, content: "新\n" });
    const read = call("Read", { file_path: file });
    // The order matters: the first write fails for want of any reading, the second because one
    // line of two was read, and the full read at the end prepares the next turn.
    bench.provider.play(write, call("read", { path: file, limit: 1 }), write, read);
    expect(answersIn(await bench.turn("写"))).toEqual([
      containing("尚未在本会话中读取过"),
      containing("got 一"),
      containing("只被读取了部分内容"),
      "got 一\n二",
    ]);

    // Changed behind the agent's back, so its knowledge from the first turn no longer fits and the
    // next write is refused.
    writeFileSync(file, "一\n三\n");
    const edit = call("Edit", { file_path: file, old_string: "三", new_string: "四" });
    // The write after the edit needs no new reading, since an edit of a file that was wholly known
    // leaves it known.
    bench.provider.play(write, read, edit, write, call("write", { path: "no/such/folder", content: "" }));
    const messages = await bench.turn("再写");
    expect(answersIn(messages)).toEqual([
      containing("读取之后已被修改"),
      "got 一\n三",
      containing("got Successfully"),
      containing("got Successfully"),
      containing("父目录不存在"),
    ]);
    // The fourth result is that of the successful write. Its patch starts from "四", the text after
    // the edit, not from what was read.
    expect(messages.filter((message) => message.type === "user")[3]?.tool_use_result).toMatchObject({
      type: "update",
      structuredPatch: [{ lines: ["-一", "-四", "+新"] }],
    });
  });

  it("in another encoding are read as what they say, and keep it with their line breaks", async () => {
    const bench = await openBench();
    const file = path.join(bench.cwd, "纪要.txt");
    // One file is GBK with a Windows line break, the other UTF-8, so the search below has to find
    // the same word in two different forms of bytes.
    writeFileSync(file, iconv.encode("回款完成 82%\r\n", "gbk"));
    writeFileSync(path.join(bench.cwd, "新的.txt"), "回款");
    bench.provider.play(
      call("read", { path: file }),
      call("edit", { path: file, edits: [{ oldText: "完成 82%", newText: "完成 91%" }] }),
      call("grep", { path: bench.cwd, pattern: "回款" }),
      call("bash", { command: "cat 纪要.txt" }),
    );
    const [read, , found, printed] = answersIn(await bench.turn("改"));
    expect(read).toContain("回款完成 82%");
    expect(printed).toBe("got 回款完成 91%");
    // The match in UTF-8 comes from the first pass and the one in GBK from the second, which is
    // appended to it.
    expect(found).toBe("got 新的.txt:1:回款\n纪要.txt:1:回款完成 91%");
    // Decoded from the raw bytes, which proves that the edit wrote GBK and left the line break
    // alone.
    expect(iconv.decode(readFileSync(file), "gbk")).toBe("回款完成 91%\r\n");
    // The content has bare line feeds and says nothing of an encoding; both are taken from the
    // file that it replaces.
    bench.provider.play(call("write", { path: file, content: "已付清\n谢谢\n" }));
    await bench.turn("写");
    expect(iconv.decode(readFileSync(file), "gbk")).toBe("已付清\r\n谢谢\r\n");
  });

  it("in GBK are known as such also where that shows late", async () => {
    const bench = await openBench();
    // A line has 28 bytes, so 1,400,000 bytes of plain ASCII come before the first one that tells
    // of GBK. Looking at the beginning alone would take the file for UTF-8.
    const lines = "2026-03-01 12:00:00 started\n".repeat(50_000);
    writeFileSync(path.join(bench.cwd, "a.log"), Buffer.concat([Buffer.from(lines), iconv.encode("磁盘已满", "gbk")]));
    bench.provider.play(call("read", { path: "a.log", offset: 50_001 }));
    expect(answersIn(await bench.turn("读"))).toEqual([containing("got 磁盘已满")]);
  });

  it("with bytes that no encoding explains are not ruined by an edit", async () => {
    const bench = await openBench();
    // 0xff can begin no character in UTF-8 or GBK, and two of them are no byte order mark either.
    const damaged = Buffer.from([0xff, 0xff, 0x41]);
    writeFileSync(path.join(bench.cwd, "a"), damaged);
    bench.provider.play(
      call("read", { path: "a" }),
      call("edit", { path: "a", edits: [{ oldText: "A", newText: "B" }] }),
      call("write", { path: "a", content: "B" }),
    );
    const refused = containing("会损坏它");
    expect(answersIn(await bench.turn("改"))).toEqual([containing("不属于任何文字编码"), refused, refused]);
    // Compared as bytes, since any way through text could hide that some were replaced.
    expect(readFileSync(path.join(bench.cwd, "a"))).toEqual(damaged);
  });

  it("keep their name when it begins with the sign of a mention", async () => {
    const bench = await openBench();
    for (const folder of ["@types", "types", "src"]) {
      mkdirSync(path.join(bench.cwd, folder));
      writeFileSync(path.join(bench.cwd, folder, "a.d.ts"), folder);
    }
    const paths = ["@types/a.d.ts", "@src/a.d.ts"];
    bench.provider.play(
      ...paths.map((file) => call("read", { path: file })),
      call("write", { path: "@b", content: "" }),
    );
    expect((await bench.turn("读").then(answersIn)).slice(0, 2)).toEqual(["got @types", "got src"]);
    expect(existsSync(path.join(bench.cwd, "@b"))).toBe(true);
  });

  it("show several edits as one pair of texts", async () => {
    const bench = await openBench();
    writeFileSync(path.join(bench.cwd, "a"), "a b");
    // The edits are sent as JSON in a text, as some models do, and have to become a list before
    // the tool runs.
    const edits = JSON.stringify([
      { oldText: "a", newText: "1" },
      { oldText: "b", newText: "2" },
    ]);
    bench.provider.play(call("edit", { path: "a", edits }));
    const [reply] = await bench.turn("改");
    // The stream shows one Edit whose old texts are joined under numbered headings, while on disk
    // each edit is applied for itself.
    const input = { file_path: "a", old_string: "--- Edit 1 ---\na\n--- Edit 2 ---\nb" };
    expect(reply).toMatchObject({ message: { content: [{ name: "Edit", input }] } });
    expect(readFileSync(path.join(bench.cwd, "a"), "utf8")).toBe("1 2");
  });

  it("that are pictures reach the model and the stream", async () => {
    const bench = await openBench();
    const pixel = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
    writeFileSync(path.join(bench.cwd, "a.png"), Buffer.from(pixel, "base64"));
    bench.provider.play(call("read", { path: "a.png" }));
    expect(answersIn(await bench.turn("看"))).toEqual([containing("[image]")]);
    expect(bench.lastBody()).toContain('"media_type":"image/png"');

    // The status alone would suggest a passing overload. The message is what tells that the model
    // takes no pictures.
    const isBlind = { status: 503, message: "No vision capacity for this model" };
    bench.provider.play(call("read", { path: "a.png" }), { refusal: isBlind });
    await bench.turn("再看");
    // The last request went out without the picture, and the host was told of no retry.
    expect(bench.lastBody()).not.toContain("media_type");
    expect(bench.retries).toEqual([]);
  });

  it("that are no text bring the words of a document, and nothing else", async () => {
    const bench = await openBench();
    // "latin1" turns each character into one byte. The signature is that of a ZIP archive, as in a
    // real Word file, and 0xff keeps it from passing as UTF-8.
    writeFileSync(path.join(bench.cwd, "报价.docx"), Buffer.from("PK\x03\x04\x14\0\x08\xff", "latin1"));
    // These bytes are valid text, so only the "%PDF-" at the beginning shows that it is a
    // document.
    writeFileSync(path.join(bench.cwd, "合同.pdf"), "%PDF-1.7\n");
    // Zeros alone make no document of a log: the 99 in a row reach the model as a single visible
    // sign.
    writeFileSync(path.join(bench.cwd, "停电.log"), `started\n${"\0".repeat(99)}stopped`);
    const write = call("write", { path: "报价.docx", content: "文字" });
    // The offset counts lines of the extracted words, not of the file, so the answer starts at the
    // second of them. Having read those words does not entitle the agent to overwrite the
    // document.
    bench.provider.play(call("read", { path: "报价.docx", offset: 2 }), write);
    // A mail is plain text to look at, but its content may be coded, so it is read through its
    // words like a document.
    writeFileSync(path.join(bench.cwd, "报价.eml"), "Subject: =?UTF-8?B?5oql5Lu3?=\n\n5oql5Lu3");
    bench.provider.play(...["报价.eml", "合同.pdf", "停电.log"].map((name) => call("read", { path: name })));
    expect(answersIn(await bench.turn("读"))).toEqual([
      containing("got 乙方\n金额"),
      containing("会损坏它"),
      containing("got 甲方\n乙方"),
      containing("读不出文字"),
      "got started\n␀stopped",
    ]);
  });

  it("are searched with no program of the machine's", async () => {
    const bench = await openBench();
    // The same word lies in a plain source file, in an ignored folder and in a hidden one, so the
    // results show which of them a search enters.
    for (const [name, text] of Object.entries({
      ".gitignore": "out",
      "out/a.ts": "你好",
      "src/a.ts": "-x\n你好",
      ".riziro/mcp.json": "你好",
      "out/停电.log": "started\n\0\0你好，又启动了",
    })) {
      mkdirSync(path.dirname(path.join(bench.cwd, name)), { recursive: true });
      writeFileSync(path.join(bench.cwd, name), text);
    }
    // "out" is ignored when the search starts above it, but a file in it that is named as the path
    // is searched. The pattern "-x" must not be read as an option, and "(" is no valid expression.
    bench.provider.play(
      together(
        ["grep", { pattern: "你好" }],
        ["grep", { pattern: "-x", path: "src/a.ts" }],
        ["grep", { pattern: "你好", path: "out/停电.log" }],
        ["grep", { pattern: ".", path: "src", limit: 1 }],
        ["grep", { pattern: "没有" }],
        ["grep", { pattern: "(" }],
        ["grep", { pattern: "你好", glob: "*.json" }],
        ["Glob", { pattern: "**/*.ts" }],
        ["ls", {}],
      ),
    );
    // With an empty PATH no search program of the machine can be found by its name. The limit of 1
    // shows one of two matching lines and the notice, and `ls` lists hidden and ignored entries
    // that the searches leave out.
    expect(answersIn(await bench.turn("找", { executionEnv: { env: { PATH: "" } } }))).toEqual([
      "got src/a.ts:2:你好",
      "got a.ts:1:-x",
      "got 停电.log:2:␀你好，又启动了",
      expect.stringMatching(/^got a.ts:1:-x\n\n\[There are more/),
      "got No matches found",
      expect.stringMatching(/^failed .*regex/),
      "got No matches found",
      "got src/a.ts",
      "got .gitignore\n.riziro/\nout/\nsrc/",
    ]);
  });

  it.skipIf(process.platform === "win32")("are found soon where what a search passes over is no file", async () => {
    const bench = await openBench();
    for (const folder of ["pipe", "device"]) mkdirSync(path.join(bench.cwd, folder));
    for (const folder of ["pipe", "device"]) writeFileSync(path.join(bench.cwd, folder, "a.txt"), "你好");
    // Opening a pipe that nobody writes to waits without end, and /dev/zero below never stops
    // giving bytes. Both stand where a search looks for rules on what to ignore.
    execFileSync("mkfifo", [path.join(bench.cwd, "pipe/.gitignore")]);
    symlinkSync("/dev/zero", path.join(bench.cwd, "device/.ignore"));
    const searches = ["pipe", "device"].map((path): [string, object] => ["grep", { pattern: "你好", path }]);
    bench.provider.play(together(...searches));
    const before = performance.now();
    expect(answersIn(await bench.turn("找"))).toEqual(["got a.txt:1:你好", "got a.txt:1:你好"]);
    // The bound is wide, as it only has to tell a slow machine from a search that hangs.
    expect(performance.now() - before).toBeLessThan(30_000);
  });
});

describe("commands", () => {
  // The state follows the name in parentheses. A zombie, "Z", counts as ended, and so does a
  // process without an entry in /proc.
  const isAlive = (pid: number) =>
    /^\d+ \(.*\) [^Z]/.test(existsSync(`/proc/${pid}`) ? readFileSync(`/proc/${pid}/stat`, "utf8") : "");

  it("get the session's variables and never the key, and tell how they ended", async () => {
    const bench = await openBench();
    // The key is put into the environment of the host process itself, from where a command would
    // inherit it if that were passed on as it is.
    vi.stubEnv("ANTHROPIC_API_KEY", KEY);
    bench.provider.play(
      call("bash", { command: "env" }),
      call("bash", { command: 'rmdir "$PWD"; cat; echo 错 >&2; exit 3' }),
      call("bash", { command: "pwd; sleep 600", timeout: 1 }),
    );
    const [variables, failed, late] = answersIn(await bench.turn("跑", { executionEnv: { env: { OURS: "1" } } }));
    expect(variables).toContain("OURS=1");
    expect(variables).not.toContain(KEY);
    expect(failed).toMatch(/^failed 错\s+Command exited with code 3$/);
    expect(late).toContain("Command timed out after 1 seconds");
    // The folder is there at the end, whatever the first command did to it.
    expect(existsSync(bench.cwd)).toBe(true);
  });

  it("may be longer than a system lets arguments be", async () => {
    const bench = await openBench();
    // A line has 9 bytes in UTF-8, so the text has 180,000, more than the 128 KiB that Linux
    // allows for one argument. The quotes and "$x" would show any expansion on the way.
    const text = '"$x" 长\n'.repeat(20_000);
    // The last `cat` would swallow the `echo` after it if the script itself came through standard
    // input.
    bench.provider.play(call("bash", { command: `cat > 长.txt <<'END'\n${text}END\ncat; echo 完` }));
    expect(answersIn(await bench.turn("写"))).toEqual(["got 完"]);
    expect(readFileSync(path.join(bench.cwd, "长.txt"), "utf8")).toBe(text);
  });

  it("say so when the shell is missing", async () => {
    const bench = await openBench();
    bench.provider.play(call("bash", { command: "true" }));
    const messages = await bench.turn("跑", { executionEnv: { env: {}, shellPath: "/no/bash" } });
    expect(answersIn(messages)).toEqual(["failed Bash 启动失败：shell 不存在 (/no/bash)"]);
  });

  it.runIf(process.platform === "linux")(
    "leave what they start to the owner of their scope, and nothing after a stop",
    async () => {
      const bench = await openBench();
      const pidFile = path.join(bench.cwd, "pid");
      const pid = () => Number(readFileSync(pidFile, "utf8"));
      // `setsid` takes the process out of the command's group, so ending that group would not
      // reach it. It must outlive its command, as the second call checks, and the whole turn.
      bench.provider.play(
        call("bash", { command: "setsid sleep 600 & echo $! > pid" }),
        call("bash", { command: "kill -0 $(cat pid) && echo 还在" }),
      );
      const processes = createProcessGuard();
      expect(answersIn(await bench.turn("跑", { processes }))[1]).toBe("got 还在");
      expect(isAlive(pid())).toBe(true);
      // Ending the guard that was handed to the turn has to end the detached process too.
      await processes.end();
      expect(isAlive(pid())).toBe(false);

      // Without the old file, `pid()` can only give the number of the process started next.
      rmSync(pidFile);
      bench.provider.play(call("bash", { command: "sleep 600 & echo $! > pid; sleep 600" }));
      const stop = new AbortController();
      const turn = bench.turn("再跑", { abortSignal: stop.signal });
      // The stop comes only once the background process runs, or its end would prove nothing.
      await expect.poll(() => isAlive(pid())).toBe(true);
      stop.abort();
      expect(outline(await turn)).toEqual(["call Bash", "failed Command aborted"]);
      expect(isAlive(pid())).toBe(false);
    },
  );
});

describe("the other tools", () => {
  it("ask a question alone, and take the answer from the host only", async () => {
    const bench = await openBench();
    // `...input` comes last, so answers from the model, had they reached the host, would replace
    // "乙". The result shows that they were taken out before.
    bench.decide = async (_tool, input) => ({
      behavior: "allow",
      updatedInput: { answers: { "哪个？": "乙" }, ...input },
    });
    const questions = [{ question: "哪个？", options: [{ label: "甲" }, { label: "乙" }] }];
    // In both batches one call cannot go with the other: `ls` is refused beside the question, and
    // CompactContext beside the change of mode.
    bench.provider.play(
      together(["ls", {}], ["AskUserQuestion", { questions, answers: { "哪个？": "甲" } }]),
      together(["CompactContext", {}], ["EnterPlanMode", {}]),
      call("ExitPlanMode", { plan: "# 计划" }),
    );
    expect(answersIn(await bench.turn("问"))).toEqual([
      containing("不能与其他工具在同一批次执行"),
      expect.stringMatching(/^got [^甲]*乙$/),
      containing("CompactContext 必须单独调用"),
      containing("已进入计划模式"),
      containing("已退出计划模式"),
    ]);
    // The two refused calls are missing here, so the host was never bothered with them.
    expect(bench.asked.map(([tool]) => tool)).toEqual(["AskUserQuestion", "EnterPlanMode", "ExitPlanMode"]);
  });

  it("keep the list of tasks from turn to turn", async () => {
    const bench = await openBench();
    bench.provider.play(call("TaskCreate", { title: "甲" }));
    await bench.turn("一");
    // The second turn starts from the history alone: the new task becomes number 2, and `id: 1`
    // finds the first one, whose subject is kept. The last call has no id at all.
    bench.provider.play(call("TaskCreate"), call("TaskUpdate", { id: 1, status: "completed" }), call("TaskUpdate"));
    expect(answersIn(await bench.turn("二"))).toEqual([
      'got {"task":{"id":"2","subject":"任务 #2","status":"pending"}}',
      'got {"task":{"id":"1","subject":"甲","status":"completed"}}',
      "failed taskId 必填",
    ]);
  });

  it("get a list that a model has sent as its JSON", async () => {
    const bench = await openBench();
    const input = z.object({ labels: z.array(z.string()), title: z.string() });
    const file: AgentTool<typeof input> = {
      server: "issues",
      name: "file",
      description: "Files an issue.",
      input,
      run: async (given) => ({ content: [{ type: "text", text: JSON.stringify(given) }] }),
    };
    // Both values look like JSON lists, but only `labels` is a list in the schema. "[1]" has to
    // stay the text that it is.
    bench.provider.play(call("mcp__issues__file", { labels: '["bug","急"]', title: "[1]" }));
    expect(answersIn(await bench.turn("记下", { tools: [file] }))).toEqual([
      'got {"labels":["bug","急"],"title":"[1]"}',
    ]);
  });

  it("include Riziro's own, and none that the preset forbids", async () => {
    const bench = await openBench();
    const input = z.object({ n: z.number().default(2) });
    const halve: AgentTool<typeof input> = {
      server: "math",
      name: "halve",
      description: "Halves.",
      input,
      run: async ({ n }) => ({ content: [{ type: "text", text: String(n / 2) }], isError: n % 2 === 1 }),
    };
    // Without arguments the default of 2 applies and gives 1. For 3 the tool still returns 1.5 but
    // marks it as an error, which the answer shows as "failed".
    bench.provider.play(
      call("mcp__math__halve"),
      call("mcp__math__halve", { n: 3 }),
      call("bash", { command: "true" }),
    );
    const promptsFor = vi.fn((_names: readonly string[]) => ({ systemPrompt: "系统", taskPrompt: "指引" }));
    // A copy under another name is forbidden by that bare name, without the prefix that the model
    // would see.
    const tools = [halve, { ...halve, name: "forbidden" }];
    const messages = await bench.turn("算", { tools, disallowedTools: ["Bash", "forbidden"], promptsFor });
    expect(answersIn(messages)).toEqual(["got 1", "failed 1.5", "failed Tool bash not found"]);
    // The prompts are made from the names shown to the host, such as "Glob", not from the
    // library's "find".
    expect(promptsFor.mock.calls[0]![0]).toEqual(expect.arrayContaining(["Read", "Glob", "mcp__math__halve"]));
    // The guidance stands before the person's words with an empty line between; the body is JSON,
    // so its line breaks are escaped.
    expect(bench.lastBody()).toMatch(/指引\\n\\n算/);
    // A forbidden tool is not merely refused when called: the request does not mention it.
    expect(bench.lastBody()).not.toContain("forbidden");
  });
});
