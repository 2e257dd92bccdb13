/*
 * Checks what `rootPlaceOf` makes of paths, among them files inside folders, copies beside a file,
 * bot files and names in a workspace, and that unknown names give nothing.
 */
import { expect, test } from "vitest";
import { rootPlaceOf } from "./places";

test.each([
  ["global-memory/preferences.md", "own", "全局记忆"],
  ["planning.db-wal", "merged", "规划与日程"],
  ["settings.json.bak", "merged", "应用设置"],
  ["channels.json.damaged-2026-01-02T03-04-05-678Z", "merged", "模型渠道"],
  ["dingtalk-bindings-1f0c.json.bak", "merged", "IM 接入"],
  ["agent-sessions/a.jsonl", "merged", "Agent 会话"],
  ["application/log-indexes/a", "remade", "程序缓存"],
  ["application/browser/Default/IndexedDB", "machine", "窗口数据"],
  ["agent-workspaces/default/sessions/1/a.txt", "merged", "Agent 会话文件"],
  ["agent-workspaces/default/.riziro/memory/MEMORY.md", "own", "工作区记忆"],
  ["agent-workspaces/default/notes", "own", "工作区文件"],
  ["agent-workspaces", "merged", "工作区"],
])("%s is %s: %s", (path, kind, label) => {
  expect(rootPlaceOf(path)).toMatchObject({ kind, label });
});

// `settings.json-of-mine` begins with a known name, but the remaining `-of-mine` is no suffix of a
// copy.
test.each(["somebody-else", "settings.json-of-mine", "skins.zip"])("nobody knows %s", (path) => {
  expect(rootPlaceOf(path)).toBeUndefined();
});
