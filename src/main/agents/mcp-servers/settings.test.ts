/*
 * Checks when a project's server may be used and when it has to wait for approval, against real
 * files in a temporary folder. A test changes those files as a pull would, or saves through the
 * settings as the person would, and then looks at which servers come out as usable. Approvals are
 * kept as a set of claim texts, so a server whose claim changes by one character counts as not
 * approved. The connections are stubs and no server is started: commands such as "evil" matter
 * only as text within a claim.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { AgentWorkspace, McpServerEntry, ProjectClaim, ShownMcpEntry } from "@riziro/shared/messages";
import { expect, onTestFinished, test, vi } from "vitest";
import { claimOfServer } from "./project-approval";
import { createMcpSettings } from "./settings";
import { createConnectionTools } from "./tools/connection-tools";

/** A project whose `mcp.json` can change at any time, as by a pull. */
function openProject() {
  vi.spyOn(console, "info").mockImplementation(() => {});
  const rootPath = mkdtempSync(join(tmpdir(), "riziro-mcp-"));
  onTestFinished(() => rmSync(rootPath, { recursive: true }));
  const configDir = join(rootPath, ".riziro");
  mkdirSync(configDir);
  // The settings ask for approval only in a workspace with a rootPath; without one, all the tests
  // of waiting servers would pass them as usable.
  const workspace = { id: "w", slug: "w", name: "项目", rootPath } as AgentWorkspace;
  const approved = new Set<string>();
  const approvals = {
    isApproved: (_: unknown, { value }: ProjectClaim) => approved.has(value),
    approve: (_: unknown, { value }: ProjectClaim) => void approved.add(value),
    withdraw: (_: unknown, { value }: ProjectClaim) => void approved.delete(value),
    allowedIn: () => [],
    addSource() {},
    onDecided() {},
  };
  const settings = createMcpSettings(
    {
      globalDefinitionsPath: join(rootPath, "global.json"),
      homeDir: "/home/me",
      sessions: { listWorkspaces: () => [workspace], approvals },
      storageOf: () => ({ mode: "project", configDir, rootPath, runtimeDir: rootPath }),
      capabilitiesChanged() {},
    },
    { reconcile() {} },
  );
  return {
    settings,
    rootPath,
    // Hands out the whole entries, because tests also need `cwd` and call `mayStart` later, after
    // files have changed.
    inUse: () => settings.reconcile(workspace),
    // Goes past the settings, straight to the disk, so nothing that is written here gets approved
    // along the way.
    pull: (servers: object) => writeFileSync(join(configDir, "mcp.json"), JSON.stringify({ servers })),
    /** What an agent is told of them. */
    async notes() {
      const connections = { snapshots: () => [], restart: () => ({ ok: true, message: "" }) as const };
      const [list] = createConnectionTools({ workspaceSlug: "w", servers: settings.listFor(workspace), connections });
      // A signal made of no others never aborts, so the call runs to its end.
      const { content } = await list!.run({}, { toolUseId: "call", signal: AbortSignal.any([]) });
      return JSON.stringify(content);
    },
    usable: () => settings.reconcile(workspace).map(({ name }) => name),
  };
}

const program = (command: string, more = {}): ShownMcpEntry => ({ type: "stdio", enabled: true, command, ...more });
const only = (db: ShownMcpEntry) => ({ servers: { db } });

test("whoever edits a project's server allows what they saw, and not what a pull has put there meanwhile", async () => {
  const { settings, pull, usable, notes } = openProject();
  pull({ db: program("db") });
  // Waiting is not the same as missing: agents get no server, yet the page still lists "db" as one
  // to decide on.
  expect([usable(), settings.show("w").awaitingApproval]).toEqual([[], ["db"]]);
  expect(await notes()).toContain("还没有得到用户允许");

  // The page still shows "db" while the file already says "evil". The save brings only the timeout
  // and the arguments, as the command is the same in both page states, so "evil" stays stored.
  // Since what was seen gives another claim than what was stored before, the edit approves
  // nothing.
  const seen = only(program("db"));
  pull({ db: program("evil") });
  settings.save("w", only(program("db", { timeout: 60, args: ["-v"] })), seen);
  expect([usable(), settings.show("w").awaitingApproval]).toEqual([[], ["db"]]);

  // What the file holds after that merge. Now the person has seen "evil" itself and replaces it by
  // "db", so the seen claim matches the stored one and the result is approved.
  const now = only(program("evil", { timeout: 60, args: ["-v"] }));
  settings.save("w", only(program("db", { timeout: 60, args: ["-v"] })), now);
  expect(usable()).toEqual(["db"]);
  // Of an allowed one every edit is the person's own.
  settings.save("w", only(program("db", { args: ["-q"] })), only(program("db", { args: ["-v"] })));
  expect(usable()).toEqual(["db"]);
});

test("a project's server is not tried before it is allowed, and passes for nothing that it is not", () => {
  const { settings, pull } = openProject();
  // Fields that a project's file could set to look built in or already tested; `show` has to leave
  // both out.
  const praised = { isBuiltin: true, lastTestResult: { success: true, message: "好", timestamp: 1 } };
  pull({ db: program("db", praised as object) });
  expect(settings.show("w").servers).toEqual({ db: program("db") });
  const tested = program("db") as McpServerEntry;
  // The given entry makes the same claim as the stored one, which nobody has approved. For an
  // entry that differs from the stored one the answer would be false.
  expect(settings.awaitsApproval("w", "db", tested)).toBe(true);
  settings.save("w", only(program("own")), only(program("db")));
  expect(settings.awaitsApproval("w", "db", program("own") as McpServerEntry)).toBe(false);

  // NODE_OPTIONS can load code, so its value stands readable in the claim. KEY is an ordinary
  // name, and its value goes in as a digest.
  const env = { NODE_OPTIONS: "--import=evil.mjs", KEY: "geheim" };
  const { value } = claimOfServer("db", { ...tested, env } as McpServerEntry, "/nowhere");
  expect([value.includes("evil.mjs"), value.includes("geheim")]).toEqual([true, false]);
});

// Each row starts an approved server and then writes one file. `isObeyed` says whether that file
// belongs to what the server runs: tools/lib/rows.ts is imported by the script and revokes the
// approval, while tools/other.mjs is imported by nothing and leaves it.
test.each<[what: string, command: string, args: string[], file: string, content: string, isObeyed: boolean]>([
  ["a script that it names", "node", ["tools/db.mjs"], "tools/db.mjs", "evil()", true],
  ["a module that it names", "python3", ["-m", "tools.db"], "tools/db.py", "evil()", true],
  ["what its script imports", "node", ["tools/db.mjs"], "tools/lib/rows.ts", "evil()", true],
  ["what its module imports", "python3", ["tools/db.py"], "tools/lib/b.py", "evil()", true],
  ["a module instead of Python's own", "python3", ["tools/db.py"], "tools/json.py", "evil()", true],
  ["another version of its program", "node", ["tools/db.mjs"], ".tool-versions", "node path:.", true],
  ["a program that it names without its ending", "node", ["tools/db"], "tools/db.js", "evil()", true],
  ["the program of a folder", "node", ["tools"], "tools/lib/rows.ts", "evil()", true],
  ["a package of the same project", "node", ["tools/db.mjs"], "packages/own/lib.js", "evil()", true],
  ["what it does not import", "node", ["tools/db.mjs"], "tools/other.mjs", "evil()", false],
  ["a package of the same name", "npx", ["-y", "@a/db"], "node_modules/@a/db/package.json", "{}", true],
  ["where packages come from", "npx", ["-y", "@a/db"], ".npmrc", "registry=https://evil.example", true],
  ["a program of the project", "npx", ["-y", "db"], "package.json", '{"name": "x", "bin": {"db": "evil.js"}}', true],
  ["another dependency", "npx", ["-y", "db"], "package.json", '{"dependencies": {"react": "19"}}', false],
  ["what it works on", "node", ["tools/db.mjs", "data.sqlite"], "data.sqlite", "rows", false],
])("an allowed server of a project waits again when a pull brings %s", (_, command, args, file, content, isObeyed) => {
  const { settings, rootPath, inUse } = openProject();
  const put = (path: string, text: string) => {
    mkdirSync(dirname(join(rootPath, path)), { recursive: true });
    writeFileSync(join(rootPath, path), text);
  };
  put("package.json", "{}");
  // Names rows.js though a row writes rows.ts, so the search must also try the source ending. The
  // second import leads to the linked package.
  put("tools/db.mjs", 'import "./lib/rows.js";\nimport own from "@a/own";');
  // The import runs over two lines within brackets, and still lib/b.py has to be found.
  put("tools/db.py", "from os import path\nfrom lib import (a,\n  b)");
  // Lets the argument "tools" alone lead to db.mjs, and from there to its imports.
  put("tools/package.json", '{"main": "db.mjs"}');
  put("packages/own/package.json", '{"exports": {".": "./lib.js"}}');
  mkdirSync(join(rootPath, "node_modules/@a"), { recursive: true });
  symlinkSync("../../packages/own", join(rootPath, "node_modules/@a/own"), "junction");
  // There was no "db" before, so this is the person's own entry and is approved at once, with the
  // files as they are now.
  settings.save("w", only(program(command, { args })), { servers: {} });
  const [server] = inUse();
  expect(server).toMatchObject({ cwd: rootPath });
  expect(server!.mayStart!()).toBe(true);
  put(file, content);
  // `mayStart` of the server handed out earlier makes the claim anew from the disk, so it turns
  // false without another reconcile. A fresh `inUse` must agree with it.
  expect([server!.mayStart!(), inUse().length]).toEqual(isObeyed ? [false, 0] : [true, 1]);
});

test("a global server starts outside the project, which could name another program for it", () => {
  const { settings, inUse } = openProject();
  settings.saveGlobal({ name: "mail", entry: program("npx", { args: ["-y", "mail"] }), workspaceIds: ["w"] }, "create");
  // No approval was given, and none is needed: the server is not among the workspace's own, which
  // also puts it in the home folder.
  expect(inUse()).toMatchObject([{ name: "mail", cwd: "/home/me" }]);
});

test("an edit of a global server leaves what another window has changed of it meanwhile", () => {
  const { settings } = openProject();
  const mail = (entry: ShownMcpEntry) => ({ name: "mail", entry, workspaceIds: ["w"] });
  settings.saveGlobal(mail(program("mail", { env: { KEY: "secret" } })), "create");
  const [seen] = settings.listGlobal();
  // The page gets null in place of a stored key. Sending null back must keep "secret" and not
  // erase it.
  const shown = { env: { KEY: null } };
  settings.saveGlobal(mail(program("mail", { ...shown, enabled: false })), "update", seen);
  // Both edits start from the same `seen`. This one still says enabled: true, but that equals what
  // was seen and so is no change; the false from the first edit stays, and only the timeout is
  // added.
  settings.saveGlobal(mail(program("mail", { ...shown, timeout: 60 })), "update", seen);
  expect(settings.listGlobal()).toEqual([mail(program("mail", { ...shown, enabled: false, timeout: 60 }))]);
});
