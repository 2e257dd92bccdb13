import type { Reach } from "./programs/looks";

/** "reads" looks at no file of this machine, or at most keeps the agent's own notes; "asks the web" sends a question. */
type RuntimeToolEffect = "runs commands" | "writes files" | "delegates" | "reads" | "asks the web" | { reads: Reach };

const sameFor = (names: string, effect: RuntimeToolEffect) => names.split(" ").map((name) => [name, effect] as const);

/** The tools that the runtimes bring along, and those that stand in for one. Every other says itself what it does. */
const effects = new Map<string, RuntimeToolEffect>([
  ...sameFor("Bash PowerShell", "runs commands"),
  ...sameFor("Write Edit MultiEdit NotebookEdit", "writes files"),
  // Each call of a sub-agent is judged by itself.
  ["Agent", "delegates"],
  ["Read", { reads: "file" }],
  ["Grep", { reads: "tree" }],
  ...sameFor("Glob LS", { reads: "names" }),
  ...sameFor("WebSearch WebFetch", "asks the web"),
  ...sameFor("Skill CompactContext TodoRead TodoWrite", "reads"),
  ...sameFor("TaskCreate TaskUpdate TaskList TaskGet TaskOutput TaskStop", "reads"),
]);

export const runtimeToolEffect = (toolName: string): RuntimeToolEffect | undefined => effects.get(toolName);
export const writesFiles = (toolName: string): boolean => effects.get(toolName) === "writes files";
