/*
 * Drives createLastWindow and askToQuit together on an in-memory desktop. Two windows are opened
 * and followed, the first is closed so that the second is the last, and the tests look at whether
 * that one closes, what was asked and what was dismissed.
 */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { expect, test } from "vitest";
import { askToQuit } from "./ask-to-stop";
import { createLastWindow } from "./last-window";

async function open() {
  const desktop = createMemoryDesktop();
  // ending reads this object when a close is requested, so a test may change it after open has
  // returned.
  const state = { isQuitting: false, titles: [] as string[], standby: [] as string[], reminders: [] as string[] };
  const dismissed: string[] = [];
  const lastWindow = createLastWindow({ desktop, isQuitting: () => state.isQuitting });
  const ending = () => ({
    work: state.titles,
    standby: state.standby,
    reminders: state.reminders,
    dismiss: (what: string) => void dismissed.push(what),
  });
  lastWindow.asks((window) => askToQuit(desktop, "last-window", ending(), window));
  const [first, second] = await Promise.all([1, 2].map(() => desktop.windows.open({ address: "app" })));
  for (const window of [first!, second!]) lastWindow.follow(window);
  return { desktop, state, dismissed, first: first!, second: second! };
}

test("only the last window asks, and only while there is work", async () => {
  const { desktop, state, first, second } = await open();
  state.titles = ["「周报」", "正在进行的导出"];
  await first.userCloses();
  expect(first.isClosed).toBe(true);

  // No answer is queued here, and the window stays open; the 0 queued below is the button that
  // interrupts and quits.
  await second.userCloses();
  expect(second.isClosed).toBe(false);
  expect(desktop.dialogs.asked("showMessage")).toMatchObject([{ title: "还有工作正在进行" }]);
  expect(desktop.dialogs.asked("showMessage")[0]!.text).toContain("中断「周报」、正在进行的导出。");

  desktop.dialogs.answerNext("showMessage", 0);
  await second.userCloses();
  expect(second.isClosed).toBe(true);
});

test.each([
  [["微信机器人「助理」"], "微信机器人「助理」、3 条提醒", "quitReminderDismissed"],
  [[], "3 条提醒", "quitWithRemindersDismissed"],
])(
  "what waits is named, until the person knows, and reminders silence nothing else: %j",
  async (standby, named, what) => {
    const { desktop, state, dismissed, first, second } = await open();
    Object.assign(state, { standby, reminders: ["3 条提醒"] });
    await first.userCloses();
    // Button 1 quits and silences: the answer differs from 2, so the window closes, and the
    // dismissed name depends on whether standby is empty.
    desktop.dialogs.answerNext("showMessage", 1);
    await second.userCloses();
    expect(desktop.dialogs.asked("showMessage")[0]!.text).toContain(`不再工作，直到再次打开 Riziro：${named}。`);
    expect([second.isClosed, dismissed]).toEqual([true, [what]]);
  },
);

// The rows close without a dialog in different ways: with nothing to name askToStop returns true,
// while isQuitting ends the check before the question is reached.
test.each([
  ["there is no work", { titles: [] }],
  ["the application ends anyway", { titles: ["周报"], isQuitting: true }],
])("nobody is asked when %s", async (_, given) => {
  const { desktop, state, first, second } = await open();
  Object.assign(state, given);
  await first.userCloses();
  await second.userCloses();
  expect([second.isClosed, desktop.dialogs.asked("showMessage")]).toEqual([true, []]);
});
