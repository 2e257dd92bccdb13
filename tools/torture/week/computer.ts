/** The person's computer, with everything set up that they use all week. Its home has a disk of its own. */
import { copyFileSync, mkdirSync, readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { withMemoryProbe } from "../../../bench/memory";
import { channelsFile } from "../../../e2e/frame/chat";
import { endDisplay, startDisplay } from "../../../e2e/frame/display";
import { browserWithMicrophone } from "../../../e2e/frame/microphone";
import { createPicker } from "../../../e2e/frame/picker";
import { pluginSamples } from "../../../e2e/frame/plugins";
import { startRiziro, windowAfterCrash, windowAfterRestart, type Riziro } from "../../../e2e/frame/riziro";
import { until } from "../../../e2e/frame/until";
import { writeArtifacts } from "../../core/start";
import { scan } from "../../phone/scan";
import { provideKeychain } from "../../testing/keychain";
import { createSmallDisk } from "../small-disk";
import { DINGTALK_APP, FEISHU_APP, SPEECH_TOKEN, type Others } from "./others";

/**
 * The settings, the channels file and the sessions made in setUp must all name the same channel.
 */
const CHANNEL = "anthropic-compatible";
const PLUGIN = "com.example.workdays";

export type Computer = Awaited<ReturnType<typeof startComputer>>;

/** What the program tells in all its lives stands in the log afterwards. */
export async function startComputer(others: Others, log: string) {
  const disk = createSmallDisk(900);
  const at = (name: string) => path.join(disk.folder, name);
  for (const name of ["temporary", "bin", "core", "project"]) mkdirSync(at(name));
  await writeArtifacts(at("core"));
  const picker = createPicker();
  const display = await startDisplay();
  // Later entries win over earlier ones, so the paths below replace whatever the other
  // environments set. The display and the browser with a microphone are added only if startDisplay
  // returned a display.
  const environment = {
    ...others.environment,
    ...withMemoryProbe,
    ...(display && { DISPLAY: display, RIZIRO_BROWSER: browserWithMicrophone(at("bin")) }),
    SHELL: "/bin/bash",
    TMPDIR: at("temporary"),
    PATH: provideKeychain(at("bin"), picker.environment.PATH),
    RIZIRO_CORE_PROGRAM: at("core"),
  };
  // Both are replaced at each start, and riziro stays undefined if the first start fails.
  let riziro: Riziro | undefined;
  let page: Page;

  // The files are passed on only when given. Later starts give none and go on with what the
  // previous life left on the disk.
  async function start(files?: Record<string, string>): Promise<void> {
    riziro = await startRiziro({ home: disk.folder, environment, ...(files && { files }) });
    page = await riziro.mainWindow();
  }
  // The order matters: the program ends first, so its log is complete, and the log is copied
  // before the disk that holds it is removed. If no start succeeded there is no log to copy, but
  // the rest is still cleared away.
  async function end(): Promise<void> {
    await riziro?.end();
    if (riziro) copyFileSync(path.join(riziro.root, "application/logs/riziro.log"), log);
    endDisplay();
    picker.end();
    disk.remove();
  }
  // Keys are paths relative to the home. They are laid down for the first start only, so changes
  // made during the week are not overwritten.
  const firstFiles = {
    ...channelsFile(others.provider, [CHANNEL]),
    ...pluginFiles(),
    ".riziro/settings.json": JSON.stringify({
      agentRuntime: "pi",
      agentChannelIds: [CHANNEL],
      agentChannelId: CHANNEL,
      agentModelId: "riziro-small",
      turnSuggestionsEnabled: false,
      scratchPadActive: true,
      voiceDictation: { enabled: true, appId: "app", resourceId: "resource", accessToken: SPEECH_TOKEN },
      shortcutAccelerators: { "voice-dictation": "Ctrl+Alt+Space" },
    }),
  };
  async function begin() {
    await start(firstFiles);
    // Queued before setUp, which waits for its calls and answers no question itself.
    picker.answerNext("允许");
    const places = await setUp(page, at("project"));
    // setUp does not wait for the scan it starts, so the code is confirmed anew at each try until
    // the bot reports that it is connected.
    await until("WeChat is connected", () => {
      others.wechat.setCode("confirmed");
      return page.evaluate(async () => (await window.desktopAPI.listBots("wechat")).bots[0]?.status === "connected");
    });
    return places;
  }
  // If the setup fails, the caller never receives a computer that it could end. The program,
  // display, picker and disk are therefore ended here, and the error goes on.
  const places = await begin().catch(async (error: unknown) => {
    await end();
    throw error;
  });

  return {
    ...places,
    display,
    picker,
    disk,
    home: disk.folder,
    temporary: at("temporary"),
    // Hides the parameter for files, so nobody outside can lay the first files over a week's work.
    start: () => start(),
    // Getters, because a restart replaces the values behind them. Whoever keeps riziro or page in
    // a variable holds the old one after the next start.
    get riziro() {
      return riziro!;
    },
    get page() {
      return page;
    },
    /** The window's browser has ended, or only its own process. It comes back by itself. */
    async findWindowAgain(hasBrowser = false): Promise<void> {
      // The old page is of no use after such an end, so the variable behind the getter is set to
      // the new one.
      page = await (hasBrowser ? windowAfterCrash : windowAfterRestart)(riziro!);
    },
    end,
  };
}

/**
 * Maps each file of the sample to its place in the home. The folder must be flat, since reading a
 * subfolder as a file would throw.
 */
function pluginFiles(): Record<string, string> {
  const folder = path.join(pluginSamples, "workdays");
  const files = readdirSync(folder).map((name) => [
    `.riziro/plugins/${PLUGIN}/${name}`,
    readFileSync(path.join(folder, name), "utf8"),
  ]);
  return Object.fromEntries(files) as Record<string, string>;
}

/** Sessions of both runtimes, in the person's own workspace and in a project; bots, tasks, a plugin and a phone. */
async function setUp(page: Page, project: string) {
  // The function is sent to the window as text and runs there. It cannot see constants or imports
  // of this module, so all it needs comes through the second argument, and its result must be
  // serialisable.
  const places = await page.evaluate(
    async ({ rootPath, channelId, plugin, feishu, dingtalk }) => {
      const api = window.desktopAPI;
      const modelId = "riziro-small";
      const [own] = await api.listAgentWorkspaces();
      const { workspace } = await api.openProjectWorkspace({ rootPath });
      const sessions: string[] = [];
      // Two workspaces with two runtimes each give four sessions: 会话 0 and 1 in the person's own
      // workspace, 2 and 3 in the project, with "pi" before "claude" each time.
      for (const [workspaceId, runtime] of [own!.id, workspace.id].flatMap((id) => [
        [id, "pi"] as const,
        [id, "claude"] as const,
      ])) {
        // The runtime is a setting of the whole program, not an argument of the new session. The
        // sessions are therefore made one after another; in parallel they could get each other's
        // runtime. After the loop the setting remains "claude".
        await api.updateSettings({ agentRuntime: runtime });
        const { id } = await api.createAgentSession(`会话 ${sessions.length}`, channelId, workspaceId, modelId);
        await api.composer.agent.updatePermissionMode(id, "bypassPermissions");
        sessions.push(id);
      }
      await api.createAutomation({
        name: "定时",
        prompt: "记下",
        scheduleType: "interval",
        intervalMinutes: 1,
        active: true,
        workspaceId: own!.id,
        channelId,
        modelId,
      });
      await api.setPluginEnabled(plugin, true);
      await api.authorizePlugin(plugin);
      const bot = { name: "助手", enabled: true };
      await api.saveBot("feishu", {
        ...bot,
        account: feishu.appId,
        secret: feishu.appSecret,
        allowedUserIds: ["ou_1"],
      });
      await api.saveBot("dingtalk", {
        ...bot,
        account: dingtalk.clientId,
        secret: dingtalk.clientSecret,
        allowedUserIds: ["staff-1"],
      });
      // Not awaited, because the code is confirmed only after setUp has returned.
      void api.startBotScan("wechat");
      await api.setKelvoModeEnabled(true);
      // Promise.all keeps the order, so the ids match the three titles whichever is created first.
      const conversations = await Promise.all(["甲", "乙", "丙"].map((title) => api.createConversation(title)));
      return {
        sessions,
        conversations: conversations.map(({ id }) => id),
        code: (await api.getRemotePairingQr()).dataUrl,
      };
    },
    { rootPath: project, channelId: CHANNEL, plugin: PLUGIN, feishu: FEISHU_APP, dingtalk: DINGTALK_APP },
  );
  // The window returns the pairing code as an image. It is read out here, outside the window, and
  // takes the image's place in the result.
  return { ...places, code: scan(places.code) };
}
