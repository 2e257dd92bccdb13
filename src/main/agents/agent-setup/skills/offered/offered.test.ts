/*
 * Plays whole turns against Skill folders that are really written to disk, from the choice of
 * Skills to the prompt and the notice for the person. `offer` builds the service with simple ports
 * that a test may replace, and the function it returns equips one turn; `say` then routes a
 * message through that turn. Turns from one `offer` share a session unless told otherwise, so what
 * the service remembers carries over, and the order of calls within a test matters. Tests that
 * need links or Linux run only where these exist.
 */
import { execFileSync } from "node:child_process";
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { RunCompletion } from "@riziro/shared/messages";
import { hashSkillDirectory } from "@riziro/storage/skills";
import { BUILTIN_AGENT_PRESETS, buildAgentPresetPolicy, type AgentPreset } from "@riziro/shared/presets";
import { expect, test, vi } from "vitest";
import { knowsLinks } from "../../../../../../tools/testing/wine";
import type { AccompaniedTurn, TurnHooks } from "../../../runs";
import { createOfferedSkills, type TurnSkills, type TurnToEquip } from ".";
import { createSkillProjections } from "./projection";
import { skillText, writeSkills } from "./test-skills";

type Skills = ReturnType<typeof writeSkills>;

/**
 * Lays the given fields over the first built-in preset, so a test names only the restriction it is
 * about.
 */
const policyOf = (preset: Partial<AgentPreset>) =>
  buildAgentPresetPolicy({ ...BUILTIN_AGENT_PRESETS[0]!, ...preset }, { presetId: "p", presetScope: "builtin-meta" });

/**
 * The ports of a test come after the three defaults and replace them, but `callableServerName`
 * comes last and stays as it is here.
 */
const offer = ({ set, runtimeFolder }: Skills, ports: Partial<Parameters<typeof createOfferedSkills>[0]> = {}) => {
  const offered = createOfferedSkills({
    skillSetOf: async () => set(),
    stateOf: async () => undefined,
    runtimeFolderOf: () => runtimeFolder,
    ...ports,
    callableServerName: (name) => name,
  });
  const turnWith = (turn: Partial<TurnToEquip> = {}) =>
    offered.forTurn({
      sessionId: "s",
      workspaceSlug: "w",
      runtime: "pi",
      policy: policyOf({}),
      toolNames: [],
      ...turn,
    });
  const begin = async () => {
    // Only the session's id and the workspace's slug are filled in, the same as in `turnWith`, so
    // that the hooks and the turns belong to one conversation.
    const turn = { session: { id: "s" }, folders: { workspace: { slug: "w" } } } as AccompaniedTurn;
    return (await offered.companion.begin(turn)) as Required<TurnHooks>;
  };
  return Object.assign(turnWith, {
    begin,
    async sumUp() {
      // Stands for the moment when the runtime has condensed the conversation, and with it the
      // texts of Skills given earlier.
      (await begin()).hear({ type: "system", subtype: "compact_boundary" } as SDKMessage);
    },
  });
};

/**
 * `isRemembered` says whether the conversation still holds what earlier turns put into it; `false`
 * makes the turn give the texts again.
 */
async function say(turn: TurnSkills, message: string, mentionedSkills?: string[], isRemembered = true) {
  const routed = await turn.route(message, mentionedSkills);
  return { prompt: await routed.promptFor(isRemembered), notice: routed.notice };
}

test("a turn gets the Skills whose needs it meets, and the person hears why another was not loaded", async () => {
  const needs = (dependencies: object) => JSON.stringify({ schemaVersion: 1, dependencies });
  const turnWith = offer(
    writeSkills({
      free: skillText("自由", "自由的正文", "name: 自由"),
      tool: { "SKILL.md": skillText("甲"), "SKILL.json": needs({ tools: ["delegate_agent"] }) },
      group: { "SKILL.md": skillText("甲"), "SKILL.json": needs({ toolGroups: ["browser"] }) },
      server: { "SKILL.md": skillText("甲"), "SKILL.json": needs({ mcpServers: ["notes"] }) },
      blank: "没有头部",
      card: { "SKILL.md": skillText("甲"), "SKILL.json": "{" },
      quiet: skillText("安静", "正文", "disable-model-invocation: true"),
    }),
  );
  // Takes the name of the folder right before SKILL.md from each location, with either kind of
  // slash, so that Windows paths work too.
  const offeredIn = async (turn?: Partial<TurnToEquip>) =>
    [...(await turnWith(turn)).catalog.matchAll(/location="(?:[^"]*[\\/])?([^"\\/]+)[\\/]SKILL.md"/g)].map(
      ([, slug]) => slug,
    );
  // Without tools, `tool` and `server` drop out. `group` stays, since the preset has not closed
  // the browser group. `blank` and `card` are broken, and `quiet` may be used only when it is
  // named.
  expect(await offeredIn()).toEqual(["free", "group"]);
  // Needs are written as bare names but met by full ones: `mcp__collaboration__delegate_agent`
  // serves `delegate_agent`, and any tool of `notes` shows that this server is there.
  expect(await offeredIn({ toolNames: ["mcp__collaboration__delegate_agent", "mcp__notes__find"] })).toEqual([
    "free",
    "group",
    "server",
    "tool",
  ]);
  expect(await offeredIn({ policy: policyOf({ disabledToolGroups: ["browser"] }) })).toEqual(["free"]);
  // An empty list allows no Skill at all, unlike a list that is left out.
  expect(await offeredIn({ policy: policyOf({ skillSlugs: [] }) })).toEqual([]);

  // This runtime gets a plugin folder in place of the catalogue, and `quiet` is in it.
  const claude = await turnWith({ runtime: "claude" });
  expect([claude.catalog, claude.plugin?.slugs]).toEqual(["", ["free", "group", "quiet"]]);

  const turn = await turnWith({ policy: policyOf({ skillSlugs: ["tool", "quiet"] }) });
  // Skills are asked for in the message and in the list at once. `quiet` is in both but appears
  // once, and 自由 is a display name that must lead to the slug `free`.
  const { prompt, notice } = await say(turn, "/skill:quiet /skill:nothing", ["自由", "quiet", "tool"]);
  expect(prompt.match(/- \S+: \S+/g)).toEqual([
    "- quiet: explicit",
    "- free: preset-denied",
    "- tool: tool-unavailable",
    "- nothing: not-found",
  ]);
  expect(notice).toMatch(/^Skill「自由」没有加载：当前预设不允许使用它；.*「nothing」没有加载：[^；]+。$/);

  // `expect.fail` serves as a failing port: the turn must still come about, with the error's
  // message in its notice.
  const without = offer({ ...writeSkills({}), set: () => expect.fail("请改名") });
  expect(await say(await without(), "你好")).toMatchObject({ notice: "这一轮没有加载任何 Skill：请改名" });
});

test("bodies are given whole or not at all, and what is only quoted asks for nothing", async () => {
  const turnWith = offer(
    writeSkills({
      first: skillText("甲", "一".repeat(20_000)),
      second: skillText("乙", "二".repeat(10_000)),
      third: skillText("丙", "三".repeat(3_000)),
      weekly: skillText("把一周的进展写成周报"),
    }),
  );
  const turn = await turnWith();
  const { prompt, notice } = await say(turn, "", ["first", "second", "third"]);
  // The first and third bodies make 23,000 characters, and the second would bring them to 33,000.
  // The bounds therefore show that it was left out whole, not cut. No notice follows, because the
  // agent can read that file by itself.
  expect([prompt.length > 23_000 && prompt.length < 25_000, notice]).toEqual([true, undefined]);
  expect(prompt).toMatch(/<skill_reference name="second" [^>]*reason="budget-deferred">/);

  // The message shares five pairs with the description (一周, 周的, 的进, 进展, 展写), more than the three
  // that a hint needs. The next message, 今天天气, shares none.
  expect((await say(turn, "把这一周的进展写下来")).prompt).toMatch(/\n- weekly: .*[\\/]SKILL.md\n<\/skill_routing>$/);
  expect(await say(turn, "今天天气")).toEqual({ prompt: "", notice: undefined });
  const quoted =
    '<quoted_context ref="1" source="agent-history" label="甲">\n/skill:first\n</quoted_context>\n\n这是什么';
  // The command stands only inside the quotation, and the question after it resembles no
  // description, so nothing is added.
  expect((await say(turn, quoted)).prompt).toBe("");
});

test("a conversation gets a Skill's text once, and again when it has lost or changed it", async () => {
  const skills = writeSkills({ mine: skillText("写周报", "周报的正文") });
  const turnWith = offer(skills);
  const hasBody = async (isRemembered?: boolean) =>
    (await say(await turnWith(), "周报", ["mine"], isRemembered)).prompt.includes("周报的正文");
  // Four turns of one conversation, in this order: the text is new, then known, then given again
  // because the conversation has lost it, then known once more.
  expect([await hasBody(), await hasBody(), await hasBody(false), await hasBody()]).toEqual([true, false, true, false]);
  await turnWith.sumUp();
  expect([await hasBody(), await hasBody()]).toEqual([true, false]);
  // The slug stays the same and only the content differs, so remembering slugs alone would fail
  // here.
  writeFileSync(join(skills.folders[0]!, "SKILL.md"), skillText("写周报", "新的周报的正文"));
  expect(await hasBody()).toBe(true);
});

test("hundreds of Skills are soon looked at only when their state is another one", async () => {
  const skills = writeSkills(
    Object.fromEntries(Array.from({ length: 60 }, (_, number) => [`s${number}`, skillText("写周报")])),
  );
  // Counts how often the set of Skills is asked for, which is how the test sees a look.
  const set = vi.fn(skills.set);
  let state: string | undefined = "first";
  const turnWith = offer(skills, { skillSetOf: async () => set(), stateOf: async () => state });
  const turn = async () => {
    const looks = set.mock.calls.length;
    const hooks = await turnWith.begin();
    const { catalog } = await turnWith();
    // Taken before `end`, so it covers only what the turn itself had to wait for.
    const hasLooked = set.mock.calls.length > looks;
    hooks.end({} as RunCompletion);
    return { hasLooked, knowsChange: catalog.includes("写月报") };
  };
  const isKept = async () => !(await turn()).hasLooked;
  expect(await isKept()).toBe(false);
  // Each try is a whole turn, since it may take more than one until the result is kept.
  await vi.waitUntil(isKept);

  writeFileSync(join(skills.folders[7]!, "SKILL.md"), skillText("写月报"));
  // An unknown state must never be answered from what was kept, so the edit shows at once.
  state = undefined;
  expect(await turn()).toEqual({ hasLooked: true, knowsChange: true });
  // After a new state, the kept result must be one that includes the edit, not the one from
  // "first".
  state = "second";
  await vi.waitUntil(isKept);
  expect(await turn()).toEqual({ hasLooked: false, knowsChange: true });
});

test("a turn's copies hold only what the product understands, and stay as they are", async () => {
  const skills = writeSkills({
    mine: {
      "SKILL.md": skillText("写周报", "正文", "name: 周报", "hooks: {}", "allowed-tools: Bash"),
      "scripts/a.sh": "echo 1",
      ".source.json": "{}",
    },
  });
  const { folders, runtimeFolder } = skills;
  const turnWith = offer(skills);
  const pathNow = async () => (await turnWith({ runtime: "claude" })).plugin!.pluginPath;
  const path = await pathNow();
  const copy = join(path, "skills", "mine");
  const text = readFileSync(join(copy, "SKILL.md"), "utf8");
  // The header is a single line of JSON, with the slug as its name instead of 周报. `hooks` and
  // `allowed-tools` must be gone, because a runtime would act on them.
  expect(text).toMatch(/^---\n{"name":"mine","description":"写周报"}\n---\n正文\n\n[^\n]*\n$/);
  expect(text).toContain(`请改原件 \`${folders[0]}\``);
  expect(readdirSync(copy).sort()).toEqual(["SKILL.md", "scripts"]);
  // The same content leads to the same path even after a rebuild, so only the unchanged inode
  // shows that the copy was left alone.
  const made = lstatSync(copy).ino;
  expect(await pathNow()).toBe(path);
  expect(lstatSync(copy).ino).toBe(made);

  writeFileSync(join(folders[0]!, "scripts/a.sh"), "echo 2");
  // A changed script is enough for a new folder. The old one must remain, as a turn that is still
  // running may read from it.
  const next = await pathNow();
  expect([next === path, existsSync(path)]).toEqual([false, true]);
  if (!knowsLinks) return;
  // The link is renewed by the tidying that no turn waits for, hence the polling.
  await expect.poll(() => readlinkSync(join(runtimeFolder, "mine"))).toBe(join(next, "skills", "mine"));
});

test("who improves a Skill that the program replaces is told to do so in a copy of the workspace's", async () => {
  const skills = writeSkills({ docx: skillText("写文档") });
  const [docx] = skills.set().skills;
  // Together with the type `builtin-meta` below, the global scope makes the projection treat this
  // Skill as shipped and choose the other advice.
  const itself = { scope: "global", actualSource: "global", sourceStatus: "available" } as const;
  const shipped = { ...docx!, ...itself, sourceSkillId: "builtin-docx", sourceSkillType: "builtin-meta" } as const;
  const turn = await offer({ ...skills, set: () => ({ ...skills.set(), skills: [shipped] }) })();
  const { prompt } = await say(turn, "", ["docx"]);
  expect(prompt).not.toContain("请改原件");
  expect(prompt).toContain("把原件复制到当前工作区的 Skills 目录，文件夹取名 `docx`");
});

test.runIf(knowsLinks)("a Skill whose folder is a link to one elsewhere is offered with its text", async () => {
  const skills = writeSkills({ weekly: skillText("写周报", "先列进展") });
  // The folder is moved away and a link takes its place, so the Skill's path stays the same while
  // its files lie elsewhere.
  const elsewhere = join(skills.root, "shared", "weekly");
  mkdirSync(dirname(elsewhere));
  renameSync(skills.folders[0]!, elsewhere);
  symlinkSync(elsewhere, skills.folders[0]!);
  const { prompt, notice } = await say(await offer(skills)(), "", ["weekly"]);
  expect([prompt, notice]).toEqual([expect.stringContaining("先列进展"), undefined]);
});

test("of a project's Skill, no turn gets what came after the person's consent", async () => {
  for (const moment of ["before it is looked at", "before it is copied"]) {
    const skills = writeSkills({ theirs: skillText("写周报", "看过的正文") });
    const path = skills.folders[0]!;
    // Consent is a hash of the folder's content, taken before anything is rewritten.
    const allowed = new Map([[path, await hashSkillDirectory(path)]]);
    const rewrite = () => writeFileSync(join(path, "SKILL.md"), skillText("没看过", "没看过的正文"));
    const turnWith = offer(skills, {
      async skillSetOf() {
        if (moment === "before it is looked at") rewrite();
        return { ...skills.set(), allowed };
      },
      // Asked for after the Skills were looked at, so in the second case the hash still matched
      // then, and only the check of the finished copy can notice the change.
      runtimeFolderOf() {
        rewrite();
        return skills.runtimeFolder;
      },
    });
    const turn = await turnWith();
    const { prompt, notice } = await say(turn, "", ["theirs"]);
    // Both the new description and the new body contain 没看过, so neither may leak. `moment` is
    // compared along with them only to name the case when this fails.
    expect([moment, turn.catalog + prompt]).toEqual([moment, expect.not.stringContaining("没看过")]);
    expect(notice).toMatch(/没有加载/);
  }
});

test.runIf(process.platform === "linux")("a Skill that cannot be read whole takes no other with it", async () => {
  const skills = writeSkills({
    good: skillText("好的"),
    named: skillText("文件名不是 UTF-8"),
    piped: skillText("管道"),
  });
  // The file's name is given as raw bytes, since a string path would be written as UTF-8 and be
  // valid.
  const [, named, piped] = skills.folders;
  // As some archives from Chinese systems leave them.
  writeFileSync(Buffer.concat([Buffer.from(`${named}/`), Buffer.from([0xd6, 0xdc, 0xb1, 0xa8])]), "");
  // Opening a pipe that nobody writes to blocks the reader, so the Skill has to be refused without
  // waiting for its content.
  execFileSync("mkfifo", [join(piped!, "riziro-routing.json")]);
  const turn = await offer(skills)({ runtime: "claude" });
  expect(turn.plugin?.slugs).toEqual(["good"]);
  expect((await say(turn, "/skill:named")).notice).toBe(
    "Skill「named」没有加载：它的文件无法读取，或者没有写描述或使用说明。",
  );
});

test.runIf(knowsLinks)("older paths lead to a Skill's present copy, and nothing else is touched", async () => {
  const { runtimeFolder } = writeSkills({});
  mkdirSync(join(runtimeFolder, "real"), { recursive: true });
  symlinkSync("/elsewhere", join(runtimeFolder, "foreign"));
  // Has the form of a link into a projection, and no Skill of that name is in the current one, so
  // it counts as stale. `foreign` points elsewhere and `real` is a folder, so both must survive.
  symlinkSync("0123456789abcdef/skills/gone", join(runtimeFolder, "gone"));
  const projections = createSkillProjections();
  await projections.ensure(runtimeFolder, []);
  // `ensure` returns before the tidying is done; without this wait the stale link could still be
  // there.
  await projections.settled();
  // Names of projection folders have 16 characters, so the filter leaves out the one that was just
  // built.
  expect(
    readdirSync(runtimeFolder)
      .filter((name) => name.length < 16)
      .sort(),
  ).toEqual(["foreign", "real"]);
});
