import { isRecord } from "@riziro/shared";
import { plainTextOf } from "@riziro/shared/plain-text";
import { labelOfOwnTool, readableToolName } from "@riziro/shared/presets";
import {
  Blocks,
  Bot,
  BriefcaseBusiness,
  Brain,
  ChartColumn,
  CircleStop,
  ClipboardCheck,
  ClipboardCopy,
  ClipboardList,
  Eye,
  FilePen,
  FilePlus2,
  FileUp,
  FileText,
  FolderOpen,
  FolderSearch,
  FoldVertical,
  Globe,
  Image,
  ImagePlus,
  ListChecks,
  MessageCircleQuestion,
  MessagesSquare,
  Presentation,
  ScrollText,
  Search,
  Sparkles,
  SquareTerminal,
  Target,
  Wrench,
  type LucideIcon,
} from "lucide-react";
import { nameOf } from "../../lib/paths";
import { browserAnswer, browserCalls } from "./browser-calls";
import { taskStatuses } from "./task-results";
import { pathOf, recordsField, textField, type ToolCall } from "./tool-call";

interface ToolDisplay {
  Icon: LucideIcon;
  /** What the tool does. */
  deed: string;
  /** What this call is about; may be empty. */
  subject: string;
  /** The subject is a command or a pattern, in which every sign counts. */
  isCode?: boolean;
}

type KnownTool = Omit<ToolDisplay, "subject"> & {
  subject?(input: unknown, details: unknown, result?: string): string;
};

const file = (input: unknown) => nameOf(pathOf(input));
const field = (name: string) => (input: unknown) => textField(input, name);
const none = () => "";
const recordOf = (input: unknown, name: string) => (isRecord(input) && isRecord(input[name]) ? input[name] : {});

/** An update names its task by number; not every runtime's result adds what it is called. */
function taskChange(input: unknown, details: unknown): string {
  const id = textField(input, "taskId");
  const name =
    textField(input, "subject") || textField(isRecord(details) && details.task, "subject") || (id && `#${id}`);
  return [name, taskStatuses.get(textField(input, "status"))?.label].filter(Boolean).join(" · ");
}

/** What agents do with the sessions that they hand work to. */
const collaboration: Record<string, [deed: string, subject?: KnownTool["subject"]]> = {
  list_available_agent_models: ["查看可用模型"],
  delegate_agent: ["派出子会话", (input) => textField(input, "title", "task")],
  delegate_agents: [
    "派出子会话",
    (input) =>
      recordsField(input, "items")
        .map((item) => textField(item, "title", "task"))
        .join("、"),
  ],
  wait_for_delegations: ["等待子会话"],
  list_delegations: ["查看子会话"],
  get_delegation_results: ["读取子会话结果"],
  stop_delegation: ["停止子会话"],
  stop_delegations: ["停止子会话"],
  answer_delegation_question: ["答复子会话", (input) => Object.values(recordOf(input, "answers")).join("、")],
  continue_delegation: ["续跑子会话", field("message")],
};

const search: KnownTool = { Icon: Globe, deed: "搜索网页" };
const edit: KnownTool = { Icon: FilePen, deed: "编辑文件", subject: file };
const shell: KnownTool = { Icon: SquareTerminal, deed: "运行命令", subject: field("command"), isCode: true };
const subagent: KnownTool = { Icon: Bot, deed: "委派子任务", subject: field("description") };
const presetDeeds: Record<string, [deed: string, subject?: KnownTool["subject"]]> = {
  list: ["查看预设"],
  create: ["创建预设", field("name")],
  copy: ["复制预设", field("name")],
  switch_session: ["切换会话预设"],
  propose_update: ["提议修改预设"],
  request_default_change: ["提议更换默认预设"],
  commit_change: ["提交预设变更"],
};
/** The name may have the folder of the turn's Skills in front. */
const skill: KnownTool = {
  Icon: Blocks,
  deed: "使用技能",
  subject: (input) => textField(input, "skill").replace(/^.*:/, ""),
};
const known = new Map(
  Object.entries<KnownTool>({
    web_search: search,
    generate_image: { Icon: ImagePlus, deed: "生成图片", subject: field("prompt") },
    send_local_image: { Icon: Image, deed: "发送图片", subject: file },
    suggest_agent_mode: { Icon: Sparkles, deed: "推荐 Agent 模式", subject: none },
    WebSearch: search,
    WebFetch: { Icon: Globe, deed: "读取网页" },
    Read: { Icon: FileText, deed: "读取文件", subject: file },
    Edit: edit,
    MultiEdit: edit,
    NotebookEdit: edit,
    Write: { Icon: FilePlus2, deed: "写入文件", subject: file },
    Bash: shell,
    PowerShell: shell,
    TaskOutput: { Icon: ScrollText, deed: "查看后台任务输出", subject: field("task_id"), isCode: true },
    TaskStop: { Icon: CircleStop, deed: "停止后台任务", subject: field("task_id"), isCode: true },
    InstallWindowsShell: { Icon: SquareTerminal, deed: "安装 Git Bash", subject: none },
    clipboard_write_text: { Icon: ClipboardCopy, deed: "写入剪贴板", subject: field("text") },
    ...Object.fromEntries(
      Object.entries(presetDeeds).map(([name, [deed, subject = none]]) => [
        `mcp__agent-presets__preset_${name}`,
        { Icon: BriefcaseBusiness, deed, subject },
      ]),
    ),
    mcp__messenger__send_file: { Icon: FileUp, deed: "发送文件", subject: file },
    mcp__feishu_chat__fetch_group_chat_history: { Icon: MessagesSquare, deed: "读取群聊记录", subject: none },
    "mcp__chat-tools__create_chat_tool": { Icon: Wrench, deed: "给 Chat 添加工具", subject: field("name") },
    mcp__goal__update_goal: { Icon: Target, deed: "汇报目标进展", subject: field("summary") },
    mcp__goal_proposal__propose_goal: { Icon: Target, deed: "提议建立 Goal", subject: field("objective") },
    ...Object.fromEntries(
      Object.entries(browserCalls).map(([name, [deed, subject]]): [string, KnownTool] => [
        name,
        { Icon: Globe, deed, subject: (input, _, result) => subject(input, browserAnswer(result)) },
      ]),
    ),
    ...Object.fromEntries(
      Object.entries(collaboration).map(([name, [deed, subject = none]]) => [
        `mcp__collaboration__${name}`,
        { Icon: Bot, deed, subject },
      ]),
    ),
    plan_ppt_visuals: { Icon: Presentation, deed: "规划 PPT 视觉", subject: field("deckIntent") },
    audit_ppt_delivery: { Icon: Presentation, deed: "审计 PPT 交付", subject: field("filePath") },
    open_file_preview: { Icon: Presentation, deed: "打开预览", subject: field("filePath") },
    inspect_file_preview: { Icon: Eye, deed: "查看幻灯片", subject: field("filePath") },
    inspect_preview: { Icon: Eye, deed: "查看效果", subject: field("filePath") },
    present_visualization: { Icon: ChartColumn, deed: "展示可视化", subject: field("title") },
    inspect_visualization: { Icon: ChartColumn, deed: "读取可视化", subject: none },
    "mcp__global-memory__append_global_memory": { Icon: Brain, deed: "记住", subject: field("entry") },
    "mcp__global-memory__search_global_memory": { Icon: Brain, deed: "回想", subject: field("query") },
    "mcp__global-memory__read_global_memory": { Icon: Brain, deed: "读取记忆", subject: field("relativePath") },
    "mcp__memory-archive__search_memory": { Icon: Brain, deed: "搜索工作区记忆", subject: field("query") },
    Grep: { Icon: Search, deed: "搜索内容", subject: field("pattern"), isCode: true },
    Glob: { Icon: FolderSearch, deed: "查找文件", subject: field("pattern"), isCode: true },
    LS: { Icon: FolderOpen, deed: "查看目录", subject: file },
    Skill: skill,
    Agent: subagent,
    Task: subagent,
    AskUserQuestion: {
      Icon: MessageCircleQuestion,
      deed: "向你提问",
      subject: (input) => plainTextOf(textField(recordsField(input, "questions")[0], "question")),
    },
    EnterPlanMode: { Icon: ClipboardList, deed: "进入计划模式", subject: none },
    ExitPlanMode: { Icon: ClipboardCheck, deed: "提交计划", subject: none },
    CompactContext: { Icon: FoldVertical, deed: "压缩上下文", subject: none },
    TaskCreate: { Icon: ListChecks, deed: "创建任务", subject: field("subject") },
    TaskUpdate: { Icon: ListChecks, deed: "更新任务", subject: taskChange },
    TaskGet: { Icon: ListChecks, deed: "查看任务", subject: none },
    TaskList: { Icon: ListChecks, deed: "查看任务列表", subject: none },
    TodoWrite: { Icon: ListChecks, deed: "更新待办", subject: none },
  }),
);

export const isShell = (toolName: string) => known.get(toolName) === shell;

/** Means nothing to people. */
const RANDOM_ID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i;

/** The part of a tool's input that says what the call is about. */
function anySubject(input: unknown): string {
  const names = typeof input === "object" && input !== null ? Object.keys(input) : [];
  const texts = ["query", "url", "path", "file_path", "command", "name", "title", ...names].map((name) =>
    textField(input, name),
  );
  return texts.find((text) => text !== "" && !RANDOM_ID.test(text)) ?? "";
}

/** What a call does, in one line. `ownName` is what the user has called a tool of their own. */
export function toolDisplay(
  { toolName, input, details, result }: Pick<ToolCall, "toolName" | "input" | "details" | "result">,
  ownName?: string,
): ToolDisplay {
  // On a runtime without a tool for Skills, reading its text is how the agent takes one up.
  const readSkill =
    toolName === "Read" &&
    /[\\/]runtime-skills[\\/][0-9a-f]{16}[\\/]skills[\\/]([^\\/]+)[\\/]SKILL\.md$/.exec(pathOf(input))?.[1];
  if (readSkill) return { ...skill, subject: readSkill };
  const { subject = anySubject, ...tool } = known.get(toolName) ?? {
    Icon: Wrench,
    deed: (!ownName && labelOfOwnTool(toolName)) || `调用 ${ownName ?? readableToolName(toolName)}`,
  };
  return { ...tool, subject: subject(input, details, result).slice(0, 200) };
}
