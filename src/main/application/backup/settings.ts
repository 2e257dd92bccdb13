/**
 * The settings of another computer take the place of those here, as far as they are a matter of taste. Nobody can tell who
 * has made a package, so none of them sends the person's words elsewhere, starts a program, deletes or spends.
 */
import { isDeepStrictEqual } from "node:util";
import type { SettingsStore } from "@riziro/storage/settings";
import { isRecord } from "@riziro/shared";
import type { AppSettings, AppSettingsUpdate } from "@riziro/shared/settings";
import type { SecretBox } from "@riziro/storage/secrets";
import type { MergeContext } from "./interface";

/** Of this computer, or for the person alone to decide. */
const STAYS = Symbol("stays");
/** Where words, money and voice go: what the person has chosen here counts. */
const ONLY_WHERE_NONE = Symbol("only where none is set");
/** Not taken over, but the person is told what it was. */
const ADDRESSES = { browserHomeUrl: "浏览器主页", browserSearchUrl: "浏览器搜索服务" };

const [looks, sounds, talk, agents, keys] = ["外观", "通知和提示音", "对话和输入", "Agent 的默认选项", "快捷键"];

/** By what people call the group of a setting that travels. */
const whatTravels: Record<keyof AppSettings, string | undefined | typeof STAYS | typeof ONLY_WHERE_NONE> = {
  themeMode: looks,
  themeStyle: looks,
  interfaceVariant: looks,
  appIconVariant: looks,
  chatContentWidth: looks,
  userMessagePosition: looks,
  showCreditsInSidebar: looks,

  notificationsEnabled: sounds,
  notificationSoundEnabled: sounds,
  notificationSounds: sounds,
  customNotificationSounds: sounds,

  previewModePreference: talk,
  manualReadConfirmEnabled: talk,
  sendWithCmdEnter: talk,
  richTextRenderingEnabled: talk,
  longTextPasteAsAttachmentEnabled: talk,
  inputCompactViewportHeight: talk,
  inputCompactMinHeight: talk,
  inputCompactMaxHeight: talk,
  sessionHoverPreviewEnabled: talk,
  stickyUserMessageEnabled: talk,
  smoothScrollEnabled: talk,
  smoothScrollForceEnabled: talk,
  terminalScreenReaderEnabled: talk,
  composerToolbarPreferences: talk,

  agentRuntime: agents,
  agentEffort: agents,
  handoffSuggestTurnCount: agents,
  turnSuggestionsEnabled: agents,
  goalIdleCheckinMinutes: agents,
  goalIdleCheckinMaxCount: agents,
  archiveAfterDays: agents,
  archiveKeepRecentPerWorkspace: agents,

  shortcutAccelerators: keys,
  quickTaskEnabled: keys,
  showMainWindowKeyEnabled: keys,

  agentChannelId: ONLY_WHERE_NONE,
  agentModelId: ONLY_WHERE_NONE,
  agentChannelIds: ONLY_WHERE_NONE,
  agentMaxTurns: ONLY_WHERE_NONE,
  agentMaxBudgetUsd: ONLY_WHERE_NONE,
  voiceDictation: ONLY_WHERE_NONE,

  browserHomeUrl: STAYS,
  browserSearchUrl: STAYS,
  pageTranslationUrl: STAYS,
  siteIconServiceUrl: STAYS,
  certificateBlacklistUrl: STAYS,
  agentShellPreference: STAYS,
  kelvoModeEnabled: STAYS,
  kelvoModePort: STAYS,
  autoLaunch: STAYS,
  developerModeEnabled: STAYS,
  browserRiskAcknowledged: STAYS,
  goalProposalPolicy: STAYS,
  feishuSessionMirror: STAYS,
  autoCleanupArchivedDays: STAYS,
  autoCleanupTempOnStart: STAYS,

  onboardingCompleted: STAYS,
  environmentCheckSkipped: STAYS,
  lastEnvironmentCheck: STAYS,
  tutorialBannerDismissed: STAYS,
  quitReminderDismissed: STAYS,
  quitWithRemindersDismissed: STAYS,
  coachTourVersion: STAYS,
  agentWorkspaceId: STAYS,
  botWorkspaceId: STAYS,
  scratchPadActive: STAYS,
  mainWindowState: STAYS,
  planningWindowState: STAYS,
  coreTabStates: STAYS,
  tabState: STAYS,
};

/** What lies in the archive for long may be deleted here, and a package must not bring that nearer. */
const ARCHIVING: readonly string[] = [
  "archiveAfterDays",
  "archiveKeepRecentPerWorkspace",
] satisfies (keyof AppSettings)[];

function changesFrom(packed: unknown, own: AppSettings) {
  if (!isRecord(packed)) throw new Error("不是应用设置");
  return Object.entries(whatTravels).flatMap(([name, group]) => {
    const [given, here] = [packed[name], Reflect.get(own, name) as unknown];
    if (group === STAYS || given === undefined || given === null || isDeepStrictEqual(here, given)) return [];
    if (own.autoCleanupArchivedDays && ARCHIVING.includes(name)) return [];
    const completed = name === "voiceDictation" ? withMissingToken(here, given) : undefined;
    if (completed) return [{ name, given: completed, group: undefined }];
    if (group === ONLY_WHERE_NONE && here !== undefined) return [];
    return [{ name, given, group: typeof group === "string" ? group : undefined }];
  });
}

/** The token of the same account, where the settings have come without it before. */
function withMissingToken(here: unknown, given: unknown): object | undefined {
  if (!isRecord(here) || !isRecord(given) || here["appId"] !== given["appId"]) return undefined;
  return !here["hasAccessToken"] && given["accessToken"] ? { ...here, accessToken: given["accessToken"] } : undefined;
}

/** What will be other than it is here now, for the person to read before they agree. */
export function replacedSettings(packed: unknown, own: AppSettings): string[] {
  const groups = changesFrom(packed, own).flatMap(({ group }) => group ?? []);
  return [...new Set(groups)];
}

export async function mergeSettings(
  packed: unknown,
  settings: Pick<SettingsStore, "get" | "update">,
  secrets: SecretBox,
  { keep, warn }: { keep(): Promise<void>; warn: MergeContext["warn"] },
): Promise<boolean> {
  const own = settings.get();
  const changes = changesFrom(packed, own);
  for (const [name, label] of Object.entries(ADDRESSES)) {
    const address = (packed as Record<string, unknown>)[name];
    if (typeof address !== "string" || !address || address === Reflect.get(own, name)) continue;
    warn(`为了安全，「${label}」没有导入，需要时请在设置里填写: ${address.slice(0, 200)}`);
  }
  if (changes.length === 0) return false;
  await keep();
  const update = changes.map(({ name, given }) => [
    name,
    name === "voiceDictation" ? withToken(given, secrets) : given,
  ]);
  settings.update(Object.fromEntries(update) as AppSettingsUpdate);
  return true;
}

/** The store takes a token in clear, and seals it itself. */
function withToken(value: unknown, secrets: SecretBox): unknown {
  if (!isRecord(value)) return value;
  const { accessToken, ...options } = value;
  const isSet = typeof accessToken === "string" && accessToken !== "";
  return isSet ? { ...options, accessToken: secrets.decryptToken(accessToken) } : options;
}
