import { mentionToken } from "@riziro/shared/quotes";
import { failureText } from "../../lib/failure-text";
import { notePlace } from "../../lib/hands";
import { toast } from "../../lib/toast";
import { createAgentSession, type Store } from "../../state";
import { agentSessionsAtom, currentWorkspaceIdAtom, sendWhenReady } from "../../state/agents";
import { dayInMonth } from "../../ui/month-days";

export type MemoryHistoryRange = "1m" | "2m" | "3m" | "all";

export const historyRanges: readonly { value: MemoryHistoryRange; label: string }[] = [
  { value: "1m", label: "近 1 个月" },
  { value: "2m", label: "近 2 个月" },
  { value: "3m", label: "近 3 个月" },
  { value: "all", label: "全部" },
];

const phrases = { "1m": "最近 1 个月内", "2m": "最近 2 个月内", "3m": "最近 3 个月内", all: "全部可用历史" };

/** The agent finds the files that are named here in its own instructions, with their places. */
function buildMemoryInitPrompt(range: MemoryHistoryRange): string {
  const phrase = phrases[range];
  const steps =
    "先看会话的标题和时间，第一批最多读取 3 个近期、信息量大、已经完成并且与工作区直接相关的会话，按需读取片段";
  const scope =
    range === "all"
      ? `范围：我授权你读取全部可用历史。${steps}，依据足够就停止。`
      : `范围：我只授权你读取${phrase}的历史。${steps}。依据不足时，在最后的回复里说明缺口并建议更大的范围，不要自行越过这个范围。`;
  const goals = [
    `读取${phrase}这个工作区的 Agent 会话，优先选最新、最有代表性、我真正完成了工作的会话；依据不足就直说，不要编造。`,
    "同时查看会话级上下文（各会话工作目录下的 `.context/`）和工作区级上下文（`workspace-files/.context/` 及相关的本地文档），分清一次性的任务产物和长期有用的材料。",
    "提炼稳定的工作区知识：项目结构、常用命令、架构约定、我的偏好、踩过的坑、重要决定，以及以后的 Agent 需要注意的事。",
    "更新“工作区资料”，只写稳定的、跨会话都成立的说明。",
    "更新 Riziro Memory 的 `MEMORY.md`：它始终是指向主题文件的简短索引。先读索引和相关主题，修订旧结论，不要追加互相矛盾的内容。",
    "在同一个目录里维护 `user-profile.md` 并登记到索引：我的角色和背景、稳定的工作与协作偏好、反复关心的事和工具链，以及明确的喜好、反感和要求。增量合并；只出现过一次的迹象标为“待确认”，不当作稳定的事实。",
    "写入的门槛：只写反复出现的信息、我要求记住的事，或者缺了它以后的 Agent 就会出错的内容。较弱的迹象放进最后的回复，由我确认。",
    "有时效的进展要写明发生、生效或截止的日期；同一天内的先后、截止时刻或时区重要时，写明时间和时区。日期不能取自文件的修改时间；稳定的事实不需要日期。",
    "一个主题文件里有三件以上可以单独命名的事，或者内容已经超出标题时，把它拆开并同步索引；重复的内容合并，被推翻的内容修订。",
    scope,
  ];
  const demands = [
    "先了解有哪些会话和文件，包括已有的用户画像，再动手。",
    "内容简洁、分条、便于核对、能追溯来源；每次只做小的增量修改。",
    "保留我写下的有效内容，修订时宁可保守。",
    "删除可能有价值的历史、大范围覆盖、涉及敏感信息或无法判断的冲突，只提出建议，不要直接执行。",
    "最后的回复列出：读取的范围、更新的文件、关键主题、画像的新增或修订，以及需要我确认的事项。",
  ];
  return [
    "请初始化并整理当前工作区的长期记忆。",
    ["目标：", ...goals.map((goal, place) => `${place + 1}. ${goal}`)].join("\n"),
    ["要求：", ...demands.map((demand) => `- ${demand}`)].join("\n"),
  ].join("\n\n");
}

const MOST_SESSIONS = 40;

/** By naming the sessions they reach the agent with the places of their histories, and none beyond the range does. */
function sessionsInRange(store: Store, range: MemoryHistoryRange): string {
  const workspaceId = store.get(currentWorkspaceIdAtom);
  const since = range === "all" ? 0 : dayInMonth(Date.now(), -Number.parseInt(range));
  const tokens = store
    .get(agentSessionsAtom)
    .filter((each) => each.workspaceId === workspaceId && !each.draft)
    .filter(({ updatedAt }) => updatedAt >= since)
    .sort((one, other) => other.updatedAt - one.updatedAt)
    .slice(0, MOST_SESSIONS)
    .map(({ id }) => mentionToken({ kind: "session", id }));
  return tokens.length > 0 ? `可以读取的会话，由新到旧：${tokens.join(" ")}` : "这个范围内还没有可以读取的会话。";
}

/** Lets an agent build the workspace's memory from what was done there. */
export async function startMemoryInitSession(store: Store, range: MemoryHistoryRange): Promise<void> {
  try {
    const sessions = sessionsInRange(store, range);
    const sessionId = await createAgentSession(store, notePlace());
    if (!sessionId) return void toast.error("创建 Agent 会话失败");
    sendWhenReady(store, { sessionId, message: `${buildMemoryInitPrompt(range)}\n\n${sessions}` });
    toast.success("已创建工作区记忆初始化会话");
  } catch (error) {
    console.error("[工作区记忆] 创建初始化会话失败:", error);
    toast.error(failureText(error, "创建初始化会话失败"));
  }
}
