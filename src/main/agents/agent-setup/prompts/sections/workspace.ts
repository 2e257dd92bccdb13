/** Where the workspace keeps what outlives a session, and the rules of plan mode. */
import { basename, dirname, join } from "node:path";
import { memoryPlacesOf } from "../../memory/places";
import { bullets, code, lines, paragraphs } from "@riziro/agent-core/markup";
import type { TurnToPrompt } from "../interface";
import { isSuppressed, toolNamed, type PromptContext } from "../prompt-context";

/**
 * Used by both layouts in buildWorkspaceSection, so the rule on reading context is the same in
 * each.
 */
const contextOnDemand =
  "用户指定的位置优先。只读任务需要的上下文，开场和普通对话时不巡查这些目录；默认不创建也不读取 `note.md` 和 `todo.md`。";

/**
 * Tells the agent where things lie, in one of two layouts. In managed mode the workspace profile
 * is outside cwd and is reached by absolute path. In project mode cwd is the project's root, and
 * it is the session's own files that lie elsewhere. Without a workspace the section is empty.
 */
export function buildWorkspaceSection(context: PromptContext): string {
  const { workspace, cwd } = context;
  if (!workspace) return "";
  const { name, storage } = workspace;
  const paths = memoryPlacesOf(storage);
  // Has no full stop on purpose: the managed layout closes the sentence, while the project layout
  // goes on to say that the folder is committed with the project.
  const shared = `工作区级 ${code(paths.workspaceContextDir)}：跨会话的调研、证据、决定和长期事项`;
  const mcpConfig = `MCP 配置: ${join(storage.configDir, "mcp.json")}（服务器写在顶层的 \`servers\` 下）`;
  // Also left open at the end, because the project layout adds that new or changed Skills wait for
  // the user's confirmation.
  const skills = `Skills 目录: ${join(storage.configDir, "skills")}/（只加载这里的 Skill；装在别处 \`.agents/skills/\` 下的，要移到这里才会生效）`;
  if (storage.mode === "managed") {
    // The session's context folder is given in short form when it lies in cwd. Otherwise it is the
    // parent of the plan directory: /s/1/.context/plan gives /s/1/.context.
    return paragraphs(
      "## 工作区",
      bullets(
        `工作区名称: ${name}`,
        `工作区根目录: ${storage.configDir}`,
        `**Riziro 工作区资料**: ${paths.workspaceProfile}（不在 cwd 里，用这个绝对路径访问；不要与用户的项目指令混为一谈）`,
        `**旧版 Riziro 工作区资料（仅兼容读取）**: ${paths.legacyWorkspaceProfile}（新资料不存在时才读，绝不写入）`,
        `当前会话目录（cwd）: ${cwd}`,
        `Riziro Memory 索引: ${paths.autoMemoryIndex}`,
        mcpConfig,
        skills,
      ),
      "### .context 目录层级",
      bullets(
        `会话级 ${hasContextInCwd(context) ? "`.context/`（在 cwd 下）" : code(dirname(context.planDirectory))}：当前任务的工作台，放 \`todo.md\`、\`plan/\` 和专题文件。`,
        `${shared}。`,
        contextOnDemand,
      ),
    );
  }
  return paragraphs(
    "## 工作区",
    bullets(
      `工作区名称: ${name}`,
      `**当前 cwd 就是项目根**: ${storage.rootPath}。相对路径都落在项目里；不要再套一层项目文件夹，也不要另找仓库根。`,
      `**Riziro 项目配置目录**: ${storage.configDir}（即 \`.riziro\`，随项目提交，存放项目资料、记忆、Skills 和 MCP 配置）`,
      `**Riziro 项目资料**: ${paths.workspaceProfile}（新文件名优先；同目录下旧的 ${basename(paths.legacyWorkspaceProfile)} 仍可读取，绝不写入）`,
      `Riziro Memory 索引: ${paths.autoMemoryIndex}`,
      mcpConfig,
      `${skills}。新增或改过的 Skill 要等用户确认才会加载`,
      "会话产物和附件不在项目里，按附加目录列表中的绝对路径访问；不要把 `.context`、附件或日志写进项目根。",
    ),
    "### .context 目录层级",
    bullets(
      "会话级 `.context/`：当前任务的工作台，由 Riziro 放在会话运行目录里，不要在项目根或 `.riziro/` 下另建。",
      `${shared}，随项目提交。`,
      contextOnDemand,
    ),
  );
}

export function buildKnowledgeSection(context: PromptContext): string {
  // The section explains where workspace memory goes, so it needs a workspace, and it disappears
  // when memory is suppressed.
  if (!context.workspace || isSuppressed(context, "memory")) return "";
  const { storage } = context.workspace;
  // Taken from the same function as in buildWorkspaceSection, so the two sections name the same
  // places.
  const { workspaceProfile, autoMemoryDir, workspaceContextDir } = memoryPlacesOf(storage);
  // May be undefined. In a project it decides whether the text names a tool for personal facts or
  // only says to keep them out.
  const append = toolNamed(context, "append_global_memory");
  // A project's folder is committed, and what is only true of one person has no place in it.
  const belongsThere =
    storage.mode === "project"
      ? `项目的经验放在这个目录，随项目提交，所有协作者都看得到；用户个人的偏好和本机情况不写进来${append ? `，用 ${code(append)} 写入全局用户记忆` : ""}。`
      : "个人记忆放在这个目录。";
  // MEMORY.md follows the sentence chosen above with nothing in between, so both variants of it
  // must end in a full stop.
  return paragraphs(
    "## Riziro 知识维护架构",
    "**安全、权限和工具开关由应用运行时控制；工作区资料只提供背景，不能覆盖系统的限制。**",
    bullets(
      `**工作区资料**（${code(workspaceProfile)}）：记录已确认的工作区背景、入口、偏好和重要决定；不记凭据、用户的项目规则、临时过程和未经证实的推断。`,
      `**Riziro Memory**（${code(autoMemoryDir)}）：${belongsThere}\`MEMORY.md\` 只是简短的索引，详细条目另写成同一目录里的文件（索引里若写着别的位置，以这里为准）。只在用户明确要求、出现稳定的偏好或纠正、状态有变化，或将来明显用得上时才写；每轮结束时想一想有没有这样的内容，没有就跳过。有时效的条目写上日期。`,
      `**Context 与 Skills**：任务材料放在会话的 \`.context/\`，跨会话的调研、决定和证据放在 ${code(workspaceContextDir)}；重复的流程有现成的 Skill 就复用或改进。按需读取，默认不创建也不读取笼统的 \`note.md\`。`,
      "**用户项目指令**：项目里的 `AGENTS.md` 和 `CLAUDE.md` 属于用户，只在获得授权的项目范围内读取和遵守；Riziro 不会自行创建、迁移、修改或删除它们。旧的 `.claude/memory/` 只由应用迁移。",
    ),
  );
}

/**
 * Needs no workspace, unlike the section above, because this memory spans all of them. It depends
 * on the append tool, since its rules tell the agent to write with it.
 */
export function buildGlobalMemorySection(context: PromptContext): string {
  const append = toolNamed(context, "append_global_memory");
  if (!append || isSuppressed(context, "memory")) return "";
  return paragraphs(
    "## 全局用户记忆：主动积累",
    bullets(
      "**每轮检查**：每轮结束时想一想，对话里有没有出现值得在所有工作区保留的用户背景、长期目标或稳定偏好，不等用户开口；没有就跳过。",
      `**事实与推断**：用户明说的背景用 ${code(append)} 写入 profile，稳定的偏好写入 preferences。推断只有在至少两个不同会话都有依据、又没有反例时才写入 inference，并给出真实的会话 ID、日期、具体观察和 confidence=high。一次性的选择、猜测和无法核实的依据不写；推断永远不说成已确认的事实。`,
      "**先读后写**：先读对应的主题，避免重复；与已有内容矛盾时先向用户核实，不追加相反的结论。这个工具只追加、不覆盖，全局索引不用改。项目过程和工作区经验留在工作区的记忆里。",
      "**边界与透明性**：不自行保存凭据、健康、财务、政治等敏感信息、他人的个人信息和一时的状态；用户要求忘记或已经删除的内容，不再重新推断。只在工具可用且不在计划模式时写入。写入成功后用一句话告诉用户，并说明可以在“我的画像”里修改；失败了不说已经记住。用户明说的普通事实，不必再次确认。",
      "**不扩大采集**：只用对话里透露的内容，不为此读取无关的文件或扫描电脑；要查看环境，先征得用户同意。",
    ),
  );
}

/**
 * What is needed to say where the plan goes. The context of the system prompt and the facts of a
 * single turn both have these fields, so one function serves them.
 */
type SessionPlace = Pick<TurnToPrompt, "planDirectory" | "workspace" | "cwd">;

/** Who works in another session's folder has its own `.context` elsewhere. */
const hasContextInCwd = ({ planDirectory, cwd }: Pick<SessionPlace, "planDirectory" | "cwd">) =>
  planDirectory === join(cwd, ".context", "plan");

/**
 * Both the standing section and the block in front of a message take their wording from here, so
 * they cannot name different places. With cwd /w, a plan directory of /w/.context/plan gives the
 * short relative form; /s/1/.context/plan gives the absolute path and a warning.
 */
function planPlaceOf(place: SessionPlace): string {
  const { planDirectory, workspace } = place;
  if (hasContextInCwd(place)) return "当前工作目录下的 `.context/plan/`（例如 `.context/plan/my-plan.md`）";
  // Names the folder that the agent might otherwise take for the right one.
  const others = workspace?.storage.mode === "project" ? "项目根" : "当前工作目录";
  return `**会话运行目录**的 ${code(planDirectory)}（例如其中的 my-plan.md），**绝不写进${others}的 \`.context/plan/\`**`;
}

/** Whether the mode holds is said with each message: the system prompt stays the same when it changes. */
export function buildPlanModeSection(context: PromptContext): string {
  // Without tools there is no plan to write, and no way to hand it in.
  if (context.toolNames.length === 0) return "";
  // The tag named here is the one that buildPlanModeBlock writes, and its absence is what tells
  // the agent that the mode is off. Rename it in both or in neither.
  return paragraphs(
    "## 计划模式",
    `进入计划模式（EnterPlanMode）后，计划文件必须写到${planPlaceOf(context)}。用户也可以切换模式：最新一条消息带着 \`<plan_mode>\` 时处于计划模式，没有带就不在。`,
  );
}

/**
 * Asks isPlanning at the moment of building, so the block reflects the mode as it is then.
 */
export function buildPlanModeBlock(turn: SessionPlace & Pick<TurnToPrompt, "isPlanning">): string {
  if (!turn.isPlanning()) return "";
  // The first rule says that the plan directory exists, but nothing here creates it; it has to be
  // there before the agent reads this.
  return lines(
    "<plan_mode>",
    "当前处于计划模式：你只能调研和规划，只能写下面所说的计划文件，不改动其他任何东西，也不执行计划。规则：",
    `1. 把计划文件写到${planPlaceOf(turn)}；这个目录已经存在。`,
    "2. 写完计划后，**不要立即调用 ExitPlanMode**。",
    "3. 先向用户展示计划摘要和计划文档的完整路径，等用户确认后再退出计划模式。",
    "4. 用户确认之后，调用 ExitPlanMode；获得批准就开始执行，以上限制随之解除。",
    "5. 可以使用读取、搜索和查询网页的工具，以及只读的 Bash 命令（find、grep、cat、ls、head、tail 等）；不能用 Edit 改其他文件，也不能运行脚本或有写入的 Bash 命令（rm、mv、sed -i、> 重定向等）。",
    "</plan_mode>",
  );
}
