import type { EnvironmentCheckResult } from "../messages/types/environment";
import type { AgentRuntime } from "../sessions";

/**
 * The one document of user preferences, as everybody reads it. It never holds a secret, only whether one is set.
 * Keys that are not named here are kept as they are.
 */
export interface AppSettings {
  themeMode: ThemeMode;
  /** With the theme mode "special" the id of the skin in use; "default" means none. */
  themeStyle?: string;
  interfaceVariant: "classic" | "modern";

  onboardingCompleted: boolean;
  environmentCheckSkipped: boolean;
  lastEnvironmentCheck?: EnvironmentCheckResult;
  tutorialBannerDismissed?: boolean;
  /** The person knows what does not work while Riziro is closed. */
  quitReminderDismissed?: boolean;
  /** They know it of reminders, and have not been asked about anything else. */
  quitWithRemindersDismissed?: boolean;
  /** The newest tour of the window that the person has finished. */
  coachTourVersion?: number;
  developerModeEnabled: boolean;

  notificationsEnabled: boolean;
  /** Absent means that sounds play. */
  notificationSoundEnabled?: boolean;
  /** A sound id, or "none" for silence. */
  notificationSounds?: Partial<Record<NotificationSoundEvent, string>>;
  customNotificationSounds?: CustomNotificationSound[];

  goalIdleCheckinMinutes?: number;
  goalIdleCheckinMaxCount?: number;
  goalProposalPolicy: GoalProposalPolicy;

  agentRuntime: AgentRuntime;
  agentChannelId?: string;
  agentModelId?: string;
  agentChannelIds?: string[];
  /** The one that the main window showed last. */
  agentWorkspaceId?: string;
  /** Where chats with bots begin whose bot names none. Without it they begin where the person works. */
  botWorkspaceId?: string;
  agentEffort?: string;
  /** For each turn of an agent: replies of the model, and dollars. 0 is no limit. */
  agentMaxTurns?: number;
  agentMaxBudgetUsd?: number;
  agentShellPreference?: "auto" | "git-bash" | "wsl";
  /** Turns after which a handoff to a new session is suggested; 0 is never. */
  handoffSuggestTurnCount: number;
  turnSuggestionsEnabled: boolean;

  showCreditsInSidebar: boolean;
  userMessagePosition: "left" | "right";
  /** Pixels. */
  chatContentWidth: number;
  previewModePreference: "tab" | "split";
  manualReadConfirmEnabled: boolean;
  sendWithCmdEnter?: boolean;
  /** The composer shows Markdown as formatting, and keeps that of pasted pages. */
  richTextRenderingEnabled?: boolean;
  longTextPasteAsAttachmentEnabled?: boolean;
  /** Pixels. In a window no higher than the first, the field for writing keeps between the other two. */
  inputCompactViewportHeight?: number;
  inputCompactMinHeight?: number;
  inputCompactMaxHeight?: number;
  sessionHoverPreviewEnabled?: boolean;
  /** The question stays in sight above its answer, unless this is false. */
  stickyUserMessageEnabled?: boolean;
  /** A plain mouse wheel scrolls smoothly; forced, the smooth ones are taken over too. */
  smoothScrollEnabled?: boolean;
  smoothScrollForceEnabled?: boolean;
  /** Terminals write what they draw for screen readers too, which costs time where there is much of it. */
  terminalScreenReaderEnabled?: boolean;
  scratchPadActive?: boolean;
  /** The tabs of the main window, by the Core whose sessions they show. */
  coreTabStates?: Record<string, SavedTabState>;
  /** Written by earlier versions, which knew no other Core than this desktop. */
  tabState?: SavedTabState;
  /** Keys that the user chose, by shortcut; null is a shortcut without a key. */
  shortcutAccelerators?: Record<string, string | null>;
  composerToolbarPreferences?: Partial<Record<"chat" | "agent", Record<string, ComposerToolPreference>>>;
  /** What a new page of the browser opens; absent or empty for the start page. */
  browserHomeUrl?: string;
  /** Answers searches under "?q=". */
  browserSearchUrl?: string;
  /** The person knows that agents act on web pages with the logins that are there. */
  browserRiskAcknowledged?: boolean;
  /** Translates pages; absent for the public service. */
  pageTranslationUrl?: string;
  /** Knows the icons of sites that do not give their own; absent for none. */
  siteIconServiceUrl?: string;
  /** Lists keys of web sites that are not to be trusted; absent for none. */
  certificateBlacklistUrl?: string;

  feishuSessionMirror: FeishuSessionMirrorSettings;
  kelvoModeEnabled?: boolean;
  /** 0 lets the service choose. */
  kelvoModePort?: number;

  autoLaunch?: boolean;
  quickTaskEnabled?: boolean;
  /** The key that shows the main window works in every program. */
  showMainWindowKeyEnabled?: boolean;
  voiceDictation?: VoiceDictationSettings;
  appIconVariant?: string;
  mainWindowState?: SavedWindowState;
  planningWindowState?: SavedWindowState;

  archiveAfterDays?: number;
  archiveKeepRecentPerWorkspace?: number;
  autoCleanupArchivedDays?: number;
  autoCleanupTempOnStart?: boolean;
}

/**
 * Any subset of the settings. A nested record replaces the stored one whole, but its secret stays unless the update
 * brings a new one; a key given as undefined is removed.
 */
export type AppSettingsUpdate = Partial<Omit<AppSettings, "voiceDictation">> & {
  voiceDictation?: VoiceDictationUpdate;
};

export type ThemeMode = "light" | "dark" | "system" | "special";
export type GoalProposalPolicy = "alwaysAsk" | "auto" | "disabled";
export type NotificationSoundEvent = "taskComplete" | "permissionRequest" | "exitPlanMode" | "planningReminder";

export interface CustomNotificationSound {
  id: string;
  label: string;
  fileName: string;
  addedAt: number;
}

export interface ComposerToolPreference {
  visible?: boolean;
  order?: number;
}

interface FeishuSessionMirrorSettings {
  mode: "off" | "stream";
  /** The first one that is switched on, when none is chosen. */
  botId?: string;
}

export interface SavedWindowState {
  x: number;
  y: number;
  width: number;
  height: number;
  isMaximized: boolean;
  isFullScreen?: boolean;
}

export interface SavedTabState {
  /** In the order of the tab bar. */
  tabs: readonly { id: string; type: string; sessionId: string; title: string }[];
  activeTabId: string | null;
  /** Where new sessions begin. */
  workspaceId?: string | null;
  /** Conversations that stand side by side. */
  groups?: readonly { leftTabId: string; rightTabId: string; focusedTabId: string }[];
}

export interface VoiceDictationSettings {
  enabled?: boolean;
  appId?: string;
  hasAccessToken: boolean;
  resourceId?: string;
  language?: string;
  /** Names and terms that the service would not expect, separated by commas or lines. */
  hotWords?: string;
  /** "auto" types where the user works; "clipboard" only copies. */
  outputMode?: "auto" | "riziro-input" | "clipboard";
  windowPosition?: { x: number; y: number; relativeX: number; relativeY: number };
}

export interface VoiceDictationUpdate extends Omit<VoiceDictationSettings, "hasAccessToken"> {
  hasAccessToken?: boolean;
  /** A new token; absent or blank keeps the stored one, null clears it. */
  accessToken?: string | null;
}
