/** The servers of one workspace: `mcp.json` in its folder and, in a project, `mcp.local.json` beside it. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { assertPlainFile, createJsonDocument, resolveWithoutLinks, type JsonDocument } from "@riziro/storage/files";
import { assertWorkspaceThere, type WorkspaceStorage } from "@riziro/storage/workspaces";
import { isRecord } from "@riziro/shared";
import type { McpServerEntry, McpServerTestResult, ShownMcpConfig } from "@riziro/shared/messages";
import { assertServerEntry } from "./entry-rules";
import { newServers } from "./foreign-servers";
import { splitServers, withLocalOverlay } from "./local-overlay";
import { applyServerChanges, shownEntry } from "./page-changes";
import { entryFrom, serversOf, type StoredServers } from "./stored-entry";

type Document = Record<string, unknown>;
export type ServerMap = Readonly<Record<string, McpServerEntry>>;

const LARGEST_BYTES = 4 * 2 ** 20;
const ONLY_SHOWN = ["isBuiltin", "lastTestResult"];

/** Nobody has tried a project's servers on this machine but the person, and their results lie in the local file. */
const withoutResults = (servers: StoredServers): StoredServers =>
  Object.fromEntries(Object.entries(servers).map(([name, { lastTestResult: _, ...entry }]) => [name, entry]));

export function createWorkspaceConfigs(storageOf: (slug: string) => WorkspaceStorage) {
  const documents = new Map<string, JsonDocument<Document>>();

  function documentAt(path: string, { isVersioned }: { isVersioned: boolean }): JsonDocument<Document> {
    // A project could put a link to anything in its place.
    assertPlainFile(path, LARGEST_BYTES);
    const document =
      documents.get(path) ??
      createJsonDocument<Document>({
        path,
        refusesDamaged: true,
        isVersioned,
        initial: () => ({ servers: {} }),
        parse(stored) {
          if (!isRecord(stored)) throw new Error("no servers");
          return stored;
        },
      });
    documents.set(path, document);
    return document;
  }

  function open(slug: string) {
    const { configDir, rootPath, mode } = storageOf(slug);
    // A pull can put a link in the place of the folder, too, and lead to the keys of another workspace.
    const folder = mode === "project" && existsSync(rootPath) ? resolveWithoutLinks(rootPath, configDir) : configDir;
    const [path, localPath] = ["mcp.json", "mcp.local.json"].map((name) => join(folder, name)) as [string, string];
    const shared = documentAt(path, { isVersioned: mode === "project" });
    const local = mode === "project" ? documentAt(localPath, { isVersioned: false }) : undefined;
    const inShared = serversOf(shared.read().value);
    const [ofShared, ofLocal] = [local ? withoutResults(inShared) : inShared, serversOf(local?.read().value)];
    const write = (document: JsonDocument<Document>, servers: StoredServers) => {
      const { mcpServers: _, ...others } = document.read().value;
      // A backup would keep a key that was replaced.
      document.write({ ...others, servers }, { dropsSecret: true });
    };
    const paths = local ? [path, localPath] : [path];
    return { paths, shared, local, ofShared, ofLocal, effective: withLocalOverlay(ofShared, ofLocal), write };
  }

  /** Throws when a file is damaged or cannot be read. */
  function read(slug: string): ServerMap {
    const { effective, local } = open(slug);
    return Object.fromEntries(
      Object.entries(effective).flatMap(([name, { isBuiltin, ...stored }]) => {
        // A server that came with a project is nobody's but the project's.
        const entry = entryFrom(local ? stored : { ...stored, isBuiltin });
        return entry ? [[name, entry]] : [];
      }),
    );
  }

  const shown = (servers: ServerMap): ShownMcpConfig => ({
    servers: Object.fromEntries(Object.entries(servers).map(([name, entry]) => [name, shownEntry(entry)])),
  });

  function store(slug: string, next: StoredServers): void {
    const { shared, local, ofShared, ofLocal, write } = open(slug);
    if (!local) return write(shared, next);
    const files = splitServers(ofShared, ofLocal, next);
    // Secrets first: cut off between the two, they are not in the shared file.
    if (!isDeepStrictEqual(files.local, ofLocal)) write(local, files.local);
    if (!isDeepStrictEqual(files.shared, ofShared)) write(shared, files.shared);
  }

  return {
    read,
    show: (slug: string) => shown(read(slug)),

    /** Without `seen`, `config` is all that there shall be. */
    save(slug: string, config: ShownMcpConfig, seen?: ShownMcpConfig): void {
      assertWorkspaceThere(storageOf(slug));
      const current = open(slug).effective;
      const known = shown(read(slug)).servers;
      const next = applyServerChanges(current, seen?.servers ?? known, config.servers);
      for (const [name, entry] of Object.entries(next)) {
        if (isDeepStrictEqual(entry, current[name])) continue;
        if (!name.trim()) throw new Error("MCP 服务器名称不能为空");
        assertServerEntry(entryFrom(entry) ?? { enabled: true, type: entry.type }, ONLY_SHOWN);
      }
      try {
        store(slug, next);
        console.info(`[Agent 工作区] 已保存 MCP 配置: ${slug}`);
      } catch (error) {
        console.error("[Agent 工作区] 保存 MCP 配置失败:", error);
        throw new Error("保存 MCP 配置失败", { cause: error });
      }
    },

    /**
     * Takes in servers of another computer. Each starts a program or gets data, so it comes switched off. In a project it
     * waits for the person's approval instead: "off" would go to everybody who shares its file. What is here stays, unless
     * `overwrites` says otherwise. Answers the names of those that are new or other now.
     */
    async merge(
      slug: string,
      [packed, packedLocal]: [shared: unknown, local: unknown],
      { overwrites, keep, warn }: { overwrites: boolean; keep(path: string): Promise<void>; warn(text: string): void },
    ): Promise<string[]> {
      const { paths, effective, local } = open(slug);
      const foreign = withLocalOverlay(serversOf(packed), serversOf(packedLocal));
      const options = { overwrites, warn, isShared: local !== undefined };
      if (newServers(effective, foreign, options).some(([name]) => effective[name])) {
        for (const path of paths) await keep(path);
      }
      // Somebody may have changed them meanwhile.
      const current = open(slug).effective;
      const added = newServers(current, foreign, options);
      if (added.length > 0) store(slug, { ...current, ...Object.fromEntries(added) });
      return added.map(([name]) => name);
    },

    /** Only the result is stored, so that nothing that was changed during the test comes back with it. */
    saveTestResult(slug: string, serverName: string, result: McpServerTestResult): boolean {
      try {
        const { effective } = open(slug);
        const entry = effective[serverName];
        if (!entry) {
          console.info(`[Agent 工作区] 跳过 MCP 测试结果落盘：${slug}/${serverName} 不存在`);
          return false;
        }
        store(slug, { ...effective, [serverName]: { ...entry, lastTestResult: result } });
        return true;
      } catch (error) {
        console.warn("[Agent 工作区] 写入 MCP 测试结果失败:", error);
        return false;
      }
    },
  };
}
