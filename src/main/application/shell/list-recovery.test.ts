import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { createConversationStore } from "@riziro/storage/conversations";
import { layoutOf, resolveSessionStorePaths } from "@riziro/storage/root";
import { createSessionIndexStore, rebuildSessionIndex } from "@riziro/storage/sessions";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createListRecovery, type RecoverableList } from "./list-recovery";

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "riziro-lists-"));
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(root, { recursive: true, force: true });
});

function damagedConversations(): RecoverableList {
  const layout = layoutOf(root);
  const open = () => createConversationStore({ ...layout, deleteAttachment() {}, deleteConversationAttachments() {} });
  const { id } = open().createConversation("周报");
  open().appendBranchTail(id, { role: "user", content: "上周完成了哪些事？" });
  rmSync(`${layout.conversationsIndexPath}.bak`, { force: true });
  writeFileSync(layout.conversationsIndexPath, "{");
  const store = open();
  return {
    name: "对话",
    path: layout.conversationsIndexPath,
    read: () => store.listConversations().map(({ title }) => title),
    rebuild: store.rebuildConversationList,
    changed: vi.fn(),
  };
}

function damagedSessions(): RecoverableList {
  const { agentSessionsIndexPath, agentSessionsDir } = layoutOf(root);
  mkdirSync(agentSessionsDir);
  const message = { type: "user", uuid: "u1", message: { role: "user", content: "整理下载文件夹" } };
  writeFileSync(join(agentSessionsDir, "s1.jsonl"), `${JSON.stringify(message)}\n`);
  writeFileSync(agentSessionsIndexPath, "{");
  const store = createSessionIndexStore(agentSessionsIndexPath);
  return {
    name: "Agent 会话",
    path: agentSessionsIndexPath,
    read: () => store.list().map(({ title }) => title),
    rebuild: () => rebuildSessionIndex(resolveSessionStorePaths(root)),
    changed: vi.fn(),
  };
}

test.each([
  ["conversations", damagedConversations, "上周完成了哪些事？"],
  ["sessions", damagedSessions, "整理下载文件夹"],
])(
  "a damaged list of %s is rebuilt when the person wants it, and the damaged file is kept",
  async (_, damaged, title) => {
    const desktop = createMemoryDesktop();
    const recover = createListRecovery({ desktop });
    const list = damaged();

    await Promise.all([recover(list), recover(list)]);
    expect(desktop.dialogs.asked("showMessage")).toHaveLength(1);
    expect(list.read).toThrow("索引损坏");

    desktop.dialogs.answerNext("showMessage", 0);
    await recover(list);
    expect(list.read()).toEqual([title]);
    expect(list.changed).toHaveBeenCalledOnce();
    expect(readdirSync(root).filter((name) => name.includes(".damaged-"))).toHaveLength(1);

    await recover(list);
    expect(desktop.dialogs.asked("showMessage")).toHaveLength(2);
  },
);

test("without a way to ask the list is rebuilt at once", async () => {
  const desktop = createMemoryDesktop({ missing: [["file-dialogs", "缺少显示对话框的程序"]] });
  const list = damagedConversations();
  await createListRecovery({ desktop })(list);
  expect(list.read()).toEqual(["上周完成了哪些事？"]);
  expect(console.warn).toHaveBeenCalledWith(expect.stringContaining("直接重建对话列表"), expect.any(Error));
});

test("a list of a newer version is whole, and nobody is asked to rebuild it", async () => {
  const desktop = createMemoryDesktop();
  const list = damagedConversations();
  writeFileSync(layoutOf(root).conversationsIndexPath, `{"version":2,"conversations":[]}`);
  await createListRecovery({ desktop })(list);
  expect(desktop.dialogs.asked("showMessage")).toEqual([]);
  expect(list.read).toThrow("不支持的对话索引版本");
});
