/**
 * "read" looks and changes nothing; "write" adds or changes something that can be put right; "external" acts on the
 * world outside or costs money; "destructive" ends or deletes something for good.
 */
export type ToolRisk = "read" | "write" | "external" | "destructive";

/**
 * The type parameter carries the exact name, so that ProductToolName can be read off the groups as
 * a union of literals. Without an argument it is any string, which lets lists such as PRESET_TOOLS
 * hold tools of different names together.
 */
export interface ProductTool<Name extends string = string> {
  /** As the model knows it, without the name of the server that offers it. */
  readonly name: Name;
  /**
   * What labelOfOwnTool answers, with or without a server in front: "mcp__web__WebSearch" is cut
   * to "WebSearch" and gives "搜索网页". Should OTHER_TOOLS hold the same name, the label here wins,
   * because the map of labels takes in the preset tools last.
   */
  readonly label: string;
  /**
   * Says what the label has no room for, such as costs, data that leaves the machine or content
   * that gets lost. It is not part of the labels that labelOfOwnTool looks up.
   */
  readonly hint: string;
  /**
   * Follows from what a call may bring about, not from how it looks: BrowserScroll is "read",
   * whereas BrowserClick is "external" because a click can submit a form or place an order.
   */
  readonly risk: ToolRisk;
}

/**
 * TOOL_GROUPS is only checked against this shape by "satisfies" and keeps its own narrower type,
 * from which the ids and names are derived. Annotating the constant with this interface instead
 * would widen both to string. The list of tools has to be readonly, since "as const" makes
 * readonly tuples that do not fit a mutable array.
 */
export interface ToolGroup {
  /**
   * Becomes a member of ToolGroupId, and isToolGroupId accepts exactly these strings, so renaming
   * one makes ids that were kept elsewhere unknown. It is not the name of a server: groupOfOwnTool
   * finds "memory" for "mcp__memory-archive__search_memory" by the tool's name alone.
   */
  readonly id: string;
  readonly label: string;
  readonly hint: string;
  /**
   * A name should stand in one group only, because groupOfOwnTool stops at the first group that
   * has it. PRESET_TOOLS joins these lists in order behind BASE_TOOLS. A base tool such as "Bash"
   * is therefore a preset tool, yet has no group.
   */
  readonly tools: readonly ProductTool[];
}

/**
 * Builds one entry of the catalog. Name is inferred from the argument as a literal, so "WebSearch"
 * stays the type "WebSearch"; the "as const" around TOOL_GROUPS does not reach into the result of
 * a call and could not do this. The risk falls back to "read", so a tool that changes, spends or
 * deletes something has to name its risk, or it will pass for one that only looks. The compiler
 * does not notice when it is left out.
 */
const tool = <Name extends string>(
  name: Name,
  label: string,
  hint: string,
  risk: ToolRisk = "read",
): ProductTool<Name> => ({ name, label, hint, risk });

/** What a preset can switch off, as groups or one by one; in the order and with the words of its editor. */
export const TOOL_GROUPS = [
  {
    id: "web",
    label: "网页检索",
    hint: "搜索公开网页并读取指定页面的正文",
    tools: [
      tool("WebSearch", "搜索网页", "按关键词查找时效性信息、官方文档和报错资料，关键词会发送给搜索服务"),
      tool("WebFetch", "抓取网页", "读取一个公开网址的正文，不能登录，也不能操作页面"),
    ],
  },
  {
    id: "browser",
    label: "浏览器",
    hint: "在会话自己的浏览器标签页里打开、查看和操作网页",
    tools: [
      tool("BrowserObserve", "观察页面", "列出当前页面上可操作的元素，供后续点击和填写引用"),
      tool("BrowserNavigate", "打开网址", "让 Agent 的标签页前往指定网址", "external"),
      tool("BrowserGoBack", "后退", "回到标签页的上一个页面"),
      tool("BrowserGoForward", "前进", "前往标签页的下一个页面"),
      tool("BrowserReload", "刷新页面", "重新加载标签页的当前页面"),
      tool("BrowserScroll", "滚动页面", "滚动页面，或滚动页面内的一个区域"),
      tool("BrowserExtract", "提取内容", "按文本、链接、表格或属性提取页面内容"),
      tool("BrowserWaitFor", "等待条件", "等到网址、文字或元素出现再继续"),
      tool("BrowserClick", "点击元素", "点击页面元素，可能提交表单、下单或发送内容", "external"),
      tool("BrowserFill", "填写内容", "向输入框填入文字", "external"),
      tool("BrowserPress", "按键输入", "向页面发送按键，回车可能提交表单", "external"),
      tool("BrowserDomAction", "按选择器操作", "用 CSS 选择器聚焦、填写、点击或查看元素", "external"),
      tool("BrowserExecuteJavaScript", "执行脚本", "在页面里运行 JavaScript，能做到该网站允许的一切", "external"),
      tool("BrowserScreenshot", "页面截图", "截取页面供 Agent 自己观察，不会发送给用户"),
      tool("BrowserListTabs", "列出标签页", "查看本会话打开了哪些标签页"),
      tool("BrowserNewTab", "新建标签页", "打开一个由 Agent 使用的标签页", "external"),
      tool("BrowserSelectTab", "切换标签页", "改用另一个已打开的标签页"),
      tool("BrowserCloseTab", "关闭标签页", "关闭标签页，页面上没有提交的内容会丢失", "destructive"),
      tool("BrowserPreviewOpen", "预览本地页面", "在浏览器标签页里打开会话文件夹里的文件"),
    ],
  },
  {
    id: "preview",
    label: "文件预览与可视化",
    hint: "让 Agent 看到文件的实际排版，并在会话里展示图表和交互说明",
    tools: [
      tool("open_file_preview", "打开 PPTX 预览", "在会话里打开用户同样看得到的演示文稿预览"),
      tool("inspect_file_preview", "检查 PPTX 页面", "查看正在预览的演示文稿页面图像"),
      tool("inspect_preview", "检查文件预览", "读取文档、表格、PDF、网页等文件的内容或页面图像"),
      tool("present_visualization", "展示可视化", "在会话里发布图表或交互说明，也能更新已发布的一份", "write"),
      tool("inspect_visualization", "读取可视化", "读回已发布的可视化内容与对象列表"),
    ],
  },
  {
    id: "image",
    label: "图片与皮肤",
    hint: "发送本地图片、AI 生图和制作界面皮肤",
    tools: [
      tool("send_local_image", "发送本地图片", "把能读取的文件夹里的图片放进回复"),
      tool("generate_image", "生成图片", "用 AI 生成或修改图片，会产生费用，参考图会发送给生图服务", "external"),
      tool("create_skin", "制作皮肤", "生成并安装一套 Riziro 界面皮肤", "write"),
    ],
  },
  {
    id: "ppt-materials",
    label: "PPT 交付",
    hint: "制作演示文稿前规划每页主视觉，完成后审计成品",
    tools: [
      tool("plan_ppt_visuals", "规划 PPT 视觉", "为每一页确定真实图片、图表、图解或数据大字"),
      tool("audit_ppt_delivery", "审计 PPT 交付", "清点成品每页的图片、图表和文字，指出计划里有而页面上没有的主图"),
    ],
  },
  {
    id: "memory",
    label: "长期记忆",
    hint: "检索工作区与个人的长期记忆，并沉淀新的稳定信息",
    tools: [
      tool("search_memory", "搜索工作区记忆", "在当前工作区的记忆归档里全文检索"),
      tool("search_global_memory", "搜索全局记忆", "检索所有工作区共享的用户背景与偏好"),
      tool("read_global_memory", "读取全局记忆", "读取全局记忆的索引或一个主题文件"),
      tool(
        "append_global_memory",
        "追加全局记忆",
        "写入跨工作区保留的用户背景、偏好或推断，可在“我的画像”修改",
        "write",
      ),
    ],
  },
  {
    id: "task-graph",
    label: "任务图",
    hint: "把多步工作记录成有先后关系的任务，并随进展更新",
    tools: [
      tool("riziro_task_create", "创建任务", "在会话的任务图里新增一步及其依赖", "write"),
      tool("riziro_task_update", "更新任务", "更新任务的状态、依赖或放弃原因", "write"),
    ],
  },
  {
    id: "collaboration",
    label: "子会话",
    hint: "把互不相关的工作交给几个子会话同时做，再汇总结果",
    tools: [
      tool("list_available_agent_models", "查看可用模型", "列出当前渠道下子会话可以使用的模型"),
      tool("delegate_agent", "委派子任务", "启动一个子会话执行任务，会消耗模型用量", "external"),
      tool("delegate_agents", "批量委派", "一次启动多个子会话，用量随数量增加", "external"),
      tool("wait_for_delegations", "等待子任务", "等待子会话完成、提问或超时"),
      tool("list_delegations", "列出子任务", "查看本会话委派了哪些任务及其状态"),
      tool("get_delegation_results", "读取子任务结果", "按编号取回子会话的结果摘要"),
      tool("continue_delegation", "追加子任务指令", "让已结束的子会话带着原有上下文继续", "external"),
      tool("answer_delegation_question", "代答子会话", "回答子会话的提问或批准它的权限请求", "external"),
      tool("stop_delegation", "停止子任务", "中断一个正在运行的子会话", "destructive"),
      tool("stop_delegations", "批量停止", "中断多个正在运行的子会话", "destructive"),
    ],
  },
  {
    id: "automation",
    label: "定时任务与规划",
    hint: "管理无人值守的定时任务，以及规划中心的待办和日程",
    tools: [
      tool("list_automations", "列出定时任务", "查看已有的定时任务及其启用状态"),
      tool("get_automation", "读取定时任务", "查看一个定时任务的设置和运行记录"),
      tool("create_automation", "创建定时任务", "新建到点自动运行的任务，每次运行都消耗模型用量", "external"),
      tool("update_automation", "修改定时任务", "修改提示词、频率或启用状态", "external"),
      tool("delete_automation", "删除定时任务", "删除任务，之后不再运行", "destructive"),
      tool("run_automation_now", "立即运行", "不等时间到，马上运行一次", "external"),
      tool("list_todos", "列出待办", "查看当前工作区的待办"),
      tool("get_todo", "读取待办", "读取一条待办的最新内容"),
      tool("create_todo", "创建待办", "新建待办，可带截止时间和提醒", "write"),
      tool("update_todo", "修改待办", "修改待办内容或标记完成", "write"),
      tool("list_calendar_events", "列出日程", "查看当前工作区的本地日程"),
      tool("get_calendar_event", "读取日程", "读取一条日程的最新内容"),
      tool("create_calendar_event", "创建日程", "新建会议、约会等有起止时间的安排", "write"),
      tool("update_calendar_event", "修改日程", "修改日程的时间或内容", "write"),
      tool("delete_calendar_event", "删除日程", "删除一条本地日程", "destructive"),
    ],
  },
  {
    id: "clipboard",
    label: "系统剪贴板",
    hint: "把文本放进系统剪贴板，供用户粘贴",
    tools: [tool("clipboard_write_text", "写入剪贴板", "替换剪贴板里现有的内容", "write")],
  },
  {
    id: "mcp",
    label: "MCP 连接管理",
    hint: "查看和重启当前工作区的 MCP 服务器连接",
    tools: [
      tool("list_mcp_servers", "查看 MCP 连接", "列出工作区的 MCP 服务器及其连接状态"),
      tool("restart_mcp_server", "重启 MCP 连接", "关闭并重建一个服务器的连接，下一轮消息生效", "write"),
    ],
  },
] as const satisfies readonly ToolGroup[];

/**
 * What every agent works with. They belong to no group, so a preset that leaves out all of the product's own features
 * still has them; each goes only by its name.
 */
export const BASE_TOOLS = [
  tool("Bash", "执行命令", "在终端里运行命令和脚本；停用后 Agent 不能运行任何程序", "destructive"),
];

/** What tools do that no preset names: the product's others, and those of the runtimes. */
export const OTHER_TOOLS = {
  PowerShell: "执行命令",
  Read: "读取文件",
  Write: "写入文件",
  Edit: "编辑文件",
  ReadDocument: "读取文件",
  EditEncoded: "编辑文件",
  MultiEdit: "编辑文件",
  NotebookEdit: "编辑笔记本",
  Grep: "搜索文件内容",
  Glob: "查找文件",
  LS: "列出目录",
  Agent: "委派子任务",
  TaskOutput: "查看后台任务输出",
  TaskStop: "停止后台任务",
  InstallWindowsShell: "安装 Git Bash",
  update_goal: "汇报目标进展",
  propose_goal: "提议建立 Goal",
  preset_list: "查看预设",
  preset_create: "创建预设",
  preset_copy: "复制预设",
  preset_switch_session: "切换会话预设",
  preset_propose_update: "提议修改预设",
  preset_request_default_change: "提议更换默认预设",
  preset_commit_change: "提交预设变更",
  create_chat_tool: "给 Chat 添加工具",
  send_file: "发送文件",
  fetch_group_chat_history: "读取群聊记录",
};

/** The product's tools can be defined on no other server. So each of these names is reserved. */
export const PRODUCT_TOOL_SERVERS = [
  "automation",
  "planning",
  "memory-archive",
  "global-memory",
  "collaboration",
  "task-graph",
  "visualization",
  "agent-preview",
  "agent-image-output",
  "agent-gpt-image",
  "agent-skin",
  "ppt-delivery",
  "clipboard",
  "browser",
  "windows-shell",
  "goal",
  "goal_proposal",
  "agent-presets",
  "web",
  "plan",
  "shell",
  "texts",
  "mcp",
  "background",
  "feishu_chat",
  "messenger",
  "chat-tools",
] as const;

/**
 * A union of the literal names, which the "as const" above keeps from widening to string. At run
 * time ownToolName compares with the same list: "mcp__web__WebFetch" gives "WebFetch",
 * "mcp__docs__search" gives undefined, and a name without such a prefix counts as the product's
 * own. A server's name must not contain two underscores in a row, because the pattern ends it at
 * the first pair: "mcp__a__b__c" is read as server "a" with the tool "b__c".
 */
export type ProductToolServer = (typeof PRODUCT_TOOL_SERVERS)[number];
/** Each has its words here, so that nobody is asked about a call by a name that only models know. */
export type ProductToolName =
  | (typeof TOOL_GROUPS)[number]["tools"][number]["name"]
  | (typeof BASE_TOOLS)[number]["name"]
  | keyof typeof OTHER_TOOLS;
