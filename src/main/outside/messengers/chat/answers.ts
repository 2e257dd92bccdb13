/** What commands answer: data, so that a platform with cards can draw it, and everybody else reads it as text. */
import { parseCoreSessionId } from "@riziro/shared/core-target";
import { WITHOUT_COMMAND, type ChatCommand } from "@riziro/shared/bots";

export interface ListedSession {
  id: string;
  /** Its place among all sessions, which /switch takes. */
  index: number;
  title: string;
  active: boolean;
}

/**
 * The index is printed as given and not counted from the place in the array, so a shortened or
 * sorted list keeps its numbers.
 */
export interface ListedItem {
  index: number;
  name: string;
  isCurrent: boolean;
}

/**
 * A plain string is already finished text. Every other answer is told apart by its kind, and a new
 * kind needs its own case in linesOf as well.
 */
export type ChatAnswer =
  | string
  | { kind: "help"; commands: readonly ChatCommand[] }
  | {
      kind: "sessions";
      groups: { id: string; name: string; sessions: ListedSession[] }[];
      /**
       * The text leaves this out and marks only the active session.
       */
      currentWorkspaceId: string | undefined;
    }
  | { kind: "workspaces"; items: ListedItem[] }
  | { kind: "workspace-switched"; name: string; recentSessions: ListedSession[] }
  | { kind: "channels"; runtimeLabel: string; items: (ListedItem & { modelCount: number })[] }
  | { kind: "models"; channelName: string; channelIndex: number; items: ListedItem[] }
  | { kind: "model-switched"; channelName: string; modelName: string }
  | ChatStatus;

/**
 * Without a session or a workspace the text says so in a line of its own, while empty lists vanish
 * together with their titles.
 */
export interface ChatStatus {
  kind: "status";
  session?: {
    title: string;
    /**
     * Printed as it comes, so it has to be shortened before it gets here.
     */
    idPrefix: string;
    channelName: string;
    modelName: string;
    /**
     * When false, the model is still named, with a note that it no longer holds.
     */
    valid: boolean;
    runtime: string;
  };
  workspace?: { name: string; slug: string };
  mcpServers: { name: string; enabled: boolean }[];
  skills: { name: string; enabled: boolean }[];
  workspaceFiles: string[];
  sessionFiles: string[];
}

/** As whoever has the session calls it. */
export const ownIdOf = (sessionId: string) => parseCoreSessionId(sessionId)?.sessionId ?? sessionId;
/**
 * The id is reduced to the session's own part before it is cut, so that the eight characters tell
 * sessions apart and not the Core they are on. An id with fewer characters stays whole.
 */
export const prefixOf = (sessionId: string) => ownIdOf(sessionId).slice(0, 8);
const current = (isCurrent: boolean) => (isCurrent ? " ← 当前" : "");
/**
 * An active session with index 3, title "Plan" and the plain id "abcdef123456" becomes "  3. Plan
 * (abcdef12) ← 当前".
 */
const sessionLine = ({ id, index, title, active }: ListedSession) =>
  `  ${index}. ${title} (${prefixOf(id)})${current(active)}`;
const itemLine = ({ index, name, isCurrent }: ListedItem) => `  ${index}. ${name}${current(isCurrent)}`;

export function textOfAnswer(answer: ChatAnswer): string {
  return typeof answer === "string" ? answer : linesOf(answer).join("\n");
}

/**
 * There is no default case: with strict null checks, a kind that is not handled here fails to
 * compile, because the function must return lines.
 */
function linesOf(answer: Exclude<ChatAnswer, string>): string[] {
  switch (answer.kind) {
    case "help":
      return [
        "🤖 Riziro 命令:",
        ...answer.commands.map(({ name, short, purpose }) => `  /${name}${short ? ` (/${short})` : ""} ${purpose}`),
        "",
        WITHOUT_COMMAND,
      ];
    case "sessions":
      // The blank line comes before each group, so the first one is also set apart from the
      // heading. A group without sessions still shows its name.
      return [
        "📋 会话列表:",
        ...answer.groups.flatMap(({ name, sessions }) => ["", `【${name}】`, ...sessions.map(sessionLine)]),
        "",
        "使用 /switch <序号> 切换会话",
      ];
    case "workspaces":
      return ["📋 工作区列表:", ...answer.items.map(itemLine), "", "使用 /workspace <序号或名称> 切换"];
    case "workspace-switched":
      // The hint about /switch appears only when there are sessions to number. Otherwise the
      // answer is two lines long.
      return [
        `✅ 已切换到工作区: ${answer.name}`,
        ...(answer.recentSessions.length > 0
          ? [
              "",
              "最近会话:",
              ...answer.recentSessions.map(sessionLine),
              "",
              "使用 /switch <序号> 切换，或发送消息自动创建新会话",
            ]
          : ["该工作区暂无会话，发送消息将自动创建。"]),
      ];
    case "channels":
      return [
        `📡 可用渠道（当前内核: ${answer.runtimeLabel}）:`,
        ...answer.items.map(
          ({ index, name, modelCount, isCurrent }) =>
            `  ${index}. ${name}（${modelCount} 个模型）${current(isCurrent)}`,
        ),
        "",
        "使用 /model <渠道序号> 查看模型",
      ];
    case "models":
      // The channel's number is filled in, so for channel 2 the hint reads "/model 2 <模型序号>" and
      // only the model's number is left to choose.
      return [
        `🤖 ${answer.channelName} 的可用模型:`,
        ...answer.items.map(itemLine),
        "",
        `使用 /model ${answer.channelIndex} <模型序号> 切换`,
      ];
    case "model-switched":
      return [`✅ 已切换模型: ${answer.channelName} / ${answer.modelName}`];
    case "status":
      return linesOfStatus(answer);
  }
}

function linesOfStatus(status: ChatStatus): string[] {
  const { session, workspace } = status;
  // An empty section gives an empty array, and spreading that adds neither its title nor the blank
  // line before it.
  const part = (title: string, lines: string[]) => (lines.length > 0 ? ["", title, ...lines] : []);
  const switched = ({ name, enabled }: { name: string; enabled: boolean }) => `  ${enabled ? "✅" : "⏸️"} ${name}`;
  const indented = (line: string) => `  ${line}`;
  return [
    "📊 当前状态:",
    ...(session
      ? [
          `会话: ${session.title} (${session.idPrefix})`,
          `模型: ${session.channelName} / ${session.modelName}${session.valid ? "" : "（已失效）"}`,
          `内核: ${session.runtime}`,
        ]
      : ["会话: 未绑定（发送消息将自动创建）"]),
    workspace ? `工作区: ${workspace.name} (${workspace.slug})` : "工作区: 未设置",
    ...part("MCP Servers:", status.mcpServers.map(switched)),
    ...part("Skills:", status.skills.map(switched)),
    ...part("工作区文件:", status.workspaceFiles.map(indented)),
    ...part("会话文件:", status.sessionFiles.map(indented)),
  ];
}
