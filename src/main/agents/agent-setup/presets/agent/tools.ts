/** The tool server with which an agent manages presets for the person. */
import {
  defineAgentTool,
  jsonOutcome,
  type AgentTool,
  type LeftBehind,
  type ToolOutcome,
} from "@riziro/agent-core/contract";
import {
  BUILTIN_AGENT_PRESETS,
  PRESET_FIELDS,
  PRESET_SCOPES,
  SUPPRESSIBLE_PROMPT_SECTIONS,
  type AgentPreset,
} from "@riziro/shared/presets";
import { TOOL_GROUP_IDS } from "@riziro/shared/product-tools";
import * as z from "zod";
import type { PresetOperation } from "./intents";
import type { PresetOperations } from "./operations";
import type { PresetToolContext } from "./turn-context";

const server = "agent-presets";

const texts = z.array(z.string()).optional();
/**
 * Omitted optional fields stay undefined, while a missing description becomes empty text. Only
 * built-in presets can serve as a base.
 */
const created = {
  name: z.string().trim().min(1),
  description: z.string().default(""),
  promptSections: texts,
  suppressPromptSections: z.array(z.enum(SUPPRESSIBLE_PROMPT_SECTIONS)).optional(),
  disabledToolGroups: z.array(z.enum(TOOL_GROUP_IDS)).optional(),
  disabledTools: texts,
  effort: z.enum(["low", "medium", "high", "max"]).optional(),
  permissionMode: z.enum(["auto", "bypassPermissions", "plan"]).optional(),
  skillSlugs: texts,
  mcpServerNames: texts,
  allowSubagents: z.boolean().optional(),
  basePresetId: z.enum(BUILTIN_AGENT_PRESETS.map(({ id }) => id)).optional(),
};
type CreatedShape = typeof created;
/**
 * Adds each field's description from PRESET_FIELDS. A key of `created` without an entry there
 * would throw as soon as the module loads. Object.fromEntries loses the type of each key, and the
 * cast restores it for `run`.
 */
const createInput = z.object(
  Object.fromEntries(
    Object.entries(created).map(([name, schema]) => [
      name,
      schema.describe(PRESET_FIELDS[name as keyof CreatedShape].description),
    ]),
  ) as unknown as CreatedShape,
);

/**
 * Trims before it measures, so " abc " becomes "abc" and an ID of blanks alone is refused.
 */
const id = z.string().trim().min(1);
const targetInput = {
  targetId: id.describe("目标预设 ID；应先从 preset_list 的 presetReference 读取"),
  targetScope: z.enum(PRESET_SCOPES).describe("目标预设作用域；应与 preset_list 返回值一致"),
};

/** The tools that write refuse whatever the turn's message has not asked for. */
export function createPresetTools(
  operations: PresetOperations,
  context: PresetToolContext,
  isWriting: boolean,
): AgentTool[] {
  /** What goes wrong is told to the agent, and its turn goes on. */
  const outcomeOf = async (work: () => Promise<unknown>): Promise<ToolOutcome> => {
    try {
      return jsonOutcome(await work());
    } catch (error) {
      // Returned rather than thrown: the model reads the message, for example that a proposal is
      // stale, and can react to it.
      return { ...jsonOutcome({ error: (error as Error).message }), isError: true };
    }
  };
  // For create and copy, which leave a new preset behind. `left` is set inside the guarded work
  // once that has succeeded; after an error it remains undefined.
  async function withPreset(work: () => Promise<{ preset: Pick<AgentPreset, "id" | "name"> }>) {
    let left: LeftBehind | undefined;
    const outcome = await outcomeOf(async () => {
      const done = await work();
      left = { id: done.preset.id, name: done.preset.name };
      return done;
    });
    return { ...outcome, left };
  }
  // The Record type demands a tool for every PresetOperation, so adding an operation without one
  // does not compile.
  const writing: Record<PresetOperation, AgentTool> = {
    create: defineAgentTool({
      server,
      name: "preset_create",
      description:
        "仅当用户明确要求创建预设或把当前工作方式固化为预设时使用。只创建当前工作区自定义预设，不切换当前会话，不修改默认预设。",
      input: createInput,
      run: (input) => withPreset(() => operations.create(context, input)),
    }),
    copy: defineAgentTool({
      server,
      name: "preset_copy",
      description: "仅当用户明确要求复制预设时使用。复制为当前工作区自定义预设，不切换当前会话，不修改默认预设。",
      input: () =>
        z.object({
          fromId: id.describe("源预设 ID；应先从 preset_list 的 presetReference 读取"),
          fromScope: z.enum(PRESET_SCOPES).describe("源预设作用域；应与 preset_list 返回值一致"),
          name: id.optional().describe("副本名称；省略自动添加“副本”后缀"),
        }),
      run: ({ fromId, fromScope, name }) =>
        withPreset(() => operations.copy(context, { id: fromId, scope: fromScope }, name)),
    }),
    switch: defineAgentTool({
      server,
      name: "preset_switch_session",
      leaves: "nothing",
      description: "仅当当前用户消息明确要求切换本会话预设时使用。返回能力差异和审计 ID；当前轮能力不变，下一轮生效。",
      input: () => z.object(targetInput),
      // Goes through outcomeOf directly, since a switch makes no new preset to report as left
      // behind.
      run: ({ targetId, targetScope }) =>
        outcomeOf(() => operations.switchSession(context, { id: targetId, scope: targetScope })),
    }),
    propose_update: defineAgentTool({
      server,
      name: "preset_propose_update",
      effect: "reads",
      description:
        "仅当当前用户明确要求修改当前工作区自定义预设时使用。只生成提案，不写盘；返回影响摘要后必须等待用户下一条明确确认。",
      input: () =>
        z.object({
          targetId: id.describe("目标工作区预设 ID；应先从 preset_list 的 presetReference 读取"),
          targetScope: z.literal("workspace").describe("只能更新当前工作区自定义预设"),
          updates: z.record(z.string(), z.unknown()).describe("拟更新字段；提交前会由主进程重新校验并冻结此对象"),
        }),
      // `updates` arrives with arbitrary keys and values; proposeUpdate checks them before a
      // proposal is stored.
      run: ({ targetId, targetScope, updates }) =>
        outcomeOf(() => operations.proposeUpdate(context, { id: targetId, scope: targetScope }, updates)),
    }),
    propose_default: defineAgentTool({
      server,
      name: "preset_request_default_change",
      effect: "reads",
      description:
        "仅当当前用户明确要求设置工作区默认预设时使用。只生成提案，不写盘；返回影响摘要后必须等待用户下一条明确确认。",
      input: () => z.object(targetInput),
      // Shares its input shape with the session switch, but only stores a proposal; the default
      // itself changes in commit.
      run: ({ targetId, targetScope }) =>
        outcomeOf(() => operations.proposeDefault(context, { id: targetId, scope: targetScope })),
    }),
    commit_change: defineAgentTool({
      server,
      name: "preset_commit_change",
      // The person has confirmed exactly this change in their message.
      effect: "reads",
      description:
        "仅当用户刚刚明确确认了当前会话的预设变更提案时使用。无参数提交主进程冻结的提案，模型不能修改提案内容。",
      input: () => z.object({}),
      // The input has no fields because commit works from context.pendingChange. The model can
      // trigger the confirmed change but cannot pass in a different one.
      run: async () => ({ ...(await outcomeOf(() => operations.commit(context))), left: {} }),
    }),
  };
  // Listing is offered in each case, so the model can look up IDs and scopes. `isWriting` adds the
  // other tools as a group; which of them may act in this turn is decided inside each operation,
  // from the context's allowed operations.
  return [
    defineAgentTool({
      server,
      name: "preset_list",
      effect: "reads",
      description: "列出当前工作区可用的全部 Agent 预设，并标注默认预设。",
      input: () => z.object({}),
      run: async () => jsonOutcome(operations.list(context)),
    }),
    ...(isWriting ? Object.values(writing) : []),
  ];
}
