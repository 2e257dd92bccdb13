/** Turns of both real runtimes in a real repository, and the way back from them. */
import { execFileSync } from "node:child_process";
import { chmodSync, lstatSync, mkdirSync, mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import { test, vi } from "vitest";
import { needs } from "../../../tools/testing/needs";
import { hasWholeGit } from "../../../tools/testing/wine";
import type { Script } from "../../../tools/model-provider";
import type { Captures } from "../way-back/captures";
import { startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

const { byRoot } = vi.hoisted(() => ({ byRoot: new Map<string, Captures>() }));
vi.mock("../way-back/captures", async (original) => {
  const { createCaptures } = await original<typeof import("../way-back/captures")>();
  const keeping: typeof createCaptures = (ports) => {
    const captures = createCaptures(ports);
    byRoot.set(ports.layout.configDir, captures);
    return captures;
  };
  return { createCaptures: keeping };
});

const home = provideHome();

const LINES = Array.from({ length: 30 }, (_, index) => `第 ${index} 行\r\n`).join("");
const call = (name: string, input: object): Script => ({
  when: ({ toolNames }) => toolNames.length > 0,
  steps: [{ call: name, with: input }],
});

function makeProject(): string {
  needs(hasWholeGit, "git with its scripts");
  const project = mkdtempSync(join(home, "project-"));
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b", "-c", "protocol.file.allow=always", ...args], {
      cwd: project,
      stdio: "pipe",
    });
  const library = mkdtempSync(join(home, "library-"));
  writeFileSync(join(library, "inner.txt"), "inner\n");
  for (const args of [["init"], ["add", "."], ["commit", "-m", "one"]]) git("-C", library, ...args);
  mkdirSync(join(project, "文档"));
  const files = { "文档/长文.md": LINES, "mine.txt": "mine\n", "run.sh": "echo\n", "secret.bin": "\0\x01\xff" };
  for (const [name, text] of Object.entries(files)) writeFileSync(join(project, name), text, "latin1");
  writeFileSync(join(project, "文档/长文.md"), LINES);
  chmodSync(join(project, "secret.bin"), 0o600);
  writeFileSync(join(project, ".gitattributes"), "* text=auto\n");
  for (const args of [["init"], ["submodule", "add", library, "library"], ["add", "."]]) git(...args);
  return project;
}

/** Bytes and rights of everything, and for the repositories' own files also when they were last touched. */
function stateOf(project: string): Record<string, string> {
  const paths = readdirSync(project, { recursive: true, encoding: "utf8" }).filter(
    (path) => !path.startsWith(".riziro"),
  );
  const describe = (path: string) => {
    const stats = lstatSync(join(project, path));
    const content = stats.isFile() ? readFileSync(join(project, path), "hex") : "";
    return `${stats.mode.toString(8)} ${/(^|\/)\.git(\/|$)/.test(path) ? stats.ctimeMs : ""} ${content}`;
  };
  return Object.fromEntries(paths.map((path) => [path, describe(path)]));
}

test.concurrent.for(["pi", "claude"] as const)(
  "%s: a turn is taken back as previewed, and the person's lines stay",
  async (runtime, { expect, onTestFinished }) => {
    const project = makeProject();
    const at = (path: string) => join(project, path);
    const host = await startAgentHost(runtime, { project });
    onTestFinished(() => host.end());
    const { sessionId, page, provider } = host;
    await page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");
    const untouched = stateOf(project);

    const [bash, read, edit, write] =
      runtime === "pi" ? ["bash", "read", "edit", "write"] : ["Bash", "Read", "Edit", "Write"];
    const flag = join(home, `${runtime}-go`);
    const shell = [
      "mkdir -p 新建 && printf 'a\\0b' > 新建/图.bin; rm secret.bin; chmod +x run.sh; ln -s run.sh link",
      `echo more >> library/inner.txt; touch ${flag}-waiting; until [ -e ${flag} ]; do sleep 0.05; done`,
    ];
    provider.play(
      call(write!, { file_path: at("new.txt"), content: "new\n" }),
      call(read!, { file_path: at("文档/长文.md") }),
      call(edit!, { file_path: at("文档/长文.md"), old_string: "第 3 行", new_string: "Agent 的第三行" }),
      call(bash!, { command: shell.join("\n") }),
      { when: ({ toolNames }) => toolNames.length > 0, steps: [{ say: "好了" }] },
    );
    const turnIds = [crypto.randomUUID()];
    const running = await host.send("改一改", turnIds[0]);
    const rewrite = (from: string, to: string) =>
      writeFileSync(at("文档/长文.md"), readFileSync(at("文档/长文.md"), "utf8").replace(from, to));
    await until(() => lstatSync(`${flag}-waiting`, { throwIfNoEntry: false }));
    writeFileSync(at("mine.txt"), "mine, while the command ran\n");
    rewrite("第 15 行", "回合中我写的");
    writeFileSync(flag, "");
    expect((await running.end()).outcomeStatus).toBe("completed");
    rewrite("第 27 行", "回合后我写的");

    expect(JSON.stringify(await host.log())).toContain(`{"path":"${at("新建/图.bin")}","source":"bash"}`);

    const captures = byRoot.get(host.layout.configDir)!;
    const changed = stateOf(project);
    const preview = await captures.previewTurns({ sessionId, turnIds });
    expect(stateOf(project)).toEqual(changed);
    expect(
      preview.ok && preview.entries.map(({ path, action, reason }) => `${relative(project, path)} ${action} ${reason}`),
    ).toEqual([
      "library/inner.txt restore restored-verbatim",
      "link skip capture-skipped",
      "mine.txt skip unconfirmed-change",
      "new.txt delete restored-verbatim",
      "run.sh restore restored-verbatim",
      "secret.bin restore restored-verbatim",
      "文档/长文.md restore clean-merge",
      "新建/图.bin delete restored-verbatim",
    ]);

    expect(await captures.restoreTurns({ sessionId, turnIds })).toMatchObject(preview);
    const text: unknown = expect.any(String);
    expect(stateOf(project)).toEqual({
      ...untouched,
      link: changed["link"],
      "mine.txt": changed["mine.txt"],
      "文档/长文.md": text,
    });
    expect(readFileSync(at("文档/长文.md"), "utf8")).toBe(
      LINES.replace("第 15 行", "回合中我写的").replace("第 27 行", "回合后我写的"),
    );
  },
);
