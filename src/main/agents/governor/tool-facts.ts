/** What a tool call has shown, without what it read or printed: of that only a hash is kept. */
import { createHash, randomUUID } from "node:crypto";
import type { ToolFact } from "./events";

interface HarnessToolResult {
  toolName: string;
  toolUseId: string;
  input: Record<string, unknown>;
  text: string;
  isError: boolean;
  /** Where and how long it ran. */
  cwd: string;
  durationMs: number;
}

const hash = (text: string) => createHash("sha256").update(text).digest("hex");
/**
 * Differences in spacing must not change the hash, or a check run as "npm  test" would not match
 * the criterion "npm test".
 */
const plainCommand = (command: string) => command.trim().replace(/\s+/g, " ");

/**
 * The whole prefix is optional, so "vitest" and "npx vitest" are both recognised.
 */
const RUNNER = String.raw`(?:(?:npx|bunx|pnpm exec|uv run|poetry run|python3? -m) )?`;
/**
 * The space at the end belongs to the pattern: "npm test" and "npm run test" both match once the
 * script's name follows.
 */
const SCRIPT = String.raw`(?:npm|pnpm|yarn|bun|deno|make|cargo|go|dotnet|mvn|gradle|\./gradlew)(?: run| task)? `;
/**
 * A check must stand at the start or after ; or &, so "cd app && npx vitest" is a test while "echo
 * npm test" is a plain command. The order of the entries decides between several matches: "npm run
 * build && npm test" counts as test.
 */
const CHECKS = Object.entries({
  test: `${SCRIPT}test|node --test|${RUNNER}(?:vitest|jest|mocha|pytest|unittest|playwright test)`,
  typecheck: `${SCRIPT}(?:type-?check|check|vet)|${RUNNER}(?:tsc|mypy|pyright)`,
  lint: `${SCRIPT}(?:lint|clippy)|${RUNNER}(?:eslint|ruff|flake8)`,
  build: `${SCRIPT}(?:build|compile)`,
}).map(([category, programs]) => ({ category, pattern: new RegExp(`(?:^|[;&] ?)(?:${programs})\\b`) }));

const categoryOf = (command: string) => CHECKS.find(({ pattern }) => pattern.test(command))?.category ?? "command";

/** What a fact about this very command has as its `commandHash`. A criterion in prose has none. */
export function verificationCriterionKey(criterion: string): string | undefined {
  // A criterion may be written as code, so one pair of enclosing backticks is removed before
  // hashing.
  const command = plainCommand(criterion.replace(/^`(.*)`$/, "$1"));
  // With undefined here, evaluateTaskVerification leaves the task pending, because no fact could
  // ever match the criterion.
  return categoryOf(command) === "command" ? undefined : hash(command);
}

const FILE_KINDS: readonly [names: RegExp, kind: ToolFact["kind"]][] = [
  [/^read$/i, "file_read"],
  [/^(?:grep|glob|find|ls)$/i, "observation"],
  [/^(?:write|edit|multiedit)$/i, "file_mutation"],
];
const TASK_TOOLS = /^(?:taskcreate|taskupdate|mcp__.+__riziro_task_(?:create|update))$/i;

export function buildToolFact(
  scope: Pick<ToolFact, "goalId" | "turnId" | "taskId">,
  result: HarnessToolResult,
): ToolFact {
  // The id of the call serves as fingerprint; watchTurn uses it to avoid recording the same call
  // twice.
  const { toolName, toolUseId: fingerprint } = result;
  return { id: randomUUID(), ...scope, timestamp: Date.now(), toolName, ...describe(result), fingerprint };
}

type Description = Pick<ToolFact, "kind" | "outcome" | "subject" | "summary">;

/**
 * The kinds are tried in order: commands, file tools, task tools, then everything else. Success
 * needs a recognised tool; an unrecognised one that reports no error remains unknown.
 */
function describe(result: HarnessToolResult): Description {
  const { toolName, input, text, isError } = result;
  if (/^(?:bash|powershell)$/i.test(toolName)) return describeCommand(result);
  const fileKind = FILE_KINDS.find(([names]) => names.test(toolName))?.[1];
  if (fileKind) {
    // An empty file_path is passed over, so that path still gets its turn.
    const path = [input["file_path"], input["path"]].find(
      (one): one is string => typeof one === "string" && one !== "",
    );
    // Without a path there is nothing the fact could be about, so even a call without error is
    // merely unknown.
    const outcome = isError ? "failure" : path ? "success" : "unknown";
    const subject = { path, [fileKind === "file_mutation" ? "outputHash" : "resultHash"]: hash(text) };
    // A missing path drops out of the summary: "Read success src/a.ts", but "Grep unknown".
    return { kind: fileKind, outcome, subject, summary: [toolName, outcome, path].filter(Boolean).join(" ") };
  }
  const isOfTask = TASK_TOOLS.test(toolName);
  const outcome = isError ? "failure" : isOfTask ? "success" : "unknown";
  const summary = `${toolName} ${outcome}`;
  if (!isOfTask) return { kind: "external_or_unknown", outcome, subject: { resultHash: hash(text) }, summary };
  // The id is accepted under three spellings, and null marks what the call did not name.
  const subject = {
    taskId: input["taskId"] ?? input["task_id"] ?? input["id"] ?? null,
    status: input["status"] ?? null,
  };
  return { kind: "task_graph", outcome, subject, summary };
}

/** The tools for commands answer only to exit code 0 with a result, and name every other one in an error. */
function exitCodeOf({ input, text, isError }: HarnessToolResult): number | undefined {
  // That a command was started in the background proves nothing.
  if (!isError) return input["run_in_background"] === true ? undefined : 0;
  // The tool's last words. Anywhere else they would be the command's own.
  const code = /exited with code (\d+)\s*$/.exec(text.slice(-100))?.[1];
  // An error that doesn't end in these words, a timeout for instance, yields undefined.
  // describeCommand still counts it as a failure.
  return code === undefined ? undefined : Number(code);
}

function describeCommand(result: HarnessToolResult): Description {
  const { toolName, input, text, isError, cwd, durationMs } = result;
  // Input without a command in text form is treated as an empty command, which falls into the
  // category "command".
  const command = plainCommand(typeof input["command"] === "string" ? input["command"] : "");
  const category = categoryOf(command);
  const exitCode = exitCodeOf(result);
  // The error flag goes first, so a failure needs no exit code. A command sent to the background
  // has neither an error nor a code and stays unknown.
  const outcome = isError ? "failure" : exitCode === 0 ? "success" : "unknown";
  // Exit code, duration and folder are given together or not at all. A failed test run with code 1
  // reads "Bash test failure exit=1".
  return {
    kind: category === "command" ? "command" : "verification_command",
    outcome,
    subject: {
      commandHash: hash(command),
      category,
      ...(exitCode !== undefined && { exitCode, durationMs, cwd }),
      ...(outcome === "success" && { executionEvidence: "tool_result_success" }),
      outputHash: hash(text),
    },
    summary: `${toolName} ${category} ${outcome}${exitCode === undefined ? "" : ` exit=${exitCode}`}`,
  };
}
