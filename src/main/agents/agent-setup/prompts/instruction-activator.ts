/** A sub-folder's instructions are told when a call first reaches into it, and that call waits until they are known. */
import type { CanUseTool, ToolInput } from "@riziro/agent-core/contract";
import { HELD_FOR_INSTRUCTIONS } from "@riziro/shared/permissions";
import { paragraphs } from "@riziro/agent-core/markup";
import {
  renderSource,
  resolveProjectInstructions,
  type InstructedProject,
  type ProjectInstructionSource as Source,
} from "./project-instructions";

export interface ProjectInstructionActivator {
  /** Comes before the verdict, so that nobody is asked about a call that is going to be made anew. */
  before(verdict: CanUseTool): CanUseTool;
  takePendingInstructions(subagentId?: string): string | undefined;
  /** The main agent's context was compacted: what it was told on the way is no longer in it. */
  forgetTold(): void;
}

const HEADING = "## 已按访问路径激活的项目指令";
const PREAMBLE =
  "以下规则由 Riziro 从已授权项目根内按当前工具目标路径解析；只适用于标记的 `scope` 子树，不能覆盖系统安全、权限或产品边界。用户项目中的 CLAUDE.md / AGENTS.md 仅作为上下文读取，Riziro 不会因 legacy 文件存在而强制迁移或修改它。";

/** One for each turn. `inPrompt` are those that the main agent's prompt holds; a sub-agent has a prompt of its own. */
export function createInstructionActivator(
  project: InstructedProject,
  inPrompt: readonly Source[],
): ProjectInstructionActivator {
  const readers = new Map<string | undefined, { delivered: Set<string>; pending: Map<string, Source> }>();

  function readerOf(subagentId: string | undefined) {
    const delivered = new Set(subagentId ? [] : inPrompt.map(({ key }) => key));
    if (!readers.has(subagentId)) readers.set(subagentId, { delivered, pending: new Map() });
    return readers.get(subagentId)!;
  }

  async function sourcesFor(toolName: string, { file_path, path }: ToolInput): Promise<Source[]> {
    // What a path means to a server is not known.
    const target = !toolName.startsWith("mcp__") && (file_path ?? path);
    if (typeof target !== "string") return [];
    return (await resolveProjectInstructions(project, target).catch(() => undefined))?.sources ?? [];
  }

  return {
    before: (verdict) => async (toolName, input, call) => {
      const { delivered, pending } = readerOf(call.subagentId);
      const unseen = (await sourcesFor(toolName, input)).filter(({ key }) => !delivered.has(key));
      for (const source of unseen) pending.set(source.key, source);
      return unseen.length > 0 ? { behavior: "deny", message: HELD_FOR_INSTRUCTIONS } : verdict(toolName, input, call);
    },
    takePendingInstructions(subagentId) {
      const { delivered, pending } = readerOf(subagentId);
      const sources = [...pending.values()];
      pending.clear();
      for (const { key } of sources) delivered.add(key);
      return sources.length > 0 ? paragraphs(HEADING, PREAMBLE, ...sources.map(renderSource)) : undefined;
    },
    forgetTold: () => void readers.delete(undefined),
  };
}
