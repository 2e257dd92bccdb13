/*
 * Damages files in a temporary data folder, or reports damage directly, and reads which dialogs
 * the notices open. A start stands for one launch of the application, and its told function lets
 * the gathering time pass, ends the notices and returns the texts. What was told is kept on the
 * disk, so a second start in the same folder knows what the first one said.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { createConversationStore } from "@riziro/storage/conversations";
import { tellDamage } from "@riziro/storage/files";
import { createPlanningStore } from "@riziro/storage/planning";
import { layoutOf } from "@riziro/storage/root";
import { createSettingsStore } from "@riziro/storage/settings";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { tellPersonOfDamage } from "./damage-notices";

let root: string;
// Only the two timer functions are faked, so promises and file access run as usual while the
// gathering time is skipped.
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "riziro-damage-"));
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  rmSync(root, { recursive: true, force: true });
});

function start() {
  const desktop = createMemoryDesktop();
  const end = tellPersonOfDamage({ dialogs: desktop.dialogs, layout: layoutOf(root) });
  return {
    /** What the person has read when all is quiet. */
    told(): string[] {
      // This is longer than the 1,500 ms of gathering, so a waiting dialog is shown before the end
      // clears its timer.
      vi.advanceTimersByTime(5_000);
      end();
      return desktop.dialogs.asked("showMessage").map(({ text }) => text);
    },
  };
}

test("a cache that is made anew is no loss", () => {
  const started = start();
  tellDamage({ path: join(layoutOf(root).applicationDir, "turn-suggestions/a.json"), loss: "无法读取" });
  expect(started.told()).toEqual([]);
});

test("the person hears of it also when the disk does not take a note of that", () => {
  const started = start();
  // A folder at the path of the temporary file is there to make the write fail; the dialog must
  // come even so.
  mkdirSync(`${layoutOf(root).toldDamagePath}.tmp`, { recursive: true });
  tellDamage({ path: layoutOf(root).settingsPath, loss: "无法读取" });
  expect(started.told()).toEqual([expect.stringContaining("「应用设置」无法读取")]);
});

test("who loses todos, settings or a message to damage reads once what is missing and where the file lies", async () => {
  const layout = layoutOf(root);
  const openPlanning = () => createPlanningStore({ databasePath: () => layout.planningDatabasePath });
  const openChats = () =>
    createConversationStore({ ...layout, deleteAttachment() {}, deleteConversationAttachments() {} });
  const planning = openPlanning();
  planning.createTodo({ title: "买牛奶" });
  planning.closePlanningDatabase();
  const { id } = openChats().createConversation("周报");
  openChats().appendBranchTail(id, { role: "user", content: "上周完成了哪些事？" });
  openChats().appendBranchTail(id, { role: "assistant", content: "三件事" });
  const log = join(layout.conversationsDir, `${id}.jsonl`);
  const [question, answer] = readFileSync(log, "utf8").trimEnd().split("\n") as [string, string];

  writeFileSync(layout.planningDatabasePath, "not a database".repeat(1_000));
  writeFileSync(layout.settingsPath, "{ damaged");
  // The NUL and the lost closing quote make the answer's line invalid JSON while the question's
  // line stays whole, hence the one message read back below.
  writeFileSync(log, `${question}\n${answer.replace('"三件事"', '"三件\u0000事')}\n`);
  const first = start();
  const mended = openPlanning();
  expect(mended.listTodos()).toEqual([]);
  mended.closePlanningDatabase();
  createSettingsStore({ path: layout.settingsPath, secrets: { decrypt: String, encrypt: String } as never }).get();
  expect(await openChats().getConversationBranchFull(id)).toHaveLength(1);

  // The damaged database has been put aside under a new name, and the text must lead there rather
  // than to the fresh one.
  const kept = readdirSync(root).find((name) => /^planning\.db\.damaged-/.test(name))!;
  const [text, ...others] = first.told();
  expect(others).toEqual([]);
  expect(text).toContain(`「规划与日程」已损坏，救回了其中 0 条记录，其余的没有了：\n${join(root, kept)}`);
  expect(text).toContain(`「应用设置」无法读取，里面的内容暂时没有了：\n${layout.settingsPath}`);
  expect(text).toContain(`「聊天对话」有消息无法读取，对话里看不到它们：\n${log}`);

  // The log still has the same inode and path, so its key is in the told list and the same damage
  // stays silent.
  const later = start();
  await openChats().getConversationBranchFull(id);
  expect(later.told()).toEqual([]);
});
