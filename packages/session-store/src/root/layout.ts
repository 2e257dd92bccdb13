import { join } from "node:path";

export type ConfigLayout = ReturnType<typeof layoutOf>;

/** Where everything lies under a configuration root. Nothing is created here. */
export function layoutOf(root: string) {
  const at = (...names: string[]) => join(root, ...names);
  return {
    configDir: root,

    settingsPath: at("settings.json"),
    userProfilePath: at("user-profile.json"),
    /** What agents know of the user in every workspace. */
    globalMemoryDir: at("global-memory"),
    systemPromptsPath: at("system-prompts.json"),
    chatToolsPath: at("chat-tools.json"),
    scratchPadPath: at("scratch-pad.md"),
    skinsDir: at("skins"),
    /** What people have chosen for their notices to sound like. */
    soundsDir: at("notification-sounds"),

    agentSessionsIndexPath: at("agent-sessions.json"),
    agentSessionsDir: at("agent-sessions"),
    agentSessionDeletionsPath: at("agent-session-deletions.json"),
    agentSessionMovesPath: at("agent-session-moves.json"),
    agentRunsPath: at("agent-runs.json"),
    conversationsIndexPath: at("conversations.json"),
    /** One log of messages per chat. */
    conversationsDir: at("conversations"),
    blobsDir: at("blobs"),
    agentWorkspacesIndexPath: at("agent-workspaces.json"),
    agentWorkspacesDir: at("agent-workspaces"),
    /** What the person has allowed the files of their projects to ask for, on this machine. */
    projectApprovalsPath: at("project-approvals.json"),
    /** For each workspace, what its files were like around the turns of agents. */
    shadowGitDir: at("shadow-git"),
    agentPresetsPath: at("agent-presets.json"),
    globalMcpServersPath: at("global-mcp-servers.json"),
    agentPresetMigrationPath: at("agent-preset-migration.json"),
    /** What agents have changed in presets, and asked for. */
    agentPresetAuditPath: at("agent-preset-audit.jsonl"),
    globalSkillsDir: at("global-skills"),
    skillMigrationPath: at("skill-migration.json"),
    /** Skills without a card for which the person wants to hear no more of it. */
    dismissedSkillRemindersPath: at("dismissed-skill-reminders.json"),
    defaultSkillsDir: at("default-skills"),
    defaultSkillsHistoryDir: at("default-skills-history"),
    sdkConfigDir: at("sdk-config"),
    attachmentsDir: at("attachments"),
    attachmentBackupsDir: at("agent-attachment-backups"),
    handoffsDir: at("agent-handoffs"),
    /** What the agent of each session has drawn for the person. */
    visualizationsDir: at("agent-visualizations"),
    migrationBackupDir: at(".migration-backup"),

    automationsPath: at("automations.json"),
    goalsPath: at("goals.json"),
    planningDatabasePath: at("planning.db"),
    recommendationsPath: at("recommendations.json"),

    /** For tasks that other programs of this machine hand in. */
    taskServiceConfigPath: at("agent-fabric.json"),
    taskServiceDir: at("agent-fabric"),

    channelsPath: at("channels.json"),
    proxySettingsPath: at("proxy-settings.json"),
    accountTokensPath: at("auth-tokens.enc"),
    hostedAccountPath: at("cloud-auth.json"),
    deviceIdentityPath: at("device-identity.json"),
    /** The key of the secrets that the operating system does not keep. Without it they cannot be read. */
    installationSecretPath: at("installation-secret.key"),

    remoteTokenPath: at("remote-token.json"),
    sessionWorkspacesDir: at("session-workspaces"),
    weChatConfigPath: at("wechat.json"),
    dingTalkConfigPath: at("dingtalk.json"),
    feishuConfigPath: at("feishu.json"),

    browserStartPagePath: at("browser-start-page.json"),
    pluginsIndexPath: at("plugins.json"),
    pluginPermissionsPath: at("plugin-permissions.json"),
    pluginsDir: at("plugins"),
    pluginDataDir: at("plugin-data"),

    /** What belongs to the program and not to the user's work. It can be deleted without loss. */
    applicationDir: at("application"),
    browserProfileDir: at("application", "browser"),
    certificateBlacklistPath: at("application", "certificate-blacklist.json"),
    logIndexesDir: at("application", "log-indexes"),
    logsDir: at("application", "logs"),
    runtimeCachePath: at("application", "runtime-cache.json"),
    turnSuggestionsDir: at("application", "turn-suggestions"),
    shellSnapshotsDir: at("application", "shell-snapshots"),
    diagnosticsDir: at("application", "diagnostics"),
    installersDir: at("application", "riziro-installers"),
  };
}

/** The layout of the agent session store of one root; a caller may place parts of it elsewhere. */
export interface SessionStorePaths {
  configDir: string;
  sessionsIndex: string;
  sessionsDir: string;
  blobsDir: string;
  graphDir: string;
  harnessDir: string;
  checkpointsDir: string;
  rewindDir: string;
  sdkConfigDir?: string;
  workspaceRoot?: string;
}

export function resolveSessionStorePaths(
  configDir: string,
  overrides: Partial<Omit<SessionStorePaths, "configDir">> = {},
): SessionStorePaths {
  const { sdkConfigDir, workspaceRoot, ...others } = overrides;
  const sessionsDir = others.sessionsDir ?? join(configDir, "agent-sessions");
  return {
    configDir,
    sessionsIndex: others.sessionsIndex ?? join(configDir, "agent-sessions.json"),
    sessionsDir,
    blobsDir: others.blobsDir ?? join(configDir, "blobs"),
    graphDir: others.graphDir ?? sessionsDir,
    harnessDir: others.harnessDir ?? sessionsDir,
    checkpointsDir: others.checkpointsDir ?? join(configDir, "agent-checkpoints"),
    rewindDir: others.rewindDir ?? join(configDir, "agent-rewind"),
    ...(sdkConfigDir ? { sdkConfigDir } : {}),
    ...(workspaceRoot ? { workspaceRoot } : {}),
  };
}
