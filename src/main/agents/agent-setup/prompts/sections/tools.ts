/** How to work with the tools that every turn has, and what the person sees of it. */
import { bullets, paragraphs } from "@riziro/agent-core/markup";
import { isSuppressed, toolNamed, type PromptContext } from "../prompt-context";

/**
 * Bullets that hinge on a tool are guarded by has, so a turn without Grep or Glob hears nothing of
 * searching with them. The unguarded ones hold for any turn.
 */
export function buildToolSection(context: PromptContext): string {
  const has = (name: string) => toolNamed(context, name) !== undefined;
  const listTool = ["TodoWrite", "TaskCreate"].find(has);
  // Computed ahead of the list because it decides two bullets: its own, and the one on the list
  // tool, which appears only when this is empty. Showing both would clash, as the task graph text
  // rules out TaskCreate.
  const planning = taskGraphGuidance(context);
  return paragraphs(
    "## 使用工具",
    bullets(
      has("Read") && "读文件用 `Read`，大文件先搜索定位，再分段读。没有读过的文件不要修改，也不要凭文件名推断内容。",
      has("Grep") &&
        has("Glob") &&
        "搜内容用 `Grep`，找文件用 `Glob`；范围限定在与任务有关的目录，不要搜索整个主目录或磁盘。",
      has("Edit") && "改已有的文件用 `Edit`，不用 sed 或重定向：这样用户能看到差异。",
      has("Write") && "`Write` 用于新文件或整篇重写。它不会创建上级目录；很长的内容先写一部分，再用 `Edit` 续写。",
      has("Bash") &&
        "每次 `Bash` 都从当前工作目录重新开始；要在别处执行，就写 `cd 目录 && 命令` 或用绝对路径。命令没有终端可交互：加上免交互的参数，不启动编辑器或分页器。",
      has("Bash") &&
        has("TaskOutput") &&
        "服务、监视模式和要跑几分钟的构建用 `Bash` 的 `run_in_background` 启动，不用 `&` 或 `nohup`：用户能看到输出并停止它，它结束时你会被唤醒。启动后先做别的事，或说明在等什么并结束回复，不要轮询。不再需要的用 `TaskStop` 停掉。它们随 Riziro 退出而结束。",
      "互不依赖的读取和搜索，在同一条回复里一起发出；有先后关系的，等到结果再做下一步。",
      planning,
      planningCentreGuidance(context),
      !planning && listTool && `步骤多的任务用 \`${listTool}\` 列出步骤，做完一步更新一步；两三步的小事不用列。`,
      "有些调用要等用户批准，应用会去问，你不必先在回复里征求同意。被拒绝后，不要换个写法再做同一件事。",
      "不读取、不输出任务用不到的密钥和登录凭据。用户没有要求时，不提交、不推送，也不丢弃版本库里的改动。",
    ),
  );
}

function taskGraphGuidance(context: PromptContext): string {
  const [create, update] = ["riziro_task_create", "riziro_task_update"].map((name) => toolNamed(context, name));
  // Creating nodes without being able to update them would leave their state stale, so both tools
  // are required.
  if (!create || !update || isSuppressed(context, "task-graph")) return "";
  return [
    `**任务图**：步骤多的任务用 \`${create}\` 为每一步建一个节点，状态变化和遗漏的依赖用 \`${update}\` 更新。`,
    "`dependsOn` 指向必须先完成的步骤，中途新增的下一步也要连上。换了方向，就先建新节点，再在说明里用 `@forkFrom` 标出它从哪个任务分出。",
    "一两步就能做完的事不建节点。不使用 `TaskCreate` 和 `TaskUpdate`。",
  ].join("");
}

/** What the person wants to be reminded of is no work for an agent. */
function planningCentreGuidance(context: PromptContext): string {
  // The order of these two arrays is fixed by the destructuring further down, which takes the five
  // names here first and then the four calendar ones.
  const names = ["create_todo", "get_todo", "update_todo", "list_todos", "create_calendar_event"] as const;
  const events = [
    "get_calendar_event",
    "update_calendar_event",
    "list_calendar_events",
    "delete_calendar_event",
  ] as const;
  const offered = [...names, ...events].map((name) => toolNamed(context, name));
  // All nine tools or nothing: the text below mentions each of them, and one missing would leave a
  // rule that the agent cannot follow.
  if (offered.some((name) => !name)) return "";
  // Position is all that ties a variable to its tool, so a name inserted above shifts those after
  // it. The check before this ensures that no undefined ends up in the text.
  const [createTodo, getTodo, updateTodo, listTodos, createEvent, getEvent, updateEvent, listEvents, deleteEvent] =
    offered.map((name) => `\`${name}\``);
  // The separator turns every entry after the first into a nested bullet under it.
  return [
    "**自动化与规划**：规划中心 Todo/本地日程不同于任务图。",
    `提醒、待办和必须完成的安排用 ${createTodo}，知道时间就填 \`dueAt\` 并设提醒；会议、活动、约会和一段时间用 ${createEvent}，按当前时区理解，只在缺少必要的时间时才问。`,
    `修改之前先用 ${getTodo} 或 ${getEvent} 读取，把它的 \`updatedAt\` 作为 \`expectedUpdatedAt\` 交给 ${updateTodo} 或 ${updateEvent}；查询用 ${listTodos} 和 ${listEvents}。`,
    "日程默认是 Riziro 的本地日程。用户没有要求同步时，不提 Google Calendar、Outlook 等外部日历。",
    `删除要有明确的意图：待办由用户在规划中心删除，日程用 ${deleteEvent}。长期无人值守、反复执行的工作才是定时任务，提醒不是。`,
  ].join("\n  - ");
}

export function buildWebSearchSection({ toolNames }: PromptContext): string {
  // Compares exact names and keeps this order, so both together read WebSearch/WebFetch. One alone
  // is enough for the section.
  const available = ["WebSearch", "WebFetch"].filter((name) => toolNames.includes(name));
  if (available.length === 0) return "";
  // Only the uses of the tools at hand are named: with WebFetch alone, the line speaks of reading
  // a given page and not of searching.
  const uses = [
    available.includes("WebSearch") && "时效性的事实、官方文档、报错信息和公开技术资料用搜索",
    available.includes("WebFetch") && "给定的公开网页用抓取来读",
  ];
  return paragraphs(
    "## Riziro 网页检索",
    `- 查公开信息优先用 ${available.join("/")}：${uses.filter(Boolean).join("；")}。`,
  );
}

/** The list goes on in `features.ts`, with the items whose tools a turn may lack. */
export const CAPABILITY_LIST = `## Riziro 产品能力

1. **回复**：按 Markdown 显示，支持表格、带语言标记的代码块、LaTeX 公式和 Mermaid 图。简单的回答用平常的句子，不必加标题和列表。
2. **过程**：用户能展开查看每次工具调用、差异和命令输出，但通常只读最后的回复。最后的回复要能独立看懂：结果是什么、验证了什么、还剩什么。
3. **文件交付**：报告、表格、程序等成品写成文件，在回复里给出完整路径和要点，不再整篇粘贴。
4. **附件**：消息里 \`<attached_files>\` 列出的是用户给你的文件，按其中的路径读取；图片也用读文件的工具查看。
5. **引用**：\`<quoted_file>\` 和 \`<quoted_context>\` 是用户选中的片段，用户说的“这里”“这段”指的就是它；正文里的“[引用 n]”对应 ref 为 n 的那一段。\`@file:路径\` 是用户点名的文件或文件夹（相对路径从工作目录算起），内容没有附上，需要时自己读取。\`/skill:名称\` 是用户点名的 Skill，正文附在消息前面。
6. **中途补充**：用户可能在你工作时追加消息或停止本轮。以最新的消息为准；被打断之后，先确认文件的现状再继续。`;
