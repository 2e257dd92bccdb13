/*
 * Checks how a Skill's card, SKILL.json, is read and patched, with real files in a temporary
 * folder. Every test begins with an empty `report` folder; `store` puts a card into it and
 * `stored` parses what lies on disk afterwards. Tests of patches look at both the answer and the
 * file, because a refused patch must also leave the card as it was. `root`, `skill` and `card` are
 * shared and set anew before each test, so tables of cases may use them only inside functions that
 * run later.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { knowsLinks } from "../../../../tools/testing/wine";
import { parseSkillMdFrontmatter, parseSkillVersion, patchSkillManifest, readSkillManifest } from ".";

let root: string;
let skill: string;
let card: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "riziro-skill-card-"));
  skill = join(root, "report");
  card = join(skill, "SKILL.json");
  mkdirSync(skill);
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

/**
 * A string goes to disk as it stands, which lets a test store broken JSON or a leading byte order
 * mark; anything else is serialised.
 */
const store = (content: unknown) =>
  writeFileSync(card, typeof content === "string" ? content : JSON.stringify(content));
const stored = () => JSON.parse(readFileSync(card, "utf8"));

test("the card gives the version, else the text, else nobody", () => {
  // Neither card nor text is there yet, and that is no error: the version falls back to 0.0.0.
  expect([parseSkillVersion(skill), parseSkillMdFrontmatter(skill)]).toEqual(["0.0.0", {}]);
  expect(readSkillManifest(skill)).toEqual({ issues: [], present: false });
  writeFileSync(join(skill, "SKILL.md"), "---\nname: 周报\nversion: 1.0.0\n---\n");
  expect(parseSkillVersion(skill)).toBe("1.0.0");
  // As some editors on Windows save it.
  store(`\uFEFF${JSON.stringify({ schemaVersion: 1, version: "1.2.0" })}`);
  // The card's 1.2.0 wins over the 1.0.0 that SKILL.md still holds.
  expect(parseSkillVersion(skill)).toBe("1.2.0");
});

type Damage = [what: string, damage: () => void, code: string, message: string];
const outsideLink: Damage = ["that links to a file outside", linkOutside, "unsafe-path", "SKILL.json 越出 Skill 目录"];

// The large card has 30,000 characters of three bytes each in UTF-8, about 90,000 bytes against
// the limit of 65,536. Counted in characters it would pass.
test.each<Damage>([
  ...(knowsLinks ? [outsideLink] : []),
  ["that is too large", () => store(`{"name":"${"长".repeat(30_000)}"}`), "too-large", "SKILL.json 超过 65536 字节"],
  ["that is no JSON", () => store("{"), "unreadable", "SKILL.json 无法解析: "],
])("a card %s is reported and never written over", (_, damage, code, message) => {
  damage();
  const reading = readSkillManifest(skill);
  expect(reading).toMatchObject({ present: true, issues: [{ code, severity: "error", field: "SKILL.json" }] });
  expect(reading.issues[0]?.message).toContain(message);
  expect(reading.manifest).toBeUndefined();
  // Compared as text, since the card need not be JSON. Reading follows a link, so in that case
  // this shows the file outside to be unchanged.
  const before = readFileSync(card, "utf8");
  expect(() => patchSkillManifest(skill, { name: "新" })).toThrow("SKILL.json");
  expect(readFileSync(card, "utf8")).toBe(before);
});

test.skipIf(process.platform === "win32")("a pipe in the card's place holds up nobody", () => {
  // Opening a pipe to read it waits for a writer, so the kind of file has to be found out before
  // the card is opened.
  execFileSync("mkfifo", [card]);
  expect(readSkillManifest(skill)).toMatchObject({ present: true, issues: [{ message: "SKILL.json 不是普通文件" }] });
  expect(() => patchSkillManifest(skill, { name: "新" })).toThrow("不是普通文件");
});

function linkOutside() {
  writeFileSync(join(root, "secret.json"), `{"schemaVersion":1,"name":"别人的"}`);
  symlinkSync(join(root, "secret.json"), card);
}

// Each patch meets the same stored card. An empty string or null takes a field away, undefined
// leaves it alone. `triggers` is merged key by key and goes once its last key is gone; an
// `interface` that is no object is passed over, and the unknown `later` survives.
test.each<[patch: Record<string, unknown>, result: object]>([
  [{ name: "" }, { description: "旧", triggers: { keywords: ["周报"] }, later: true }],
  [
    { name: null, triggers: null },
    { description: "旧", later: true },
  ],
  [
    { name: undefined, triggers: { keywords: null } },
    { name: "旧", description: "旧", later: true },
  ],
  [
    { description: "新", triggers: { excludeKeywords: ["月报"] }, policy: { implicit: false }, interface: "不是对象" },
    {
      name: "旧",
      description: "新",
      triggers: { keywords: ["周报"], excludeKeywords: ["月报"] },
      policy: { implicit: false },
      later: true,
    },
  ],
])("the patch %j changes what it names and nothing else", (patch, result) => {
  store({ name: "旧", description: "旧", triggers: { keywords: ["周报"] }, later: true });
  expect(patchSkillManifest(skill, patch)).toMatchObject({ path: card, removed: false });
  expect(stored()).toEqual({ schemaVersion: 1, ...result });
});

test("a card that says nothing any more goes; a new one without content stays", () => {
  expect(patchSkillManifest(skill, { name: "周报" }).manifest).toEqual({ schemaVersion: 1, name: "周报" });
  expect(patchSkillManifest(skill, { name: "" })).toMatchObject({ removed: true });
  expect(existsSync(card)).toBe(false);
  store({ schemaVersion: 1 });
  // The same content as was removed above, but this patch takes nothing away, so the file stays.
  expect(patchSkillManifest(skill, {})).toMatchObject({ removed: false });
  expect(stored()).toEqual({ schemaVersion: 1 });
});

test("what would make the card wrong is refused with the reasons", () => {
  store({ schemaVersion: 1, name: "旧" });
  // Both reasons come in one message: checking does not stop at the first.
  expect(() => patchSkillManifest(skill, { slug: "A", policy: { implicit: 1 } })).toThrow(
    "SKILL.json 校验未通过：slug 只能是小写字母、数字与连字符；implicit 应为布尔值",
  );
  store([]);
  expect(() => patchSkillManifest(skill, { name: "新" })).toThrow("SKILL.json 顶层应为对象，已拒绝覆盖");
  expect(stored()).toEqual([]);
});
