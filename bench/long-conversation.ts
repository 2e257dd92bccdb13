/*
 * Times the opening of a conversation, and of an agent session, with 10,000 messages against one
 * with 100. Both measurements make their stored data from the same seven pairs of titles, start
 * the app on it and wait until something else is shown. Then they click through the pairs in a
 * named list, short before long, and collect the times of each side.
 */
import type { Page } from "playwright-core";
import { askAgent, startAgent } from "../e2e/frame/agent";
import { removeFolder } from "../tools/testing/remove-folder";
import { startRiziro } from "../e2e/frame/riziro";
import { homeWithOpenConversations } from "../e2e/frame/stored-conversations";
import { storedCall, storedSessionFiles, type StoredLine } from "../e2e/frame/stored-sessions";
import type { Measurement, Times } from "./measurement";
import { timeUntilShown } from "./shown-text";
import { workWith } from "./work-with";

/** Each is opened once: the second time host and page would know it already. */
const pairs = Array.from(
  { length: 7 },
  (_, run) =>
    [
      { title: `短对话 ${run}`, count: 100 },
      { title: `长对话 ${run}`, count: 10_000 },
    ] as const,
);

export const longConversationOpened: Measurement = {
  title: "打开有 1 万条消息的对话",
  bare: "只有 100 条消息的对话",
  aim: { atMostTimesBare: 1.5 },
  async run() {
    const home = homeWithOpenConversations([
      { title: "先打开的", messages: ["你好", "在的。"] },
      ...pairs.flat().map(conversationOf),
    ]);
    const riziro = await startRiziro({ home });
    try {
      const page = await riziro.mainWindow();
      // The conversation opened first must be on the screen before the clock runs, or the first
      // time would hold a part of the start.
      await page.getByText("在的。").waitFor();
      return await openInTurn(page, "对话");
    } finally {
      // The app goes before its folder, so that no running app loses its home.
      await riziro.stop();
      await removeFolder(home);
    }
  },
};

/** No runtime takes part in it. */
export const longSessionOpened: Measurement = {
  title: "打开有 1 万条消息的 Agent 会话",
  bare: "只有 100 条消息的会话",
  aim: { atMostTimesBare: 1.5 },
  async run() {
    const homeFiles = storedSessionFiles([
      { title: "先打开的", messages: workedTurns("先打开的", 10) },
      ...pairs.flat().map(({ title, count }) => ({ title, pinned: true, messages: workedTurns(title, count) })),
    ]);
    return workWith(await startAgent({ homeFiles }), async ({ page }) => {
      // After a first turn, so that no library is being loaded meanwhile.
      await askAgent(page, "你好");
      return openInTurn(page, "会话");
    });
  },
};

async function openInTurn(page: Page, list: string): Promise<Times> {
  const open = (name: string) => {
    // Names match in part unless exact is set: the list name 对话 would then also find a list whose
    // name merely contains it.
    const row = page.getByRole("list", { name: list, exact: true }).getByRole("button", { name, exact: true });
    // The title is also the text to wait for, which works because the stored messages repeat it.
    return timeUntilShown(page, [name], () => row.click());
  };
  const times: Times = { ours: [], bare: [] };
  for (const [short, long] of pairs) {
    times.bare.push(...(await open(short.title)));
    times.ours.push(...(await open(long.title)));
  }
  return times;
}

/** Turns of ten messages: a prompt, four calls with their results, and an answer that names its session. */
function workedTurns(title: string, count: number): StoredLine[] {
  // Numbers begin at 1 and names at 0, so the first line is "1", a tab and the code for total0.
  const source = Array.from({ length: 40 }, (_, line) => `${line + 1}\tconst total${line} = sum(rows, "price");`).join(
    "\n",
  );
  const file_path = "/work/report.ts";
  // The count should be a multiple of ten: 100 makes 10 turns and 10,000 makes 1,000, while a
  // fraction of a turn would be dropped.
  return Array.from({ length: count / 10 }, (_, turn) => [
    `请把第 ${turn} 份报表算对。`,
    ...storedCall("Grep", { pattern: "total", path: "/work" }, `${file_path}\n`.repeat(8)),
    ...storedCall("Read", { file_path }, source),
    ...storedCall("Edit", { file_path, old_string: 'sum(rows, "price")', new_string: 'sum(rows, "net")' }, "已修改"),
    ...storedCall("Bash", { command: "npm test" }, "✓ report.test.ts\n".repeat(30)),
    `${title}的第 ${turn} 份报表算对了。`.repeat(12),
  ]).flat();
}

/** Every message names its conversation. */
const conversationOf = ({ title, count }: { title: string; count: number }) => ({
  title,
  messages: Array.from({ length: count }, (_, index) => `${title}的第 ${index} 条消息。`.repeat(12)),
  hasTab: false,
});
