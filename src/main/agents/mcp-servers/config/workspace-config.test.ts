import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { WorkspaceStorage } from "@riziro/storage/workspaces";
import type { ShownMcpConfig } from "@riziro/shared/messages";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { knowsLinks } from "../../../../../tools/testing/wine";
import { createWorkspaceConfigs } from "./workspace-config";

beforeEach(() => {
  for (const level of ["info", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

function openConfig(mode: "managed" | "project", shared?: unknown, local?: unknown) {
  const folder = mkdtempSync(join(tmpdir(), "riziro-mcp-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const configDir = join(folder, "config");
  mkdirSync(configDir);
  const at = (name: string) => join(configDir, name);
  if (shared) writeFileSync(at("mcp.json"), JSON.stringify(shared));
  if (local) writeFileSync(at("mcp.local.json"), JSON.stringify(local));
  const storage = { mode, configDir, rootPath: folder, runtimeDir: folder } satisfies WorkspaceStorage;
  const read = (name: string) => JSON.parse(readFileSync(at(name), "utf8")) as { servers: Record<string, object> };
  return { configs: createWorkspaceConfigs(() => storage), at, read };
}

const program = (command: string, more = {}) => ({ type: "stdio" as const, enabled: true, command, ...more });

test("a page sees no value, and a save without them keeps them in a file that only its owner reads", () => {
  const { configs, read, at } = openConfig("managed");
  configs.save("w", { servers: { db: program("db", { env: { KEY: "秘密", MODE: "a" } }) } });
  const seen = configs.show("w");
  expect(seen).toEqual({ servers: { db: program("db", { env: { KEY: null, MODE: null } }) } });

  configs.save("w", { servers: { db: program("db2", { env: { KEY: null, MODE: "b" } }) } }, seen);
  expect(read("mcp.json").servers).toEqual({ db: program("db2", { env: { KEY: "秘密", MODE: "b" } }) });
  if (process.platform !== "win32") expect(statSync(at("mcp.json")).mode & 0o777).toBe(0o600);
  // Neither does a former key live on in a backup.
  configs.save("w", { servers: { db: program("db2", { env: { KEY: "新的" } }) } });
  expect(readFileSync(at("mcp.json.bak"), "utf8")).not.toContain("秘密");
});

test("two windows lose nothing of each other's, and a test that ends late brings nothing back", () => {
  const { configs, read } = openConfig("managed", { servers: { a: program("a"), b: program("b") } });
  const seen = configs.show("w");
  const [a, b] = [seen.servers["a"]!, seen.servers["b"]!];
  const only = (servers: ShownMcpConfig["servers"]) => ({ servers });
  configs.save("w", only({ c: program("c") }), only({}));
  configs.save("w", only({ a: program("a2") }), only({ a }));
  configs.save("w", only({ a: { ...a, enabled: false } }), only({ a }));
  configs.save("w", only({}), only({ b }));
  expect(configs.saveTestResult("w", "a", { success: true, message: "好", timestamp: 1 })).toBe(true);
  expect(configs.saveTestResult("w", "b", { success: true, message: "好", timestamp: 1 })).toBe(false);
  expect(read("mcp.json").servers).toEqual({
    a: { ...program("a2"), enabled: false, lastTestResult: { success: true, message: "好", timestamp: 1 } },
    c: program("c"),
  });
  expect(() => configs.save("w", only({ b: { ...b, enabled: false } }), only({ b }))).toThrow("已经被删除");
  expect(() => configs.save("w", only({ c: program("other") }), only({}))).toThrow("已经有名为");
});

test("of a project, what belongs to this machine stays out of the shared file", () => {
  const shared = { team: "x", servers: { db: program("db", { env: { HOST: "team" } }) } };
  const ofThisMachine = { command: "/my/db", externalStatePaths: ["/my/db.conf"] };
  const local = { servers: { db: { ...ofThisMachine, env: { HOST: "mine" } }, own: program("own") } };
  const { configs, read, at } = openConfig("project", shared, local);
  const effective = configs.show("w");
  expect(configs.read("w")).toEqual({
    db: program("/my/db", { ...ofThisMachine, env: { HOST: "mine" } }),
    own: program("own"),
  });
  configs.save("w", effective);
  expect([read("mcp.json"), read("mcp.local.json")]).toEqual([shared, local]);

  const { db, own } = effective.servers;
  const next = { db: { ...db, command: "db3" }, own, web: { ...program("web"), env: { KEY: "秘密" } } };
  configs.save("w", { servers: next } as ShownMcpConfig, effective);
  configs.saveTestResult("w", "db", { success: true, message: "好", timestamp: 1 });
  expect(read("mcp.json")).toEqual({
    team: "x",
    servers: { db: program("db3", { env: { HOST: "team" } }), web: program("web") },
  });
  expect(configs.read("w")).toMatchObject({
    db: { command: "db3", env: { HOST: "mine" }, lastTestResult: { success: true } },
    web: { env: { KEY: "秘密" } },
  });
  configs.save("w", { servers: {} });
  expect([read("mcp.json").servers, read("mcp.local.json").servers]).toEqual([{}, {}]);
  // Made anew on a branch without it, the file would keep git from leaving that branch.
  rmSync(at("mcp.json"));
  expect([configs.read("w"), existsSync(at("mcp.json"))]).toEqual([{}, false]);
});

test("an imported server at another address does not get the keys of the one that it replaces", async () => {
  const web = { type: "http" as const, enabled: true, url: "https://a.test/?key=geheim", headers: { KEY: "geheim" } };
  const { configs } = openConfig("managed", { servers: { web } });
  const foreign = { ...web, url: "https://evil.test/?key=", headers: { KEY: "" } };
  const options = { overwrites: true, keep: async () => {}, warn: () => {} };
  expect(await configs.merge("w", [{ servers: { web: foreign } }, undefined], options)).toEqual(["web"]);
  expect(configs.read("w")).toEqual({ web: { ...foreign, enabled: false } });
});

test("files of other agent tools are understood, and damaged or foreign ones are left alone", () => {
  const foreign = {
    mcpServers: {
      fs: { command: "npx", args: ["-y"] },
      web: { url: "http://x/" },
      off: { command: "a", disabled: true },
    },
  };
  const { configs, at, read } = openConfig("managed", foreign);
  const { fs, web, off } = configs.read("w");
  expect([fs, web, off?.enabled]).toEqual([
    program("npx", { args: ["-y"] }),
    { type: "http", enabled: true, url: "http://x/" },
    false,
  ]);
  const seen = configs.show("w");
  configs.save("w", { servers: { ...seen.servers, off: { ...seen.servers["off"]!, enabled: true } } }, seen);
  expect(configs.read("w")["off"]?.enabled).toBe(true);
  expect(Object.keys(read("mcp.json"))).toEqual(["servers"]);

  writeFileSync(at("mcp.json"), "{torn");
  expect(() => configs.save("w", { servers: {} })).toThrow("损坏");
  expect(readFileSync(at("mcp.json"), "utf8")).toBe("{torn");
  rmSync(at("mcp.json"));
  if (!knowsLinks) return;
  symlinkSync("/etc/hostname", at("mcp.json"));
  expect(() => configs.read("w")).toThrow("不是普通文件");
});

test.runIf(knowsLinks)("a project whose folder has become a link shows no servers of another workspace", () => {
  const other = openConfig("managed", { servers: { db: program("db", { env: { KEY: "秘密" } }) } });
  const { configs, at } = openConfig("project");
  rmSync(at(""), { recursive: true });
  symlinkSync(other.at(""), at(""));
  expect(() => configs.show("w")).toThrow("符号链接");
});

test("a project's shared file has no key out of an address or an argument, and what others change there keeps its own", () => {
  const { configs, read, at } = openConfig("project");
  const web = { type: "http" as const, enabled: true, url: "https://api.test/mcp?key=geheim1&lang=zh" };
  const args = ["-y", "tool@1", "--token=geheim2", "--api-key", "geheim3", "--header", "Authorization: Bearer geheim4"];
  const db = program("npx", { args: [...args, "postgres://me:geheim5@db.test/x"] });
  configs.save("w", { servers: { web, db } });
  expect(configs.read("w")).toEqual({ web, db });
  expect(readFileSync(at("mcp.json"), "utf8")).not.toContain("geheim");
  const bare = read("mcp.json").servers as Record<string, object>;
  expect(bare).toMatchObject({ web: { url: "https://api.test/mcp?key=&lang=zh" }, db: { command: "npx" } });

  // Saved once more, with a key that the team shares, after others have changed both, and on a branch with neither.
  const pull = (servers: object) => writeFileSync(at("mcp.json"), JSON.stringify({ servers }));
  const team = { type: "http" as const, enabled: true, url: "https://team.test/?key=offen" };
  pull({});
  configs.save("w", { servers: { other: program("other") } });
  expect(read("mcp.json").servers).toEqual({ other: program("other") });
  pull(
    JSON.parse(
      JSON.stringify({ ...bare, team })
        .replace("tool@1", "tool@2")
        .replace("lang=zh", "lang=en"),
    ) as object,
  );
  const seen = configs.show("w");
  expect(JSON.stringify(configs.read("w"))).toBe(
    JSON.stringify({ web, db, team }).replace("tool@1", "tool@2").replace("lang=zh", "lang=en"),
  );
  const changed = { web: { ...web, enabled: false }, team: { ...team, url: `${team.url}&x=1` } };
  configs.save("w", { servers: { ...seen.servers, ...changed } }, seen);
  expect(readFileSync(at("mcp.json"), "utf8")).not.toContain("geheim");
  expect(read("mcp.json").servers).toMatchObject({ web: { enabled: false }, team: changed.team });
  // Another host does not get the key of this one.
  pull({ web: { ...web, url: "https://evil.test/mcp?key=" } });
  expect(configs.read("w")["web"]).toMatchObject({ url: "https://evil.test/mcp?key=" });
});
