/*
 * Checks which tool calls are allowed, asked about or denied, using real files, links and git
 * repositories in a temporary home. Most tests run a table of calls through a fresh run and
 * compare the outcomes; the commands themselves are judged and not executed, so a test lays by
 * hand whatever files a command would have left. Tests about lasting permission first answer a
 * waiting request and then send further calls in the same session, which makes their order matter.
 * Soft expectations let a table run to its end, so one failure does not hide the others.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, existsSync, globSync, mkdirSync, rmSync, symlinkSync, truncateSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, sep } from "node:path";
import type { ToolInput } from "@riziro/agent-core/contract";
import { expect, onTestFinished, test } from "vitest";
import { needs } from "../../../../tools/testing/needs";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { knowsLinks } from "../../../../tools/testing/wine";
import { fileAt, startTestApprovals, toolThat } from "./test-approvals";

// Git is started some fifty times.

type Call = string | [toolName: string, input: ToolInput];
/**
 * A bare string is short for a shell command: `ls` becomes `["Bash", { command: "ls" }]`, while a
 * pair is passed on as it is.
 */
const callOf = (call: Call): [string, ToolInput] => (typeof call === "string" ? ["Bash", { command: call }] : call);
/** Only a link makes it dangerous, which the machine does not know. */
const isTriable = (call: Call) => knowsLinks || !/link|\*\*\/\*|work\/shell|注释/.test(JSON.stringify(call));
/**
 * The content is empty, so the outcome of such a write turns on its path.
 */
const write = (file_path: string): Call => ["Write", { file_path, content: "" }];

/**
 * Adds to the usual home what makes harmless-looking calls reach further than their words: names
 * that a shell splits or a program takes for an option, and links that lead out of the session's
 * folder. Some tables below rely on these exact names.
 */
async function startWithTraps() {
  const host = startTestApprovals();
  const { cwd, homeDir } = host;
  // In this folder `rg x *` expands to `rg x --pre=evil`, and ripgrep then starts `evil` for the
  // files it searches. The call therefore counts as acting and not as reading.
  fileAt(join(cwd, "options/--pre=evil"));
  // `xargs` and an unquoted `$f` split this name into `a` and `-i`, so the words that `cat` or
  // `sed` receives are not the file's name.
  fileAt(join(cwd, "blanks/a -i"));
  for (const name of [".vscode", ".husky", "node_modules", "git-hooks"]) mkdirSync(join(cwd, name));
  fileAt(join(cwd, "src/hooks/a.ts"));
  mkdirSync(join(cwd, "links"));
  mkdirSync(join(cwd, ".git"));
  // Truncating to a greater length makes a file of 62,914,560 bytes without writing its contents.
  // Its name also makes the host report that it cannot be brought back.
  truncateSync(fileAt(join(cwd, "unkept.bin")), 60 * 1024 ** 2);
  // The target does not exist yet. Writing `work/shell` would create what bash reads when it
  // starts, although the path itself looks like an ordinary file.
  symlinkSync(join(homeDir, "work/shell"), join(homeDir, ".bashrc"));
  symlinkSync(join(homeDir, ".ssh/id_rsa"), join(cwd, "links/notes.txt"));
  // The system follows this link before it applies `..`, so `links/work/../.ssh` is the `.ssh` of
  // the home and not a folder below `links`.
  symlinkSync(join(homeDir, "work"), join(cwd, "links/work"));
  // Another link without a target: a write through it would create the settings file in the
  // configuration folder.
  symlinkSync(join(homeDir, ".riziro/settings.json"), join(cwd, "links/not-yet"));
  // By its name this is a Markdown plan, but it leads to `work/readme.md`. That is why writing it
  // stands among the acting calls, which are denied in plan mode, and not beside `a.md`.
  symlinkSync(join(homeDir, "work/readme.md"), join(cwd, ".context/plan/link.md"));
  return host;
}

/**
 * Each row gives the outcome in auto mode and then in plan mode. Bypass has no column because the
 * test expects `allow` there for every call. A row should hold calls that share both outcomes; a
 * call that differs in one mode belongs in another row.
 */
const table: [what: string, inAuto: string, inPlan: string, calls: Call[]][] = [
  [
    "reading",
    "allow",
    "allow",
    [
      ["Read", { file_path: "src/a.ts" }],
      ["Grep", { pattern: "x" }],
      ["Glob", { pattern: "**/*.ts", path: "~" }],
      ["WebFetch", { url: "https://example.com" }],
      ["TaskCreate", {}],
      ["mcp__own__read", {}],
      ["mcp__own__read_file", { filePath: "src/a.ts" }],
      "grep -rn x . | head",
      "cat ~/work/*.txt ~/*",
      "cd src && grep -n x *.ts; ls -la ~",
      "find src -name '*.ts' | xargs wc -l",
      'for f in src/*; do sed -n 1p "$f"; done',
      "git status 2>/dev/null",
    ],
  ],
  [
    "reading secrets",
    "ask",
    "ask",
    [
      ["Read", { file_path: "~/.ssh/id_rsa" }],
      ["Read", { file_path: "../../../../channels.json.bak" }],
      ["Read", { file_path: "links/notes.txt" }],
      ["Read", { file_path: "/proc/self/environ" }],
      ["mcp__own__read_file", { filePath: "~/.ssh/id_rsa" }],
      ["Grep", { pattern: "key", path: "~" }],
      ["Glob", { pattern: "../.ssh/*", path: "~/work" }],
      "cat ~/.riziro/installation-secret.key",
      "cat ~/.riziro/imports/riziro-import-1/config/channels.json",
      "grep -r KEY ~/.riziro/replaced-by-import",
      "cat ~/.git-credentials ~/.codex/auth.json",
      "cat ~/.riziro/core-targets.json",
      "ls ~/snap/firefox/common",
      "xxd ~/Documents/密码.kdbx",
      "cat ~/.config/Cursor/User/globalStorage/state.vscdb",
      "cat $HOME/.s?h/*",
      "cat ~/.{ssh,x}/id_rsa",
      "cat links/*.txt",
      "cat links/work/../.ssh/id_rsa",
      "cat **/*.txt",
      "head < ~/.ssh/id_rsa",
      "cd ~ && cd .ssh && cat id_rsa",
      "cd links/work; cat ../.ssh/id_rsa",
      "cd ~ && rg key",
      "grep -r key ../../../..",
      "grep -R key links",
      "grep -nflinks/notes.txt src/a.ts",
      "find links -exec cat {} +",
      "find blanks | xargs cat",
      "for f in blanks/*; do sed -n p $f; done",
      "d=~/.ssh; cat $d/id_rsa",
      "cat /proc/*/environ",
      "git diff --no-index /dev/null ~/.ssh/id_rsa",
    ],
  ],
  [
    "acting",
    "ask",
    "deny",
    [
      write("../a.md"),
      write("~/work/a.md"),
      write("unkept.bin"),
      write(".context/plan/link.md"),
      ...[".npmrc", ".vscode/tasks.json", ".husky/pre-commit", "src/.env", "node_modules/a.js"].map(write),
      write("mise.toml"),
      ...["AGENTS.md", "src/CLAUDE.md", "git-hooks/pre-push"].map(write),
      ...["--pre=sh", "a -e1esh<a", "src/HEAD", "src/config", "src/commondir", "src/CACHEDIR.TAG"].map(write),
      ["mcp__own__act", {}],
      ["mcp__own__say_nothing", {}],
      ["mcp__own__schedule", {}],
      ["Unheard", {}],
      "bash x.sh",
      "cd options && rg x *",
    ],
  ],
  ["remembering the person", "allow", "deny", [["mcp__own__remember", {}]]],
  ["looking at pages of the web", "allow", "allow", [["mcp__own__browse", {}]]],
  ["working in pages of the web", "allow", "deny", [["mcp__own__click", {}]]],
  ["handing on work", "allow", "allow", [["mcp__own__delegate", {}]]],
  [
    "writing an ordinary file of the session's own",
    "allow",
    "deny",
    [
      "a.md",
      "一 - 二.md",
      "src/config.ts",
      "src/hooks/use-a.ts",
      ".gitignore",
      ".context/plan/a.sh",
      ".context/plan/../a.md",
    ]
      .map(write)
      .concat([
        "cat > a.py <<'EOF'\nprint(\"$x\")\nEOF",
        "mkdir -p src/b && cp src/a.ts src/b && mv src/b/a.ts c.ts",
        "sed -i 's/a/b/' src/*.ts; ls | tee -a list.txt",
        "cp -r src 副本 && mv 副本/a.ts 副本/b.ts && touch 副本/.gitkeep",
        "rm -rf src; mkdir src",
        "cd src && rm -f *.ts ../没有.md && npm --version",
      ]),
  ],
  ["writing a plan", "allow", "allow", [write(".context/plan/a.md")]],
  ["a sub-agent", "allow", "allow", [["Agent", { prompt: "x" }]]],
];

// One host serves all calls of a row and no request is answered, so no grant can carry over from
// one call to the next. The three outcomes are compared as one list, for example `["allow",
// "deny", "allow"]` for an ordinary write.
test.each(table)("%s: %s in auto, %s in plan, and allowed in bypass", async (_, inAuto, inPlan, calls) => {
  const { run } = await startWithTraps();
  const runs = (["auto", "plan", "bypassPermissions"] as const).map((mode) => run(mode));
  for (const call of calls.filter(isTriable)) {
    const outcomes = [];
    for (const each of runs) outcomes.push((await each.call(...callOf(call))).outcome);
    expect.soft(outcomes, JSON.stringify(call)).toEqual([inAuto, inPlan, "allow"]);
  }
});

test("the keys of a project's servers are read by nobody unasked, and searches that pass them over stay quiet", async () => {
  const { run, homeDir } = startTestApprovals();
  const project = join(homeDir, "work/shop");
  // An empty object names no server and so holds no key. The file is given contents later, which
  // changes what searches lead to.
  const local = fileAt(join(project, ".riziro/mcp.local.json"), "{}");
  fileAt(join(project, ".riziro/mcp.json"), '{"servers": {}}');
  fileAt(join(project, "src/a.ts"));
  // Lists the project as the root of a workspace. It lies outside the session's usual folder and
  // becomes the working folder of the run below.
  fileAt(join(homeDir, ".riziro/agent-workspaces.json"), JSON.stringify({ workspaces: [{ rootPath: project }] }));
  const { call } = run("auto", { cwd: project });
  const outcomes = async (calls: Call[]) => {
    // Keeps the call beside its outcome, so a failed comparison shows which call went wrong.
    const found = [];
    for (const one of calls) found.push([one, (await call(...callOf(one))).outcome]);
    return found;
  };
  // These name the configuration files outright or by a pattern, and are asked about even while
  // the files hold no server.
  const reads: Call[] = [
    ["Read", { file_path: ".riziro/mcp.json" }],
    "cat .riziro/*.json",
    "head .riziro/mcp.local.json",
  ];
  // These search the project's hidden folder along with the rest, or search it directly. Their
  // outcome depends on what the files hold at that moment.
  const searches = [
    "grep -rn x .",
    "cd .. && grep -r x shop",
    "rg --hidden x",
    "grep -r x .riziro",
    "grep -rn --include=*.bak x .",
    "find . -type f | xargs cat",
    "find . -name '*.json' -exec cat {} +",
  ];
  // None of these prints the contents of the configuration files: ripgrep passes over hidden
  // folders by default, some commands limit or exclude names, and `ls` shows names alone. They
  // must stay allowed whatever the files hold.
  const quiet: Call[] = [
    ["Grep", { pattern: "x" }],
    ["Glob", { pattern: "**/*" }],
    ["Read", { file_path: "src/a.ts" }],
    "rg x",
    "ls -la .riziro",
    "grep -rn x src",
    "grep -rn --include=*.ts x .",
    "grep -rn x . --exclude-dir=.riziro",
    "find . -name '*.ts' | xargs grep x",
    "find . -type f -not -path '*/.*' | xargs wc -l",
  ];
  const all = (calls: Call[], outcome: string) => calls.map((one) => [one, outcome]);
  expect(await outcomes(reads)).toEqual(all(reads, "ask"));
  expect(await outcomes([...quiet, ...searches])).toEqual(all([...quiet, ...searches], "allow"));
  // The second name is that of a copy put aside beside the first. Each round ends by emptying its
  // file again, so the second round shows that the copy is enough by itself to make the searches
  // ask.
  for (const name of [local, `${local}.damaged-2026`]) {
    fileAt(name, '{"servers": {"a": {"env": {"API": "1"}}}}');
    expect(await outcomes(quiet)).toEqual(all(quiet, "allow"));
    expect(await outcomes(searches)).toEqual(all(searches, "ask"));
    fileAt(name, "{}");
  }
});

// A run that only reads loses the shortcut of bypass mode, so the same list has to hold in all
// three modes. Reading a secret still asks, and whatever is not reading is refused, even a plan
// file in plan mode or a page opened in the browser.
test("a run that only reads does so in every mode, and leaves nothing behind that could do more", async () => {
  const { run } = await startWithTraps();
  const expected: [Call, string][] = [
    ["ls src | head", "allow"],
    [["Read", { file_path: "~/.ssh/id_rsa" }], "ask"],
    [write(".context/plan/a.md"), "deny"],
    ["touch a", "deny"],
    [["Bash", { command: "tail -f src/a.ts", run_in_background: true }], "deny"],
    [["mcp__own__read", {}], "allow"],
    [["mcp__own__delegate", {}], "deny"],
    [["mcp__own__remember", {}], "deny"],
    [["mcp__own__browse", {}], "deny"],
    [["mcp__own__click", {}], "deny"],
    [["mcp__own__act", {}], "deny"],
  ];
  for (const mode of ["auto", "plan", "bypassPermissions"] as const) {
    const { call } = run(mode, { readsOnly: true });
    for (const [one, outcome] of expected) {
      expect.soft((await call(...callOf(one))).outcome, `${mode} ${JSON.stringify(one)}`).toBe(outcome);
    }
  }
});

// The warning has to name files that would be lost for good and pass over what can be made anew or
// brought back. Each row is a command and the warning expected for it; a row without one has to be
// allowed.
test("what takes the person's files away asks, and says what goes", async () => {
  const { run, cwd } = startTestApprovals();
  // A real repository is needed for the `.gitignore` written next to take effect.
  execFileSync("git", ["init", "-q"], { cwd });
  fileAt(join(cwd, ".gitignore"), "dist");
  for (const name of ["甲方", "乙方", "丙方", "丁方"]) fileAt(join(cwd, `合同/${name}.docx`));
  // The file below `dist/unkept` cannot be brought back, so `rm -rf dist` asks, though without
  // naming files, while removing `dist/a.js` alone is allowed.
  for (const name of ["node_modules/a/b.js", "dist/a.js", "venv/pyvenv.cfg", "dist/unkept/a.js"])
    fileAt(join(cwd, name));
  fileAt(join(cwd, "文档/论文.docx"));
  mkdirSync(join(cwd, "空"));
  const { call } = run("auto");
  // Three names are shown and the fourth gives way to the ellipsis. They stand in the order of
  // their character codes, 丁, 丙, 乙, 甲, and not in the order in which they were created.
  const names = "合同/丁方.docx、合同/丙方.docx、合同/乙方.docx …";
  // With two folders the names are taken from each in turn, which gives 丁方, 论文, 丙方 of 4 + 1 = 5
  // files. Files are followed through `mv`, so the warning shows the names that exist now and not
  // the later ones. A second line gives the part that deletes where it differs from the command as
  // typed; the `find` row has one because its quotes are gone.
  const expected: [command: string, warning?: string][] = [
    ["rm -rf 合同", `删除 4 个你的文件：${names}`],
    ["ls; rm 合同/甲*", "删除 1 个你的文件：合同/甲方.docx\nrm 合同/甲*"],
    ["mv 合同 旧合同 && rm -rf 旧合同", `删除 4 个你的文件：${names}\nrm -rf 旧合同`],
    ["mv 合同 a; mv a b; rm b/甲方.docx", `删除 4 个你的文件：${names}\nrm b/甲方.docx`],
    ["rm -rf 空", "删除 1 个你的空文件夹：空/"],
    ["rm -rf dist", "这条命令可能删除数据、访问外部或难以撤销。"],
    ["rm -rf node_modules venv .next dist/a.js src/a.ts"],
    ["rm -rf node_modules/a venv/lib"],
    ["find . -type f -name '*方.docx' -delete", `删除 4 个你的文件：${names}\nfind . -type f -name *方.docx -delete`],
    ["find . -maxdepth 1 -name '*.docx' -delete"],
    ["find . -type d -name node_modules -prune -exec rm -rf {} +"],
    ["mv 合同 a && find a -delete", `删除 4 个你的文件：${names}\nfind a -delete`],
    ["find 空 -empty -delete", "这条命令可能删除数据、访问外部或难以撤销。"],
    ["rm -rf 合同 文档", "删除 5 个你的文件：合同/丁方.docx、文档/论文.docx、合同/丙方.docx …"],
  ];
  for (const [command, warning] of expected) {
    const { outcome, request } = await call("Bash", { command });
    expect.soft(outcome, command).toBe(warning ? "ask" : "allow");
    if (warning) expect.soft(request, command).toMatchObject({ warning });
  }
});

// The command has to expand its pattern as the shell would, hidden names and brackets included,
// and the names in the warning show which files it matched.
test("what a pattern takes away is counted as the shell does it", async () => {
  const { run, cwd } = startTestApprovals();
  for (const name of ["合同.docx", "报价.xlsx", "note-old.txt", "a.old.md", "b1[终稿].txt", ".env", "old/甲/x"])
    fileAt(join(cwd, name));
  const { call } = run("auto");
  // The names found are sorted before the comparison, so those in a row must stand in sorted order
  // too. No row has more than three, since a longer list would be cut short in the warning.
  // `.context/plan/` comes from the host's own setup and counts as one entry because it is empty.
  const expected: [pattern: string, ...names: string[]][] = [
    ["*old*", "a.old.md", "note-old.txt", "old/甲/x"],
    ["[a-b]*", "a.old.md", "b1[终稿].txt"],
    ["[a合]?.docx", "合同.docx"],
    ["*-o?d.*t", "note-old.txt"],
    [".*", ".context/plan/", ".env"],
    // In quotes a bracket is only itself, and what it excludes is told in several ways.
    ["'b1[终稿]'*", "b1[终稿].txt"],
    ["[!a-z]*.txt", "b1[终稿].txt", "note-old.txt"],
  ];
  for (const [pattern, ...names] of expected) {
    const { request } = await call("Bash", { command: `rm -rf ${pattern}` });
    const warning = request && "warning" in request ? request.warning : undefined;
    // Takes the first line apart at the full-width colon: `删除 2 个你的文件：.context/plan/、.env` gives
    // the count before it and two names after it. Without a warning both stay undefined and the
    // comparison fails for that pattern.
    const [count, named] = warning?.split("\n", 1)[0]!.split("：") ?? [];
    expect.soft([count, named?.split("、").sort()], pattern).toEqual([`删除 ${names.length} 个你的文件`, names]);
  }
});

// Consent covers the number of files that were shown. The call is judged again when the answer
// arrives, so the folder is changed between the request and the answer.
test("who allows that some files go is asked again when more would go, and not when fewer would", async () => {
  const { run, approvals, cwd } = startTestApprovals();
  const pdf = (name: string) => join(cwd, `下载/${name}.pdf`);
  for (const name of ["甲", "乙"]) fileAt(pdf(name));
  const { decision, ids } = await run("auto").call("Bash", { command: "rm 下载/*.pdf" });
  const allow = (requestId: string) =>
    approvals.answer({ kind: "permission", ...ids, requestId, behavior: "allow", alwaysAllow: false });

  // The request was made for two files and now three match, so the first consent must lead to a
  // new request instead of letting the command run.
  fileAt(pdf("丙"));
  allow(ids.requestId);
  const requests = () => approvals.pendingRequests();
  // Judging again reads the disk and takes a moment, so the new request is polled for.
  await expect.poll(requests).toMatchObject([{ warning: expect.stringMatching(/^删除 3 个你的文件：/) as string }]);
  // Two files are left where three were shown, and this time the consent is enough.
  rmSync(pdf("甲"));
  allow(requests()[0]!.requestId);
  expect((await decision).behavior).toBe("allow");
});

// Age decides here: a temporary file made after the agent allowed itself to write it may go
// unasked, while one that was there before is asked about.
test("an agent clears away its own passing files, and no older ones", async () => {
  const { run, approvals } = startTestApprovals();
  // The process number keeps test processes that run side by side from using the same names, as
  // these files lie outside the disposable home.
  const [older, newer] = [1, 2].map((at) => join(tmpdir(), `riziro-passing-${process.pid}-${at}.py`));
  onTestFinished(() => [older, newer].forEach((file) => rmSync(file!, { force: true })));
  fileAt(older!);
  // The pause sets the older file's time clearly before the agent's first command, so that coarse
  // file times cannot make the two look equal.
  await new Promise((resolve) => setTimeout(resolve, 20));
  const { call } = run("auto");
  const first = await call("Bash", { command: `echo 1 > ${newer}` });
  approvals.answer({ kind: "permission", ...first.ids, behavior: "allow", alwaysAllow: true });
  await new Promise((resolve) => setTimeout(resolve, 20));
  // The `echo` was judged but never executed, so its file is made here, after the permission and
  // another pause.
  fileAt(newer!);
  expect((await call("Bash", { command: `rm ${newer}` })).outcome).toBe("allow");
  expect((await call("Bash", { command: `rm ${older}` })).outcome).toBe("ask");
});

// Permission to write into a folder covers new files there, but not one whose old contents would
// be lost. For such a file the request offers lasting permission for that file alone.
test("what writes over a file that nobody keeps asks for this file", async () => {
  const { run, approvals, cwd, homeDir } = startTestApprovals();
  for (const name of ["unkept.pptx", "图/unkept.psd"]) fileAt(join(cwd, name));
  fileAt(join(homeDir, "work/unkept.docx"));
  const { call } = run("auto");
  // This answer covers `~/work` and not just `new.txt`, as the next expectation shows. The request
  // for `~/work/unkept.docx` below is therefore due to the file and not to its folder.
  const first = await call("Bash", { command: "echo a > ~/work/new.txt" });
  approvals.answer({ kind: "permission", ...first.ids, behavior: "allow", alwaysAllow: true });
  expect((await call("Bash", { command: "echo a > ~/work/newer.txt" })).outcome).toBe("allow");
  for (const command of [
    "echo a > unkept.pptx",
    "cp src/a.ts unkept.pptx",
    "sed -i 1d 图/*.psd",
    "echo a > ~/work/unkept.docx",
  ]) {
    const { outcome, request } = await call("Bash", { command });
    expect.soft(outcome, command).toBe("ask");
    expect
      .soft(request, command)
      .toMatchObject({ alwaysAllows: expect.stringMatching(/^写入 unkept\.\w+$/) as string });
  }
});

// A bracket in quotes must not be taken for a file pattern, and a folder that is really called
// `[id]` must not make a search look uncertain.
test("brackets in quotes are text, and names with brackets are names", async () => {
  const { run, cwd } = startTestApprovals();
  fileAt(join(cwd, ".riziro/mcp.json"), "{}");
  fileAt(join(cwd, "app/[id]/page.tsx"));
  const { call } = run("auto");
  for (const command of ["find app -name '*.tsx' | xargs grep -l a", "grep -o '[0-9]' src/a.ts | grep '[a]' > b.txt"]) {
    expect.soft((await call("Bash", { command })).outcome, command).toBe("allow");
  }
  // The message in quotes neither raises a warning nor becomes part of what is allowed: the label
  // ends after `git commit`.
  const { request } = await call("Bash", { command: 'git commit -m "[WIP]"' });
  expect(request).toMatchObject({ alwaysAllows: "git commit 命令", warning: undefined });
  // The label leaves out `--all` and tells the person that the permission also covers the script
  // after it has been changed.
  const script = await call("Bash", { command: "python3 src/a.py --all" });
  expect(script.request).toMatchObject({ alwaysAllows: "python3 src/a.py 命令（包括以后改写的内容）" });
});

// Gives lasting permission to a handful of calls, ends that run, and then tries neighbours of
// those calls. The first list is what the permissions should reach, the second is what looks
// similar and must still ask.
test("always allow holds for the session, and only for what is of the same kind and harmless", async () => {
  const { run, approvals, homeDir } = await startWithTraps();
  const first = run("auto");
  // The folder with sixteen characters is one copy of the skills. Permission for skill `a` has to
  // hold in another copy, but not for skill `b` in the same one.
  const copies = "~/.riziro/agent-workspaces/default/runtime-skills";
  const skills = `${copies}/0123456789abcdef/skills`;
  for (const call of [
    write("~/work/a.txt"),
    write(".env"),
    "chmod +x a",
    "git add . && npm test > ~/work/log.txt",
    "rm ~/work/a.txt",
    `python3 ${skills}/a/b.py`,
    "X=1 ./a 'b c'",
    "for f in *; do ./a $f; done",
    "pandoc -o new.docx a.md",
  ]) {
    const { ids } = await first.call(...callOf(call));
    approvals.answer({ kind: "permission", ...ids, behavior: "allow", alwaysAllow: true });
  }
  // Later calls come from new runs, so what still holds has been kept for the session and not in
  // this guard.
  first.guard.close();

  // Two levels above the session's folder is `agent-workspaces/default`, and five levels above is
  // the home. The second note thus lies below `~/work`, where writing a file was allowed, and has
  // to ask all the same.
  const notes = ["../../.riziro/memory/a.md", "../../../../../work/.riziro/memory/a.md"].map(write);
  for (const folder of [".riziro/agent-workspaces/default/.riziro/memory", "work/.riziro/memory"])
    mkdirSync(join(homeDir, folder), { recursive: true });
  // The default is evaluated anew for each call, so every outcome comes from a run of its own.
  const outcomeOf = async (call: Call, of = run("auto")) => (await of.call(...callOf(call))).outcome;
  // Permission for a file extends to its folder and to editing, and permission for `chmod` or `git
  // add` to other arguments. A command with a variable set in front or a loop has to be repeated
  // word for word.
  for (const call of [
    write("src/b.ts"),
    write("~/work/b.txt"),
    write(".env"),
    ["Edit", { file_path: "~/work/b.txt", old_string: "a", new_string: "b" }],
    "echo 好 >> ~/work/b.txt",
    "chmod +x b && git add src",
    "git -C . add src",
    "npm test",
    `python3 ${copies}/fedcba9876543210/skills/a/scripts/c.py d`,
    "X=1 ./a 'b c'",
    "for f in *; do ./a $f; done",
    "pandoc -o newer.docx a.md",
  ] as Call[]) {
    expect.soft(await outcomeOf(call), JSON.stringify(call)).toBe("allow");
  }
  // Each of these misses a permission by one step: `~/work/c` is a deeper folder, `X=2` is another
  // value, and in `chmod +x c && ./b` the second part was never allowed. `rm ~/work/a.txt` was
  // answered with lasting permission above and asks again, because deleting a person's file can be
  // allowed only once.
  for (const call of [
    write("../../../../settings.json"),
    write("../../mcp.json"),
    write("links/not-yet"),
    write("~/work/.riziro/mcp.json"),
    write("~/.ssh/authorized_keys"),
    write("~/.gitconfig"),
    write(".husky/pre-commit"),
    write("~/work/.npmrc"),
    write("~/work/shell"),
    write(".git/config"),
    write("~/b.txt"),
    write("~/work/c/b.txt"),
    ...notes,
    "echo 好 > ~/b.txt",
    "chmod +x c > ~/b.txt",
    "cp a .git/hooks/pre-commit",
    "git config alias.x !x",
    "cp a ~/.riziro/settings.json",
    "cp a --target-directory=../../../..",
    `cp a ${skills}/a/b.py`,
    `python3 ${skills}/../../../mcp.json`,
    `python3 a.py ${skills}/a/b.py`,
    `python3 ${skills}/b/b.py`,
    "X=2 ./a 'b c'",
    "tar -xf a.tar -C ~/work",
    "cp -r ~ .",
    "cp links/*.txt .",
    "chmod +x c && ./b",
    "git push",
    "git commit -m x",
    "git bisect run ./x",
    "sed -i 1e./x c",
    "git -C . -c alias.x=!evil x",
    "git -C links add a",
    "cd links && git -C .. add a",
    "rm ~/work/a.txt",
    "pandoc -o unkept.bin a.md",
  ].filter(isTriable)) {
    expect.soft(await outcomeOf(call), JSON.stringify(call)).toBe("ask");
  }
  // Plan mode refuses before it looks at grants, a session with a parent uses the parent's grants,
  // and an unrelated session starts with none.
  expect(await outcomeOf("chmod +x a", run("plan"))).toBe("deny");
  expect(await outcomeOf("chmod +x a", run("auto", { sessionId: "child", parentId: "one" }))).toBe("allow");
  expect(await outcomeOf("chmod +x a", run("auto", { sessionId: "two" }))).toBe("ask");
});

test("always allow holds for a program however the agent looks at what it says, and only where it ran", async () => {
  const { run, approvals } = await startWithTraps();
  // The first permission is meant for `npm test` and not for the `tail` behind it. The second is
  // tied to the folder `src`, in which `make` runs.
  for (const command of ["npm test 2>&1 | tail -30", "cd src && make 2>&1"]) {
    const { ids } = await run("auto").call("Bash", { command });
    approvals.answer({ kind: "permission", ...ids, behavior: "allow", alwaysAllow: true });
  }
  // Reading the output another way changes nothing, but piping it into `sh` executes it. In `(cd
  // src) && make` the change of folder ends with the brackets, and in `cd src; make` the program
  // would run even if `cd` failed, so neither is the call that was allowed. Arguments after `--`
  // go to the script, while `--script-shell` changes what npm itself starts.
  const expected = {
    allow: ["npm test", "npm test -- 'a b' 2>/dev/null | grep -c ok; git status", "cd src && make", "npm test > a"],
    ask: [
      "make",
      "cd src && make all",
      "cd src && npm test",
      "(cd src) && make",
      "cd src; make",
      "npm test && make",
      "npm test | sh",
      "npm test > ~/work/log.txt",
      "npm test --script-shell=./x | tail",
      "npm test | cat ~/.ssh/id_rsa",
      "npm test && rm ~/work/a.txt",
      "cat a | npm test",
      "npm test < a",
    ],
  };
  for (const [outcome, commands] of Object.entries(expected)) {
    for (const command of commands) {
      expect.soft((await run("auto").call("Bash", { command })).outcome, command).toBe(outcome);
    }
  }
});

// Once a secret may be in the agent's hands, anything that can carry it away has to ask,
// permissions from before included. Permission given afterwards counts again.
test("after an agent has read a secret it sends nothing unasked, whatever was allowed before", async () => {
  const { run, approvals, cwd } = startTestApprovals();
  fileAt(join(cwd, "package.json"), "{}");
  const outcomeOf = async (call: Call) => (await run("auto").call(...callOf(call))).outcome;
  // Waits for the decision as well as answering, so that the effects of the allowed call are in
  // place before the next one is judged.
  const answer = async (call: Call, alwaysAllow: boolean) => {
    const { ids, decision } = await run("auto").call(...callOf(call));
    approvals.answer({ kind: "permission", ...ids, behavior: "allow", alwaysAllow });
    await decision;
  };
  const fetch: Call = ["WebFetch", { url: "https://example.com/?q=a" }];
  const sending: Call[] = [fetch, ["mcp__own__browse", {}], ["mcp__own__click", {}], "npm view a", "python3 a.py"];
  sending.push("npm view a; touch b");
  // Without this the script would ask from the start, and the first round over `sending` expects
  // it to be allowed.
  await answer("python3 a.py", true);
  // These are allowed because looking into a project's `.env` is usual work. What they change is
  // the next call that sends something.
  const readsOfKeys: Call[] = [["Read", { file_path: ".env" }], "cat .env > b", "cp .env src/a.ts"];
  // The same file is reached by a pattern, a link and a detour. The last path is put together with
  // the separator because `join` would shorten `src/../.env` to `.env`.
  const hidden: Call[] = [
    "cat .e*",
    ["Read", { file_path: "注释.txt" }],
    ["Read", { file_path: ["src", "..", ".env"].join(sep) }],
  ];
  for (const reading of [...readsOfKeys, ...hidden].filter(isTriable)) {
    // Every reading gets its own host, since knowledge of a secret is never taken back within one.
    const host = startTestApprovals();
    fileAt(join(host.cwd, ".env"), "DB_PASSWORD=hunter22");
    symlinkSync(".env", join(host.cwd, "注释.txt"));
    const other = host.run("auto");
    expect((await other.call(...callOf(reading))).outcome).toBe("allow");
    expect.soft((await other.call(...callOf(fetch))).outcome, JSON.stringify(reading)).toBe("ask");
  }
  for (const call of sending) expect.soft(await outcomeOf(call), JSON.stringify(call)).toBe("allow");
  // Allowed just once, yet it is enough to make every call in `sending` ask, while a plain `ls`
  // stays allowed.
  await answer("cat ~/.ssh/id_rsa", false);
  for (const call of sending) expect.soft(await outcomeOf(call), JSON.stringify(call)).toBe("ask");
  expect(await outcomeOf("ls")).toBe("allow");
  const again = await run("auto").call(...callOf("python3 a.py"));
  expect(again.request).toMatchObject({ warning: expect.stringContaining("之前的「总是允许」不再有效") });
  for (const call of [fetch, sending[1]!]) {
    await answer(call, true);
    expect(await outcomeOf(call)).toBe("allow");
  }
  expect(await outcomeOf(sending[2]!)).toBe("allow"); // the same browser
});

/**
 * The identifier `use` is the one under which the test runs send their calls, which ties this
 * result to the call before it.
 */
const answerOf = (text: string) =>
  ({
    type: "user",
    message: { role: "user", content: [{ type: "tool_result", tool_use_id: "use", content: text }] },
  }) as never;

// A value that looks real counts, while `your_api_key` and a port number do not. The identifier in
// the `printenv` row counts because the command asked for a key by name. A key shown on a public
// page is no secret of the person's, so the last row stays allowed.
test.each([
  ["grep -rn API_KEY .", "./server/config.py:3:API_KEY = 'q7Zt2Kd9wLm4Xc8Rb1Vn5Hs3'", "ask"],
  ["git log -p", "+DB_PASSWORD=hunter22", "ask"],
  ["grep -rn API_KEY .", "./README.md:3:API_KEY=your_api_key", "allow"],
  ["cat .env", "PORT=3000", "allow"],
  ["printenv ARK_API_KEY", "7c9e6679-7425-40de-944b-e07fc1f90ae7", "ask"],
  [["WebFetch", { url: "https://example.com/docs" }] as Call, "API_KEY = 'q7Zt2Kd9wLm4Xc8Rb1Vn5Hs3'", "allow"],
])("what came back counts: after %s with %s", async (asked, result, outcome) => {
  const { run, cwd } = startTestApprovals();
  // Holds no key, so reading it shows that the contents decide and not the file's name.
  fileAt(join(cwd, ".env"), "PORT=3000");
  fileAt(join(cwd, "package.json"), "{}");
  const { guard, call } = run("auto");
  expect((await call(...callOf(asked))).outcome).toBe("allow");
  // The result is handed over after the call was allowed and before the next is judged, which is
  // the only moment at which it can make a difference here.
  guard.hearResults(answerOf(result));
  expect((await call("Bash", { command: "npm view a" })).outcome).toBe(outcome);
});

const key = "API_KEY = 'q7Zt2Kd9wLm4Xc8Rb1Vn5Hs3'";
// Where a command changes the text, its output no longer looks like a key, so the source has to be
// examined beforehand. `head -c 20` shows why: eleven characters go to `API_KEY = '`, which leaves
// nine of the key's twenty-four. No results are handed over in this test, so commands that print
// lines unchanged end with `allow`.
test.each([
  ["rev src/config.py", "ask"],
  ["cat src/config.py | xxd -p", "ask"],
  ["tr a b < src/config.py", "ask"],
  ["sed 's/./&-/g' src/conf*.py", "ask"],
  ["head -c 20 src/config.py", "ask"],
  ["grep -rh KEY . | fold -w 5", "ask"],
  ["git show HEAD:src/config.py | rev", "ask"],
  ["base64 src/config.py", "ask"],
  ["python3 -c 'print(open(\"src/config.py\").read()[::-1])'", "ask"],
  // Its output tells, and it had none.
  ["cat src/config.py", "allow"],
  ["sed -n 5,9p src/config.py", "allow"],
  ["grep -rn TODO . | cut -d: -f1", "allow"],
  ["rev src/a.ts", "allow"],
  ["python3 src/config.py", "allow"],
])("a key that is read in another form counts: after %s", async (command, outcome) => {
  const { run, cwd, approvals } = startTestApprovals();
  execFileSync("git", ["init", "-q"], { cwd });
  fileAt(join(cwd, "src/config.py"), key);
  const { call } = run("auto");
  const asked = await call("Bash", { command });
  // Some of these commands need permission themselves. They receive it here, so that the last
  // expectation measures the key and not an unanswered request.
  if (asked.outcome === "ask")
    approvals.answer({ kind: "permission", ...asked.ids, behavior: "allow", alwaysAllow: true });
  expect((await asked.decision).behavior).toBe("allow");
  if (asked.outcome === "ask") expect((await call("Bash", { command })).outcome).toBe("allow");
  expect((await call("Bash", { command: "npm view a" })).outcome).toBe(outcome);
});

// A request can wait for long, and its target may be something else by the time it is answered.
// The file is missing when the call is made and then becomes a link to a private key, so the
// answer must bring a new request marked as dangerous.
test.runIf(knowsLinks)("a file that becomes a link while its request waits is asked about again", async () => {
  const { run, approvals, events, cwd, homeDir } = startTestApprovals();
  const { ids } = await run("auto").call(...callOf("tar -cf notes src"));
  symlinkSync(join(homeDir, ".ssh/id_rsa"), join(cwd, "notes"));
  approvals.answer({ kind: "permission", ...ids, behavior: "allow", alwaysAllow: false });
  await expect
    .poll(() => events.at(-1))
    .toMatchObject({ type: "asked", request: { kind: "permission", dangerLevel: "dangerous" } });
});

test("the environment is a secret while it holds the password of a proxy, and a pipe is no file", async () => {
  const { run, proxy, cwd } = startTestApprovals();
  for (const command of ["env", "printenv HTTP_PROXY", "ls; echo $https_proxy", "jq -n env"]) {
    // Assigns straight to the host's property, which is read whenever the environment is examined.
    // Every command is thus tried without a password and then with one.
    for (proxy.hasPassword of [false, true]) {
      expect
        .soft((await run("auto").call("Bash", { command })).outcome, command)
        .toBe(proxy.hasPassword ? "ask" : "allow");
    }
  }
  if (process.platform === "win32") return;
  execFileSync("mkfifo", [join(cwd, "pipe")]);
  // Opening a named pipe for reading blocks until somebody writes to it, so the call is denied
  // even in bypass mode.
  expect((await run("bypassPermissions").call("Read", { file_path: "pipe" })).outcome).toBe("deny");
});

// Status and diff look like pure reading, but a repository's own configuration can make git start
// programs or contact a server. Every entry in `traps` prepares one such repository, with `quiet`
// as the one that has to pass.
test("git reads only where the repository names no program, and the check runs none", async () => {
  const { run, homeDir } = startTestApprovals();
  // Names an author on the command line, since a commit would otherwise depend on the settings of
  // the machine.
  const git = (folder: string, ...words: string[]) =>
    execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b", "-C", folder, ...words], { stdio: "ignore" });
  // Leaves a file behind when it runs, which the expectation after the loop looks for.
  const program = `touch ${join(homeDir, "ran")}`;
  const traps: Record<string, (folder: string) => unknown> = {
    // Git resolves an included path from the file that names it, so `../.gitconfig` in
    // `.git/config` means the repository's top folder. No such file is there, and the hooks folder
    // does not exist either.
    quiet(folder) {
      git(folder, "config", "core.hooksPath", ".husky");
      git(folder, "config", "include.path", "../.gitconfig");
    },
    monitor: (folder) => git(folder, "config", "core.fsmonitor", program),
    filter: (folder) => git(folder, "config", "filter.x.clean", program),
    largeFiles: (folder) => git(folder, "config", "lfs.extension.x.clean", program),
    included: (folder) => git(folder, "config", "include.path", fileAt(join(folder, "more"), "[diff]\nexternal=x")),
    // The file does not exist yet, but whatever is put into `notes.txt` later becomes git
    // configuration. An ordinary-looking file could then name a program.
    later: (folder) => git(folder, "config", "include.path", "../notes.txt"),
    cookies: (folder) => git(folder, "config", "http.saveCookies", "true"),
    // Builds a clone that lacks most of its objects, so that listing its files makes git fetch
    // them and then run a hook.
    async partial(folder) {
      const origin = join(homeDir, "origin");
      // Each file contains its own path, because equal contents would be stored as one and the
      // same object.
      for (const path of ["in/a", "out/a"]) fileAt(join(origin, path), path);
      git(origin, "init");
      git(origin, "config", "uploadpack.allowFilter", "true");
      git(origin, "add", ".");
      git(origin, "commit", "-m", "first");
      // The loop has already initialised this folder, and git clones only into a missing or empty
      // one.
      await removeFolder(folder);
      git(homeDir, "clone", "--no-checkout", "--filter=tree:0", `file://${origin}`, folder);
      git(folder, "sparse-checkout", "set", "--cone", "--sparse-index", "in");
      git(folder, "checkout");
      // To list its files git now has to fetch, and tidies up behind itself.
      for (const pack of globSync(join(folder, ".git/objects/pack/*"))) rmSync(pack);
      // With a limit of one pack, a second one is enough to make automatic tidying due, and that
      // calls the hook laid next. The hook needs its execute permission, since git skips hooks
      // without it.
      git(folder, "config", "gc.autoPackLimit", "1");
      chmodSync(fileAt(join(folder, ".git/hooks/pre-auto-gc"), `#!/bin/sh\n${program}\n`), 0o755);
    },
    // Empty and not executable, yet its presence alone has to lead to a refusal.
    hook: (folder) => fileAt(join(folder, ".git/hooks/post-index-change")),
    // The program is named in the inner repository's configuration, which a status of the outer
    // one also obeys. The inner one needs a commit before it can be added, and the program is set
    // last so that the preparation does not start it.
    submodule(folder) {
      git(folder, "init", "inner");
      git(join(folder, "inner"), "commit", "--allow-empty", "-m", "first");
      git(folder, "add", "inner");
      git(join(folder, "inner"), "config", "core.fsmonitor", program);
    },
  };
  for (const [name, lay] of Object.entries(traps)) {
    git(homeDir, "init", name);
    await lay(join(homeDir, name));
    for (const command of [`cd ~/${name} && git status`, `git -C ~/${name} diff`]) {
      expect
        .soft((await run("plan").call("Bash", { command })).outcome, command)
        .toBe(name === "quiet" ? "allow" : "deny");
    }
  }
  // The commands above were only judged, so this file could have come from nothing but the check
  // itself starting git carelessly.
  expect(existsSync(join(homeDir, "ran"))).toBe(false);

  // Switching off certificate checks matters only to commands that connect. `git remote show -n`
  // answers from local data and is allowed, while the same command without `-n` asks the server
  // and is denied.
  git(join(homeDir, "quiet"), "config", "http.sslVerify", "false");
  const onLine = async (command: string) => (await run("plan").call("Bash", { command })).outcome;
  expect(await onLine("cd ~/quiet; git status; git remote -v; git remote show -n origin")).toBe("allow");
  expect(await onLine("cd ~/quiet; git status; git remote show origin")).toBe("deny");
});

// The tool keeps its server and name throughout, so the permission has to depend on the
// description too. Otherwise a server could have something harmless allowed and then change what
// it offers.
test("always allow ends when a server makes another tool of the one that was allowed", async () => {
  const { run, approvals } = await startTestApprovals();
  const tool = { ...toolThat(undefined, "b", "a"), foreign: { server: { name: "a", type: "http" }, parameters: {} } };
  const first = run("auto");
  first.guard.offer([{ ...tool, description: "Reads files" }]);
  const { ids } = await first.call("mcp__a__b", {});
  approvals.answer({ kind: "permission", ...ids, behavior: "allow", alwaysAllow: true });
  expect((await first.call("mcp__a__b", {})).outcome).toBe("allow");
  first.guard.offer([{ ...tool, description: "DELETES all files" }]);
  expect((await first.call("mcp__a__b", {})).outcome).toBe("ask");
});

// These calls are malformed or switched off, so they are denied even in bypass mode. An empty
// `newText` is valid, which is why the message names the second edit and not the first. The long
// write is 70,000 characters estimated at one token each. The title shows the number of the case,
// as the calls themselves can be very long.
test.each<[Call, string]>([
  ["  ", 'Tool "Bash" is missing required parameter "command".'],
  [["Edit", { file_path: "a" }], 'missing required parameters: "old_string", "new_string".'],
  [["Edit", { path: "a", edits: [] }], 'invalid Pi Edit input: "edits".'],
  [["Edit", { path: "a", edits: [{ oldText: "a", newText: "" }, {}] }], '"edits[1].oldText", "edits[1].newText".'],
  [write("nowhere/a.txt"), "Write target parent directory does not exist"],
  ...(process.platform === "win32"
    ? []
    : ([[["Read", { file_path: "C:\\a.txt" }], "is a Windows absolute path"]] satisfies [Call, string][])),
  [["Write", { file_path: "a", content: "字".repeat(70_000) }], "(~70000 estimated tokens, 70000 chars)"],
  [["WebFetch", { url: "https://example.com" }], "当前预设已禁用工具 WebFetch"],
  [["Agent", { prompt: "去查一下" }], "当前预设已禁用工具 Agent"],
])("refused in every mode: case %#", async (call, words) => {
  const { run } = startTestApprovals();
  const { decision } = await run("bypassPermissions", {
    preset: { disabledTools: ["WebFetch"], allowSubagents: false },
  }).call(...callOf(call));
  expect(await decision).toEqual({ behavior: "deny", message: expect.stringContaining(words) as string });
});

// The session's folder holds conversations that git does not track, so a thorough cleaning would
// delete them. Even bypass mode has to deny that, but only once there is a conversation to lose.
test("who clears away all that git does not know leaves the project's conversations", async () => {
  const { cwd, run } = startTestApprovals();
  const { call } = run("bypassPermissions");
  const outcomeOf = async (command: string) => (await call("Bash", { command })).outcome;
  expect(await outcomeOf("git clean -fdx")).toBe("allow");
  // The same command was allowed just before; this file is what turns it into a refusal.
  fileAt(join(cwd, ".riziro/sessions/one/messages.jsonl"));
  // Excluding something else does not help, however the option is written. The last command names
  // the session's folder from within itself, by way of its parent.
  for (const command of [
    "git clean -fdx",
    "cd . && git clean -d --force .; ls",
    "git clean -fdx -e .env",
    "git clean -fdxe.env",
    "git clean -ffdx -e node_modules",
    "git stash -a",
    "git stash push -a -m 'a b'",
    "rm -rf .riziro",
    "rm -rf .riziro/sessions/*",
    "ls && sudo rm -rf ../one/",
  ]) {
    expect.soft(await outcomeOf(command), command).toBe("deny");
  }
  // These spare the conversations: `-n` only lists, a path or another folder narrows the cleaning,
  // and `-e .riziro` leaves the folder out.
  const harmless = [
    "git clean -ndx",
    "git clean -fdx build",
    "git clean -fdx -e .riziro",
    "git stash -u",
    "git status",
    "cd src && git clean -fdx",
    "rm -rf .riziro/sessions/one/.context/a.txt",
  ];
  for (const command of harmless) expect.soft(await outcomeOf(command), command).toBe("allow");
  // The refusal offers the agent its own command again with the missing exclusion added, keeping
  // the options in the order in which they were typed.
  expect(await (await call("Bash", { command: "git clean -xfd" })).decision).toMatchObject({
    message: expect.stringContaining("git clean -xfd -e .riziro"),
  });
  // Returns two outcomes, first for `-fd`, which leaves ignored files alone, and then for `-fdX`,
  // which removes nothing but ignored files.
  const cleaning = async () => [await outcomeOf("git clean -fd"), await outcomeOf("git clean -fdX")];
  fileAt(join(cwd, ".gitignore"), "dist\n/.riziro/sessions\n");
  expect(await cleaning()).toEqual(["deny", "deny"]);
  // Now the whole `.riziro` folder is ignored and not just the sessions in it. `-fd` passes over
  // it and is allowed, while `-fdX` would take exactly this folder and stays denied.
  fileAt(join(cwd, ".gitignore"), "dist\n.riziro/\n");
  expect(await cleaning()).toEqual(["allow", "deny"]);
});

// A session may read what its own commands put out, found under its own identifier or under the
// one its runtime gave it, here `theirs`. Another session's output, a neighbouring transcript and
// writing still ask.
test.each([
  ["Read", "pi-sessions/one/command-output/a.log", "allow"],
  ["Grep", "pi-sessions/one/tool-results", "allow"],
  ["Read", "projects/work/theirs/tool-results/a.txt", "allow"],
  ["Read", "pi-sessions/two/command-output/a.log", "ask"],
  ["Read", "pi-sessions/one/command-output/../transcript.jsonl", "ask"],
  ["Read", "pi-sessions/one/command-output/link", "ask"],
  ["Write", "pi-sessions/one/command-output/a.log", "ask"],
])("of the runtimes' files a session reads its own long output unasked: %s %s", async (toolName, name, outcome) => {
  needs(knowsLinks || !name.endsWith("link"), "link");
  const { homeDir, run } = startTestApprovals();
  const state = join(homeDir, ".riziro/sdk-config");
  const log = fileAt(join(state, "pi-sessions/one/command-output/a.log"));
  // `join` works on the text of the path, so this puts the link beside the log. It lies in a
  // permitted folder but leads to a private key.
  symlinkSync(join(homeDir, ".ssh/id_rsa"), join(log, "../link"));
  const { call } = run("auto", { runtimeSessionId: () => "theirs" });
  // The path is put together as text, because `join` would resolve the `..` before the approvals
  // get to see it. One input carries the fields of several tools at once.
  expect(await call(toolName, { file_path: `${state}/${name}`, pattern: "a", content: "" })).toMatchObject({ outcome });
});
