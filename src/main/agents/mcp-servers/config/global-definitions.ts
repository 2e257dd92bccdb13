/** The servers that the person has defined once, each with the workspaces that may use it. */
import { assertPlainFile, createJsonDocument, DocumentRefusal } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import { isMcpServerName, isReservedMcpName } from "@riziro/shared/mcp-servers";
import type { GlobalMcpDefinition } from "@riziro/shared/messages";
import { assertServerEntry, isServerEntry } from "./entry-rules";
import { completedServer } from "./foreign-servers";

const FIELDS = ["name", "entry", "workspaceIds"];

export function validateGlobalMcpDefinition(value: unknown): asserts value is GlobalMcpDefinition {
  if (!isRecord(value) || Object.keys(value).some((field) => !FIELDS.includes(field))) {
    throw new Error("全局 MCP 定义字段无效");
  }
  const { name, entry, workspaceIds } = value;
  if (!isMcpServerName(name) || isReservedMcpName(name)) throw new Error("全局 MCP 名称无效或已由系统保留");
  const ids: unknown[] = Array.isArray(workspaceIds) ? workspaceIds : [undefined];
  if (ids.some((id) => typeof id !== "string" || !id) || new Set(ids).size < ids.length) {
    throw new Error("工作区 ID 必须是无重复的非空字符串列表");
  }
  assertServerEntry(entry);
}

export function openGlobalDefinitions(path: string) {
  const file = createJsonDocument<unknown>({
    path,
    refusesDamaged: true,
    initial: () => [],
    parse: (stored) => stored,
  });

  function read(): GlobalMcpDefinition[] {
    try {
      assertPlainFile(path);
    } catch (cause) {
      throw new Error("全局 MCP 配置必须是普通文件", { cause });
    }
    let definitions: unknown;
    try {
      definitions = file.read().value;
    } catch (cause) {
      throw cause instanceof DocumentRefusal ? new Error("全局 MCP 配置不是有效 JSON", { cause }) : cause;
    }
    if (!Array.isArray(definitions)) throw new Error("全局 MCP 配置必须是定义列表");
    for (const definition of definitions) validateGlobalMcpDefinition(definition);
    const valid = definitions as GlobalMcpDefinition[];
    if (new Set(valid.map(({ name }) => name)).size < valid.length) throw new Error("全局 MCP 名称重复");
    return valid;
  }

  // A backup would keep a key that was replaced.
  const write = (definitions: GlobalMcpDefinition[]) => file.write(definitions, { dropsSecret: true });

  return {
    read,
    save(definition: GlobalMcpDefinition, mode: "create" | "update"): void {
      validateGlobalMcpDefinition(definition);
      if (mode !== "create" && mode !== "update") throw new Error("全局 MCP 保存模式无效");
      const definitions = read();
      const exists = definitions.some(({ name }) => name === definition.name);
      if (mode === "create" && exists) throw new Error("全局 MCP 名称已存在");
      if (mode === "update" && !exists) throw new Error("全局 MCP 不存在");
      write(
        exists
          ? definitions.map((one) => (one.name === definition.name ? definition : one))
          : [...definitions, definition],
      );
    },
    /**
     * Takes in what is not here yet of another computer's file, also keys alone, switched off: each starts a program or
     * gets data.
     */
    merge(packed: unknown, { warn }: { warn(text: string): void }): boolean {
      const definitions = read();
      const known = new Set(definitions.map(({ name }) => name));
      const foreign: unknown[] = Array.isArray(packed) ? packed : [];
      const newcomers = foreign.flatMap((given) => {
        if (!isRecord(given) || !isRecord(given.entry) || known.has(given.name as string)) return [];
        const definition: unknown = { ...given, entry: { ...given.entry, enabled: false } };
        try {
          validateGlobalMcpDefinition(definition);
        } catch (error) {
          warn(`没有导入 MCP 服务器「${String(given.name)}」: ${(error as Error).message}`);
          return [];
        }
        known.add(definition.name);
        return [definition];
      });
      const completed = definitions.map((own) => {
        const same = foreign.find((given) => isRecord(given) && given.name === own.name);
        const entry = isRecord(same) && isServerEntry(same.entry) ? completedServer(own.entry, same.entry) : own.entry;
        if (entry === own.entry) return own;
        if (own.entry.enabled) warn(`MCP 服务器「${own.name}」补上了密钥，已关闭，由你确认后再启用。`);
        return { ...own, entry: { ...entry, enabled: false } };
      });
      const isNew = newcomers.length > 0 || completed.some((one, index) => one !== definitions[index]);
      if (isNew) write([...completed, ...newcomers]);
      return isNew;
    },
    remove(name: string): void {
      const definitions = read();
      const others = definitions.filter((one) => one.name !== name);
      if (others.length === definitions.length) throw new Error("全局 MCP 不存在");
      write(others);
    },
  };
}
