/*
 * Builds a home folder that holds a year of stored data, then lets a running application add what
 * is easier made through its own window. Local services, a model provider and a core start first,
 * because their addresses go into the environment and the files. Conversations, sessions, planning
 * and project files are prepared before the application starts, and bots, plugins, a core target
 * and a paired phone are added while it runs. It is stopped before the home is handed over,
 * together with the environment for later starts and an end() that clears up.
 */
import path from "node:path";
import { startDingTalkService } from "../../tools/dingtalk-service";
import { startFeishuService } from "../../tools/feishu-service";
import { startModelProvider } from "../../tools/model-provider";
import { atHome, pair } from "../../tools/phone";
import { scan } from "../../tools/phone/scan";
import { addressesFile } from "../../tools/testing/addresses-file";
import { removeFolder } from "../../tools/testing/remove-folder";
import { startWeChatService } from "../../tools/wechat-service";
import { CHAT_KEY, channelsFile } from "./chat";
import { startCoreOfTest } from "./core";
import { createPicker } from "./picker";
import { installPluginCopies } from "./plugins";
import { startRiziro } from "./riziro";
import { homeWithOpenConversations } from "./stored-conversations";
import { storePlanning } from "./stored-planning";
import { storedCall, storedSessionFiles, type StoredLine } from "./stored-sessions";
import { until } from "./until";

/**
 * Ages are spread evenly over these 8760 hours: conversation 1000 of 2000 was last used 4380 hours
 * ago, number 0 just now.
 */
const HOURS = 365 * 24;
const subjects = [
  "周报",
  "合同里的付款条款",
  "给客户的回信",
  "数据库迁移",
  "旅行计划",
  "面试题",
  "季度预算",
  "读书笔记",
];
/**
 * Five names times four kinds make twenty folders, relative to the home.
 */
const projects = ["官网改版", "报表服务", "小程序", "数据清洗", "课程讲义"].flatMap((name) =>
  ["", "（旧版）", "（文档）", "（试验）"].map((kind) => `projects/${name}${kind}`),
);

/** A home in which somebody has worked every day for a year, and all that it is connected to. */
interface YearHome {
  readonly home: string;
  /** Every start needs it, or bots would look for their platforms in the world. */
  readonly environment: Record<string, string>;
  /**
   * Closes the services and removes the home, so whatever was started on it has to be stopped
   * before.
   */
  end(): Promise<void>;
}

export async function startYear(): Promise<YearHome> {
  const apps = {
    feishu: { account: "cli_app", secret: "feishu-secret-0123456789" },
    dingtalk: { account: "ding-app", secret: "ding-secret-0123456789" },
  };
  const [provider, feishu, dingtalk, wechat, core] = await Promise.all([
    startModelProvider({ key: CHAT_KEY }),
    startFeishuService({ appId: apps.feishu.account, appSecret: apps.feishu.secret }),
    startDingTalkService({ clientId: apps.dingtalk.account, clientSecret: apps.dingtalk.secret }),
    startWeChatService(),
    startCoreOfTest({}),
  ]);
  const picker = createPicker();
  // Later keys win over those of the core. The picker's folder comes first in PATH, so its
  // programs are found before others of the same name.
  const environment = {
    ...core.environment,
    PATH: `${picker.environment.PATH}${path.delimiter}${core.environment.PATH}`,
    RIZIRO_ADDRESSES: addressesFile({
      messengers: { feishu: feishu.url, dingtalk: dingtalk.url, wechat: wechat.url },
    }),
    RIZIRO_REMOTE_HOST: "127.0.0.1",
  };
  const home = homeWithOpenConversations(conversations(), {
    agentChannelIds: ["anthropic-compatible"],
    agentChannelId: "anthropic-compatible",
    agentModelId: "riziro-small",
    kelvoModeEnabled: true,
    // All of it stays in the lists.
    archiveAfterDays: 0,
  });
  storePlanning(home, { events: 5000, todos: 500, automations: automations() });
  const files = {
    ...channelsFile(provider, ["anthropic-compatible"]),
    ...storedSessionFiles(sessions(), home),
    ...projectFiles(),
  };
  const riziro = await startRiziro({ home, environment, files });
  const page = await riziro.mainWindow();
  await installPluginCopies(page, picker, 5);
  // This function runs in the window, where there is no node:path, so the folders are joined with
  // the home out here and handed in.
  await page.evaluate(
    async ({ feishu, dingtalk, target, folders }) => {
      for (const rootPath of folders) await window.desktopAPI.openProjectWorkspace({ rootPath });
      await window.desktopAPI.saveBot("feishu", { ...feishu, name: "飞书助手", enabled: true });
      await window.desktopAPI.saveBot("dingtalk", { ...dingtalk, name: "钉钉助手", enabled: true });
      // Not awaited, because the code is confirmed only after this evaluate has returned.
      void window.desktopAPI.startBotScan("wechat");
      await window.desktopAPI.addCoreTarget(target);
    },
    { ...apps, target: core.address, folders: projects.map((project) => path.join(home, project)) },
  );
  wechat.setCode("confirmed");
  // Nobody waited for the scan itself, so the list of bots is asked instead. While it is empty,
  // the missing status simply counts as not connected.
  await until("the bot in WeChat is connected", () =>
    page.evaluate(async () => (await window.desktopAPI.listBots("wechat")).bots[0]?.status === "connected"),
  );
  const code = scan(await page.evaluate(async () => (await window.desktopAPI.getRemotePairingQr()).dataUrl));
  await pair(code, atHome(code), "我的手机");
  await riziro.stop();
  return {
    home,
    environment,
    async end() {
      picker.end();
      await Promise.all([provider, feishu, dingtalk, wechat].map((peer) => peer.close()));
      await core.end();
      await removeFolder(home);
    },
  };
}

/** Some of them very long, the oldest mostly put away. */
const conversations = () =>
  Array.from({ length: 2000 }, (_, number) => {
    const title = `${subjects[number % subjects.length]} ${number}`;
    // Numbers 50, 150 and so on up to 1950 get 5000 messages, the others 2 to 16: number 5 gets 2
    // + 2 * 5 = 12. Pinned and archived overlap on purpose of the numbers alone: 1603 and 1803 are
    // both.
    return {
      title,
      messages: Array.from({ length: number % 100 === 50 ? 5000 : 2 + 2 * (number % 8) }, (_, index) =>
        `${title}，第 ${index} 条：先看数据，再看结论。`.repeat(index % 2 ? 12 : 2),
      ),
      hasTab: number < 12,
      meta: { pinned: number % 200 === 3, archived: number > 1500 },
      hoursAgo: (number / 2000) * HOURS,
    };
  });

function sessions() {
  const turn = (number: number): StoredLine[] => [
    `请把第 ${number} 份报表算对。`,
    ...storedCall("Read", { file_path: "/work/report.ts" }, "const total = sum(rows, price);\n".repeat(40)),
    ...storedCall("Bash", { command: "npm test" }, "✓ report.test.ts\n".repeat(30)),
    `第 ${number} 份报表算对了。`.repeat(12),
  ];
  // Even numbers belong to a project: 2 and 42 both come to projects[1]. Pinned ones are odd, so
  // they have none. Session 800 was last used 7008 hours ago and archived 800 hours ago, so
  // archiving comes after the last use.
  return Array.from({ length: 1000 }, (_, number) => ({
    title: `${subjects[(number * 3) % subjects.length]}（第 ${number} 次）`,
    messages: Array.from({ length: number % 100 === 50 ? 500 : 1 + (number % 6) }, (_, index) => turn(index)).flat(),
    hoursAgo: (number / 1000) * HOURS,
    ...(number % 2 === 0 && { project: projects[(number / 2) % projects.length]! }),
    ...(number % 200 === 3 && { pinned: true }),
    ...(number > 700 && { archived: true, archivedAt: Date.now() - number * 3_600_000 }),
  }));
}

/**
 * Every third one is switched off, beginning with number 0. The count says 300 runs, but the
 * history holds only the last 20, one a day, newest first.
 */
const automations = () =>
  Array.from({ length: 200 }, (_, number) => ({
    name: `${subjects[number % subjects.length]}的例行检查 ${number}`,
    active: number % 3 !== 0,
    runCount: 300,
    runHistory: Array.from({ length: 20 }, (_, run) => ({
      runAt: Date.now() - run * 24 * 3_600_000,
      sessionId: "",
      status: "success" as const,
      durationMs: 60_000,
    })),
  }));

/** Notes and texts, as they lie about in every folder. */
const projectFiles = () =>
  Object.fromEntries(
    projects.flatMap((project) =>
      Array.from({ length: 50 }, (_, file) => [`${project}/第 ${file} 节.md`, `第 ${file} 节\n`.repeat(50)]),
    ),
  );
