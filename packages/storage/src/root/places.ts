/**
 * What every file and folder in the configuration root is to a person. Backups, statistics and cleaning up all read it
 * here, so that nothing is forgotten by one of them: a new path has to say what it is before it compiles.
 */

import { messagingPlatformIds, type MessagingPlatform } from "@riziro/shared/bots";

type PlaceKind =
  /** A person's own, which another computer can take over file by file. */
  | "own"
  /** A person's own too, but only the store that owns it can merge it with what another computer has. */
  | "merged"
  /** Of this installation alone: keys, identity, approvals, locks, and how far work here has come. Never deleted. */
  | "machine"
  /** It is made anew when it is missing. */
  | "remade";

export interface RootPlace {
  readonly kind: PlaceKind;
  /** What people call it. */
  readonly label: string;
  /** From the root, with `/`. */
  readonly path: string;
  /** There are keys in it, or what opens them: agents and previews leave it alone. */
  readonly holdsKeys?: true;
  /** A Core on this machine takes it over. This says then why the desktop's stores change nothing. */
  readonly refusal?: string;
}

const place =
  (kind: PlaceKind) =>
  (label: string, path: string): RootPlace => ({ kind, label, path });

const own = place("own");
const merged = place("merged");
const machine = place("machine");
const remade = place("remade");
const withKeys = (place: RootPlace): RootPlace => ({ ...place, holdsKeys: true });
const takenOver = (place: RootPlace, refusal = "这些数据由Core管理，桌面不能写入"): RootPlace => ({
  ...place,
  refusal,
});
const ofSessions = (place: RootPlace) => takenOver(place, "会话索引由Core管理，桌面不能写入");
const ofWorkspaces = (place: RootPlace) => takenOver(place, "工作区索引由Core管理，桌面不能写入");
const ofChat = (place: RootPlace) => takenOver(place, "Core 已接管 Chat 业务数据，禁止桌面直接写入对话存储");

/** Each messaging platform has a file for its bots. */
const botPlaces = Object.fromEntries(
  messagingPlatformIds.map((platform) => [`${platform}BotsPath`, withKeys(merged("IM 接入", `${platform}.json`))]),
) as Record<`${MessagingPlatform}BotsPath`, RootPlace>;

export const rootPlaces = {
  settingsPath: merged("应用设置", "settings.json"),
  userProfilePath: takenOver(merged("个人资料", "user-profile.json")),
  /** What agents know of the user in every workspace. */
  globalMemoryDir: takenOver(own("全局记忆", "global-memory")),
  systemPromptsPath: merged("预设与提示词", "system-prompts.json"),
  chatToolsPath: withKeys(merged("聊天工具", "chat-tools.json")),
  scratchPadPath: own("草稿纸", "scratch-pad.md"),
  /** What people have written and not sent or saved yet. */
  draftsDir: machine("未发送和未保存的内容", "drafts"),
  skinsDir: own("皮肤", "skins"),
  /** What people have chosen for their notices to sound like. */
  soundsDir: own("提示音", "notification-sounds"),

  agentSessionsIndexPath: ofSessions(merged("Agent 会话", "agent-sessions.json")),
  agentSessionsDir: ofSessions(merged("Agent 会话", "agent-sessions")),
  agentSessionDeletionsPath: ofSessions(machine("未完成的删除", "agent-session-deletions.json")),
  agentSessionMovesPath: ofSessions(machine("未完成的移动", "agent-session-moves.json")),
  agentRunsPath: ofSessions(machine("运行记录", "agent-runs.json")),
  agentCheckpointsDir: ofSessions(machine("文件回退记录", "agent-checkpoints")),
  agentRewindDir: ofSessions(machine("文件回退记录", "agent-rewind")),
  /** What stood when each turn began, and what its agent was told: a rewind goes by it. */
  agentTurnNotesDir: ofSessions(machine("Agent 会话", "agent-turn-notes")),
  /** What models were writing a few seconds ago, until it is stored where it belongs. */
  growingRepliesDir: takenOver(machine("正在写的回复", "growing-replies")),
  conversationsIndexPath: ofChat(merged("聊天对话", "conversations.json")),
  /** One log of messages per chat. */
  conversationsDir: ofChat(merged("聊天对话", "conversations")),
  blobsDir: ofSessions(merged("会话原文", "blobs")),
  agentWorkspacesIndexPath: ofWorkspaces(merged("工作区", "agent-workspaces.json")),
  agentWorkspacesDir: merged("工作区", "agent-workspaces"),
  /** What the person has allowed the files of their projects to ask for, on this machine. */
  projectApprovalsPath: ofWorkspaces(machine("对项目配置的授权", "project-approvals.json")),
  /** For each workspace, what its files were like around the turns of agents. */
  shadowGitDir: ofSessions(machine("文件回退记录", "shadow-git")),
  agentPresetsPath: takenOver(merged("预设与提示词", "agent-presets.json")),
  globalMcpServersPath: takenOver(withKeys(merged("全局 MCP 服务器", "global-mcp-servers.json"))),
  agentPresetMigrationPath: takenOver(machine("升级记录", "agent-preset-migration.json")),
  /** What agents have changed in presets, and asked for. */
  agentPresetAuditPath: takenOver(machine("预设的更改记录", "agent-preset-audit.jsonl")),
  globalSkillsDir: takenOver(merged("全局 Skills", "global-skills")),
  skillMigrationPath: takenOver(machine("升级记录", "skill-migration.json")),
  /** Skills without a card for which the person wants to hear no more of it. */
  dismissedSkillRemindersPath: takenOver(machine("已忽略的提醒", "dismissed-skill-reminders.json")),
  defaultSkillsDir: takenOver(remade("随程序提供的 Skills", "default-skills")),
  defaultSkillsHistoryDir: takenOver(remade("随程序提供的 Skills", "default-skills-history")),
  sdkConfigDir: withKeys(merged("Agent 运行时数据", "sdk-config")),
  attachmentsDir: own("聊天附件", "attachments"),
  attachmentBackupsDir: merged("会话附件备份", "agent-attachment-backups"),
  handoffsDir: takenOver(own("交接文档", "agent-handoffs")),
  /** What the agent of each session has drawn for the person. */
  visualizationsDir: takenOver(merged("可视化", "agent-visualizations")),
  migrationBackupDir: withKeys(machine("升级前的备份", ".migration-backup")),

  automationsPath: takenOver(merged("定时任务", "automations.json"), "Automation已由本机Core接管，请从Core查询"),
  goalsPath: takenOver(merged("目标", "goals.json")),
  planningDatabasePath: takenOver(
    merged("规划与日程", "planning.db"),
    "CORE_PLANNING_OWNED: 任务/日程已由 Core 接管，请通过 Core 操作",
  ),
  /** No Core knows of them: they are drawn here, from the automations of whoever has those. */
  recommendationsPath: merged("主动建议", "recommendations.json"),

  /** For tasks that other programs of this machine hand in. */
  taskServiceConfigPath: machine("任务服务", "agent-fabric.json"),
  taskServiceDir: machine("任务服务", "agent-fabric"),

  channelsPath: withKeys(merged("模型渠道", "channels.json")),
  /** As they were before the account's channels were last renewed. */
  channelsBeforeSyncPath: withKeys(machine("模型渠道", "channels.json.server-backup")),
  proxySettingsPath: withKeys(machine("网络代理", "proxy-settings.json")),
  accountTokensPath: withKeys(machine("账号登录状态", "auth-tokens.enc")),
  accountServersPath: machine("账号登录状态", "team-servers.json"),
  /** What was ordered of the account's service and is not settled yet. */
  accountOrdersPath: machine("账号的订单", "account-orders.json"),
  hostedAccountPath: withKeys(merged("账号", "cloud-auth.json")),
  deviceIdentityPath: withKeys(machine("设备身份", "device-identity.json")),
  /** The key of the secrets that the operating system does not keep. Without it they cannot be read. */
  installationSecretPath: withKeys(machine("本机密钥", "installation-secret.key")),

  /** Where the person's other Cores are, with the keys that open them. */
  coreTargetsPath: withKeys(machine("内核连接", "core-targets.json")),
  /** How the Core on this machine can be reached, and the key that opens it. */
  localCorePath: withKeys(machine("内核连接", "core-connection.json")),
  environmentsPath: machine("执行环境", "execution-environments.json"),
  remoteTokenPath: withKeys(machine("远程访问令牌", "remote-token.json")),
  /** As which desktop phones know this one, and which phones it knows. */
  remoteIdentityPath: withKeys(machine("远程访问身份", "remote-identity.json")),
  /** The keys that phones pin, for the person's own address and for the tunnel's. */
  remotePublicTlsDir: withKeys(machine("远程访问证书", "remote-public-tls")),
  remoteTunnelDir: withKeys(machine("远程隧道", "frp")),
  remoteTunnelTlsDir: withKeys(machine("远程访问证书", "remote-tls")),
  sessionWorkspacesDir: machine("远程会话工作台", "session-workspaces"),
  ...botPlaces,
  /** What bots have said and their platforms have not taken yet. */
  botLettersDir: machine("IM 接入", "bot-letters"),
  larkMcpConfigPath: withKeys(machine("IM 接入", "lark-mcp.enc.json")),

  browserStartPagePath: merged("浏览器起始页", "browser-start-page.json"),
  pluginsIndexPath: merged("插件", "plugins.json"),
  pluginPermissionsPath: machine("对插件的授权", "plugin-permissions.json"),
  pluginCredentialsPath: withKeys(machine("插件的凭据", "plugin-credentials.json")),
  /** Rules that choose models, and who follows them: channels have other names elsewhere. */
  pluginRoutingPath: machine("插件的模型规则", "plugin-routing.json"),
  pluginsDir: merged("插件", "plugins"),
  pluginDataDir: merged("插件数据", "plugin-data"),

  /** Packages from other computers, unpacked until the person has decided. Their keys are in clear. */
  importsDir: withKeys(machine("未完成的导入", "imports")),
  importedDraftsPath: machine("未完成的导入", "imported-drafts.json"),
  /** Of each session, the files that have been here when a package was made or came. */
  seenFilesDir: machine("Agent 会话", "agent-files-seen"),
  /** What an import has replaced, by its time. */
  replacedDir: withKeys(machine("导入前的版本", "replaced-by-import")),
  /** Where all that lies here has been used. */
  knownComputersPath: machine("用过这些数据的电脑", "known-computers.json"),
  /** The form of all that lies here. */
  dataFormatPath: machine("数据格式", "data-format"),
  executionLockDir: machine("运行锁", ".core-execution-lock"),
  executionLockIdentityPath: machine("运行锁", ".core-execution-lock.json"),

  /** What belongs to the program and not to the user's work. */
  applicationDir: withKeys(remade("程序缓存", "application")),
  browserProfileDir: machine("窗口数据", "application/browser"),
  certificateBlacklistPath: remade("程序缓存", "application/certificate-blacklist.json"),
  /** Of which damaged files the person knows. */
  toldDamagePath: remade("程序缓存", "application/told-damage.json"),
  logIndexesDir: remade("程序缓存", "application/log-indexes"),
  /** Logs as they were before long texts moved out of them. They go after some days. */
  compactionBackupsDir: remade("整理前的会话记录", "application/session-compaction"),
  logsDir: remade("日志", "application/logs"),
  runtimeCachePath: remade("程序缓存", "application/runtime-cache.json"),
  turnSuggestionsDir: remade("程序缓存", "application/turn-suggestions"),
  /** What agents have running. Who starts after a crash ends it. */
  runningProcessesDir: remade("程序缓存", "application/running-processes"),
  shellSnapshotsDir: remade("程序缓存", "application/shell-snapshots"),
  diagnosticsDir: remade("日志", "application/diagnostics"),
  installersDir: remade("安装文件", "application/riziro-installers"),
} satisfies Record<string, RootPlace>;

/**
 * In a managed workspace's folder people, agents and features all keep things, so a name that is not known here is taken
 * for the person's own.
 */
const workspacePlaces: readonly RootPlace[] = [
  own("工作区文件", "workspace-files"),
  own("工作区记忆", ".riziro"),
  own("工作区记忆", "workspace-profile.md"),
  own("工作区记忆", "CLAUDE.md"),
  takenOver(own("工作区预设", "presets")),
  takenOver(own("工作区预设", "agent-presets.json")),
  merged("Agent 会话文件", "sessions"),
  takenOver(merged("工作区配置", "config.json")),
  takenOver(merged("工作区 Skills", "skills")),
  takenOver(merged("工作区 Skills", "skills-inactive")),
  takenOver(merged("工作区 Skills", "skill-overrides.json")),
  takenOver(merged("MCP 服务器", "mcp.json")),
  takenOver(machine("MCP 服务器", "mcp.local.json")),
  takenOver(machine("工作区配置", "workspace.json")),
  machine("升级前的备份", ".migration-backup"),
  takenOver(remade("工作区 Skills", ".claude-plugin")),
  takenOver(remade("工作区 Skills", "runtime-skills")),
];

const filesBesideBots = (names: string) => new RegExp(`^(${messagingPlatformIds.join("|")})-(${names})\\b[^/]*$`);
/** Which session answers in which chat, and the like: a file for each bot. */
const besideBots = filesBesideBots("bindings|metadata|sync");
/** Messages that are still to be answered, here and nowhere else. */
const inboxesOfBots = filesBesideBots("inbox");

/** What somebody finds at a path, given from the root and with `/`. Undefined for what no part of the program put there. */
export function rootPlaceOf(path: string): RootPlace | undefined {
  if (besideBots.test(path)) return merged("IM 接入", path);
  if (inboxesOfBots.test(path)) return machine("IM 接入", path);
  const [folder, slug, ...inWorkspace] = path.split("/");
  if (folder === rootPlaces.agentWorkspacesDir.path && slug && inWorkspace[0]) return placeInWorkspace(inWorkspace);
  return deepest(Object.values(rootPlaces), path);
}

function placeInWorkspace(names: string[]): RootPlace {
  return deepest(workspacePlaces, names.join("/")) ?? own("工作区文件", names[0]!);
}

function deepest(places: readonly RootPlace[], path: string): RootPlace | undefined {
  const around = places.filter((one) => path === one.path || path.startsWith(`${one.path}/`));
  const found = around.sort((a, b) => b.path.length - a.path.length)[0];
  return found ?? places.find((one) => isCopyBeside(one.path, path));
}

/** The version before, one that is being written, a damaged one that was set aside, a database's log. */
const isCopyBeside = (file: string, path: string): boolean =>
  path.startsWith(file) &&
  /^(-wal|-shm|-journal|\.(?:[\w-]+\.)?(?:bak|tmp|lock)|\.damaged-[\w-]+)$/.test(path.slice(file.length));
