/** What commands answer, as cards. */
import { WITHOUT_COMMAND } from "@riziro/shared/bots";
import type { ChatAnswer, ChatStatus, ListedItem, ListedSession } from "../../chat/answers";
import { fitsCard } from "./markdown";
import { divider, markdown, messageCard, note, type MessageCard } from "./message-card";

/**
 * Both results are two characters long, so in a list the numbers start at the same offset whether
 * a line is marked or not.
 */
const marked = (isMarked: boolean) => (isMarked ? "▶ " : "  ");
const sessionLine = ({ index, title, active }: ListedSession) => `${marked(active)}**${index}.** ${title}`;
const itemLine = ({ index, name, isCurrent }: ListedItem) =>
  `${marked(isCurrent)}**${index}.** ${name}${isCurrent ? "（当前）" : ""}`;
/**
 * An empty list joins to "", which is falsy, so the sentence in `empty` takes its place. The block
 * therefore never goes out blank as long as `empty` has text.
 */
const linesOr = (lines: string[], empty: string) => markdown(lines.join("\n") || empty);

/** Undefined for what is said in words, and for more than a card takes: words go in several messages. */
export function cardOfAnswer(answer: ChatAnswer): MessageCard | undefined {
  // Two cases end in undefined: an answer that is a plain string, and a drawn card that fitsCard
  // finds too large. Such a card is dropped whole and not shortened, so the caller needs a way to
  // say the same in words.
  const card = typeof answer === "string" ? undefined : draw(answer);
  return card && fitsCard(card) ? card : undefined;
}

/**
 * There is no default branch. Each kind returns its own card, so under strict null checks a new
 * kind of ChatAnswer that is not drawn here fails to compile.
 */
function draw(answer: Exclude<ChatAnswer, string>): MessageCard {
  switch (answer.kind) {
    case "help": {
      const lines = answer.commands.map(
        ({ name, short, purpose }) => `**/${name}**${short ? `（/${short}）` : ""} ${purpose}`,
      );
      return messageCard("Riziro 命令", "blue", [markdown(lines.join("\n")), divider, note(WITHOUT_COMMAND)]);
    }
    case "sessions": {
      const groups = answer.groups.map(({ id, name, sessions }) => {
        // The test of `id` comes first because a group without one would otherwise equal an absent
        // currentWorkspaceId and be marked as current.
        const heading = `**${name}**${id && id === answer.currentWorkspaceId ? "（当前）" : ""}`;
        return markdown([heading, ...(sessions.length > 0 ? sessions.map(sessionLine) : ["  暂无会话"])].join("\n"));
      });
      // Each group is a block of its own with a divider before all but the first: three groups
      // give group, divider, group, divider, group. Then come the last divider and the hint.
      return messageCard("工作区与会话", "blue", [
        ...(groups.length > 0
          ? groups.flatMap((group, place) => (place > 0 ? [divider, group] : [group]))
          : [markdown("暂无工作区和会话")]),
        divider,
        note("使用 /switch <序号> 切换会话 | /new 创建新会话"),
      ]);
    }
    case "workspaces":
      return messageCard("选择工作区", "blue", [
        linesOr(answer.items.map(itemLine), "暂无工作区"),
        divider,
        note("使用 /workspace <序号或名称> 切换工作区"),
      ]);
    case "workspace-switched": {
      const recent = answer.recentSessions.map(({ index, title }) => `  **${index}.** ${title}`);
      // The list of recent sessions and its divider come and go together, and the hint follows the
      // same condition, since /switch needs a number from that list.
      return messageCard("切换工作区", "green", [
        markdown(`已切换到工作区: **${answer.name}**`),
        ...(recent.length > 0 ? [divider, markdown(["**最近会话**", ...recent].join("\n"))] : []),
        divider,
        note(
          recent.length > 0
            ? "使用 /switch <序号> 继续已有会话 | 直接发消息或 /new 创建新会话"
            : "直接发送消息或 /new 创建新会话",
        ),
      ]);
    }
    case "channels": {
      const lines = answer.items.map(
        ({ index, name, modelCount, isCurrent }) =>
          `${marked(isCurrent)}**${index}.** ${name}（${modelCount} 个模型${isCurrent ? " · 当前" : ""}）`,
      );
      return messageCard("选择渠道", "blue", [
        linesOr(lines, "暂无可用渠道"),
        divider,
        note("使用 /model <渠道序号> 查看模型"),
      ]);
    }
    case "models":
      return messageCard(`${answer.channelName} 的模型`, "blue", [
        linesOr(answer.items.map(itemLine), "该渠道暂无可用模型"),
        divider,
        note(`使用 /model ${answer.channelIndex} <模型序号> 切换`),
      ]);
    case "model-switched":
      return messageCard("切换模型", "green", [
        markdown(`已切换模型: **${answer.channelName} / ${answer.modelName}**`),
      ]);
    case "status":
      return messageCard("当前状态", "blue", [markdown(linesOfStatus(answer).join("\n"))]);
  }
}

/**
 * `status` keeps the four lists. They are read only in the branch with a workspace, so without one
 * they are not shown even when they are filled.
 */
function linesOfStatus({ session, workspace, ...status }: ChatStatus): string[] {
  const switches = (title: string, items: { name: string; enabled: boolean }[]) =>
    items.length > 0
      ? ["", `**${title}**:`, ...items.map(({ name, enabled }) => `  ${enabled ? "启用" : "停用"} ${name}`)]
      : [`**${title}**: 无`];
  // Unlike `switches`, which writes 无 for an empty list, an empty tree leaves out its title too.
  // The leading "" makes a blank line before the title.
  const tree = (title: string, lines: string[]) =>
    lines.length > 0 ? ["", `**${title}**:`, ...lines.map((line) => `  ${line}`)] : [];
  return [
    ...(session
      ? [
          `**会话**: ${session.title} (\`${session.idPrefix}\`)`,
          `**模型**: ${session.channelName} / ${session.modelName}${session.valid ? "" : "（已失效）"}`,
          `**内核**: ${session.runtime}`,
        ]
      : ["**会话**: 未绑定（发送消息将自动创建）"]),
    ...(workspace
      ? [
          `**工作区**: ${workspace.name} (\`${workspace.slug}\`)`,
          ...switches("MCP Servers", status.mcpServers),
          ...switches("Skills", status.skills),
          ...tree("工作区文件", status.workspaceFiles),
          ...tree("会话文件", status.sessionFiles),
        ]
      : ["**工作区**: 未设置"]),
  ];
}
