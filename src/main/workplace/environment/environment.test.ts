/*
 * Tests the environment from the outside, through `createEnvironment`, over two kinds of machine.
 * Where a real shell or a real git has to answer, `thisMachine` is used with a temporary home and
 * a chosen environment; for Windows, macOS and the cache, a recorded machine replays fixed
 * outputs. Each test starts from its own temporary home, and calling `start` again over the same
 * home plays a restart of the program that finds the earlier cache and snapshots.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { createEnvironment, type EnvironmentPorts } from ".";
import { thisMachine, type Machine } from "./machine";

const TURN = { sessionId: "session", cwd: "/work" };

function temporaryHome() {
  const home = mkdtempSync(join(tmpdir(), "riziro-environment-"));
  onTestFinished(() => removeFolder(home));
  const paths = { runtimeCachePath: join(home, "cache.json"), shellSnapshotsDir: join(home, "snapshots") };
  // `ports` is spread last, so a test can replace any default given here, such as `isPackaged`.
  const start = (machine: Machine, ports: Partial<EnvironmentPorts> = {}) =>
    createEnvironment({ paths, isPackaged: true, shellPreference: () => undefined, machine, ...ports });
  return { home, paths, start };
}

/**
 * `outputs` holds what a command writes, under its beginning, and the texts of the registry under their keys; the files are
 * those programs and `folders`.
 */
function recordedMachine(
  platform: NodeJS.Platform,
  env: Machine["env"],
  outputs: Record<string, string | Buffer>,
  folders: string[] = [],
) {
  const ran: string[] = [];
  const machine: Machine = {
    platform,
    env,
    home: "/Users/li",
    // Paths are compared letter by letter, so a test has to name a folder exactly as the code will
    // ask for it, down to a closing backslash.
    exists: (file) => folders.includes(file) || file in outputs,
    // Nothing is ever on the PATH here, which forces detection through the usual places, the
    // registry and the shell.
    find: () => undefined,
    registryText: (key, name) => outputs[`${key}\\${name}`]?.toString(),
    async run(program, args) {
      const command = [program, ...args].join(" ");
      ran.push(command);
      // The first key that begins the command wins: "/opt/homebrew/bin/node --version" is answered
      // by "/opt/homebrew/bin/node". A command without a key exits with 1 and writes nothing.
      const output = Object.entries(outputs).find(([beginning]) => command.startsWith(beginning))?.[1];
      // The bytes stay as recorded, since the UTF-16 of wsl.exe does not survive being read as
      // UTF-8 into `stdout`.
      const stdoutBytes = Buffer.from(output ?? "");
      return {
        exitCode: output === undefined ? 1 : 0,
        signal: null,
        stdout: String(stdoutBytes),
        stdoutBytes,
        stderr: "",
      };
    },
  };
  return { machine, ran };
}

const GIT_FOR_WINDOWS = {
  "HKLM\\SOFTWARE\\GitForWindows\\InstallPath": "D:\\工具\\Git",
  "D:\\工具\\Git\\cmd\\git.exe": "git version 2.47.1.windows.2\n",
  "D:\\工具\\Git\\bin\\bash.exe": "GNU bash, version 5.2.37(1)-release (x86_64-pc-msys)\n",
};
/**
 * In UTF-16, as wsl.exe writes it. The starred distribution comes second and has another version
 * than the first, so taking the first row would show.
 */
const WSL = {
  "C:\\Windows\\System32\\wsl.exe": Buffer.from(
    "  NAME       STATE     VERSION\r\n  Debian     Stopped   1\r\n* Ubuntu-24.04   Running   2\r\n",
    "utf16le",
  ),
};

const ofLoginShell =
  "a login shell is asked once for a session, and what is kept of it is private and holds no credentials";
test.skipIf(process.platform === "win32")(ofLoginShell, async () => {
  const { home, paths, start } = temporaryHome();
  // The greeting is noise to be ignored, `asked` gains a line each time the profile runs, and the
  // relative "bin" must not come through: the PATH expected below begins with /from/profile.
  writeFileSync(
    join(home, ".profile"),
    'echo 欢迎; echo once >> "$HOME/asked"; export PATH="bin:/from/profile:$PATH" MOONSHOT=sk-of-profile',
  );
  // The whole environment is replaced, so nothing of the test run's own PATH or variables can leak
  // into the result.
  const machine = {
    ...thisMachine(),
    env: { HOME: home, SHELL: "/bin/sh", PATH: "/of/host", GITHUB_TOKEN: "sk-of-host" },
  };

  const { env, shellPath } = await start(machine).executionEnv({
    ...TURN,
    proxy: { address: "http://127.0.0.1:7890", exceptions: ["corp.cn", "<local>"] },
  });
  // The host's PATH stays behind the profile's, and "<local>" is dropped from the exceptions while
  // "corp.cn" stays.
  expect(env).toMatchObject({
    PATH: expect.stringMatching(/^\/from\/profile:.*:\/of\/host/),
    HTTPS_PROXY: "http://127.0.0.1:7890",
    NO_PROXY: "corp.cn,localhost,127.0.0.1,::1",
  });
  // It is bash even though SHELL names /bin/sh.
  expect(shellPath).toMatch(/\/bash$/);
  const folder = join(paths.shellSnapshotsDir, TURN.sessionId);
  const file = join(folder, readdirSync(folder)[0]!);
  // The mask leaves only the permission bits; 0o600 lets the owner alone read and write.
  expect(statSync(file).mode & 0o777).toBe(0o600);
  // Both planted values begin with "sk-of", so this covers the profile's as well as the host's.
  expect(readFileSync(file, "utf8")).not.toContain("sk-of");

  // A new start with the same session id has to use the kept snapshot; a second question to the
  // shell would add another "once".
  await start(machine).executionEnv(TURN);
  expect(readFileSync(join(home, "asked"), "utf8")).toBe("once\n");
  // A snapshot that was changed on disk must not be believed: the PATH comes out as it was before
  // the change.
  writeFileSync(file, readFileSync(file, "utf8").replaceAll("/from/profile", "/planted"));
  expect((await start(machine).executionEnv(TURN)).env["PATH"]).toBe(env["PATH"]);
});

// Each row holds the end of the test's name, the last line of .bashrc, and how the PATH must
// begin.
test.skipIf(process.platform === "win32").each([
  ["sets the path only for terminals", 'PATH="/of/bashrc:$PATH"', "/of/bashrc:/of/profile:"],
  ["starts a program that needs a terminal", "exec false", "/of/profile:"],
])("bash is asked as in a terminal; where it %s, what it knows is there", async (_, line, path) => {
  const { home, start } = temporaryHome();
  writeFileSync(join(home, ".profile"), 'PATH="/of/profile:$PATH"\n. "$HOME/.bashrc"');
  // The `case` returns at once unless the shell is interactive, so the tested line is reached only
  // when bash is asked as in a terminal. `exec false` then replaces that shell before it can
  // answer, and the profile's PATH must still be known.
  writeFileSync(join(home, ".bashrc"), `case $- in *i*) ;; *) return ;; esac\n${line}`);
  const machine = { ...thisMachine(), env: { HOME: home, SHELL: "/bin/bash", PATH: "/of/host" } };
  const { env } = await start(machine).executionEnv(TURN);
  expect(env["PATH"]).toMatch(new RegExp(`^${path}`));
});

test.skipIf(process.platform === "win32")("Node.js that only the person's shell knows is there", async () => {
  const { home, start } = temporaryHome();
  const node = join(home, "node");
  // A script stands for Node.js here; it must be executable, because detection runs it for its
  // version.
  writeFileSync(node, "#!/bin/sh\necho v22.1.0", { mode: 0o755 });
  writeFileSync(join(home, ".profile"), 'PATH="$HOME:$PATH"');
  const env = { HOME: home, SHELL: "/bin/bash", PATH: "/usr/bin:/bin" };
  // With `find` silent and "linux" having no usual places for Node.js, only the person's shell can
  // lead to the file.
  const environment = start({ ...thisMachine(), env, find: () => undefined, platform: "linux" });
  expect((await environment.initializeRuntime()).node).toMatchObject({
    available: true,
    version: "22.1.0",
    path: node,
  });
  expect((await environment.check()).nodejs).toMatchObject({ installed: true, meetsRecommended: true });
});

test("an agent's git tells Chinese file names as they are, opens no editor, and hears the person's settings", async () => {
  const { home, start } = temporaryHome();
  // One setting is already counted, so the three for agents must take the places 1 to 3 and raise
  // the count to 4. Overwriting place 0 would lose `status.short`, and the short output below
  // would change.
  const own = { GIT_CONFIG_COUNT: "1", GIT_CONFIG_KEY_0: "status.short", GIT_CONFIG_VALUE_0: "true" };
  const editor = "sh -c 'echo opened > opened'";
  const machine = { ...thisMachine(), env: { ...process.env, HOME: home, ...own, GIT_EDITOR: editor } };
  const { env } = await start(machine).executionEnv(TURN);
  writeFileSync(join(home, "合同.txt"), "");
  const git = (...args: string[]) =>
    execFileSync("git", args, { cwd: home, env: { ...machine.env, ...env }, encoding: "utf8" });
  git("init", "--quiet");
  // With git's default quoting, the name would come out as escaped octal bytes.
  expect(git("status", "合同.txt")).toBe("?? 合同.txt\n");
  // The editor is now set in the repository as well as in GIT_EDITOR; neither may win over the
  // agent's environment.
  git("config", "core.editor", editor);
  for (const [key, value] of [
    ["user.name", "Li"],
    ["user.email", "li@localhost"],
  ])
    git("config", key!, value!);
  git("add", "合同.txt");
  // The ":" editor leaves the message empty, so git gives up at once. Had the person's editor run,
  // it would have created `opened`.
  expect(() => git("commit")).toThrow("empty commit message");
  expect(existsSync(join(home, "opened"))).toBe(false);
});

test("on Windows the registry widens the PATH and leads to Git, its bash and WSL", async () => {
  // The registry's "c:\windows\" is the host's "C:\Windows" in another spelling, D:\bin stands in
  // both keys, and D:\gone is not among the folders that exist.
  const { machine } = recordedMachine(
    "win32",
    { Path: "C:\\Windows", USERPROFILE: "C:\\Users\\li" },
    {
      ...GIT_FOR_WINDOWS,
      ...WSL,
      "HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment\\Path": "c:\\windows\\;D:\\bin;D:\\gone",
      "HKCU\\Environment\\Path": "C:\\Users\\li\\bin;D:\\bin",
    },
    ["c:\\windows\\", "D:\\bin", "C:\\Users\\li\\bin"],
  );
  const environment = temporaryHome().start(machine, { shellPreference: () => "wsl" });
  // Null until the first `initializeRuntime`.
  expect(environment.getRuntimeStatus()).toBeNull();
  expect(await environment.initializeRuntime()).toMatchObject({
    node: { available: false, error: "未找到 Node.js。请安装 Node.js 后重试。" },
    bun: { available: false, error: null },
    git: { version: "2.47.1", path: "D:\\工具\\Git\\cmd\\git.exe" },
    shell: {
      gitBash: { version: "5.2.37" },
      wsl: { version: 2, distros: ["Debian", "Ubuntu-24.04"] },
      recommended: "git-bash",
    },
  });
  // The user's entries come first, then the machine's, then the host's, each folder once and the
  // missing one left out. The preference picks WSL here although Git Bash is recommended.
  expect(await environment.executionEnv(TURN)).toMatchObject({
    shellKind: "wsl",
    env: { Path: "C:\\Users\\li\\bin;D:\\bin;C:\\Windows", PYTHONUTF8: "1", RIZIRO_WSL_DISTRO: "Ubuntu-24.04" },
  });
});

test.each([
  [false, undefined],
  [true, "git-bash"],
])("without the preferred WSL, who needs a shell (%s) gets %s", async (needsShell, shellKind) => {
  // No output is recorded for wsl.exe, so it fails and only Git Bash is there to fall back on.
  // That happens only for a caller that needs a shell; otherwise the kind stays undefined.
  const environment = temporaryHome().start(recordedMachine("win32", {}, GIT_FOR_WINDOWS).machine, {
    shellPreference: () => "wsl",
  });
  expect((await environment.executionEnv({ ...TURN, needsShell })).shellKind).toBe(shellKind);
});

test("the cache spares what was found, and hides neither what is new nor what is gone", async () => {
  const { start, paths } = temporaryHome();
  // The machine reads this object at each call, so later changes to it act like programs being
  // updated, installed or removed.
  const outputs: Record<string, string> = { "/opt/homebrew/bin/node": "v22.13.1\n" };
  const { machine, ran } = recordedMachine("darwin", {}, outputs);
  const restart = () => start(machine, { isPackaged: false });
  await restart().initializeRuntime();

  Object.assign(outputs, { "/opt/homebrew/bin/node": "v24.0.0\n", "/Users/li/.bun/bin/bun": "1.2.0\n" });
  // Emptied in place, because the machine keeps adding to this same array.
  ran.length = 0;
  const second = restart();
  expect(await second.initializeRuntime()).toMatchObject({ node: { version: "22.13.1" }, bun: { source: "system" } });
  // Node.js comes from the cache, still as 22.13.1 though the program would now say 24.0.0. Bun
  // was missing before, so it is looked for again and is the only one run.
  expect(ran).toEqual(["/Users/li/.bun/bin/bun --version"]);
  // Asking for a new detection passes over the cached version.
  await second.reinitRuntime();
  expect(second.getRuntimeStatus()?.node.version).toBe("24.0.0");

  // The cache still names this file, but a path that no longer exists must not be reported as
  // available.
  delete outputs["/opt/homebrew/bin/node"];
  expect((await restart().initializeRuntime()).node.available).toBe(false);
  // A cache file without the expected content must lead to a fresh search, not to a failure.
  writeFileSync(paths.runtimeCachePath, "{}");
  expect((await restart().initializeRuntime()).bun.available).toBe(true);
});

// The rows differ in how the shell's answer is divided. Text before the marker is ignored, and PWD
// is not taken over. With NUL between the entries, the line "abc=" inside KEY stays part of its
// value instead of becoming a variable.
test.each([
  [
    "answers",
    { "/bin/zsh": "早上好\n__RIZIRO_ENVIRONMENT__\nPATH=/nvm/bin\nJAVA_HOME=/java\nPWD=/x\n" },
    true,
    { PATH: "/nvm/bin:/usr/bin", JAVA_HOME: "/java" },
  ],
  [
    "answers with a key of several lines",
    { "/bin/zsh": "__RIZIRO_ENVIRONMENT__\nPATH=/nvm/bin\0KEY=-----BEGIN\nabc=\n-----END\0" },
    true,
    { PATH: "/nvm/bin:/usr/bin", KEY: "-----BEGIN\nabc=\n-----END" },
  ],
  ["fails", {}, false, { PATH: "/opt/homebrew/bin:/usr/bin" }],
])("on macOS, when the login shell %s", async (_name, outputs, envLoaded, env) => {
  // /opt/homebrew/bin exists in each row but is expected on the PATH only where the shell fails,
  // since no answer is recorded for it there.
  const { machine } = recordedMachine("darwin", { PATH: "/usr/bin" }, outputs, ["/opt/homebrew/bin"]);
  expect(await temporaryHome().start(machine).initializeRuntime()).toMatchObject({ envLoaded });
  // The machine's own environment object is changed, and comparing it whole also catches variables
  // that should have stayed out.
  expect(machine.env).toEqual(env);
});
