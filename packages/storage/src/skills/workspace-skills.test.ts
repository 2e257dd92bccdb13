/*
 * Checks against real files how Skill folders are copied, hashed, watched for changes and listed,
 * and how a workspace's overrides follow the copies they name. Each test works under a temporary
 * root of its own, so nothing on disk is shared between tests. The workspace tests go through
 * `open` and look both at what is returned and at what the disk holds afterwards. Later steps
 * rename or remove what earlier ones wrote, so their order matters.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { runScriptAt } from "../../../../tools/testing/in-shell";
import { knowsLinks } from "../../../../tools/testing/wine";
import {
  copySkillDirectory,
  createSkillHashes,
  createWorkspaceSkills,
  fingerprintSkillContent,
  hashSkillDirectory,
  resolveInsideDirectory,
  stateOfPlaces,
} from ".";

let root: string;
const at = (...names: string[]) => join(root, ...names);
const json = (path: string) => JSON.parse(readFileSync(path, "utf8"));

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "riziro-skills-"));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
});

function write(path: string, text: string): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  return path;
}

const skillText = (version = "1.0.0") => `---\nname: 表格\nversion: ${version}\n---\n\n先读表头。\n`;
/**
 * The slug is ignored: every workspace leads to the same three places, none of which exists until
 * a test writes it. Without `defaults`, only stored overrides are read.
 */
const open = () =>
  createWorkspaceSkills({
    listWorkspaces: () => [],
    placesOf: () => ({ active: at("skills"), inactive: at("skills-inactive"), overridesPath: at("overrides.json") }),
  });

test("a copy has all that the Skill consists of, its scripts run, and no link leads out of it", async () => {
  write(at("skill/SKILL.md"), skillText());
  chmodSync(write(at("skill/scripts/run.sh"), "#!/bin/sh\necho ok\n"), 0o755);
  // An excluded name counts at every depth, so scripts/record.json stays behind too. .DS_Store
  // does so without being named.
  for (const name of [".DS_Store", "record.json", "scripts/record.json"]) write(at("skill", name), "");
  if (knowsLinks) symlinkSync("/etc/passwd", at("skill/passwd"));
  await copySkillDirectory(at("skill"), at("to/copy"), { exclude: ["record.json"] });

  expect(runScriptAt(at("to/copy/scripts/run.sh"))).toBe("ok\n");
  for (const name of [".DS_Store", "record.json", "scripts/record.json", "passwd"]) {
    expect(existsSync(at("to/copy", name))).toBe(false);
  }
  await expect(copySkillDirectory(at("missing"), at("other"))).rejects.toThrow("Skill 来源不是目录");
});

test("a hash tells contents apart, and a fingerprint passes over versions", async () => {
  const [first, second] = [at("a"), at("b")];
  // The folders differ in the version alone, which stands in three files: 1.0.0 or 2.0.0 in
  // SKILL.md, SKILL.json and .source.json. The plain hash must see that, the fingerprint must not.
  for (const [folder, version] of [
    [first, "1.0.0"],
    [second, "2.0.0"],
  ] as const) {
    write(join(folder, "SKILL.md"), skillText(version));
    write(join(folder, "SKILL.json"), `{ "version": "${version}", "name": "表格" }`);
    write(join(folder, ".source.json"), version);
  }
  const same = async (hashOf: (folder: string) => Promise<string>) => (await hashOf(first)) === (await hashOf(second));
  expect([await same(hashSkillDirectory), await same(fingerprintSkillContent)]).toEqual([false, true]);
  write(join(second, "references/SKILL.md"), skillText());
  expect(await same(fingerprintSkillContent)).toBe(false);
  expect(await hashSkillDirectory(at("missing"))).toHaveLength(64);

  const hashOf = createSkillHashes();
  const before = await hashOf(first);
  expect(before).toBe(await hashSkillDirectory(first));
  // 1.0.1 is as long as 1.0.0, so the size of the file stays the same and cannot be what gives the
  // change away.
  write(join(first, "SKILL.md"), skillText("1.0.1"));
  expect(await hashOf(first)).not.toBe(before);
});

test("a state tells of every change in the folders, and nobody vouches for what has only just changed", () => {
  write(at("skills/table/SKILL.md"), skillText());
  const state = () =>
    stateOfPlaces([
      { path: at("skills"), depth: Infinity },
      { path: at("skills-inactive"), depth: 2 },
      { path: at("overrides.json"), depth: 0 },
    ]);
  expect(state()).toBeUndefined();
  // Sets the clock a minute ahead and holds it there, so that files written now, with the real
  // time on them, count as old enough for a state. The changes below rely on it too.
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 60_000);
  onTestFinished(() => void vi.restoreAllMocks());
  const before = state();
  expect([before, state()]).toEqual([expect.any(String), before]);
  // Each change builds on those before it: the last one finds its file only under the name that
  // the rename gave the folder.
  const changes = [
    () => write(at("skills/table/scripts/deep/run.sh"), "echo 1"),
    () => write(at("skills/table/scripts/deep/run.sh"), "echo 1, 2"),
    () => write(at("skills/table/.source.json"), "{}"),
    () => renameSync(at("skills/table"), at("skills/tables")),
    () => write(at("skills-inactive/old/SKILL.md"), skillText()),
    () => write(at("overrides.json"), "{}"),
    () => rmSync(at("skills/tables/.source.json")),
  ];
  const states = changes.map((change) => (change(), state()));
  // Seven changes and the state before them make eight different values, so no earlier state may
  // come back, not even when a file that was added is removed.
  expect(new Set([before, ...states]).size).toBe(changes.length + 1);
  write(at("skills/tables/.DS_Store"), "");
  expect(state()).toBe(states.at(-1));
});

test("a workspace's Skills are listed without a trace, and have the same ids in every clone", () => {
  const { listWorkspaceSkillCopies } = open();
  write(at("skills/table/SKILL.md"), skillText());
  write(at("skills/notes/readme.md"), "no Skill");
  write(at("skills-inactive/old/SKILL.md"), "只有正文");
  const [table] = listWorkspaceSkillCopies("w");
  expect(table).toMatchObject({ slug: "table", name: "表格", version: "1.0.0", scope: "workspace" });
  // Listing leaves no source mark in the folder, so the id compared below has to come out the same
  // without a stored one.
  expect(readdirSync(at("skills/table"))).toEqual(["SKILL.md"]);
  expect(listWorkspaceSkillCopies("w", true).map(({ slug, name }) => [slug, name])).toEqual([
    ["table", "表格"],
    ["old", "old"],
  ]);
  renameSync(at("skills/table"), at("skills-inactive/table"));
  expect(listWorkspaceSkillCopies("w", true)[1]).toMatchObject({ workspaceSkillId: table!.workspaceSkillId });
  renameSync(at("skills-inactive/table"), at("skills/renamed"));

  // A source that cannot be read stays as it is, and the Skill is there all the same.
  vi.spyOn(console, "warn").mockImplementation(() => {});
  write(at("skills/renamed/.source.json"), "{ half");
  const [first, second] = [listWorkspaceSkillCopies("w"), listWorkspaceSkillCopies("w")];
  expect(first).toEqual(second);
  expect(readFileSync(at("skills/renamed/.source.json"), "utf8")).toBe("{ half");
  vi.restoreAllMocks();

  // The folder is empty, and still it stops the listing: names are checked before anything looks
  // for a SKILL.md.
  mkdirSync(at("skills/CON"));
  expect(() => listWorkspaceSkillCopies("w")).toThrow(
    `workspace Skill slug 使用了 Windows 保留设备名。请给这个文件夹改名: ${at("skills/CON")}`,
  );
  expect(() => listWorkspaceSkillCopies("../w")).toThrow("workspaceSlug 包含非法路径片段");
  expect(() => resolveInsideDirectory(root, ".", "Skill slug")).toThrow("Skill slug 包含非法路径片段");
});

test("a global Skill whose replacement is gone is in force again", () => {
  const { readWorkspaceSkillOverrides, writeWorkspaceSkillOverrides } = open();
  expect(readWorkspaceSkillOverrides("w")).toEqual({ schemaVersion: 1, globalSkills: {} });
  // Both g and h name table as their replacement, but its source mark below names g alone. So g
  // keeps its override and gains the id, while h finds no copy and is switched on.
  const replaced = { enabled: false, replacementWorkspaceSkillSlug: "table" };
  write(at("skills-inactive/table/SKILL.md"), skillText());
  write(at("skills-inactive/table/.source.json"), `{ "sourceSkillId": "g" }`);
  writeWorkspaceSkillOverrides("w", {
    schemaVersion: 1,
    globalSkills: { g: replaced, h: replaced, i: { enabled: false } },
  });

  const repaired = readWorkspaceSkillOverrides("w");
  const workspaceSkillId = expect.any(String);
  expect(repaired.globalSkills).toEqual({
    g: { ...replaced, replacementWorkspaceSkillId: workspaceSkillId },
    h: { enabled: true, updatedAt: expect.any(String) },
    i: { enabled: false },
  });
  expect(json(at("overrides.json"))).toEqual(repaired);
  // The stored override now carries an id, so the copy is looked for by id and no longer by slug.
  // None is found, and g is on again.
  rmSync(at("skills-inactive/table"), { recursive: true });
  expect(readWorkspaceSkillOverrides("w").globalSkills.g).toMatchObject({ enabled: true });
});
