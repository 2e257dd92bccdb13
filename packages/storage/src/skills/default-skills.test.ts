/*
 * Runs `seedDefaultSkills` on real folders below a temporary `root`: `program` plays what ships,
 * `default-skills` holds the user's copies. A test usually ships a version, seeds, and then reads
 * the copied files and the entry in `.sync-state.json`, which is all that one seeding hands to the
 * next. The path helpers read `root` when they are called, so they work only once `beforeEach` has
 * set it.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { copyFolder } from "../../../../tools/testing/copy-folder";
import { knowsLinks } from "../../../../tools/testing/wine";
import { hashDirectoryContent, seedDefaultSkills } from ".";
import { buildScript, runScript } from "../testing/child-script";
import type { RenamedSkill } from "./renamed-skills";

let root: string;
const place = (...names: string[]) => join(root, ...names);
const copyOf = (...names: string[]) => place("default-skills", ...names);
const read = (path: string) => readFileSync(path, "utf8");

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "riziro-skills-"));
  // Seeding logs its failures and does not throw them, so the silenced console is also where tests
  // look for its messages.
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(root, { recursive: true, force: true });
});

function write(path: string, text: string) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

/** The program ships this version of the Skill from now on. */
function ship(version: string, name = "pdf") {
  // Cleared first, so that no file of an earlier version stays in the new one. Both files written
  // below contain the version, which gives each version its own hash.
  rmSync(place("program", name), { recursive: true, force: true });
  write(place("program", name, "SKILL.md"), `---\nversion: ${version}\n---\n\n做法 ${version}\n`);
  write(place("program", name, "scripts", "run.py"), `print("${version}")\n`);
}

const seed = (renamed?: RenamedSkill[]) =>
  seedDefaultSkills(
    { builtinDirectory: place("program"), directory: copyOf(), historyDirectory: place("default-skills-history") },
    renamed,
  );
const entryOf = (name = "pdf") => JSON.parse(read(copyOf(".sync-state.json"))).skills[name];
const versionOf = (name = "pdf") => /version: (.+)/.exec(read(copyOf(name, "SKILL.md")))?.[1];

test("a new Skill is copied in, and an untouched copy follows newer versions only", async () => {
  ship("1.0.0");
  await seed();
  expect(entryOf()).toEqual({
    owner: "managed",
    bundledHash: await hashDirectoryContent(place("program", "pdf")),
    bundledVersion: "1.0.0",
  });
  // 1.0.5 is older than the copy's 1.1.0: the copy is unchanged, but the version check ends the
  // sync and the copy stays. 1.10.0 counts as newer than 1.1.0.
  for (const [shipped, version] of [
    ["1.1.0", "1.1.0"],
    ["1.0.5", "1.1.0"],
    ["1.10.0", "1.10.0"],
  ] as const) {
    ship(shipped);
    await seed();
    expect(versionOf()).toBe(version);
  }
  expect(read(copyOf("pdf", "scripts", "run.py"))).toContain("1.10.0");

  // A missing copy is put back before its entry or version is looked at.
  rmSync(copyOf("pdf"), { recursive: true });
  await seed();
  expect(versionOf()).toBe("1.10.0");
  expect(readdirSync(copyOf()).sort()).toEqual([".sync-state.json", ".sync-state.json.bak", "pdf"]);
});

type Change = [name: string, change: (copy: string) => void];
/**
 * A link inside the copy is hashed by its target's path, without reading the target. A copy that
 * is itself a link gets no hash at all in `syncSkill`, so it can match neither a release nor the
 * record.
 */
const withLinks: Change[] = [
  ["linked a file of theirs", (copy) => symlinkSync("/etc/hostname", join(copy, "参考"))],
  [
    "put a link in its place",
    (copy) => {
      copyFolder(copy, place("mine"));
      rmSync(copy, { recursive: true });
      symlinkSync(place("mine"), copy);
    },
  ],
];

test.each<Change>([
  ["edited a text", (copy) => writeFileSync(join(copy, "SKILL.md"), "我的做法")],
  ["added a file", (copy) => writeFileSync(join(copy, "模板.md"), "")],
  ["removed a file", (copy) => rmSync(join(copy, "scripts", "run.py"))],
  ...(knowsLinks ? withLinks : []),
])("what belongs to a user who %s is left alone for good", async (_, change) => {
  ship("1.0.0");
  await seed();
  change(copyOf("pdf"));
  const mine = await hashDirectoryContent(copyOf("pdf"));
  // The first round ships the same version again and turns the entry to "user-owned", keeping its
  // 1.0.0. In the later rounds that owner, together with the recorded hash, ends the sync before
  // the copy is read.
  for (const version of ["1.0.0", "2.0.0", "3.0.0"]) {
    ship(version);
    await seed();
    expect(await hashDirectoryContent(copyOf("pdf"))).toBe(mine);
    expect(entryOf()).toMatchObject({ owner: "user-owned", bundledVersion: "1.0.0" });
  }
});

test("what systems and tools leave behind is no change of the user's", async () => {
  ship("1.0.0");
  await seed();
  // Paths are hashed too, so even an empty file would make the copy the user's if its name
  // counted. Carriage returns are dropped before hashing. Were any of these three a change, the
  // copy would stay at 1.0.0.
  write(copyOf("pdf", ".DS_Store"), "");
  write(copyOf("pdf", "scripts", "__pycache__", "run.pyc"), "");
  write(copyOf("pdf", "SKILL.md"), read(copyOf("pdf", "SKILL.md")).replaceAll("\n", "\r\n"));
  ship("1.1.0");
  await seed();
  expect(versionOf()).toBe("1.1.0");
});

test("without records only copies of known releases are taken over", async () => {
  ship("1.0.0");
  // Taken while the program still holds 1.0.0, because the next `ship` replaces that folder.
  const releases = { pdf: { "1.0.0": await hashDirectoryContent(place("program", "pdf")) } };
  copyFolder(place("program", "pdf"), copyOf("pdf"));
  write(copyOf("docx", "SKILL.md"), "自己写的");
  write(copyOf(".sync-state.json"), "{ not json");

  ship("2.0.0");
  ship("2.0.0", "docx");
  write(place("program", "releases.json"), JSON.stringify(releases));
  await seed();
  expect([versionOf(), entryOf()]).toEqual(["2.0.0", expect.objectContaining({ owner: "managed" })]);
  // This entry has no `bundledHash`, as no shipped version is known to lie beneath the copy.
  expect([read(copyOf("docx", "SKILL.md")), entryOf("docx")]).toEqual(["自己写的", { owner: "user-owned" }]);
  expect(console.warn).toHaveBeenCalledWith("[配置] 默认 Skill 同步状态不可读，将保护已有元 Skill");
});

test("a renamed Skill brings its copy, its history and its record along", async () => {
  ship("1.0.0", "word");
  await seed();
  // No seeding has seen this edit yet, so the entry still says "managed" when it moves to the new
  // name. The same run then finds the change, and 1.0.0 in the result shows that the old record
  // came along.
  write(copyOf("word", "SKILL.md"), "我的做法");
  write(place("default-skills-history", "word", "1.md"), "以前");
  rmSync(place("program"), { recursive: true });
  ship("2.0.0", "docx");
  await seed([["word", "docx"]]);
  expect(existsSync(copyOf("word"))).toBe(false);
  expect(read(copyOf("docx", "SKILL.md"))).toBe("我的做法");
  expect(read(place("default-skills-history", "docx", "1.md"))).toBe("以前");
  expect(entryOf("docx")).toMatchObject({ owner: "user-owned", bundledVersion: "1.0.0" });
});

test("one Skill that fails does not keep the others back, and no program folder is no failure", async () => {
  await seed();
  expect(console.info).toHaveBeenCalledWith("[配置] 未找到内置 default-skills 目录，跳过");
  // The name is short enough for `ship` to create the folder, but seeding it has to fail for this
  // test to mean anything.
  const tooLong = "a".repeat(240);
  ship("1.0.0", tooLong);
  ship("1.0.0", "b");
  await seed();
  expect(readdirSync(copyOf())).toEqual([".sync-state.json", "b"]);
  expect(console.error).toHaveBeenCalledWith(`[配置] 同步默认 Skill 失败 (${tooLong})，跳过:`, expect.any(Error));
});

test("killed at any moment, a copy is one whole version, and the next start goes on from it", async () => {
  for (const version of ["1.0.0", "2.0.0"]) {
    ship(version);
    // More files make the copying last longer, so that a kill can land within it. Each holds its
    // version, so a mixture of both would match neither hash.
    for (let index = 0; index < 8; index++) write(place("program", "pdf", "references", `${index}.md`), version);
    copyFolder(place("program"), place(version));
  }
  // A process of its own, since SIGKILL ends it with no chance to clean up.
  const script = buildScript(
    root,
    `import { seedDefaultSkills } from "./skills";
     const [builtinDirectory, directory, historyDirectory] = process.argv.slice(2);
     await seedDefaultSkills({ builtinDirectory, directory, historyDirectory });`,
  );
  const hashes = [await hashDirectoryContent(place("1.0.0", "pdf")), await hashDirectoryContent(place("2.0.0", "pdf"))];
  for (let round = 0; round < 6; round++) {
    rmSync(copyOf(), { recursive: true, force: true });
    await seedDefaultSkills({ builtinDirectory: place("1.0.0"), directory: copyOf(), historyDirectory: root });
    const child = runScript(script, [place("2.0.0"), copyOf(), root]);
    // Listens before the wait below, or a child that ends early would close unheard.
    const ended = new Promise((resolve) => child.on("close", resolve));
    // A busy machine may let the whole copy pass between two looks.
    const hasBegun = () => child.exitCode !== null || readdirSync(copyOf()).some((name) => name.includes(".next"));
    await vi.waitFor(() => expect(hasBegun()).toBe(true), { interval: 1 });
    // The rounds kill 0, 3, 6, 9, 12 and 15 ms after the start was seen, to reach different
    // moments of the replacement.
    await new Promise((resolve) => setTimeout(resolve, round * 3));
    child.kill("SIGKILL");
    await ended;
    // The copy may be absent at this moment, but if it is there it has to be entirely 1.0.0 or
    // 2.0.0.
    if (existsSync(copyOf("pdf"))) expect(hashes).toContain(await hashDirectoryContent(copyOf("pdf")));
    await seedDefaultSkills({ builtinDirectory: place("2.0.0"), directory: copyOf(), historyDirectory: root });
    expect(versionOf()).toBe("2.0.0");
    // If the kill came after the new copy was in place but before the state was written, the
    // record still names 1.0.0. The copy's hash then equals the shipped one, and the entry is
    // simply renewed.
    expect(entryOf()).toMatchObject({ owner: "managed", bundledHash: hashes[1] });
    expect(readdirSync(copyOf()).filter((name) => !name.startsWith("."))).toEqual(["pdf"]);
  }
});
