/** Turns of both real runtimes in a real repository, and the way back from them. */
import { chmodSync, lstatSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, relative, sep } from "node:path";
import { setTimeout } from "node:timers/promises";
import { test, vi } from "vitest";
import type { Script } from "../../../tools/model-provider";
import { addSubmodule, commitFiles, gitIn, writeFiles } from "../../../tools/sample-repository";
import type { Captures } from "../way-back/captures";
import { inJson, startAgentHost, until } from "./test-agent-host";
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

/** Its shells copy instead of linking, and nobody makes a file a program there. */
const isWindows = process.platform === "win32";

const LINES = Array.from({ length: 30 }, (_, index) => `第 ${index} 行\r\n`).join("");
const call = (name: string, input: object): Script => ({
  when: ({ toolNames }) => toolNames.length > 0,
  steps: [{ call: name, with: input }],
});

function makeProject(): string {
  const project = mkdtempSync(join(home, "project-"));
  const library = mkdtempSync(join(home, "library-"));
  commitFiles(library, { "inner.txt": "inner\n" });
  writeFiles(project, {
    "文档/长文.md": LINES,
    "mine.txt": "mine\n",
    "run.sh": "echo\n",
    "secret.bin": Buffer.from([0, 1, 255]),
    ".gitattributes": "* text=auto\n",
  });
  chmodSync(join(project, "secret.bin"), 0o600);
  gitIn(project, "init");
  addSubmodule(project, "library", library);
  gitIn(project, "add", ".");
  return project;
}

/** Bytes and rights of everything, and for the repositories' own files also when they were last touched. */
function stateOf(project: string): Record<string, string> {
  const paths = readdirSync(project, { recursive: true, encoding: "utf8" })
    .map((path) => path.replaceAll(sep, "/"))
    .filter((path) => !path.startsWith(".riziro"));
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
    const flag = join(home, `${runtime}-go`).replaceAll(sep, "/");
    const shell = [
      "mkdir -p 新建 && printf 'a\\0b' > 新建/图.bin; rm secret.bin",
      isWindows ? "" : "chmod +x run.sh; ln -s run.sh link",
      `echo more >> library/inner.txt; touch ${flag}-waiting; until [ -e ${flag} ]; do sleep 0.05; done`,
    ];
    const rewrite = (from: string, to: string) =>
      writeFileSync(at("文档/长文.md"), readFileSync(at("文档/长文.md"), "utf8").replace(from, to));
    function writesBefore(): void {
      writeFileSync(at("mine.txt"), "mine, before the command\n");
      rewrite("第 12 行", "命令之前我写的");
    }
    provider.play(
      call(write!, { file_path: at("new.txt"), content: "new\n" }),
      call(read!, { file_path: at("文档/长文.md") }),
      call(edit!, { file_path: at("文档/长文.md"), old_string: "第 3 行", new_string: "Agent 的第三行" }),
      // The person is writing in both files all the while.
      {
        // The look at what the agent has edited comes a moment after the edit.
        steps: [{ waitMs: 4000 }, { call: bash!, with: { command: shell.join("\n") } }],
        when: () => (void setTimeout(2000).then(writesBefore), true),
      },
      { when: ({ toolNames }) => toolNames.length > 0, steps: [{ say: "好了" }] },
    );
    const turnIds = [crypto.randomUUID()];
    const running = await host.send("改一改", turnIds[0]);
    await until(() => lstatSync(`${flag}-waiting`, { throwIfNoEntry: false }));
    // What comes sooner may well be the command's.
    await setTimeout(2500);
    writeFileSync(at("mine.txt"), "mine, while the command ran\n");
    rewrite("第 15 行", "回合中我写的");
    writeFileSync(flag, "");
    expect((await running.end()).outcomeStatus).toBe("completed");
    rewrite("第 27 行", "回合后我写的");

    expect(JSON.stringify(await host.log())).toContain(`{"path":"${inJson(at("新建/图.bin"))}","source":"bash"}`);

    const captures = byRoot.get(host.layout.configDir)!;
    const changed = stateOf(project);
    const preview = await captures.previewTurns({ sessionId, turnIds });
    expect(stateOf(project)).toEqual(changed);
    expect(
      preview.ok &&
        preview.entries.map(
          ({ path, action, reason }) => `${relative(project, path).replaceAll(sep, "/")} ${action} ${reason}`,
        ),
    ).toEqual([
      "library/inner.txt restore restored-verbatim",
      ...(isWindows ? [] : ["link delete restored-verbatim"]),
      "mine.txt skip unconfirmed-change",
      "new.txt delete restored-verbatim",
      ...(isWindows ? [] : ["run.sh restore restored-verbatim"]),
      "secret.bin restore restored-verbatim",
      "文档/长文.md restore clean-merge",
      "新建/图.bin delete restored-verbatim",
    ]);

    expect(await captures.restoreTurns({ sessionId, turnIds })).toMatchObject(preview);
    const text: unknown = expect.any(String);
    expect(stateOf(project)).toEqual({
      ...untouched,
      "mine.txt": changed["mine.txt"],
      "文档/长文.md": text,
    });
    expect(readFileSync(at("文档/长文.md"), "utf8")).toBe(
      LINES.replace("第 12 行", "命令之前我写的")
        .replace("第 15 行", "回合中我写的")
        .replace("第 27 行", "回合后我写的"),
    );
  },
);
