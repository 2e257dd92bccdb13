/*
 * Checks the tray menu, the global shortcuts and the quick task's window against an in-memory
 * desktop, without touching the real system. The tray test feeds grouped sessions into the menu
 * builder and compares the labels in order. The shortcut test keeps one instance and changes its
 * settings between runs, so its steps depend on each other and must stay in this order.
 */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import type { AgentWorkspace } from "@riziro/shared/messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import type { AppSettings } from "@riziro/shared/settings";
import { expect, test, vi } from "vitest";
import { createGlobalShortcuts } from "./global-shortcuts";
import { createQuickTask, placeInWorkArea } from "./quick-task";
import { buildTrayMenu, groupTraySessions, type TrayActions } from "./tray-menu";

const session = (id: string, updatedAt: number, more: Partial<AgentSessionRecord> = {}) =>
  ({ id, title: `会话 ${id}`, updatedAt, workspaceId: "w", ...more }) as AgentSessionRecord;
const workspaces = [{ id: "w", name: "默认" } as AgentWorkspace];

test("the tray lists running sessions first, archived ones only while they run, and drafts never", () => {
  const openAgentSession = vi.fn();
  // Ids 0 to 6 carry updatedAt 10 to 16, so newest first puts 6 to 2 in the visible list and
  // leaves 1 and 0 for the submenu. The idle archived session and the draft drop out altogether.
  const sessions = [
    session("old", 1, { archived: true }),
    session("draft", 9, { draft: true }),
    session("archived at work", 2, { archived: true }),
    ...Array.from({ length: 7 }, (_, place) => session(`${place}`, 10 + place)),
  ];
  const groups = groupTraySessions(sessions, workspaces, (id) => id === "archived at work");
  const menu = buildTrayMenu(groups, { openAgentSession } as unknown as TrayActions);
  const labels = menu.map((item) => (item === "separator" ? "-" : item.label));
  expect(labels).toEqual([
    "运行中",
    "会话 archived at work · 默认",
    "-",
    "最近",
    ...["6", "5", "4", "3", "2"].map((id) => `会话 ${id} · 默认`),
    "更多",
    "-",
    "新建对话",
    "新建 Agent 会话",
    "-",
    "打开 Riziro",
    "-",
    "退出 Riziro",
  ]);
  // Index 0 is the heading, which has nothing to run, so the first session stands at index 1.
  const first = menu[1]!;
  if (first !== "separator") first.run?.();
  expect(openAgentSession).toHaveBeenCalledWith("archived at work", "会话 archived at work");

  const empty = buildTrayMenu(
    groupTraySessions([], [], () => false),
    {} as TrayActions,
  );
  expect(empty[0]).toEqual({ label: "暂无最近会话" });
});

test("the system's keys follow the settings, and the answer says which of them work", async () => {
  vi.spyOn(console, "info").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { presence } = createMemoryDesktop();
  const run = { "quick-task": vi.fn(), "show-main-window": vi.fn(), "voice-dictation": vi.fn() };
  // Replaced below. The shortcuts get a function that reads this variable, so each run sees the
  // object of that moment.
  let settings = {} as AppSettings;
  const shortcuts = createGlobalShortcuts({ presence, settings: () => settings, platform: "linux", run });

  // Nobody has said yes: the keys stay with the programs that had them.
  expect(await shortcuts.registerAll()).toEqual({
    "quick-task": false,
    "show-main-window": false,
    "voice-dictation": false,
  });
  expect([presence.press("Alt+Space"), presence.press("Ctrl+Shift+P")]).toEqual([false, false]);

  settings = { showMainWindowKeyEnabled: true } as AppSettings;
  expect(await shortcuts.registerAll()).toMatchObject({ "quick-task": false, "show-main-window": true });

  // The null switches the key off although its setting is enabled. Ctrl+Shift+P was registered in
  // the run before, so its silence below also shows that the old registration was released.
  settings = {
    quickTaskEnabled: true,
    showMainWindowKeyEnabled: true,
    shortcutAccelerators: { "show-main-window": null },
  } as unknown as AppSettings;
  expect(await shortcuts.registerAll()).toMatchObject({ "quick-task": true, "show-main-window": false });
  expect([presence.press("Alt+Space"), presence.press("Ctrl+Shift+P")]).toEqual([true, false]);
  expect(run["quick-task"]).toHaveBeenCalledOnce();

  // Plays another program that holds the keys: the id is still enabled, yet its registration is
  // refused and the answer turns false.
  presence.taken.add("Alt+Space");
  expect(await shortcuts.registerAll()).toMatchObject({ "quick-task": false });
});

test("the quick task's window is there until the main window has the task", async () => {
  const desktop = createMemoryDesktop();
  const main = await desktop.windows.open({ address: "app:///" });
  // The first call finds no main window and later ones do, so the first submit fails and the same
  // submit then goes through.
  const showMainWindow = vi.fn(async () => main).mockResolvedValueOnce(undefined as never);
  await createQuickTask({ desktop, showMainWindow }).toggle();
  const popup = desktop.windows.all().find((window) => window !== main)!;
  const submit = () => popup.page.call("quick-task:submit", { mode: "agent", text: "订票", files: [] });
  await expect(submit()).rejects.toThrow("主窗口没有打开");
  await submit();
  expect(popup.isClosed).toBe(false);
});

test("the quick task stands in the middle, a quarter below the top of its display", () => {
  // x is 1920 + (1281 - 640) / 2 = 2240.5, rounded to 2241, and y is 30 + 1001 * 0.25 = 280.25,
  // rounded to 280. The origin away from zero shows that the display's own position counts.
  expect(placeInWorkArea({ x: 1920, y: 30, width: 1281, height: 1001 })).toMatchObject({ x: 2241, y: 280 });
});
