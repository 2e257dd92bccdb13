/** What people do with their computer in a week, and what others send to it. */
import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import path from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { pressKeys } from "../../../e2e/frame/pressed-keys";
import type { Random } from "../../testing/random";
import type { Computer } from "./computer";
import type { Place } from "./ledger";
import type { Others, Phone } from "./others";

/**
 * Supplies a table of named actions from which the runner in index.ts draws at random. An action
 * reaches the program through window.desktopAPI in the page, through key presses, or from outside
 * through a messenger or the phone. When place is set, the runner passes perform a mark from the
 * ledger, which the action puts into its text so that findTexts can meet it again; otherwise the
 * mark is an empty string. Without isTaken the runner waits for perform, with "later" it goes on
 * and records the success when it comes, and with "perhaps" it records nothing.
 */
export interface Deed {
  /** Where its mark has to be found as soon as the program has taken it. */
  place?: Place;
  /** Later: it arrives when the computer can be reached. Perhaps: the chat from which it comes may hear a refusal. */
  isTaken?: "later" | "perhaps";
  /** Resolves when the program has taken it, and rejects with what it says against it. */
  perform(random: Random, mark: string): unknown;
  /** The deed was taken, and then its sender was told that nothing came of it. */
  isRefused?(mark: string): boolean;
}

/**
 * One messenger's shape serves for both, because startOthers gives them the same two functions.
 */
type Messenger = Others["messengers"]["feishu"];

const fromMessenger = ({ write }: Messenger): Deed => ({
  place: "agent",
  isTaken: "perhaps",
  // No chat is named, so write falls back to the shared one. A refusal there could not be matched
  // to a message, so the ledger accepts none or one copy and complains only of more.
  perform: (_, mark) => write(`看看${mark}`),
});
/** Nothing else is going on there: the message is given to an agent, or its chat hears why not. */
const fromNewChat = ({ write, answersIn }: Messenger): Deed => ({
  place: "agent",
  isTaken: "later",
  // The mark is also the chat's id, so each message opens a chat of its own and whatever is
  // answered there concerns this message alone.
  perform: (_, mark) => write(`看看${mark}`, mark),
  // Asked only when no copy was found for a message recorded as taken; a refusal then excuses the
  // gap. The two signs are alternatives and not a character class, because the second consists of
  // two code points.
  isRefused: (mark) => answersIn(mark).some((answer) => /❌|⚠️/u.test(answer)),
});

/**
 * These words are the commands that workFor in others.ts looks for, so both places have to change
 * together. The first stands twice and is therefore picked two times in five.
 */
const agentWork = ["记下", "记下", "留下", "数一数工作日", "分头写"];

export function createDeeds(
  computer: Computer,
  { messengers, writeInWeChat, site }: Others,
  phone: Phone,
): Readonly<Record<string, Deed>> {
  // These are kept from the start, while computer.page is read anew in each deed, so that a deed
  // uses the page the computer holds at that moment.
  const { sessions, conversations, picker, display } = computer;
  let isBackingUp = false;

  return {
    "给 Agent 发消息": {
      place: "agent",
      // The function given to evaluate runs in the page and sees only its argument, so everything
      // random is drawn here beforehand. The interruption is drawn even when the session turns out
      // to be idle, which keeps a person's later choices independent of how busy the agents are.
      perform: (random, mark) =>
        computer.page.evaluate(
          async ({ sessionId, userMessage, uuid, interrupt }) => {
            const api = window.desktopAPI;
            const isBusy = await api.getAgentSessionActivity(sessionId);
            // A busy session gets the message into its queue, and one time in three it is asked to
            // interrupt the current work; an idle one starts a turn at once.
            if (isBusy) await api.queueAgentMessage({ sessionId, userMessage, uuid, interrupt });
            else await api.sendAgentMessage({ sessionId, userMessage, uuid });
          },
          {
            sessionId: random.pick(sessions),
            userMessage: random.pick(agentWork) + mark,
            uuid: randomUUID(),
            interrupt: random.onceIn(3),
          },
        ),
    },
    给忙着的Agent留话: {
      place: "agent",
      // The message gets its id here. findTexts leaves out a waiting message whose id already
      // stands in a log, so one that is found in both places counts once.
      perform: (random, mark) =>
        computer.page.evaluate(
          ([sessionId, text, id]) => window.desktopAPI.addWaitingMessage(sessionId, { id, text, attachments: [] }),
          [random.pick(sessions), random.pick(agentWork) + mark, randomUUID()] as const,
        ),
    },
    停止一轮: {
      // Without a place there is no ledger entry: only a rejection or a long wait is noticed.
      perform: (random) => computer.page.evaluate((id) => window.desktopAPI.stopAgent(id), random.pick(sessions)),
    },
    聊天: {
      place: "chat",
      perform: (random, mark) =>
        computer.page.evaluate((request) => window.desktopAPI.sendMessage(request), {
          conversationId: random.pick(conversations),
          runId: randomUUID(),
          userMessage: `聊聊${mark}`,
          messageHistory: [] as [],
          channelId: "anthropic-compatible",
          modelId: "riziro-small",
        }),
    },
    记一件待办: {
      place: "todo",
      // The title is the bare mark, for example 「12」. Twenty seconds ahead means that it falls due
      // while the week is still going on.
      perform: (_, title) =>
        computer.page.evaluate((input) => window.desktopAPI.createTodo(input), { title, dueAt: Date.now() + 20_000 }),
    },
    加一个日程: {
      place: "event",
      perform: (_, title) =>
        computer.page.evaluate((input) => window.desktopAPI.createCalendarEvent(input), {
          title,
          startAt: Date.now() + 30_000,
        }),
    },
    定一个目标: {
      place: "goal",
      perform: (random, goal) =>
        computer.page.evaluate(
          async ([id, text]) => {
            const api = window.desktopAPI;
            // A session that already has a goal is cleared first. The old goal's mark must still
            // be found afterwards, which is why findTexts reads both the live goals and the
            // history.
            if (await api.getGoal(id)) await api.clearGoal(id);
            await api.startGoal(id, text);
          },
          [random.pick(sessions), goal] as const,
        ),
    },
    改设置: {
      perform: (random) =>
        computer.page.evaluate(
          (chatContentWidth) => window.desktopAPI.updateSettings({ chatContentWidth }),
          600 + random.below(700),
        ),
    },
    用终端: {
      perform: (random) =>
        computer.page.evaluate(async (sessionId) => {
          const api = window.desktopAPI;
          const size = { cols: 80, rows: 24 };
          // The id that comes back is used from here on, not the one that was proposed.
          const { terminalId } = await api.createTerminal({ terminalId: crypto.randomUUID(), sessionId, ...size });
          // Leaves plenty of output and a background process that would outlive the command, so
          // that quitting has something to clean up.
          await api.writeTerminal({ terminalId, data: "seq 3000; sleep 5001 &\r" });
          const open = await api.listTerminals();
          // Keeps terminals from piling up: with four open, the first listed is ended and three
          // remain.
          if (open.length > 3) await api.killTerminal(open[0]!.terminalId);
        }, random.pick(sessions)),
    },
    看网页: {
      async perform(random) {
        const { page } = computer;
        const sessionId = random.pick(sessions);
        await page.evaluate((id) => window.desktopAPI.openSessionInMainWindow(id, "会话"), sessionId);
        // The browser tab is created only once the session's own tab exists in the document; being
        // attached is enough, it need not be visible.
        await page.locator(`[data-tab-id="${sessionId}"]`).waitFor({ state: "attached" });
        await page.evaluate(
          async ([id, url]) => {
            const api = window.desktopAPI;
            const { tabs } = await api.createAgentBrowserTab({ sessionId: id, url });
            // With three tabs the first is closed, so a session keeps two at most after each
            // visit.
            if (tabs.length > 2) await api.closeAgentBrowserTab({ sessionId: id, tabId: tabs[0]!.tabId });
          },
          [sessionId, `${site}/${random.below(1000)}`] as const,
        );
      },
    },
    听写: {
      async perform() {
        // Without a display no keys can be pressed; the deed then counts as done.
        if (!display) return;
        await pressKeys(display, ["Ctrl", "Alt", "Space"]);
        await wait(1500);
        await pressKeys(display, ["Ctrl", "Alt", "Space"]);
      },
    },
    导出备份: {
      async perform() {
        // Nobody chooses files in two dialogs at once.
        if (isBackingUp) return;
        // Set before anything is awaited, so no second person can get past the check above.
        isBackingUp = true;
        const file = path.join(computer.home, "week.riziro-backup");
        // The same path is queued twice: the save dialog takes the first answer and the open
        // dialog the second.
        picker.answerNext(file, file);
        try {
          await computer.page.evaluate(async () => {
            const api = window.desktopAPI;
            const outputPath = await api.migrationSaveFileDialog("personal");
            await api.migrationExportV2({ mode: "personal", components: ["sessions"], outputPath: outputPath! });
            const { tempDir } = await api.migrationParseImportFile((await api.migrationOpenFileDialog())!);
            // The backup is only read and then given up, so nothing is imported and the sessions'
            // texts are not doubled.
            await api.migrationCancelImport(tempDir);
          });
        } finally {
          isBackingUp = false;
          // Runs after a failure too, when the file may not exist; force keeps that from hiding
          // the original error.
          rmSync(file, { force: true });
        }
      },
    },
    从飞书发消息: fromMessenger(messengers.feishu),
    从钉钉发消息: fromMessenger(messengers.dingtalk),
    从飞书的新聊天发消息: fromNewChat(messengers.feishu),
    从钉钉的新聊天发消息: fromNewChat(messengers.dingtalk),
    从微信发消息: {
      place: "agent",
      isTaken: "perhaps",
      perform: (_, mark) => writeInWeChat(`看看${mark}`),
    },
    从手机发消息: {
      place: "agent",
      isTaken: "later",
      // The phone tries again until it succeeds, which can outlast a fault, so the person does not
      // wait for it.
      perform: (random, mark) => phone.send(random.pick(sessions), `看看${mark}`),
    },
  };
}
