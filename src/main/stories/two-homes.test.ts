/** Two computers share one project through Git, and the person's work through backups in a synced folder. */
import { execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import { promptTextOf } from "@riziro/shared/agent-messages";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { removeFolder } from "../../../tools/testing/remove-folder";
import { exported, imported } from "./carry";
import { endsHeardBy, MODEL, startAgentHost, until, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();
// Any non-empty ON_CORE skips the tests here, "0" included, because Boolean looks only at whether
// the string is empty.
beforeEach(({ skip }) => skip(Boolean(process.env.ON_CORE), "while a Core has the data, nothing is packed here"));

/**
 * The identity comes with each call, so commits work on a machine that has no Git user set up. A
 * Git command that fails makes execFileSync throw, so a refused push or a pull that cannot
 * fast-forward ends the test. The encoding makes the output a string, which the comparisons of a
 * status with "" need.
 */
const gitIn = (folder: string, ...args: string[]) =>
  execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b", ...args], { cwd: folder, encoding: "utf8" });

// Project files travel through a bare repository, conversations through backups that leave those
// files out. The days build on each other: the ids made in the office on Monday and Wednesday are
// used at home later, so they have to survive both ways of travelling.
test("each side has everything in the end, and nothing has changed that nobody has changed", async () => {
  const synced = mkdtempSync(join(tmpdir(), "riziro-synced-"));
  // Vitest runs these callbacks in reverse order, so this folder, registered first, is removed
  // last, after the hosts that work in it have ended.
  onTestFinished(() => removeFolder(synced));
  gitIn(synced, "init", "-q", "--bare", "-b", "main", "origin.git");
  async function start(name: string): Promise<AgentHost & { git(...args: string[]): string }> {
    const project = join(synced, name, "官网");
    gitIn(synced, "clone", "-q", "origin.git", project);
    const host = await startAgentHost("pi", { project });
    onTestFinished(host.end);
    // Object.assign adds git to the host itself and returns that same object, so helpers that take
    // an AgentHost accept it too.
    return Object.assign(host, { git: (...args: string[]) => gitIn(project, ...args) });
  }
  // Needs a change to share: git commit fails when nothing is staged. HEAD:main names the target,
  // so the local branch may be called anything.
  const share = ({ git }: { git(...args: string[]): string }, message: string) => {
    git("add", "-A");
    git("commit", "-qm", message);
    git("push", "-q", "origin", "HEAD:main");
  };
  const say = async (host: AgentHost, sessionId: string, userMessage: string) => {
    // Counted before sending, so that the wait below ends with a new end and not with one from an
    // earlier turn.
    const ends = endsHeardBy(host.page).length;
    host.provider.play({ steps: [{ say: "好" }] });
    const { channelId } = host;
    await host.page.call("agent:send-message", {
      sessionId,
      userMessage,
      channelId,
      modelId: MODEL,
      uuid: randomUUID(),
    });
    await until(() => endsHeardBy(host.page).length > ends);
  };
  // Messages without prompt text give [] and drop out, which leaves the person's words in their
  // order.
  const saidIn = async (host: AgentHost, sessionId: string) =>
    (await host.page.call("agent:get-sdk-messages", sessionId, { tail: 200 })).messages.flatMap(
      (message) => promptTextOf(message) ?? [],
    );
  // Waits as say does, by counting ends from before the call. The history is handed over empty, so
  // earlier messages are not supplied from this side.
  const chat = async ({ page, channelId }: AgentHost, conversationId: string, userMessage: string) => {
    const ends = page.received("chat:stream:complete").length;
    const chosen = { conversationId, channelId, modelId: MODEL, runId: randomUUID() };
    await page.call("chat:send-message", { ...chosen, userMessage, messageHistory: [] });
    await until(() => page.received("chat:stream:complete").length > ends);
  };
  const chattedIn = async ({ page }: AgentHost, conversationId: string) =>
    (await page.call("chat:get-branch", conversationId)).flatMap(({ role, content }) =>
      role === "user" ? content : [],
    );
  // Keeps only what both sides must agree on: the slugs of the skills, and name and prompt of the
  // tasks. Other fields, such as a task's runHistory, stay out of the comparison.
  const lookAround = async ({ page, workspace }: AgentHost) => ({
    skills: (await page.call("agent:get-capabilities", workspace.slug)).skills.map(({ slug }) => slug),
    tasks: (await page.call("automation:list")).map(({ name, prompt }) => [name, prompt]),
  });

  // Monday: the office sets the project up.
  const office = await start("office");
  const skill = join(office.cwd, ".riziro/skills/weekly");
  mkdirSync(skill, { recursive: true });
  writeFileSync(join(skill, "SKILL.md"), "---\nname: 周报\ndescription: 写周报\n---\n");
  const daily = { scheduleType: "daily", timeOfDay: "09:00", channelId: office.channelId, modelId: MODEL } as const;
  const task = { name: "清点", prompt: "数一数", workspaceId: office.workspace.id, ...daily };
  const { id: taskId } = await office.page.call("automation:create", task);
  await lookAround(office);
  share(office, "项目");
  // Home is cloned only after the office has pushed, so it starts with the skill and the task
  // already in its folder.
  const home = await start("home");
  expect(await lookAround(home)).toEqual(await lookAround(office));

  // Tuesday: the task runs in the office, after it was changed at home.
  await home.page.call("automation:update", { id: taskId, prompt: "数一数，写短一些" });
  // The office does not pull yet. It runs the task while a newer prompt lies in the repository,
  // which is the case where a run that wrote into the project would get in the way of the pull.
  share(home, "任务");
  office.provider.play({ steps: [{ say: "42" }] });
  await office.page.call("automation:run-now", taskId);
  await until(async () => (await office.page.call("automation:list"))[0]!.runHistory.length === 1);
  // An empty status means that the run has left no changed and no untracked file behind. Its
  // history was seen one line earlier, so it is kept where Git does not report it.
  expect(office.git("status", "--porcelain")).toBe("");
  // With --ff-only the pull fails if the office has commits of its own, instead of making a merge.
  office.git("pull", "-q", "--ff-only");
  expect((await lookAround(office)).tasks).toEqual([["清点", "数一数，写短一些"]]);

  // Wednesday to Friday: one conversation goes on here and there, and each side has others of its own.
  await say(office, office.sessionId, "周三在办公室");
  await say(home, home.sessionId, "家里的另一件事");
  const { id: chatId } = await office.page.call("chat:create-conversation", "闲聊", MODEL, office.channelId);
  await chat(office, chatId, "周三");
  // Carries one side's work to the other and returns what the import reports. Project files are
  // left out because Git already brings them.
  const backup = async (from: AgentHost, to: AgentHost, name: string) => {
    const { path, result } = await exported(from, name, { passphrase: "correct horse", leavesOutProjectFiles: true });
    expect(result).toMatchObject({ success: true });
    return imported(to, path, "correct horse");
  };
  await backup(office, home, "wednesday.riziro-backup");
  // Home goes on in the office's session under the office's id, which it knows only from
  // Wednesday's backup.
  await say(home, office.sessionId, "周四在家里");
  await chat(home, chatId, "周四");
  await backup(home, office, "thursday.riziro-backup");
  await say(office, office.sessionId, "周五在办公室");
  // Looks at the request that the model got, not at the list of messages: Friday's question must
  // come with what was said at home on Thursday.
  expect(office.asked().findLast((body) => body.includes("周五在办公室"))).toContain("周四在家里");
  const { restored } = await backup(office, home, "friday.riziro-backup");
  expect(restored).toContain("Agent 会话");

  // Everything that should be equal on both sides. Drafts are left out, since a session in which
  // nothing was said is not part of the work. The default sort compares the entries as strings
  // that begin with the id, so the order in which a host lists its sessions does not matter.
  const all = async (host: AgentHost) => {
    const sessions = (await host.page.call("agent:list-sessions")).filter(({ draft }) => !draft);
    const said = sessions.map(async ({ id, title }) => [id, title, await saidIn(host, id)]);
    return { ...(await lookAround(host)), said: (await Promise.all(said)).sort() };
  };
  expect(await saidIn(home, office.sessionId)).toEqual(["周三在办公室", "周四在家里", "周五在办公室"]);
  expect(await all(home)).toEqual(await all(office));
  expect([await chattedIn(home, chatId), await chattedIn(office, chatId)]).toEqual(Array(2).fill(["周三", "周四"]));
  // The backups have gone back and forth by now, and still neither clone has anything to commit.
  expect([home, office].map(({ git }) => git("status", "--porcelain"))).toEqual(["", ""]);

  // Where both have gone on, nothing is lost and nothing is passed over in silence.
  await say(home, office.sessionId, "周六在家里");
  await say(office, office.sessionId, "周六在办公室");
  const { warnings } = await backup(home, office, "saturday.riziro-backup");
  expect(warnings).toContainEqual(expect.stringContaining("各有对方没有的内容"));
  expect((await saidIn(office, office.sessionId)).at(-1)).toBe("周六在办公室");
});

// Each planted text is made of a side and a place, such as "office-header". A hit therefore tells
// whose text got out and through which field.
test("colleagues share a project's tool servers and presets, and nobody's keys or words get to the other", async () => {
  const shared = mkdtempSync(join(tmpdir(), "riziro-team-"));
  onTestFinished(() => removeFolder(shared));
  gitIn(shared, "init", "-q", "--bare", "-b", "main", "origin.git");
  async function start(name: string) {
    const project = join(shared, name);
    gitIn(shared, "clone", "-q", "origin.git", project);
    const host = await startAgentHost("pi", { project });
    onTestFinished(host.end);
    // Both sides have a channel with the same name and model, but each with its own id and key.
    const { id: gatewayId } = await host.page.call("channel:create", {
      name: "公司网关",
      provider: "anthropic-compatible",
      baseUrl: "http://127.0.0.1:9/v1",
      apiKey: `${name}-gateway`,
      enabled: true,
      models: [{ id: "small", name: "small", enabled: true }],
    });
    const { page, workspace } = host;
    // Puts a text of this side's own into five places: the query of an address, a header, an
    // argument joined by "=", a header passed as a separate argument, and an environment variable.
    const save = (isOn: boolean) => {
      const http = { type: "http" as const, enabled: isOn, url: `http://127.0.0.1:9/mcp?key=${name}-address` };
      const headers = { Authorization: `Bearer ${name}-header` };
      const args = ["server.js", `--token=${name}-argument`, "--header", `Authorization: Bearer ${name}-option`];
      const program = {
        type: "stdio" as const,
        enabled: isOn,
        command: "node",
        args,
        env: { KEY: `${name}-variable` },
      };
      return page.call("agent:save-mcp-config", workspace.slug, {
        servers: { 地图: { ...http, headers }, 资料库: program },
      });
    };
    const share = () => {
      gitIn(project, "add", "-A");
      gitIn(project, "commit", "-qm", name);
      gitIn(project, "push", "-q", "origin", "HEAD:main");
    };
    host.provider.play({ steps: [{ say: "好" }] });
    // One turn with words of its own, so that there is a conversation that could get out as well.
    await host.turn(`${name}-words`);
    return { host, project, gatewayId, save, share };
  }
  const office = await start("office");
  await office.save(false);
  const preset = { name: "团队", channelId: office.gatewayId, modelId: "small" };
  const { id: presetId } = await office.host.page.call("agent:create-preset", office.host.workspace.slug, preset);
  office.share();

  const home = await start("home");
  const { page, workspace } = home.host;
  // The claims that the project makes are approved one after the other, before a session uses the
  // preset that came with it.
  for (const claim of (await page.call("agent:get-project-status", workspace.id)).claims)
    await page.call("agent:set-project-approval", workspace.id, claim, true);
  const { id } = await page.call("agent:create-session", "", undefined, workspace.id, undefined, presetId);
  const session = (await page.call("agent:list-sessions")).find((one) => one.id === id);
  // The preset was created with the office's channel id. At home the session has to get home's id
  // for the channel instead.
  expect(session).toMatchObject({ presetId, channelId: home.gatewayId, modelId: "small" });
  await home.save(false);
  // Gives the commit something to hold even if saving the servers has changed no tracked file; git
  // commit would fail otherwise.
  writeFileSync(join(home.project, "from-home.txt"), "");
  home.share();
  gitIn(office.project, "pull", "-q", "--ff-only");
  expect([office, home].map(({ project }) => gitIn(project, "status", "--porcelain"))).toEqual(["", ""]);

  // Reads all files below the folder. With latin1 each byte becomes one character, so binary files
  // can be searched too and the planted ASCII texts stay whole in them.
  const textsIn = (folder: string) =>
    readdirSync(folder, { recursive: true, withFileTypes: true }).flatMap((entry) =>
      entry.isFile() ? readFileSync(join(entry.parentPath, entry.name), "latin1") : [],
    );
  const kinds = "gateway|address|header|argument|option|variable|words";
  // The different hits for one side, each once: a text with "home-header" twice gives
  // ["home-header"], and a text without any gives [].
  const secretsOf = (name: string, texts: readonly string[]) => [
    ...new Set(texts.flatMap((text) => text.match(new RegExp(`${name}-(${kinds})`, "g")) ?? [])),
  ];
  // Git stores its objects compressed, so a search through the files of .git would not find a text
  // there. The patches of all branches show it in plain form.
  const history = [gitIn(home.project, "log", "-p", "--all", "--format=")];
  expect([secretsOf("office", history), secretsOf("home", history)]).toEqual([[], []]);
  // What a side has on disk, in its settings and its project, and also what it has sent to the
  // model.
  const everythingOf = ({ host, project }: typeof home) => [
    ...textsIn(host.layout.configDir),
    ...textsIn(project),
    ...host.asked(),
  ];
  expect(secretsOf("office", everythingOf(home))).toEqual([]);
  expect(secretsOf("home", everythingOf(office))).toEqual([]);
  // The search finds what is there.
  expect(secretsOf("home", everythingOf(home))).toEqual(
    expect.arrayContaining(["home-words", "home-address", "home-option"]),
  );
});

// Both hosts work on the same folder at the same time, with no Git and no backup between them.
// What keeps them apart is a file that lies beside the session's messages while a turn runs.
test.each(["pi", "claude"] as const)(
  "two that are open on one folder take turns in a session (%s)",
  async (runtime) => {
    const project = mkdtempSync(join(tmpdir(), "riziro-shared-"));
    onTestFinished(() => removeFolder(project));
    const start = async () => {
      const host = await startAgentHost(runtime, { project });
      onTestFinished(host.end);
      return host;
    };
    const office = await start();
    const { sessionId } = office;
    office.provider.play({ steps: [{ say: "好" }] });
    await office.turn("办公室的第一句");
    const home = await start();
    const sign = join(project, ".riziro/sessions", sessionId, "messages.jsonl.at-work");
    // If the host refuses the message, the call rejects and the wait is not reached. Otherwise the
    // turn is over when the sign is gone.
    const sayAtHome = async (userMessage: string) => {
      home.provider.play({ steps: [{ say: "好" }] });
      const chosen = { channelId: home.channelId, modelId: MODEL, uuid: randomUUID() };
      await home.page.call("agent:send-message", { sessionId, userMessage, ...chosen });
      await until(() => !existsSync(sign));
    };

    // Keeps the office's turn open until the test writes go-on, so the attempt from home surely
    // falls into it.
    const command = "until [ -e go-on ]; do sleep 0.1; done";
    office.provider.play({ steps: [{ call: "Bash", with: { command } }] }, { steps: [{ say: "好" }] });
    const turn = await office.send("办公室的第二句");
    await until(() => existsSync(sign));
    // Both hosts run on this machine, so the place named in the refusal is this machine's own
    // name.
    await expect(sayAtHome("插一句")).rejects.toThrow(`这个会话正在另一处运行（${hostname()}）`);
    writeFileSync(join(project, "go-on"), "");
    await turn.end();

    await sayAtHome("家里的第一句");
    // Home was started before the office's second sentence. That its request contains the sentence
    // shows that it has read the session again. The same is checked below the other way round.
    expect(home.asked().at(-1)?.includes("办公室的第二句")).toBe(true);
    office.provider.play({ steps: [{ say: "好" }] });
    await office.turn("办公室的第三句");
    expect(office.asked().at(-1)?.includes("家里的第一句")).toBe(true);
  },
);
