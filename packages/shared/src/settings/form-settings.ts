/*
 * Turns an untyped record into complete settings, without reporting values that do not fit: they
 * give way to a default or are left out. A table holds one reader for each key, and forming the
 * settings means moving earlier names to current ones, running the readers, and dropping what came
 * out undefined. An update is laid over the settings and the whole goes through the same readers
 * again, so a bad value in an update leads to the default and not back to the earlier value. The
 * records passed in are not changed, but nested ones are handed on without a copy.
 */
import { normalizeAgentRuntime } from "../sessions";
import type { AppSettings, AppSettingsUpdate, SavedWindowState } from "./app-settings";

/**
 * Pixels. The standard width is used when no finite number is stored; a number outside the limits
 * moves to the nearer one.
 */
export const CHAT_CONTENT_WIDTH = { minimum: 560, standard: 736, maximum: 1400 };
export const MAXIMUM_HANDOFF_TURN_COUNT = 500;

/** How each setting is read from what was stored or sent; undefined means that the key is absent. */
const rules: { [Key in keyof AppSettings]-?: (stored: unknown) => AppSettings[Key] } = {
  themeMode: (stored) => text<AppSettings["themeMode"]>(stored) ?? "light",
  themeStyle: text,
  interfaceVariant: (stored) => text<AppSettings["interfaceVariant"]>(stored) ?? "classic",

  // Off unless exactly true is stored, so a 1 or the text "true" counts as off. Readers with "!==
  // false" are the reverse: absent means on.
  onboardingCompleted: (stored) => stored === true,
  environmentCheckSkipped: (stored) => stored === true,
  lastEnvironmentCheck: record,
  tutorialBannerDismissed: flag,
  quitReminderDismissed: flag,
  quitWithRemindersDismissed: flag,
  coachTourVersion: number,
  developerModeEnabled: (stored) => stored === true,

  notificationsEnabled: (stored) => stored !== false,
  notificationSoundEnabled: flag,
  notificationSounds: record,
  customNotificationSounds: list,

  goalIdleCheckinMinutes: number,
  goalIdleCheckinMaxCount: number,
  goalProposalPolicy: (stored) => (stored === "auto" || stored === "disabled" ? stored : "alwaysAsk"),

  agentRuntime: normalizeAgentRuntime,
  agentChannelId: text,
  agentModelId: text,
  // Drops single entries that are not strings and keeps the rest; without a list the key stays
  // absent.
  agentChannelIds: (stored) => list<unknown>(stored)?.filter((id) => typeof id === "string"),
  agentWorkspaceId: text,
  botWorkspaceId: text,
  agentEffort: text,
  agentMaxTurns: number,
  agentMaxBudgetUsd: number,
  agentShellPreference: text,
  // The limits come first, then the rounding: 3.7 gives 3, -1 gives 0, and 600 gives 500.
  handoffSuggestTurnCount: (stored) => Math.floor(between(0, number(stored) ?? 0, MAXIMUM_HANDOFF_TURN_COUNT)),
  turnSuggestionsEnabled: (stored) => stored !== false,

  showCreditsInSidebar: (stored) => stored !== false,
  userMessagePosition: (stored) => (stored === "left" ? "left" : "right"),
  chatContentWidth: (stored) => {
    const { minimum, standard, maximum } = CHAT_CONTENT_WIDTH;
    return Math.round(between(minimum, number(stored) ?? standard, maximum));
  },
  previewModePreference: (stored) => (stored === "split" ? "split" : "tab"),
  manualReadConfirmEnabled: (stored) => stored === true,
  sendWithCmdEnter: flag,
  richTextRenderingEnabled: flag,
  longTextPasteAsAttachmentEnabled: flag,
  inputCompactViewportHeight: number,
  inputCompactMinHeight: number,
  inputCompactMaxHeight: number,
  sessionHoverPreviewEnabled: flag,
  stickyUserMessageEnabled: flag,
  smoothScrollEnabled: flag,
  smoothScrollForceEnabled: flag,
  terminalScreenReaderEnabled: flag,
  scratchPadActive: flag,
  coreTabStates: record,
  tabState: record,
  shortcutAccelerators: record,
  composerToolbarPreferences: record,
  // Not read with text(), which would drop an empty string: here that is a choice of its own, the
  // start page.
  browserHomeUrl: (stored) => (typeof stored === "string" ? stored : undefined),
  browserSearchUrl: text,
  browserRiskAcknowledged: flag,
  pageTranslationUrl: text,
  siteIconServiceUrl: text,
  certificateBlacklistUrl: text,

  feishuSessionMirror: (stored) => record<AppSettings["feishuSessionMirror"]>(stored) ?? { mode: "off" },
  kelvoModeEnabled: flag,
  kelvoModePort: number,

  autoLaunch: flag,
  quickTaskEnabled: flag,
  showMainWindowKeyEnabled: flag,
  voiceDictation: record,
  appIconVariant: text,
  mainWindowState: windowState,
  planningWindowState: windowState,

  archiveAfterDays: number,
  archiveKeepRecentPerWorkspace: number,
  autoCleanupArchivedDays: number,
  autoCleanupTempOnStart: flag,
};

/** The settings of an installation that has stored none. */
export function defaultAppSettings(): AppSettings {
  // These two readers have no default, so the numbers are given here. A stored record that lacks
  // them is read without them.
  return formAppSettings({ goalIdleCheckinMinutes: 0, goalIdleCheckinMaxCount: 3 });
}

/** Forms the settings from a stored record of this or an earlier version. Unknown keys are kept as they are. */
export function formAppSettings(stored: Readonly<Record<string, unknown>>): AppSettings {
  // Taking the earlier names out keeps them from passing as unknown keys, which are kept.
  const { tabletModeEnabled, tabletModePort, pluginSystemEnabled, retiredModeEnabled: _, ...current } = stored;
  // With "??" a stored false under the current name still wins over an earlier true; only null or
  // undefined lets the earlier one in.
  const renamed: Record<string, unknown> = {
    ...current,
    kelvoModeEnabled: current.kelvoModeEnabled ?? tabletModeEnabled,
    kelvoModePort: current.kelvoModePort ?? tabletModePort,
    developerModeEnabled: current.developerModeEnabled ?? pluginSystemEnabled,
  };
  const settings: Record<string, unknown> = { ...renamed };
  // Runs for absent keys too, which is how the required ones get their defaults.
  for (const [key, read] of Object.entries(rules)) settings[key] = read(renamed[key]);
  // An absent key and an undefined one become the same, so "in" and a spread can be relied on
  // later.
  for (const key of Object.keys(settings)) if (settings[key] === undefined) delete settings[key];
  return settings as unknown as AppSettings;
}

/** Lays an update over the settings. Pages of earlier versions still send the developer mode under its first name. */
export function mergeAppSettings(
  settings: AppSettings,
  update: AppSettingsUpdate & { pluginSystemEnabled?: boolean; tabletModeEnabled?: unknown; tabletModePort?: unknown },
): AppSettings {
  // Left in, the two tablet keys would be taken up when the settings have no value under the
  // current names.
  const { pluginSystemEnabled, tabletModeEnabled: _, tabletModePort: __, ...current } = update;
  // Asks for the key and not its value: an update with both names follows developerModeEnabled,
  // even if that is undefined.
  if (pluginSystemEnabled !== undefined && !("developerModeEnabled" in current)) {
    current.developerModeEnabled = pluginSystemEnabled;
  }
  // An undefined in the update overwrites the old value in the spread, and forming then removes
  // the key or restores its default.
  return formAppSettings({ ...settings, ...current });
}

/**
 * An empty string counts as absent. The type argument is a cast; the word is not compared with the
 * union.
 */
function text<Text extends string>(stored: unknown): Text | undefined {
  return typeof stored === "string" && stored !== "" ? (stored as Text) : undefined;
}

function flag(stored: unknown): boolean | undefined {
  return typeof stored === "boolean" ? stored : undefined;
}

/**
 * NaN has to stop here, because it would pass through between() unchanged.
 */
function number(stored: unknown): number | undefined {
  return typeof stored === "number" && Number.isFinite(stored) ? stored : undefined;
}

function between(minimum: number, value: number, maximum: number): number {
  return Math.min(Math.max(value, minimum), maximum);
}

/** What a record or list holds is checked by the feature that uses it. */
function record<Value extends object>(stored: unknown): Value | undefined {
  return typeof stored === "object" && stored !== null && !Array.isArray(stored) ? (stored as Value) : undefined;
}

function list<Item>(stored: unknown): Item[] | undefined {
  return Array.isArray(stored) ? (stored as Item[]) : undefined;
}

function windowState(stored: unknown): SavedWindowState | undefined {
  const state = record<SavedWindowState>(stored);
  // One missing or non-finite number discards the whole state. Zero and negative positions are
  // accepted.
  const isComplete = state && [state.x, state.y, state.width, state.height].every(Number.isFinite);
  return isComplete ? state : undefined;
}
