import type { TaskGraphNode } from "@riziro/shared/messages";

/**
 * Agents write a task as text, and what it is tied to as marks in that text:
 *
 *     @dependsOn: task-1, task-2
 *     @forkFrom: task-3
 *     @artifact: docs/report.md
 *     @verify: npm test
 *     @usage: tokens=1200, tools=3, duration=45000
 *     abandon: why the task was given up
 */
const marks = "dependsOn|forkFrom|artifact|verify|usage";
const markPattern = new RegExp(`\\n?[ \\t]?@(${marks})\\b[ \\t]*[:：]?(.*?)(?=[ \\t]@(?:${marks})\\b|$)`, "gim");
const abandonPattern = /\n?^[ \t]*abandon[:：](.*)$/im;

interface TaskText {
  /** Without the marks, but with what proves the task done: people and agents read that too. */
  text: string;
  dependsOn: string[];
  forkFrom?: string;
  /** Paths of what the task produces. */
  artifacts: string[];
  /** What proves the task done. */
  criteria: string[];
  usage?: TaskUsage;
  abandonReason?: string;
}

export function parseTaskText(source: string): TaskText {
  const values = (mark: string) =>
    [...source.matchAll(markPattern)]
      .filter(([, name]) => name!.toLowerCase() === mark.toLowerCase())
      .map(([, , value]) => value!.trim())
      .filter((value) => value !== "");
  const ids = (mark: string) =>
    [...new Set(values(mark).flatMap((value) => value.split(/[\s,，、]+/)))].filter(Boolean);

  const [forkFrom] = ids("forkFrom");
  const usage = values("usage").map(parseTaskUsageLine).find(Boolean);
  const abandonReason = abandonPattern.exec(source)?.[1]?.trim();
  return {
    text: source
      .replace(markPattern, (mark, name: string) => (name.toLowerCase() === "verify" ? mark : ""))
      .replace(abandonPattern, "")
      .trim(),
    dependsOn: ids("dependsOn"),
    ...(forkFrom && { forkFrom }),
    artifacts: values("artifact"),
    criteria: values("verify"),
    ...(usage && { usage }),
    ...(abandonReason && { abandonReason }),
  };
}

/** The description with what the task depends on and comes from written into it. */
export function annotateTaskDescription(description: string, dependsOn: readonly string[], forkFrom?: string): string {
  const known = parseTaskText(description);
  const missing = dependsOn.filter((id) => !known.dependsOn.includes(id));
  return [
    description.trimEnd(),
    missing.length > 0 ? `@dependsOn: ${missing.join(", ")}` : "",
    forkFrom && !known.forkFrom ? `@forkFrom: ${forkFrom}` : "",
  ]
    .filter((line) => line !== "")
    .join("\n");
}

interface TaskUsage {
  totalTokens?: number;
  toolUses?: number;
  durationMs?: number;
}

const usageFields = new Map<string, keyof TaskUsage>([
  ["tokens", "totalTokens"],
  ["tools", "toolUses"],
  ["duration", "durationMs"],
]);

/** What a task took, from a line that holds "tokens=1200, tools=3, duration=45000"; undefined when it tells nothing. */
export function parseTaskUsageLine(line: string): TaskUsage | undefined {
  const usage: TaskUsage = {};
  for (const pair of line.split(",")) {
    const [key = "", value = ""] = pair.split("=");
    const field = usageFields.get(key.trim().split(/\W/).at(-1)!); // words may stand before the first key
    const amount = Number.parseInt(value.trim(), 10);
    if (field && !Number.isNaN(amount)) usage[field] = amount;
  }
  return Object.keys(usage).length > 0 ? usage : undefined;
}

interface TaskVerificationContract {
  /** Without criteria and artifacts nothing can be proven. */
  required: boolean;
  explicitCriteria: string[];
  artifacts: string[];
}

export function getTaskVerificationContract({
  description,
  artifact,
}: Pick<TaskGraphNode, "description" | "artifact">): TaskVerificationContract {
  const { criteria } = parseTaskText(description);
  return { required: criteria.length + artifact.length > 0, explicitCriteria: criteria, artifacts: artifact };
}
