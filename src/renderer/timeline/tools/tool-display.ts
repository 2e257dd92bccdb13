/*
 * Works out how a tool call reads in one line: an icon, the words for what it does and the subject
 * it is about. A table of known tools comes first; what a row leaves open is filled from the
 * tool's group and label, and at last from general defaults. Input may have any form, so subjects
 * are read through helpers that give an empty text when a field is missing or of another type.
 * Reading a Skill's file is recognised before the table is consulted and shown as taking up that
 * Skill.
 */
import { isRecord } from "@riziro/shared";
import { plainTextOf } from "@riziro/shared/plain-text";
import {
  groupOfOwnTool,
  labelOfOwnTool,
  ownToolName,
  readableToolName,
  type ToolGroupId,
} from "@riziro/shared/product-tools";
import {
  Blocks,
  Bot,
  BriefcaseBusiness,
  Brain,
  CalendarClock,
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
import { legibleName } from "../../lib/paths";
import { browserAnswer, browserSubjects } from "./browser-calls";
import { taskStatuses } from "./task-results";
import { pathOf, recordsField, textField, type ToolCall } from "./tool-call";

/**
 * The label puts a colon between deed and subject when the subject is not empty, so an empty
 * subject leaves the deed standing alone.
 */
interface ToolDisplay {
  Icon: LucideIcon;
  /** What the tool does. */
  deed: string;
  /** What this call is about; may be empty. */
  subject: string;
  /** The subject is a command or a pattern, in which every sign counts. */
  isCode?: boolean;
  /** The subject is the name of the Skill that is taken up. */
  isSkill?: boolean;
}

/**
 * Runs whenever the line is drawn, also before there is a result, so it has to cope with a missing
 * one and with partial input.
 */
type Subject = (input: unknown, details: unknown, result?: string) => string;

/** Without a `deed` it has the words that the tool has everywhere, and without an icon that of its group. */
interface KnownTool extends Partial<Omit<ToolDisplay, "subject">> {
  /**
   * Leaving this out is not the same as `none`: without it the line searches the input for a
   * likely text, while `none` keeps the subject empty.
   */
  subject?: Subject;
}

/**
 * Goes through pathOf because tools name the path field differently.
 */
const file = (input: unknown) => legibleName(pathOf(input));
/**
 * Makes a subject out of one field; a value that is not a string counts as empty.
 */
const field = (name: string) => (input: unknown) => textField(input, name);
const none = () => "";
/**
 * Falls back to an empty record, so that callers can list its values without a check.
 */
const recordOf = (input: unknown, name: string) => (isRecord(input) && isRecord(input[name]) ? input[name] : {});

/** An update names its task by number; not every runtime's result adds what it is called. */
function taskChange(input: unknown, details: unknown): string {
  // The name is sought in the input, then in the stored details, and last comes the number. With
  // taskId "3", status "completed" and no name anywhere, the line reads "#3 · 已完成".
  const id = textField(input, "taskId");
  const name =
    textField(input, "subject") || textField(isRecord(details) && details.task, "subject") || (id && `#${id}`);
  // A status that the table does not know is left out here rather than shown raw.
  return [name, taskStatuses.get(textField(input, "status"))?.label].filter(Boolean).join(" · ");
}

const edit: KnownTool = { Icon: FilePen, subject: file };
/**
 * Both shells must share this very object: isShell compares by identity, so a copy in the table
 * would no longer count as a shell.
 */
const shell: KnownTool = { Icon: SquareTerminal, deed: "运行命令", subject: field("command"), isCode: true };
const subagent: KnownTool = { Icon: Bot, deed: "委派子任务", subject: field("description") };
/** The name may have the folder of the turn's Skills in front. */
const skill = {
  Icon: Blocks,
  deed: "使用技能",
  isSkill: true,
  // The pattern is greedy and cuts up to the last colon, so "a:b:pdf" becomes "pdf".
  subject: (input: unknown) => textField(input, "skill").replace(/^.*:/, ""),
};

/** By their names without a server. One that is not here shows the part of its input that most likely says something. */
const known = new Map(
  Object.entries<KnownTool>({
    web_search: { Icon: Globe, deed: "搜索网页" },
    generate_image: { Icon: ImagePlus, subject: field("prompt") },
    send_local_image: { subject: file },
    suggest_agent_mode: { Icon: Sparkles, deed: "推荐 Agent 模式", subject: none },
    Read: { Icon: FileText, subject: file },
    Edit: edit,
    MultiEdit: edit,
    NotebookEdit: edit,
    Write: { Icon: FilePlus2, subject: file },
    Bash: shell,
    PowerShell: shell,
    TaskOutput: { Icon: ScrollText, subject: field("task_id"), isCode: true },
    TaskStop: { Icon: CircleStop, subject: field("task_id"), isCode: true },
    InstallWindowsShell: { Icon: SquareTerminal, subject: none },
    clipboard_write_text: { subject: field("text") },
    preset_list: { Icon: BriefcaseBusiness, subject: none },
    preset_create: { Icon: BriefcaseBusiness, subject: field("name") },
    preset_copy: { Icon: BriefcaseBusiness, subject: field("name") },
    preset_switch_session: { Icon: BriefcaseBusiness, subject: none },
    preset_propose_update: { Icon: BriefcaseBusiness, subject: none },
    preset_request_default_change: { Icon: BriefcaseBusiness, subject: none },
    preset_commit_change: { Icon: BriefcaseBusiness, subject: none },
    send_file: { Icon: FileUp, subject: file },
    fetch_group_chat_history: { Icon: MessagesSquare, subject: none },
    create_chat_tool: { subject: field("name") },
    update_goal: { Icon: Target, subject: field("summary") },
    propose_goal: { Icon: Target, subject: field("objective") },
    ...Object.fromEntries(
      Object.entries(browserSubjects).map(([name, subject]): [string, KnownTool] => [
        name,
        { subject: (input, _, result) => subject(input, browserAnswer(result)) },
      ]),
    ),
    list_available_agent_models: { subject: none },
    delegate_agent: { deed: "派出子会话", subject: (input) => textField(input, "title", "task") },
    delegate_agents: {
      deed: "派出子会话",
      // Names each delegated item by its title, or by its task when it has no title: items titled
      // 甲 and 乙 read "甲、乙".
      subject: (input) =>
        recordsField(input, "items")
          .map((item) => textField(item, "title", "task"))
          .join("、"),
    },
    wait_for_delegations: { deed: "等待子会话", subject: none },
    list_delegations: { deed: "查看子会话", subject: none },
    get_delegation_results: { deed: "读取子会话结果", subject: none },
    stop_delegation: { deed: "停止子会话", subject: none },
    stop_delegations: { deed: "停止子会话", subject: none },
    answer_delegation_question: {
      deed: "答复子会话",
      // Shows the answers alone, without the keys under which they are stored.
      subject: (input) => Object.values(recordOf(input, "answers")).join("、"),
    },
    continue_delegation: { deed: "续跑子会话", subject: field("message") },
    plan_ppt_visuals: { subject: field("deckIntent") },
    audit_ppt_delivery: { subject: field("filePath") },
    open_file_preview: { Icon: Presentation, deed: "打开预览", subject: field("filePath") },
    inspect_file_preview: { deed: "查看幻灯片", subject: field("filePath") },
    inspect_preview: { deed: "查看效果", subject: field("filePath") },
    present_visualization: { Icon: ChartColumn, subject: field("title") },
    inspect_visualization: { Icon: ChartColumn, subject: none },
    append_global_memory: { deed: "记住", subject: field("entry") },
    search_global_memory: { deed: "回想", subject: field("query") },
    read_global_memory: { deed: "读取记忆", subject: field("relativePath") },
    search_memory: { subject: field("query") },
    Grep: { Icon: Search, subject: field("pattern"), isCode: true },
    Glob: { Icon: FolderSearch, subject: field("pattern"), isCode: true },
    LS: { Icon: FolderOpen, subject: file },
    Skill: skill,
    Agent: subagent,
    Task: subagent,
    AskUserQuestion: {
      Icon: MessageCircleQuestion,
      deed: "向你提问",
      // The first question stands for all of them. With no questions the lookup gives undefined,
      // which textField turns into an empty text.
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

/**
 * Used when a tool's row has no icon of its own. The Record type demands an entry for every group,
 * so a new group does not compile until it has an icon here.
 */
const groupIcons: Readonly<Record<ToolGroupId, LucideIcon>> = {
  web: Globe,
  browser: Globe,
  preview: Eye,
  image: Image,
  "ppt-materials": Presentation,
  memory: Brain,
  "task-graph": ListChecks,
  collaboration: Bot,
  automation: CalendarClock,
  clipboard: ClipboardCopy,
  mcp: Wrench,
};

/**
 * Looks the name up exactly as given, whereas toolDisplay first passes it through ownToolName.
 */
export const isShell = (toolName: string) => known.get(toolName) === shell;

/** Means nothing to people. */
const RANDOM_ID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i;

/** The part of a tool's input that says what the call is about. */
function anySubject(input: unknown): string {
  // Serves tools without a row and rows without a subject. The input's own keys follow the
  // preferred ones, in their order in the input; a name that comes twice does no harm.
  const names = typeof input === "object" && input !== null ? Object.keys(input) : [];
  // Asks for one name at a time, since textField with all the names would stop at the first string
  // even if it is empty or a random id.
  const texts = ["query", "url", "path", "file_path", "command", "name", "title", ...names].map((name) =>
    textField(input, name),
  );
  // If the first text found is a random id and a later field holds "周报", the subject is "周报". With
  // nothing usable it stays empty.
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
  // A path ending in "skills/pdf/SKILL.md" under such a folder gives "pdf". The spread takes icon
  // and deed from the Skill row but replaces its subject function with the finished text.
  if (readSkill) return { ...skill, subject: readSkill };
  const row = known.get(ownToolName(toolName) ?? "");
  // An unknown tool has no row, so every field falls back: the subject to the general search, the
  // two flags to undefined.
  const { subject = anySubject, isCode, isSkill } = row ?? {};
  // A name given by the user switches off group and label, so that the built-in words cannot hide
  // it; the line then reads "调用" and that name, unless the row has a deed.
  const group = !ownName && groupOfOwnTool(toolName);
  // The subject is cut to 200 UTF-16 units, which bounds what a long command or prompt puts into
  // the line.
  return {
    Icon: row?.Icon ?? (group ? groupIcons[group] : Wrench),
    deed: row?.deed ?? ((!ownName && labelOfOwnTool(toolName)) || `调用 ${ownName ?? readableToolName(toolName)}`),
    subject: subject(input, details, result).slice(0, 200),
    isCode,
    isSkill,
  };
}
