/*
 * Passes small configurations through `harmlessSettings`, then has git itself list what is left,
 * so each row states the exact settings that git still sees. It needs `git` on the path, and no
 * repository, as the text goes in by standard input.
 */
import { execFileSync } from "node:child_process";
import { expect, test } from "vitest";
import { harmlessSettings } from "./repositories";

/** As git itself reads it. */
const readByGit = (text: string) =>
  execFileSync("git", ["config", "--file", "-", "--list"], { input: text, encoding: "utf8" })
    .split("\n")
    .filter(Boolean);

// In the row with the backslash, `[core]` merely continues the value of `name`: `user` stays the
// section, so `email` is kept.
test.each([
  [
    '[core]\n\tbare = false\n[remote "a"]\n\turl = https://a.test/b.git\n',
    ["core.bare=false", "remote.a.url=https://a.test/b.git"],
  ],
  ["[core]\n\tfsmonitor = evil\n\tsshCommand = evil\n\thooksPath = x\n\tbare = false\n", ["core.bare=false"]],
  ["[core] fsmonitor = evil\n\tpager = evil\n", []],
  ["[CORE]\n\tFsMonitor = evil\n\tBare\n", ["core.bare"]],
  ["[user]\n\tname = a \\\n[core]\n\tfsmonitor = evil\n\temail = b\n", ["user.email=b"]],
  ['[filter "lfs"]\n\tclean = evil\n[alias]\n\tst = !evil\n[include]\n\tpath = /tmp/x\n', []],
  ['[remote "a] [core"]\n\turl = x\n\tuploadpack = evil\n[core.x]\n\tfsmonitor = evil\n', ["remote.a] [core.url=x"]],
  ["[user]\r\n\tname = 王\r\n\tx = y\r\n", ["user.name=王"]],
])("of %j only what runs nothing stays", (text, kept) => expect(readByGit(harmlessSettings(text))).toEqual(kept));
