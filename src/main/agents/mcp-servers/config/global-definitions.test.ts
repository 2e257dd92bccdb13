import { mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { GlobalMcpDefinition } from "@riziro/shared/messages";
import { expect, onTestFinished, test } from "vitest";
import { knowsLinks } from "../../../../../tools/testing/wine";
import { openGlobalDefinitions, validateGlobalMcpDefinition } from "./global-definitions";

const stdio = { type: "stdio", enabled: true, command: "db" };
const http = { type: "http", enabled: true, url: "https://x/mcp" };

test.each<[fault: string | undefined, change: object]>([
  [undefined, {}],
  [undefined, { entry: { ...http, headers: { A: "b" } } }],
  ["全局 MCP 定义字段无效", { extra: 1 }],
  ["全局 MCP 名称无效或已由系统保留", { name: "a/b" }],
  ["全局 MCP 名称无效或已由系统保留", { name: "clipboard" }],
  ["工作区 ID 必须是无重复的非空字符串列表", { workspaceIds: ["a", "a"] }],
  ["工作区 ID 必须是无重复的非空字符串列表", { workspaceIds: "a" }],
  ["MCP 配置必须包含布尔启用状态", { entry: { ...stdio, enabled: "yes" } }],
  ["外部状态路径必须是绝对路径字符串列表", { entry: { ...stdio, externalStatePaths: ["a"] } }],
  ["stdio 配置包含不支持的字段", { entry: { ...stdio, url: "http://x" } }],
  ["stdio 启动命令不能为空", { entry: { ...stdio, command: " " } }],
  ["命令参数必须是字符串列表", { entry: { ...stdio, args: [1] } }],
  ["环境变量必须是有效的字符串键值对", { entry: { ...stdio, env: { A: 1 } } }],
  ["启动超时必须是大于零的有限数值", { entry: { ...stdio, timeout: 0 } }],
  ["仅支持 stdio、HTTP 和 SSE 传输", { entry: { ...stdio, type: "ws" } }],
  ["远程 MCP 配置包含不支持的字段", { entry: { ...http, command: "db" } }],
  ["服务地址必须是有效的 HTTP 或 HTTPS URL", { entry: { ...http, url: "file:///etc" } }],
  ["请求头必须是有效的字符串键值对", { entry: { ...http, headers: { A: null } } }],
])("%s", (fault, change) => {
  const validate = () => validateGlobalMcpDefinition({ name: "db", entry: stdio, workspaceIds: [], ...change });
  if (fault) expect(validate).toThrow(fault);
  else expect(validate).not.toThrow();
});

test("definitions are created, updated and removed by name, and a file that is not ours is refused", () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-mcp-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, "global.json");
  const file = openGlobalDefinitions(path);
  const db = { name: "db", entry: stdio, workspaceIds: ["w"] } as GlobalMcpDefinition;
  expect(file.read()).toEqual([]);
  expect(() => file.save(db, "update")).toThrow("全局 MCP 不存在");
  file.save(db, "create");
  const stored = readFileSync(path, "utf8");
  expect(() => file.save(db, "create")).toThrow("全局 MCP 名称已存在");
  expect(readFileSync(path, "utf8")).toBe(stored);
  file.save({ ...db, workspaceIds: [] }, "update");
  expect(file.read()).toEqual([{ ...db, workspaceIds: [] }]);
  file.remove("db");
  expect(file.read()).toEqual([]);

  for (const [text, fault] of [
    ["{", "全局 MCP 配置不是有效 JSON"],
    ["{}", "全局 MCP 配置必须是定义列表"],
    [JSON.stringify([db, db]), "全局 MCP 名称重复"],
  ] as const) {
    writeFileSync(path, text);
    expect(() => file.read()).toThrow(fault);
  }
  rmSync(path);
  if (!knowsLinks) return;
  symlinkSync(join(folder, "elsewhere"), path);
  expect(() => file.read()).toThrow("全局 MCP 配置必须是普通文件");
});
