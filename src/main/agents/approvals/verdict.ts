/** Whether a tool call may run. A call that waits is judged again whenever the mode or the session's grants change. */
import { isDeepStrictEqual } from "node:util";
import type { PermissionMode } from "@riziro/shared/permissions";
import type { AgentGrant } from "@riziro/shared/sessions";

export interface CallFacts {
  /**
   * The call only "reads", "browses" with the person's logins, "interacts" with a page there, "delegates" to others
   * that are judged by themselves, "plans" by writing a plan file, "edits" a file that a rewind takes back, "remembers"
   * what the person said, or "acts" in any other way.
   */
  effect: "reads" | "browses" | "interacts" | "delegates" | "plans" | "edits" | "remembers" | "acts";
  /** Why a person should look, whatever they have allowed before. */
  concern?:
    | "secret"
    | "leak"
    | "unknown"
    | "configuration"
    | "startup"
    | "dangerous"
    | "final"
    | "repository"
    | "settings"
    | undefined;
  /** What the agent has written goes to somebody else's machine. */
  sends?: boolean;
  /**
   * The call names a file in which projects keep their keys. To look there is usual work, and to send something
   * afterwards is not.
   */
  readsKeys?: boolean;
  /** The part of a command that is dangerous, or the file that makes it so. */
  culprit?: string;
  /** The person's files that it takes away, as they are to be shown. An empty folder ends with a slash. */
  removed?: readonly string[];
  /** The call runs when all of them have been given. Absent when it can only be allowed once. */
  grants?: readonly AgentGrant[];
  planFile?: string;
}

type Verdict = { kind: "allow" } | { kind: "ask" } | { kind: "refuse"; message: string };

interface Circumstances {
  mode: PermissionMode;
  grants: readonly AgentGrant[];
  planDirectory: string;
  readsOnly?: boolean | undefined;
}

export function verdictOn(toolName: string, facts: CallFacts, circumstances: Circumstances): Verdict {
  const { mode, grants, planDirectory, readsOnly } = circumstances;
  if (mode === "bypassPermissions" && !readsOnly) return { kind: "allow" };
  const { concern, grants: needed } = facts;
  const kind = needed?.every((grant) => grants.some((given) => isDeepStrictEqual(given, grant))) ? "allow" : "ask";
  const unlessConcerned = { kind: concern ? kind : "allow" } as const;
  if (facts.effect === "reads") return unlessConcerned;
  if (readsOnly) return { kind: "refuse", message: READS_ONLY };
  if (facts.effect === "delegates" || facts.effect === "browses") return unlessConcerned;
  if (mode === "plan") {
    return facts.effect === "plans"
      ? { kind: "allow" }
      : { kind: "refuse", message: planRefusal(toolName, facts, planDirectory) };
  }
  return facts.effect === "acts" ? { kind } : unlessConcerned;
}

export const READS_ONLY =
  "这是只读任务：只能读取和搜索，不能修改文件、调用会产生影响的工具，也不能在后台运行命令。请用已经读到的内容完成任务，并说明还需要做什么";

function planRefusal(toolName: string, { effect, concern, culprit }: CallFacts, planDirectory: string): string {
  if (effect === "interacts") return "计划模式下不允许进行网页交互。";
  if (toolName === "Write" || toolName === "Edit") {
    // After a switch in mid-turn, this is the only place where the agent learns of the folder.
    return `计划模式下仅允许写入当前会话 .context/plan/ 目录内的 Markdown 计划文件（${planDirectory}）`;
  }
  if (toolName.startsWith("mcp__"))
    return "计划模式下不允许调用 MCP 工具；请在计划审批通过后执行可能具有副作用的外部操作";
  if (concern === "repository") {
    return "计划模式下不允许在这个仓库里运行 git：它自己的配置会启动其他程序或连接别的服务器，或无法确认不会。请改用 Read、Grep、Glob 调研";
  }
  if (concern === "settings") {
    return `计划模式下不允许在这里运行这条命令：它会听从 ${culprit}，其中的内容可能启动其他程序、改写文件或把密钥发给别人，或无法确认不会。请改用 Read、Grep、Glob 调研`;
  }
  const refusal = "计划模式下不允许执行写操作，请在计划审批通过后再执行";
  return toolName === "Bash"
    ? `${refusal}。现在只能运行确定只读的命令（ls、cat、grep、rg、find、sed -n、git log 等及其管道），不能运行脚本、重定向到文件或使用 $(…)`
    : refusal;
}
