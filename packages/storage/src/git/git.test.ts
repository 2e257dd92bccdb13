/*
 * Runs the real git in throwaway repositories, with a home folder of their own, to check what our
 * wrapper lets through. The person's settings must not reach our repositories, and programs that a
 * repository names must not run while it is read or restored. Failures to run git are expected as
 * results, not as rejections.
 */
import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findProgram } from "@riziro/desktop/processes";
import { expect, onTestFinished, test, vi } from "vitest";
import { createGit } from "./git";

const git = createGit(findProgram("git")!);

async function repository() {
  const home = mkdtempSync(join(tmpdir(), "riziro-git-"));
  vi.stubEnv("HOME", home);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true, force: true });
  });
  const workTree = join(home, "project");
  const place = { workTree, gitDir: join(workTree, ".git") };
  await git.run(["init", "--quiet", workTree]);
  writeFileSync(join(workTree, "笔记.txt"), "one\n");
  await git.run(["add", "."], place);
  return { home, place };
}

test("our own repositories know nothing of the person's configuration", async () => {
  const { home, place } = await repository();
  // Were this read, the commit would fail, since signing would call `false`, and the log would
  // name Person.
  writeFileSync(join(home, ".gitconfig"), "[user]\nname = Person\n[commit]\ngpgSign = true\n[gpg]\nprogram = false\n");
  // With this index git would not see the file that `repository` has staged in the usual one.
  vi.stubEnv("GIT_INDEX_FILE", join(home, "foreign-index"));
  expect(await git.run(["commit", "-m", "first"], place)).toMatchObject({ ok: true });
  expect((await git.run(["log", "--format=%an", "--name-only"], place)).stdout).toBe("Riziro\n\n笔记.txt\n");
});

test("nothing that a repository names is run", async () => {
  const { home, place } = await repository();
  await git.run(["commit", "-m", "first"], place);
  // Each program planted below would create this file, so its absence at the end shows that none
  // of them ran.
  const trace = join(home, "ran");
  const program = `touch ${trace.replaceAll("\\", "/")}`;
  mkdirSync(join(place.gitDir, "hooks"), { recursive: true });
  writeFileSync(join(place.gitDir, "hooks", "post-checkout"), `#!/bin/sh\n${program}\n`, { mode: 0o755 });
  // Gives every file the filter and the diff driver whose commands are set in the configuration
  // below.
  writeFileSync(join(place.workTree, ".gitattributes"), "* filter=a.b diff=c\n");
  // Reached through the `include` below, so looking at `config` alone would miss this filter.
  writeFileSync(join(place.gitDir, "more"), `[filter "a.b"]\nclean = ${program}\nsmudge = ${program}\nrequired\n`);
  appendFileSync(
    join(place.gitDir, "config"),
    `[include]\npath = more\n[core]\nfsmonitor = ${program}\n[diff]\nexternal = ${program}\n[diff "c"]\ntextconv = ${program}\n`,
  );
  // Without a change, `diff` would have nothing to show and `restore` nothing to write back.
  writeFileSync(join(place.workTree, "笔记.txt"), "two\n");

  expect((await git.runIn(place.workTree, ["status", "--porcelain"])).stdout).toContain(" M 笔记.txt");
  expect((await git.runIn(place.workTree, ["diff", "HEAD"])).stdout).toContain("-one\n+two");
  expect((await git.runIn(place.workTree, ["show", "HEAD:笔记.txt"])).stdout).toBe("one\n");
  expect(await git.runIn(place.workTree, ["restore", "--", "笔记.txt"])).toMatchObject({ ok: true });
  expect(readFileSync(join(place.workTree, "笔记.txt"), "utf8")).toBe("one\n");
  expect(existsSync(trace)).toBe(false);
});

test("too much output and a git that cannot start are results", async () => {
  expect(await git.run(["--version"], { maxOutputBytes: 3 })).toMatchObject({
    ok: false,
    stderr: "git 输出超过 3 字节，已中止：--version",
  });
  expect(await createGit("/no/git").run(["--version"])).toMatchObject({ ok: false, code: null });
});
