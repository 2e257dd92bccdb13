/** What a person types behind "/goal". */
import type { GoalContract } from "./goal";
import type { GoalLimitChanges } from "./limits";

export const GOAL_SUBCOMMANDS = ["status", "edit", "pause", "resume", "stop", "clear"] as const;
export type GoalSubcommand = (typeof GOAL_SUBCOMMANDS)[number];

export type GoalCommand =
  | { type: "not_goal" }
  | { type: "invalid"; reason: string }
  | { type: "start"; goal: string; contract?: GoalContract }
  | { type: GoalSubcommand };

export const GOAL_CONTRACT_FIELD_LIMIT = 240;

/**
 * Keys are in lower case, as the marker is lowered before the lookup; both spellings of constraint
 * fill one field.
 */
const fieldsOfMarkers = {
  verify: "verification",
  constraint: "constraints",
  constraints: "constraints",
  stop: "stopWhen",
} as const satisfies Record<string, keyof GoalContract>;

/**
 * Takes the marker lines out and gives back the rest, trimmed, as the goal. That may be empty,
 * which parseGoalCommand refuses.
 */
function parseGoalContractLines(text: string): { goal: string; contract?: GoalContract } {
  const contract: GoalContract = {};
  const lines = text.split(/\r?\n/).filter((line) => {
    const [, marker, value] = /^[@＠](verify|constraints?|stop)[:：]\s*(\S.*)$/i.exec(line.trim()) ?? [];
    // A marker with nothing behind it stays in the goal as an ordinary line.
    if (!marker || !value) return true;
    const field = fieldsOfMarkers[marker.toLowerCase() as keyof typeof fieldsOfMarkers];
    // The first value that fits wins. One that is too long is dropped without a word, and a later
    // marker may still fill the field.
    if (value.length <= GOAL_CONTRACT_FIELD_LIMIT) contract[field] ??= value;
    return false;
  });
  const goal = lines.join("\n").trim();
  return Object.keys(contract).length > 0 ? { goal, contract } : { goal };
}

export function parseGoalCommand(text: string): GoalCommand {
  const command = /^\/goal(?:\s+([^]*))?$/i.exec(text.trim());
  if (!command) return { type: "not_goal" };
  const [, rest] = command;
  if (!rest) return { type: "invalid", reason: "目标不能为空，例如：/goal 完成登录页" };
  // Only a subcommand that stands alone counts: "/goal stop" stops, "/goal stop the server" starts
  // a goal.
  const subcommand = GOAL_SUBCOMMANDS.find((name) => name === rest.toLowerCase());
  if (subcommand) return { type: subcommand };
  // A single word of Latin letters is taken for a mistyped subcommand, so a goal in them needs a
  // second word or another character.
  if (/^[a-z]+$/i.test(rest)) return { type: "invalid", reason: `未知的 Goal 命令：${rest}` };
  const { goal, contract } = parseGoalContractLines(rest);
  if (!goal) return { type: "invalid", reason: "目标不能为空，契约标记之外需要一行目标描述" };
  return { type: "start", goal, ...(contract && { contract }) };
}

/** The command that sets up this goal, as the conversation shows it. */
export function goalCommandText(goal: string, { verification, constraints, stopWhen }: GoalContract = {}): string {
  const lines = [
    `/goal ${goal}`,
    verification && `@verify: ${verification}`,
    constraints && `@constraint: ${constraints}`,
    stopWhen && `@stop: ${stopWhen}`,
  ];
  // Absent and empty fields drop out alike; a marker without its value would be read back as part
  // of the goal.
  return lines.filter(Boolean).join("\n");
}

/** What the person changes of a goal. */
export interface GoalPatch {
  goal?: string;
  contract?: GoalContract;
  limits?: GoalLimitChanges;
}

/** As the conversation keeps a change. */
export function goalUpdateText({ goal, limits, contract }: GoalPatch): string {
  // The order matters: readGoalUpdate accepts these parts in this one only.
  const lines = [
    "/goal update",
    goal !== undefined && `目标：${goal}`,
    limits && `预算：${JSON.stringify(limits)}`,
    contract && `契约：${JSON.stringify(contract)}`,
  ];
  return lines.filter(Boolean).join("\n");
}

/** Nothing of a text that is none. */
export function readGoalUpdate(text: string): GoalPatch {
  // The goal may span lines, so it matches as little as it can and leaves the budget and contract
  // behind it to their own groups. Those fit on one line each, because JSON.stringify escapes line
  // breaks.
  const parts = /^\/goal update(?:\n目标：([^]*?))?(?:\n预算：(\{.*\}))?(?:\n契约：(\{.*\}))?$/.exec(text) ?? [];
  const [, goal, limits, contract] = parts;
  try {
    return {
      ...(goal !== undefined && { goal }),
      ...(limits && { limits: JSON.parse(limits) as GoalLimitChanges }),
      ...(contract && { contract: JSON.parse(contract) as GoalContract }),
    };
  } catch {
    // One broken part loses the whole change, a readable goal included.
    return {};
  }
}
