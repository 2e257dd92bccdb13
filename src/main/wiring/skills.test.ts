/*
 * Drives Skills through page calls against real folders: those of workspaces and projects, linked
 * ones, global ones and shipped ones. Tests mix these calls with direct changes on disk, which
 * play a pull, another program or an interrupted run, then compare what the page is told, what
 * agents are given and what lies in the folders. Starting again on the same root plays a restart
 * of the program. Steps within a test build on the state left by earlier ones, so their order
 * matters.
 */
import { createHash, randomUUID } from "node:crypto";
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
  symlinkSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { parseFrontmatterFields } from "@riziro/shared/skills";
import { hashDirectoryContent } from "@riziro/storage/skills";
import iconv from "iconv-lite";
import { expect, onTestFinished, test, vi } from "vitest";
import { runScriptAt } from "../../../tools/testing/in-shell";
import { removeFolder } from "../../../tools/testing/remove-folder";
import { knowsLinks } from "../../../tools/testing/wine";
import { fileAt, startTestSessions } from "./test-sessions";

/** As other agent tools have them: a text with name and description, scripts beside it, and no card. */
function commonSkillAt(folder: string, name = "weekly") {
  // The folder's name becomes the slug that tests ask for; the name given here goes into the
  // frontmatter alone, so the two may differ.
  fileAt(
    join(folder, "SKILL.md"),
    `---\nname: ${name}\ndescription: 写周报\nlicense: MIT\n---\n\n运行 scripts/run.sh\n`,
  );
  // fileAt returns the path it wrote, so the mode is set in the same step. The execute bit is
  // looked for again after the script has been rewritten through the page.
  chmodSync(fileAt(join(folder, "scripts/run.sh"), "#!/bin/sh\necho ok\n"), 0o755);
}

/**
 * Writes the Skill straight to disk, so tests begin with one that no page call has created. In the
 * result, folder is the workspace's directory and skill the Skill's own.
 */
async function startWithSkill() {
  const host = await startTestSessions();
  const { slug } = await host.defaultWorkspace();
  const folder = join(host.layout.agentWorkspacesDir, slug);
  commonSkillAt(join(folder, "skills/weekly"));
  return { ...host, slug, folder, skill: join(folder, "skills/weekly") };
}

test("a Skill is listed, switched off and on, and its files are edited", async () => {
  const { page, slug, folder, skill, root } = await startWithSkill();
  const list = () => page.call("agent:get-skills", slug);
  const [before] = await list();
  expect(before).toMatchObject({ slug: "weekly", description: "写周报", enabled: true, needsCardReminder: true });
  await page.call("agent:toggle-skill", slug, "weekly", false);
  // Apart from the two fields named here the entry must be the same, so switching off loses
  // nothing of what was listed.
  expect(await list()).toEqual([{ ...before, enabled: false, actualSource: "none" }]);
  expect(existsSync(join(folder, "skills-inactive/weekly/SKILL.md"))).toBe(true);
  // The Skill now lies in skills-inactive, and switching off looks among the active ones, so a
  // second time finds nothing.
  await expect(page.call("agent:toggle-skill", slug, "weekly", false)).rejects.toThrow("工作区 Skill 不存在: weekly");
  // The capital letter is deliberate: the slug is found without regard to case, and the folder
  // returns under its old name, as the paths below need.
  await page.call("agent:toggle-skill", slug, "Weekly", true);

  const files = await page.call("agent:list-skill-files", slug, "weekly");
  // SKILL.md is missing from this list although it is in the folder, because it is read and
  // written by calls of its own.
  expect(files).toMatchObject([{ name: "scripts", children: [{ name: "run.sh", isText: true }] }]);
  await page.call("agent:write-skill-file", slug, "weekly", "scripts/run.sh", "#!/bin/sh\necho better\n");
  // 0o100 is the owner's execute bit. The script began as 0o755 and must keep that bit when its
  // content is replaced; Windows has no such mode to check.
  if (process.platform !== "win32") expect(statSync(join(skill, "scripts/run.sh")).mode & 0o100).toBeTruthy();
  await page.call("agent:write-skill-content", slug, "weekly", "# 没有开头的几行\n");
  expect(readFileSync(join(skill, "SKILL.md"), "utf8")).toBe("# 没有开头的几行\n");
  expect(before).not.toHaveProperty("fault");
  // Without its frontmatter the Skill has no description. It stays in the list and carries the
  // reason as its fault, which the entry taken at the beginning did not have.
  expect((await list())[0]!.fault).toContain("没有写描述");

  // A link within the Skill that leads out of it, to the program's root. It makes
  // "out/settings.json" look like an inner path below.
  if (knowsLinks) symlinkSync(root, join(skill, "out"));
  // Pairs of a path and the refusal expected for it, the same for writing and deleting. "skill.MD"
  // is among them because on a disk that ignores case it is the same file as SKILL.md.
  for (const [path, refusal] of [
    ["skill.MD", "SKILL.md 由专用接口管理"],
    [".source.json", "由 Riziro 管理"],
    ...(knowsLinks ? [["out/settings.json", "禁止通过软链接访问 Skill 目录外"]] : []),
    ["../other/SKILL.md", "禁止访问 Skill 目录外"],
  ]) {
    await expect(page.call("agent:write-skill-file", slug, "weekly", path!, "")).rejects.toThrow(refusal);
    await expect(page.call("agent:delete-skill-entry", slug, "weekly", path!)).rejects.toThrow(refusal);
  }

  const target = { scope: "workspace", workspaceSlug: slug, skillSlug: "weekly" } as const;
  // Dismissing ends the reminder and nothing more. Asking for the card afterwards still works, and
  // then the card is there.
  await page.call("agent:resolve-skill-card-reminder", target, "dismiss");
  expect((await list())[0]).not.toHaveProperty("needsCardReminder");
  await page.call("agent:resolve-skill-card-reminder", target, "create");
  expect(await page.call("agent:read-skill-card", slug, "weekly")).toMatchObject({ present: true });
});

test.runIf(knowsLinks)("a linked Skill is one like others, and the folder to which it leads stays", async () => {
  const { page, slug, folder, root } = await startWithSkill();
  // Lies beside the root and not in it, so the link below leads out of everything the program
  // keeps itself.
  const shared = join(root, "../shared/reports");
  commonSkillAt(shared, "reports");
  symlinkSync(shared, join(folder, "skills/reports"));
  const find = async () => (await page.call("agent:get-skills", slug)).find((one) => one.slug === "reports");
  expect(await find()).toMatchObject({ enabled: true, actualSource: "workspace" });
  await page.call("agent:toggle-skill", slug, "reports", false);
  expect(await find()).toMatchObject({ enabled: false });
  await page.call("agent:delete-skill", slug, "reports");
  // Deleting removes the link from the workspace; the text in the folder behind it must still
  // exist.
  expect([await find(), existsSync(join(shared, "SKILL.md"))]).toEqual([undefined, true]);

  const project = join(root, "../project");
  // The project's folder has to exist before it is opened, so fileAt is called inside the argument
  // for its effect, and && then passes the folder on.
  const { workspace } = await page.call("agent:create-project-workspace", {
    rootPath: fileAt(join(project, "a"), "") && project,
  });
  commonSkillAt(join(project, "tools/own"), "own");
  // Relative links are resolved from the folder they lie in, so this leads from .riziro/skills two
  // levels up to the project's own tools/own. symlinkSync creates no parents: .riziro/skills must
  // be there from the call above.
  symlinkSync("../../tools/own", join(project, ".riziro/skills/own"));
  symlinkSync(shared, join(project, ".riziro/skills/foreign"));
  const ofProject = (await page.call("agent:get-skills", workspace.slug)).map((one) => one.slug);
  // A project may link to what it contains, but not to a folder outside it. The same shared folder
  // was accepted in the person's own workspace above.
  expect([ofProject.includes("own"), ofProject.includes("foreign")]).toEqual([true, false]);
});

test("a Skill made for other tools is imported, updated, promoted and deleted, and its script still runs", async () => {
  const { page, layout, slug, skill } = await startWithSkill();
  // The program was killed in the middle of a replacement.
  renameSync(skill, `${skill}.${randomUUID()}.previous`);
  // Listing is what puts the set-aside folder back under its old name; the import below could not
  // find its source without this call.
  await page.call("agent:get-skills", slug);
  const { slug: other } = await page.call("agent:create-workspace", "Other");
  const copy = join(layout.agentWorkspacesDir, other, "skills/weekly");
  const run = (folder: string) => runScriptAt(join(folder, "scripts/run.sh"));
  const infoOf = async (workspace: string) =>
    (await page.call("agent:get-skills", workspace)).find((each) => each.slug === "weekly");

  expect((await page.call("agent:get-other-workspace-skills", other))[0]).toMatchObject({
    skills: [{ slug: "weekly" }],
  });
  const imported = await page.call("agent:import-skill-from-workspace", other, slug, "weekly");
  // hasUpdate compares the copy with its source, and right after the import they agree.
  expect(imported).toMatchObject({ enabled: true, importSource: { sourceWorkspaceSlug: slug }, hasUpdate: false });
  await expect(page.call("agent:import-skill-from-workspace", other, slug, "weekly")).rejects.toThrow(
    "当前工作区已存在同名 Skill: weekly",
  );
  expect(run(copy)).toBe("ok\n");
  expect(await infoOf(other)).not.toHaveProperty("losesChanges");

  // A card that exists in the copy alone is a change of its own. With the new text in the source,
  // an update is then both available and announced as losing changes.
  await page.call("agent:write-skill-card", other, "weekly", { interface: { displayName: "周报" } });
  await page.call("agent:write-skill-content", slug, "weekly", "---\nname: weekly\nversion: 2.0.0\n---\n新的\n");
  expect(await infoOf(other)).toMatchObject({ hasUpdate: true, losesChanges: true });
  await page.call("agent:write-skill-content", slug, "weekly", "---\nname: weekly\nversion: 2.0.0\n---\n更新的\n");
  const updated = await page.call("agent:update-skill-from-source", other, "weekly");
  // Both texts said 2.0.0, but the second differs from the first, so the last part has been
  // counted up to 2.0.1. The copy's id stays the same across an update, so it is still the Skill
  // that was imported.
  expect(updated).toMatchObject({ version: "2.0.1", hasUpdate: false, workspaceSkillId: imported.workspaceSkillId });
  expect(await page.call("agent:read-skill-card", other, "weekly")).toMatchObject({ present: true });

  if (knowsLinks) {
    symlinkSync(skill, join(copy, "link"));
    // The refusal names the link. Once the link is removed the same call succeeds, so the failed
    // attempt must have left the copy where it was.
    await expect(page.call("agent:promote-skill-to-global", other, "weekly", [other], false)).rejects.toThrow("link");
    rmSync(join(copy, "link"));
  }
  const { skillId } = await page.call("agent:promote-skill-to-global", other, "weekly", [other], false);
  // A promotion moves the Skill: the workspace's folder is gone once the global one exists.
  expect(existsSync(copy)).toBe(false);
  const promoted = join(layout.globalSkillsDir, "user", skillId);
  // The script must have survived two copies, the import and the promotion. The note on where the
  // import came from is left behind, as it concerns the workspace's copy.
  expect([run(promoted), existsSync(join(promoted, ".source.json"))]).toEqual(["ok\n", false]);
  const [inFirst, inOther] = [await page.call("global-skill:list", slug), await page.call("global-skill:list", other)];
  // The fourth argument of the promotion named the other workspace alone, so the new global Skill
  // is on there and off in the first.
  expect([inFirst[0], inOther[0]]).toMatchObject([{ enabledInWorkspace: false }, { enabledInWorkspace: true }]);
  // The workspace's own Skill comes first where it was, and is not in the way of the global one elsewhere.
  await expect(page.call("agent:promote-skill-to-global", slug, "weekly", [], true)).rejects.toThrow(
    "全局 Skill slug 已存在: weekly",
  );
  expect(existsSync(skill)).toBe(true);
  // Puts a second folder with the same slug among the inactive ones, so that the slug alone no
  // longer says which is meant.
  const namesake = join(skill, "../../skills-inactive/weekly");
  commonSkillAt(namesake);
  // It can be tried again: no global one stays behind.
  await page.call("global-skill:set-enabled", other, skillId, false);
  // Frees the slug among the global ones, so the refusals below can come only from the two
  // namesakes. The Skill had to be switched off first, and the token repeats the id as
  // confirmation.
  await page.call("global-skill:delete-user", skillId, `delete:${skillId}`);
  // Had the first attempt left a global Skill behind, the second would fail with the message about
  // a taken slug and not with this one.
  for (let attempt = 1; attempt <= 2; attempt++) {
    const promotion = page.call("agent:promote-skill-to-global", slug, "weekly", [slug], false);
    await expect(promotion).rejects.toThrow("有 2 个名为 weekly 的 Skill");
  }
  expect(await page.call("global-skill:list")).toEqual([]);
  // Deleting by an ambiguous slug is refused too, since it would have to choose one of the two
  // folders.
  await expect(page.call("agent:delete-skill", slug, "weekly")).rejects.toThrow("有 2 个名为 weekly 的 Skill");
  rmSync(namesake, { recursive: true });
  await page.call("agent:delete-skill", slug, "weekly");
  expect(existsSync(skill)).toBe(false);
});

test("a promotion that was cut off with the program is finished by the next try, which takes nobody's own Skill", async () => {
  const { page, slug, skill, layout } = await startWithSkill();
  // Promotion takes the folder away, so a spare with equal content is kept to put back in its
  // place.
  const original = `${skill}-original`;
  cpSync(skill, original, { recursive: true });
  const promote = () => page.call("agent:promote-skill-to-global", slug, "weekly", [slug], false);
  const { skillId } = await promote();
  renameSync(original, skill);
  // It holds the same, but its promotion has come to its end.
  await expect(promote()).rejects.toThrow("全局 Skill slug 已存在: weekly");

  const record = join(layout.globalSkillsDir, "user", skillId, ".global-skill.json");
  // promotedFrom in the record marks a promotion whose global copy is complete while the
  // workspace's folder has yet to be removed. Writing it back recreates exactly that moment.
  const cutOff = () => fileAt(record, { ...(JSON.parse(readFileSync(record, "utf8")) as object), promotedFrom: slug });
  cutOff();
  cpSync(skill, original, { recursive: true });
  // The same id and a single global Skill show that the old promotion was finished and no second
  // one begun.
  expect(await promote()).toMatchObject({ skillId });
  expect([existsSync(skill), (await page.call("global-skill:list")).length]).toEqual([false, 1]);

  renameSync(original, skill);
  cutOff();
  // Now the global script differs from the workspace's. The mark is still in the record, but the
  // folder is no longer what was promoted, so removing it would lose the person's own work.
  fileAt(join(dirname(record), "scripts/run.sh"), "#!/bin/sh\necho better\n");
  await expect(promote()).rejects.toThrow("全局 Skill slug 已存在: weekly");
  expect(existsSync(skill)).toBe(true);
});

test("a Skill that was written in GBK is imported as readable text", async () => {
  const { page, slug, root, desktop } = await startWithSkill();
  commonSkillAt(join(root, "made-elsewhere/monthly"), "月报");
  const text = join(root, "made-elsewhere/monthly/SKILL.md");
  // The same text is written over in GBK bytes. Read as UTF-8, its Chinese name and description
  // would come out garbled, so the import has to recognize the encoding.
  fileAt(text, iconv.encode(readFileSync(text, "utf8"), "gbk"));
  // The answer has to be queued before the call that opens the dialog. It is the Skill's folder,
  // not the text in it.
  desktop.dialogs.answerNext("openFiles", [dirname(text)]);
  expect(await page.call("agent:import-skill-folder", slug)).toMatchObject([{ name: "月报", description: "写周报" }]);
});

test("a global Skill is saved for all or for one workspace, and deleted only when nobody uses it", async () => {
  const { page, slug, folder, layout, skills, root } = await startWithSkill();
  // In YAML a colon with a space, quotes and a hash after a space all have a meaning, so this
  // comes back whole only if it is quoted properly when written.
  const description = `含有: 冒号、"引号" 和 # 号`;
  const { skillId, version } = await page.call("global-skill:create-user", "notes", "笔记", description, "# 做法");
  expect(version).toBe("1.0.0");
  const text = await page.call("global-skill:read", skillId);
  expect(parseFrontmatterFields(text)).toEqual({ name: "笔记", description, version: "1.0.0" });
  // Slugs that differ in case alone count as the same, since their folders would be one on some
  // disks.
  await expect(page.call("global-skill:create-user", "Notes", "又一个", "", "")).rejects.toThrow("slug 已存在");
  const link = join(layout.globalSkillsDir, "user", skillId, "资料");
  // Saving replaces the text of the Skill. What else lies in its folder has to come through, and a
  // link has to stay a link to the same place, not become a copy of it.
  if (knowsLinks) symlinkSync(root, link);
  // A save for all counts up the last part of the version: 1.0.0 becomes 1.0.1.
  expect(await page.call("global-skill:save", skillId, "只有正文", "", "global")).toMatchObject({ version: "1.0.1" });
  if (knowsLinks) expect(readlinkSync(link)).toBe(root);
  // Only the body was given, so the head had to be put in front of it again. In the pattern [^]
  // also matches line breaks, which a dot would not.
  expect(await page.call("global-skill:read", skillId)).toMatch(/^---\n[^]+\n---\n\n只有正文$/);
  await expect(page.call("global-skill:save", skillId, "", slug, "both")).rejects.toThrow("必须明确选择");

  // Saving for one workspace leaves the global Skill as it is and gives the workspace a copy of
  // its own, which from then on comes first there.
  const saved = await page.call("global-skill:save", skillId, "这里的做法", slug, "workspace");
  const copyId = (saved as { workspaceSkillId: string }).workspaceSkillId;
  // Here the text is kept exactly as given, with no head added, unlike the save for all above.
  expect(await page.call("agent:read-skill-content", slug, "notes")).toBe("这里的做法");
  expect((await page.call("global-skill:list", slug))[0]).toMatchObject({
    replacedInWorkspace: true,
    actualSource: "workspace",
    workspaceSkillId: copyId,
  });
  // The record that makes a folder a global Skill must not come along, as the copy belongs to the
  // workspace.
  expect(existsSync(join(folder, "skills/notes/.global-skill.json"))).toBe(false);
  // The copy exists by now, so the second save has to go into it and not fail on its slug.
  await page.call("global-skill:save", skillId, "再改", slug, "workspace");
  expect(await page.call("agent:read-skill-content", slug, "notes")).toBe("再改");

  // With a skillId it is the global Skill that is switched on. The workspace's copy of that slug
  // steps aside into skills-inactive, its text unchanged.
  await page.call("agent:toggle-skill", slug, "notes", true, skillId);
  expect(readFileSync(join(folder, "skills-inactive/notes/SKILL.md"), "utf8")).toBe("再改");
  // What agents are given, as paths, which tell the copy from the global one although both have
  // the slug notes.
  const setOf = async () => (await skills.skillSetOf(slug)).skills.map(({ path }) => path);
  const copyPath = join(folder, "skills/notes");
  expect(await setOf()).not.toContain(copyPath);
  // Without a skillId the workspace's copy is meant. It takes the global one's place in the set,
  // so a slug is not offered twice.
  await page.call("agent:toggle-skill", slug, "notes", true);
  expect(await setOf()).toEqual([copyPath, join(folder, "skills/weekly")]);
  await page.call("agent:toggle-skill", slug, "notes", true, skillId);
  expect(await setOf()).toEqual([join(layout.globalSkillsDir, "user", skillId), join(folder, "skills/weekly")]);
  const token = `delete:${skillId}`;
  // The token is right, but the toggle just before has put the global Skill to use in this one
  // workspace.
  await expect(page.call("global-skill:delete-user", skillId, token)).rejects.toThrow("仍有 1 个工作区正在使用");
  await page.call("global-skill:set-enabled", slug, skillId, false);
  // Being unused is not enough: the token has to name the very Skill that is deleted.
  await expect(page.call("global-skill:delete-user", skillId, "delete:other")).rejects.toThrow("需要二次确认");

  const copied = await page.call("global-skill:copy-to-user", skillId);
  // The copy takes "notes-copy" as its name too, not the Chinese one, and remembers the id it came
  // from. It must go on existing when its source is deleted.
  expect(copied).toMatchObject({ slug: "notes-copy", name: "notes-copy", source: { sourceSkillId: skillId } });
  await page.call("global-skill:delete-user", skillId, token);
  expect(await page.call("global-skill:list")).toMatchObject([{ slug: "notes-copy" }]);
  expect(existsSync(join(layout.globalSkillsDir, "user", skillId))).toBe(false);
});

test("a project that is not as it should be keeps a Skill from being promoted before anything has changed", async () => {
  const { page, slug, skill, layout } = await startWithSkill();
  // The temporary directory can itself be reached through a link, as on macOS, so its real path is
  // taken before it is compared or opened.
  const project = realpathSync(mkdtempSync(join(tmpdir(), "riziro-project-")));
  onTestFinished(() => removeFolder(project));
  const { workspace } = await page.call("agent:open-project-workspace", { rootPath: project });
  // What is decided for it cannot be kept.
  await removeFolder(join(layout.agentWorkspacesDir, workspace.slug));
  // With a plain file where the workspace's folder should be, nothing below that path can be read
  // or written.
  fileAt(join(layout.agentWorkspacesDir, workspace.slug), "");
  const before = await page.call("global-skill:list");
  // The promotion chooses the first workspace alone, yet the project has to be readable too: a new
  // global Skill needs a decision kept for it there as well.
  await expect(page.call("agent:promote-skill-to-global", slug, "weekly", [slug], false)).rejects.toThrow(
    "暂时无法读取",
  );
  // Neither side may have moved: the global list is as before and the Skill still lies in its
  // workspace.
  expect([await page.call("global-skill:list"), existsSync(skill)]).toEqual([before, true]);
});

test("a global Skill from another computer is off, also in later workspaces, until the person wants it somewhere", async () => {
  const { page, slug, skills, root } = await startWithSkill();
  // Laid out as the global Skills' directory is: user, then a folder for each id with its record
  // and the Skill's files.
  const packed = join(root, "packed");
  fileAt(join(packed, "user/theirs/.global-skill.json"), { slug: "theirs", version: "1.0.0" });
  commonSkillAt(join(packed, "user/theirs"), "theirs");
  expect(await skills.mergeGlobal(packed, { keepOwn: () => {}, warn: () => {} })).toEqual(["theirs"]);
  const later = await page.call("agent:create-workspace", "后来的");
  // Looks at both sides at once: what the page shows as switched on, and whether agents are really
  // given it. The two have to agree.
  const isOnIn = async (workspace: string) => {
    const [shown] = await page.call("global-skill:list", workspace);
    const used = (await skills.skillSetOf(workspace)).skills.some((one) => one.slug === "theirs");
    return [shown!.enabledInWorkspace, used];
  };
  expect(await isOnIn(later.slug)).toEqual([false, false]);
  // The person's first wish changes what later workspaces begin with. Those that already exist
  // keep their state, so the one created before stays off while the last one begins with it on.
  await page.call("global-skill:set-enabled", slug, "theirs", true);
  expect(await isOnIn(slug)).toEqual([true, true]);
  expect(await isOnIn(later.slug)).toEqual([false, false]);
  const last = await page.call("agent:create-workspace", "最后的");
  expect(await isOnIn(last.slug)).toEqual([true, true]);

  const { skillId: copy } = await page.call("global-skill:copy-to-user", "theirs");
  const places = [slug, later.slug, last.slug].map((one) => page.call("global-skill:list", one));
  const ofCopy = (await Promise.all(places)).map((all) => all.find((one) => one.skillId === copy)!.enabledInWorkspace);
  // A copy takes over the state of its source workspace by workspace: on in the first, off in the
  // later one, on in the last.
  expect(ofCopy).toEqual([true, false, true]);
});

test("a promoted Skill is on where it was chosen, and nowhere else until the person adds it there", async () => {
  const { page, slug, folder } = await startWithSkill();
  const { slug: second } = await page.call("agent:create-workspace", "第二个");
  // The Skill comes from the first workspace but is chosen for the second, which shows that the
  // choice decides and not the origin.
  const { skillId } = await page.call("agent:promote-skill-to-global", slug, "weekly", [second], true);
  // With this copy there are two global Skills, so the states below come in pairs, the promoted
  // one and its copy.
  await page.call("global-skill:copy-to-user", skillId);
  const { slug: later } = await page.call("agent:create-workspace", "后来的");
  const isOnIn = async (one: string) =>
    (await page.call("global-skill:list", one)).map(({ enabledInWorkspace }) => enabledInWorkspace);
  // The later workspace begins with both off: choosing a place during a promotion is no wish for
  // workspaces still to come.
  expect([await isOnIn(second), await isOnIn(slug), await isOnIn(later)]).toEqual([
    [true, true],
    [false, false],
    [false, false],
  ]);
  await page.call("global-skill:set-enabled", later, skillId, true);
  expect((await isOnIn(later))[0]).toBe(true);

  // The workspace's own one would go on being used.
  commonSkillAt(join(folder, "skills/weekly"));
  const add = page.call("global-skill:set-enabled", slug, skillId, true);
  await expect(add).rejects.toThrow("有自己的同名 Skill「weekly」，它优先生效");
  // The refused call must not have left the switch on, or the page would show as used what the
  // workspace's own Skill hides.
  expect((await isOnIn(slug))[0]).toBe(false);
  // On the workspace's page the person has been asked, and wants both.
  await page.call("agent:toggle-skill", slug, "weekly", true, skillId);
  expect((await isOnIn(slug))[0]).toBe(true);
});

test("a global Skill that waits on another computer stays on where it was made", async () => {
  // Two hosts play two computers, each with its default workspace.
  const [office, home] = [await startWithSkill(), await startWithSkill()];
  const { skillId } = await office.page.call("global-skill:create-user", "notes", "笔记", "", "# 做法");
  // Home receives the Skill from the office, where it was made, and it waits there switched off.
  await home.skills.mergeGlobal(office.layout.globalSkillsDir, { keepOwn() {}, warn() {} });
  // Merges home's workspace folder into the office's and tells whether the Skill is still on
  // there. Nothing of the office's is to be overwritten.
  const bringBack = async () => {
    const options = { overwrites: false, keep: async () => {}, warn() {} };
    await office.skills.merge(office.slug, home.folder, options);
    return (await office.page.call("global-skill:list", office.slug))[0]!.enabledInWorkspace;
  };
  // That the Skill is off at home is no decision of the person's, so it must not travel back as
  // one.
  expect(await bringBack()).toBe(true);
  const { slug: later } = await home.page.call("agent:create-workspace", "后来的");
  // A wish for another workspace at home says nothing about the default one, so the office still
  // keeps its state.
  await home.page.call("global-skill:set-enabled", later, skillId, true);
  expect(await bringBack()).toBe(true);
  await home.page.call("global-skill:set-enabled", home.slug, skillId, false);
  // This time the person has switched it off in that very workspace, and such a decision does
  // travel.
  expect(await bringBack()).toBe(false);
});

test("a global Skill comes on in no project that was away when it was wanted elsewhere", async () => {
  const { page, slug, skills, root } = await startWithSkill();
  const rootPath = realpathSync(mkdtempSync(join(tmpdir(), "riziro-project-")));
  onTestFinished(() => removeFolder(rootPath));
  const { workspace } = await page.call("agent:open-project-workspace", { rootPath });
  const packed = join(root, "packed");
  fileAt(join(packed, "user/theirs/.global-skill.json"), { slug: "theirs", version: "1.0.0" });
  commonSkillAt(join(packed, "user/theirs"), "theirs");
  // As a disk leaves it that is not connected.
  renameSync(rootPath, `${rootPath}-away`);
  // The path exists but is empty, so the project cannot be recognized by its folder being missing.
  mkdirSync(rootPath);
  // While the project is away a global Skill arrives, is wanted in the first workspace, and then a
  // second one is promoted. None of this can be written into the project.
  await skills.mergeGlobal(packed, { keepOwn() {}, warn() {} });
  await page.call("global-skill:set-enabled", slug, "theirs", true);
  await page.call("agent:promote-skill-to-global", slug, "weekly", [slug], true);
  // rmdirSync fails on a folder that is not empty, so this also proves that nothing was written
  // into the empty place meanwhile.
  rmdirSync(rootPath);
  renameSync(`${rootPath}-away`, rootPath);
  const stateIn = async (one: string) =>
    (await page.call("global-skill:list", one)).map(({ enabledInWorkspace }) => enabledInWorkspace);
  // Both Skills are on where they were wanted. The returned project has no decision about either,
  // and that has to count as off.
  expect([await stateIn(slug), await stateIn(workspace.slug)]).toEqual([
    [true, true],
    [false, false],
  ]);
});

test("what was changed in a shipped Skill's folder outlives its next version, on and off as it was", async () => {
  const { page, layout, builtDirectory, root, ...host } = await startTestSessions();
  const { slug } = await host.defaultWorkspace();
  const shipped = join(builtDirectory, "default-skills");
  // For each Skill, the content hash of every version shipped so far. Older ones stay when a new
  // one is added, so an installed folder can be compared with the release it came from.
  const releases: Record<string, Record<string, string>> = { docx: {}, pdf: {} };
  async function ship(version: string) {
    for (const name of ["docx", "pdf"]) {
      const text = `---\nname: ${name}\ndescription: 写\nversion: ${version}\n---\n做法 ${version}\n`;
      fileAt(join(shipped, name, "SKILL.md"), text);
      // Taken after the text is written, since the hash covers the folder's present content. The
      // list itself lies outside these folders and does not change their hashes.
      releases[name]![version] = await hashDirectoryContent(join(shipped, name));
    }
    fileAt(join(shipped, "releases.json"), releases);
  }
  await ship("1.0.0");
  const other = (await page.call("agent:create-workspace", "别处")).slug;
  await page.call("agent:get-skills", other);
  // Switched off before any update, so that a later version can be seen to leave it off here.
  await page.call("global-skill:set-enabled", other, "builtin-docx", false);
  const odd = await page.call("agent:create-workspace", "带链接的");
  if (knowsLinks) {
    rmSync(join(layout.agentWorkspacesDir, odd.slug, "skills"), { recursive: true, force: true });
    // One workspace's skills folder is a link to somewhere else; the updates below have to get
    // through with it present.
    symlinkSync(root, join(layout.agentWorkspacesDir, odd.slug, "skills"));
  }
  const letters = "---\nname: docx\ndescription: 写\nversion: 1.0.1\n---\n信函都用这个抬头\n";
  // Edits the installed docx itself. Its hash now fits no release, which is how the change can be
  // noticed.
  fileAt(join(layout.globalSkillsDir, "builtin/builtin-docx/SKILL.md"), letters);
  const beside = join(layout.globalSkillsDir, "builtin/builtin-pdf");
  // For pdf the text stays as shipped and files are only added beside it, so it is to be updated
  // while the result file remains.
  fileAt(join(beside, "package.json"), {});
  fileAt(join(beside, "out/result.csv"), "1");

  const told: string[][] = [];
  for (const version of ["1.1.0", "1.2.0"]) {
    await ship(version);
    // Shipping alone changes nothing installed; a start on the same root takes up the new version.
    const { skills, desktop } = await startTestSessions(root);
    const offered = async (workspace: string) =>
      (await skills.skillSetOf(workspace)).skills.map(({ path }) => readFileSync(join(path, "SKILL.md"), "utf8"));
    // The first workspace goes on with the person's own letters in place of docx, while pdf has
    // moved to the new version.
    expect(await offered(slug)).toEqual([letters, expect.stringContaining(`做法 ${version}`)]);
    // docx was off here, so neither the new version nor the Skill made of the person's text may
    // appear.
    expect(await offered(other)).toEqual([expect.stringContaining("name: pdf")]);
    told.push(desktop.dialogs.asked("showMessage").map(({ text }) => text));
    // The person has one of that name by now.
    fileAt(join(layout.globalSkillsDir, "builtin/builtin-docx/SKILL.md"), letters.replace("抬头", "落款"));
  }
  // Two different texts were written into the shipped docx, one before each update, and each has
  // become a Skill of the person's own.
  expect((await page.call("global-skill:list")).filter(({ type }) => type === "user-global")).toHaveLength(2);
  // One list of notices for each round. The first update tells of the docx that was changed, the
  // second says nothing, though it too found an edit.
  expect(told).toEqual([[expect.stringMatching(/^「docx」在这里被改动过/)], []]);
  expect(readFileSync(join(beside, "out/result.csv"), "utf8")).toBe("1");
});

test("old copies of shipped Skills make way for the new ones; what was changed or off stays so", async () => {
  const { page, layout, builtDirectory, root, defaultWorkspace } = await startTestSessions();
  const { slug } = await defaultWorkspace();
  const other = (await page.call("agent:create-workspace", "别处")).slug;
  // Takes the installed Skills and the record of the migration away, so that the next start finds
  // the old arrangement written below and has the move still to do.
  await removeFolder(layout.defaultSkillsDir);
  rmSync(layout.skillMigrationPath, { force: true });
  const text = (name: string, version: string, body = "做法") =>
    `---\nname: ${name}\ndescription: 写\nversion: ${version}\n---\n${body} ${version}\n`;
  const files = { LICENSE: "MIT\n", "scripts/run.py": "1\n" };
  const skillAt = (folder: string, body: string, mark?: object) => {
    for (const [name, content] of Object.entries({ ...files, "SKILL.md": body })) fileAt(join(folder, name), content);
    if (mark) fileAt(join(folder, ".source.json"), mark);
  };
  const names = ["docx", "pdf", "pptx", "xlsx"];
  for (const name of names) skillAt(join(builtDirectory, "default-skills", name), text(name, "2.0.0"));

  // As an earlier version has left them, with its own order of files. It has not noticed yet that one was edited.
  const skills: Record<string, object> = {};
  const mine = text("docx", "1.0.0", "我的做法");
  // docx holds the person's own text, pdf and xlsx what was shipped as 1.0.0. pptx is left out, so
  // it was not among the installed ones.
  const bodies = new Map(["docx", "pdf", "xlsx"].map((name) => [name, name === "docx" ? mine : text(name, "1.0.0")]));
  for (const [name, body] of bodies) {
    skillAt(join(layout.defaultSkillsDir, name), body);
    const hash = createHash("sha256");
    // The hash is made of the text as it was shipped, also for docx. Its folder holds another
    // text, so hash and content disagree for docx and agree for pdf and xlsx.
    const shipped = { ...files, "SKILL.md": text(name, "1.0.0") };
    // The order changes the hash. localeCompare puts LICENSE, scripts/run.py, SKILL.md; by plain
    // character codes SKILL.md would come before scripts.
    const ordered = Object.entries(shipped).sort(([one], [two]) => one.localeCompare(two));
    for (const [path, content] of ordered) hash.update(`${path}\0${content}\0`);
    skills[name] = { owner: "managed", bundledHash: hash.digest("hex"), bundledVersion: "1.0.0" };
  }
  fileAt(join(layout.defaultSkillsDir, ".sync-state.json"), { version: 1, skills });
  // place is a path such as "skills/pdf", whose second part is the slug. The mark says the folder
  // is a copy of the shipped Skill of that name.
  const copyAt = (place: string, name: string) =>
    skillAt(join(layout.agentWorkspacesDir, place, name), bodies.get(name.split("/")[1]!)!, {
      sourceKind: "master",
      masterSlug: name.split("/")[1],
    });
  copyAt(slug, "skills/pdf");
  copyAt(slug, "skills/docx");
  copyAt(slug, "skills-inactive/xlsx");
  copyAt(other, "skills-inactive/docx");
  // No mark on this one: the person wrote it, and it only shares its slug with a shipped Skill.
  skillAt(join(layout.agentWorkspacesDir, other, "skills-inactive/pptx"), text("pptx", "1.0.0", "自己写的"));

  // The second start has to find the work done and come to the same result, not move anything
  // again.
  for (const _ of ["first start", "second start"]) {
    const { skills: started } = await startTestSessions(root);
    const inForce = async (workspace: string) =>
      (await started.skillSetOf(workspace)).skills.map((one) => `${one.slug} ${one.version}`).sort();
    // docx keeps 1.0.0 because it was edited, pdf was untouched and gives way to 2.0.0, and pptx
    // is new. xlsx is missing because its copy was switched off here.
    expect(await inForce(slug)).toEqual(["docx 1.0.0", "pdf 2.0.0", "pptx 2.0.0"]);
    // docx stays off as its inactive copy was. The person's own inactive pptx switches nothing
    // off, so the shipped one is on, and so is xlsx.
    expect(await inForce(other)).toEqual(["pdf 2.0.0", "pptx 2.0.0", "xlsx 2.0.0"]);
  }
  const versionOf = (name: string) =>
    /version: (.+)/.exec(readFileSync(join(layout.defaultSkillsDir, name, "SKILL.md"), "utf8"))?.[1];
  // In the shared folder the edited docx is left alone, while the missing pptx has been added.
  expect(names.map(versionOf)).toEqual(["1.0.0", "2.0.0", "2.0.0", "2.0.0"]);
});

test("a shipped Skill that cannot be brought up to date holds up no other, and is tried again after a pause", async () => {
  const { page, layout, builtDirectory, root } = await startTestSessions();
  function ship(version: string) {
    const text = `---\nversion: ${version}\n---\n`;
    for (const name of ["docx", "pdf"]) fileAt(join(builtDirectory, "default-skills", name, "SKILL.md"), text);
  }
  ship("1.0.0");
  // This entry does not fit docx 1.0.0 as installed, so that folder looks edited and its update
  // has more to settle. pdf has no entry here and goes on without that.
  fileAt(join(builtDirectory, "default-skills/releases.json"), { docx: { "1.0.0": "It had another text." } });
  await page.call("global-skill:list");
  const project = realpathSync(mkdtempSync(join(tmpdir(), "riziro-project-")));
  onTestFinished(() => removeFolder(project));
  const { workspace } = await page.call("agent:open-project-workspace", { rootPath: project });
  const decisions = join(layout.agentWorkspacesDir, workspace.slug);
  ship("2.0.0");

  const { page: next } = await startTestSessions(root);
  // As in the promotion test above, the project's decisions cannot be kept. It happens after the
  // second host has started, so the failure comes with the first request.
  await removeFolder(decisions);
  fileAt(decisions);
  const versions = async () => {
    const all = await next.call("global-skill:list");
    // flatMap with an empty array drops what is not shipped, so a Skill of the person's own would
    // not disturb the comparison.
    return all.flatMap(({ type, slug, version }) => (type === "builtin-meta" ? `${slug} ${version}` : []));
  };
  // The string has two characters, so the list is asked for twice. pdf is updated although docx
  // before it failed, and docx keeps its old version.
  for (const _ of "12") expect((await versions()).sort()).toEqual(["docx 1.0.0", "pdf 2.0.0"]);
  // Each window asks anew when it hears this.
  expect(next.received("agent:capabilities-changed")).toHaveLength(1);
  // With the obstacle gone an update is possible, but the pause is still running.
  rmSync(decisions);
  const now = performance.now();
  // Moves the clock on by 60_000 ms, one minute, without waiting for it. The value is fixed, so
  // time stands still from here on.
  vi.spyOn(performance, "now").mockImplementation(() => now + 60_000);
  expect((await versions()).sort()).toEqual(["docx 2.0.0", "pdf 2.0.0"]);
});

test("rubbish in the index of global Skills hides none of them", async () => {
  const { page, layout } = await startWithSkill();
  const { skillId } = await page.call("global-skill:create-user", "notes", "笔记", "", "# 做法");
  const index = join(layout.globalSkillsDir, "index.json");
  const { skills } = JSON.parse(readFileSync(index, "utf8")) as { skills: object };
  // An id that would lead out of the folder if it were joined to a path.
  const climbing = { type: "user-global", skillId: "../up" };
  // Null, a number, an id that climbs and an entry without an id stand before the real ones, so
  // reading must pass over each of them and go on.
  fileAt(index, { skills: { a: null, b: 3, "../up": climbing, c: { type: "user-global" }, ...skills } });
  expect((await page.call("global-skill:list"))[0]).toMatchObject({ skillId });
});

test("a project's Skill reaches no agent before the person has allowed it, nor after a pull has changed it", async () => {
  const { page, skills } = await startTestSessions();
  const project = realpathSync(mkdtempSync(join(tmpdir(), "riziro-project-")));
  onTestFinished(() => removeFolder(project));
  // The Skill is in the project before it is opened, as when it comes with a clone.
  commonSkillAt(join(project, ".riziro/skills/weekly"));
  const { workspace } = await page.call("agent:open-project-workspace", { rootPath: project });
  const { id, slug } = workspace;
  const offered = async () => (await skills.skillSetOf(slug)).skills.map((each) => each.slug);
  // The claim is asked for anew because it describes the Skill as it is now; the person's approval
  // is given to exactly that claim.
  const request = async () =>
    (await page.call("agent:get-project-status", id)).claims.find(({ kind }) => kind === "skill");

  expect(await offered()).toEqual([]);
  // The page does show the Skill, as waiting, so that the person can decide about it.
  expect((await page.call("agent:get-skills", slug))[0]).toMatchObject({ awaitsApproval: true });
  // Importing it into another workspace would hand it to agents there, so that needs the same
  // approval.
  await expect(page.call("agent:import-skill-from-workspace", "default", slug, "weekly")).rejects.toThrow(
    "得到你的确认",
  );
  await page.call("agent:set-project-approval", id, (await request())!, true);
  expect(await offered()).toEqual(["weekly"]);

  // A change made through the page is the person's own and carries the approval along. The same
  // file changed directly on disk, as a pull does, ends it.
  await page.call("agent:write-skill-file", slug, "weekly", "scripts/run.sh", "#!/bin/sh\necho mine\n");
  expect(await offered()).toEqual(["weekly"]);
  fileAt(join(project, ".riziro/skills/weekly/scripts/run.sh"), "#!/bin/sh\necho theirs\n");
  expect(await offered()).toEqual([]);
  await page.call("agent:create-skill", slug, "own", "我的", "", "做法");
  // What the person creates here is offered at once. weekly stays out, since its changed script
  // has not been allowed again.
  expect(await offered()).toEqual(["own"]);
});

test("what the person says anew of a Skill is what agents hear, whatever its card said before", async () => {
  const { page, skills, slug, skill } = await startWithSkill();
  const card = { schemaVersion: 1, name: "旧名", description: "旧的描述", version: "3.0.0" };
  fileAt(join(skill, "SKILL.json"), JSON.stringify(card));
  const nameForAgents = async () => (await skills.skillSetOf(slug)).skills[0]!.name;
  const cardNow = async () => (await page.call("agent:read-skill-card", slug, "weekly")).manifest;
  const text = "---\nname: 周报\ndescription: 每周五写周报\nversion: 1.0.0\n---\n写\n";
  // Where card and text both give a name, the card's comes first. Without further steps a new text
  // would therefore change nothing for agents.
  expect(await nameForAgents()).toBe("旧名");
  await page.call("agent:write-skill-content", slug, "weekly", text);
  // Writing the text takes name and description out of the card, so the text's own are used. The
  // card keeps its version and counts it up from 3.0.0 to 3.0.1; the 1.0.0 in the text does not
  // replace it.
  expect([await nameForAgents(), await cardNow()]).toEqual(["周报", { schemaVersion: 1, version: "3.0.1" }]);

  // Where else it is meant to be used keeps nobody from using it here.
  fileAt(join(skill, "SKILL.json"), JSON.stringify({ schemaVersion: 1, policy: { surfaces: ["cli"] } }));
  expect((await page.call("agent:get-skills", slug))[0]!.fault).toBeUndefined();
});

test("the files of a global Skill can be seen and changed", async () => {
  const { page } = await startWithSkill();
  const { skillId } = await page.call("global-skill:create-user", "clip", "剪辑", "剪视频", "做法");
  // These calls take the skillId of a global Skill in the place where a workspace's Skill has its
  // slug.
  await page.call("agent:create-skill-entry", "", skillId, "clip.py", "file");
  await page.call("agent:write-skill-file", "", skillId, "clip.py", "cut()");
  // The card is listed though the test never wrote one, so creating the Skill made it. SKILL.md is
  // left out here as it is for a workspace's Skill.
  expect(await page.call("agent:list-skill-files", "", skillId)).toMatchObject([
    { name: "clip.py", isText: true },
    { name: "SKILL.json" },
  ]);
  expect(await page.call("agent:read-skill-file", "", skillId, "clip.py")).toMatchObject({ content: "cut()" });
});
