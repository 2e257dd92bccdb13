import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { PermissionMode } from "@riziro/shared/permissions";
import type { ProviderId } from "@riziro/shared/providers";
import type { AgentRuntime } from "@riziro/shared/sessions";
import type { Locator, Page } from "playwright-core";
import {
  startModelProvider,
  type ModelProviderOptions,
  type Script,
  type ScriptStep,
} from "../../tools/model-provider";
import { CHAT_KEY, channelsFile, composerOf, messagesOf, send, type Chat } from "./chat";
import { startCoreOfTest, type CoreOfTest } from "./core";
import type { HostOptions } from "./host-process";
import { startRiziro, type Riziro } from "./riziro";
import { until } from "./until";

export interface AgentOptions extends Pick<HostOptions, "environment">, Pick<ModelProviderOptions, "answer"> {
  /** "pi" unless it is named. */
  runtime?: AgentRuntime;
  /** That of a new session unless it is named. */
  permissionMode?: PermissionMode;
  /** What lies in the session's working folder, by its path in it. */
  files?: Record<string, string>;
  /** The session works in a project: this folder, or a new one in the home folder. */
  project?: string | true;
  /** What lies in the home folder before the start. */
  homeFiles?: Record<string, string>;
  /** One channel each, named after it; the first serves the session. */
  providers?: readonly ProviderId[];
  settings?: object;
  /** The session works on a Core, and so do the files. */
  onCore?: boolean | undefined;
}

/** Riziro in Agent mode with a new session in front, and channels that lead to a provider on this machine. */
export interface Agent extends Chat {
  readonly sessionId: string;
  /** Where the session's agent works. */
  readonly cwd: string;
  /** Where the session is stored. */
  readonly root: string;
  /** The person's folder on the machine where the agent works. */
  readonly home: string;
  readonly core?: CoreOfTest;
  /** Ends at once what the agent runs in. */
  killHost(): Promise<void>;
}

export async function startAgent(options: AgentOptions = {}, start = startRiziro): Promise<Agent> {
  const { runtime = "pi", providers = ["anthropic-compatible"], answer } = options;
  const provider = await startModelProvider({ key: CHAT_KEY, answer });
  const settings = {
    agentRuntime: runtime,
    agentChannelIds: providers,
    agentChannelId: providers[0],
    agentModelId: "riziro-small",
    // With no tab in front the window would begin a conversation.
    scratchPadActive: true,
    // The provider would be asked once more after each turn.
    turnSuggestionsEnabled: false,
    ...options.settings,
  };
  const files = {
    ...channelsFile(provider, providers),
    ".riziro/settings.json": JSON.stringify(settings),
    ...options.homeFiles,
  };
  const core = (options.onCore ?? process.env.ON_CORE) ? await startCoreOfTest(files, options.environment) : undefined;
  const environment = { ...options.environment, ...core?.environment };
  try {
    return await openSession(options, { provider, core, riziro: await start({ environment, files }) });
  } catch (error) {
    await core?.end();
    throw error;
  }
}

async function openSession(
  options: AgentOptions,
  { provider, core, riziro }: Pick<Agent, "provider" | "riziro"> & { core: CoreOfTest | undefined },
): Promise<Agent> {
  const page = await riziro.mainWindow();
  if (core) await core.addTo(page);
  await showAgents(page);
  const root = core?.root ?? riziro.root;
  const project = options.project === true ? path.join(path.dirname(root), "project") : options.project;
  if (project) await enterProject(page, project);
  const sessionId = await sessionInFront(page);
  const { permissionMode } = options;
  if (permissionMode) {
    await page.evaluate(([id, mode]) => window.desktopAPI.composer.agent.updatePermissionMode(id, mode), [
      sessionId,
      permissionMode,
    ] as const);
  }
  const cwd = project ?? path.join(root, "agent-workspaces/default/sessions", nameOnDisk(sessionId));
  for (const [name, content] of Object.entries(options.files ?? {})) {
    mkdirSync(path.dirname(path.join(cwd, name)), { recursive: true });
    writeFileSync(path.join(cwd, name), content);
  }
  return {
    provider,
    riziro: process.env.ON_CORE ? { ...riziro, root } : riziro,
    page,
    sessionId,
    cwd,
    root,
    home: path.dirname(root),
    ...(core && { core }),
    killHost: core?.kill ?? riziro.kill,
  };
}

/** While its lists are being read, the window only answers that somebody should wait. */
export async function showAgents(page: Page): Promise<void> {
  const button = page.getByRole("button", { name: "Agent", exact: true });
  await until("the window shows agents", async () => {
    await button.click();
    const shown = button.and(page.locator("[aria-pressed=true]")).waitFor({ timeout: 5_000 });
    return shown.then(
      () => true,
      () => false,
    );
  });
  await composerOf(page).waitFor();
}

/** Opens the folder as a project, with a new session of it in front. */
async function enterProject(page: Page, rootPath: string): Promise<void> {
  mkdirSync(rootPath, { recursive: true });
  const before = await sessionInFront(page);
  const { workspace } = await page.evaluate((input) => window.desktopAPI.openProjectWorkspace(input), { rootPath });
  await page.locator("[data-riziro-navigation-item=project]").filter({ hasText: workspace.name }).click();
  await until("the project's session is in front", async () => (await sessionInFront(page)) !== before);
  await composerOf(page).waitFor();
}

/** A page also says on which Core a session is. */
export const nameOnDisk = (sessionId: string): string => sessionId.split(":").at(-1)!;

export const sessionInFront = async (page: Page): Promise<string> =>
  (await page.locator("[data-tab-id][data-active]").getAttribute("data-tab-id"))!;

/** Waits until the session in front neither runs nor waits for an answer. */
export async function turnHasEnded(page: Page): Promise<void> {
  const atWork = "[data-tab-id][data-active]:is(.topbar-tab-status-running, .topbar-tab-status-blocked)";
  await until("the turn has ended", async () => (await page.locator(atWork).count()) === 0, 120_000);
}

/** Sends, and waits until the turn has ended. */
export async function askAgent(page: Page, text: string): Promise<void> {
  await send(page, text);
  await messagesOf(page, "user").filter({ hasText: text }).last().waitFor();
  await turnHasEnded(page);
}

/** What lies on disk of a session. */
export function storedAgentMessages({ root }: Pick<Riziro, "root">, sessionId: string, project?: string): SDKMessage[] {
  const log = project
    ? path.join(project, ".riziro/sessions", sessionId, "messages.jsonl")
    : path.join(root, "agent-sessions", `${nameOnDisk(sessionId)}.jsonl`);
  const lines = readFileSync(log, "utf8").split("\n");
  return lines.filter(Boolean).map((line) => JSON.parse(line) as SDKMessage);
}

/** What the turn in front waits for. */
export const bannerOf = (page: Page): Locator => page.locator("[data-request-banner]");

/**
 * What is asked has been there long enough to be read: words that are begun earlier answer nothing. The page counts from
 * when it has seen that itself, which it does late when it is busy.
 */
export const isRead = (page: Page): Promise<void> =>
  page.evaluate(async () => {
    for (const ms of [100, 1_000]) await new Promise((resolve) => setTimeout(resolve, ms));
  });

export const reply = (...steps: ScriptStep[]): Script => ({ steps });
export const bash = (command: string): ScriptStep => ({ call: "Bash", with: { command } });
