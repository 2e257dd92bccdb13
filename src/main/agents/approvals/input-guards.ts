/** Calls that cannot succeed, refused in every mode with words that tell the agent how to do better. */
import { stat } from "node:fs/promises";
import { dirname } from "node:path";
import type { ToolInput } from "@riziro/agent-core/contract";
import { writtenPath } from "@riziro/storage/files";
import { asText, isRecord } from "@riziro/shared";
import { guardProjectHistory } from "./guard-history";

export interface ToolCall {
  toolName: string;
  input: ToolInput;
}

/**
 * A tool that is not listed has nothing required of it: the lookup falls back to an empty list.
 */
const requiredParameters = new Map([
  ["Read", ["file_path"]],
  ["Write", ["file_path", "content"]],
  ["Edit", ["file_path", "old_string", "new_string"]],
  ["Bash", ["command"]],
  ["Glob", ["pattern"]],
  ["Grep", ["pattern"]],
]);
/**
 * Two guards look here, the one for Windows paths and the one for pipes and devices. A shell is
 * left out, since its paths stand inside the command line.
 */
const takesPath = new Set(["Read", "Write", "Edit", "MultiEdit", "Glob", "Grep", "LS"]);

/** What models can put out in one reply. Beyond it, a file has probably lost its end. */
const MAX_WRITE_TOKENS = 64_000;

export const isShell = (toolName: string): boolean => toolName === "Bash" || toolName === "PowerShell";

/**
 * The first name that is neither null nor undefined decides, even when its value is no string: `{
 * file_path: 5, path: "a" }` gives undefined. An empty string comes back as it is, so callers test
 * for it.
 */
export function pathOf({ file_path, notebook_path, path }: ToolInput): string | undefined {
  const given = file_path ?? notebook_path ?? path;
  return typeof given === "string" ? given : undefined;
}

/** The refusal, when there is one. */
export async function guardInput(call: ToolCall, cwd: string): Promise<string | undefined> {
  // A path of another system has no parent here either, and its own refusal says more.
  return (
    guardRequiredToolParameters(call) ??
    guardWindowsPathOnPosix(call) ??
    (await guardWriteParentDirectory(call, cwd)) ??
    (await guardEndlessFile(call, cwd)) ??
    (isShell(call.toolName) ? await guardProjectHistory(asText(call.input.command), cwd) : undefined) ??
    guardWriteSize(call)
  );
}

function guardRequiredToolParameters({ toolName, input }: ToolCall): string | undefined {
  // A path given under another name counts as `file_path`, so a Read with only `path` passes.
  const given: ToolInput = { ...input, file_path: pathOf(input) };
  const isMissing = (name: string) => {
    const value = given[name];
    // Empty text is a value: a Write may make an empty file, and an Edit with an empty
    // `new_string` deletes. Only a command must hold more than blanks.
    return value === undefined || value === null || (name === "command" && typeof value === "string" && !value.trim());
  };
  // An Edit that has the key `edits` is judged by its entries and needs no `old_string` or
  // `new_string` beside them, but still a path.
  const missing =
    toolName === "Edit" && Object.hasOwn(input, "edits")
      ? [...missingInEdits(input.edits), ...["file_path"].filter(isMissing)]
      : (requiredParameters.get(toolName) ?? []).filter(isMissing);
  if (missing.length === 0) return undefined;

  const list = missing.map((name) => `"${name}"`).join(", ");
  if (missing.some((name) => name.startsWith("edits"))) {
    return `Tool "${toolName}" has invalid Pi Edit input: ${list}. Please retry after re-reading the current file and provide path + edits[].oldText/newText; do not reuse oldText from a failed call.`;
  }
  const what = missing.length === 1 ? "parameter" : "parameters:";
  return `Tool "${toolName}" is missing required ${what} ${list}. Please retry with all required parameters filled in.`;
}

function missingInEdits(edits: unknown): string[] {
  const entries = Array.isArray(edits) ? edits.filter(isRecord) : [];
  if (entries.length === 0) return ["edits"];
  // Either spelling will do. The old text must not be empty, the new one may be: `{ oldText: "",
  // newText: "" }` reports only `edits[0].oldText`.
  return entries.flatMap((entry, index) => [
    ...((entry.old_string ?? entry.oldText) ? [] : [`edits[${index}].oldText`]),
    ...(typeof (entry.new_string ?? entry.newText) === "string" ? [] : [`edits[${index}].newText`]),
  ]);
}

function guardWindowsPathOnPosix({ toolName, input }: ToolCall): string | undefined {
  const path = pathOf(input)?.trim() ?? "";
  // A drive letter needs its slash and a share its two backslashes, so a POSIX file called
  // "c:notes" passes.
  if (process.platform === "win32" || !takesPath.has(toolName) || !/^([a-z]:[\\/]|\\\\[^\\])/i.test(path))
    return undefined;
  return `Path "${path}" is a Windows absolute path, but this session runs on ${process.platform}, where it is not absolute and would be resolved relative to the session directory. Use the real POSIX path under the current workspace, or list the target directory first to confirm where things actually live.`;
}

async function guardWriteParentDirectory({ toolName, input }: ToolCall, cwd: string): Promise<string | undefined> {
  const path = pathOf(input);
  // Where "~" leads is for the runtime to say.
  if (toolName !== "Write" || !path?.trim() || path.startsWith("~/")) return undefined;
  const parent = dirname(writtenPath(cwd, path));
  // `stat` follows links, so a link to a folder will do. A file in the parent's place is refused
  // like a missing one.
  if ((await stat(parent).catch(() => undefined))?.isDirectory()) return undefined;
  return `Write target parent directory does not exist: ${parent}. Create the directory explicitly first, then retry the file write. Riziro will not create parent directories implicitly.`;
}

/** Opening a pipe waits for its other end, which no stop ends; in the host, a few such waits would hold up all files. */
async function guardEndlessFile({ toolName, input }: ToolCall, cwd: string): Promise<string | undefined> {
  const path = pathOf(input);
  if (!takesPath.has(toolName) || !path || path === "/dev/null") return undefined;
  // `stat` does not open the file, so asking cannot hang, and it sees a pipe behind a link too. A
  // path that it cannot find passes, for a Write may be about to make it.
  const found = await stat(writtenPath(cwd, path)).catch(() => undefined);
  if (!found || found.isFile() || found.isDirectory()) return undefined;
  return `Path "${path}" is a pipe, socket or device, not a regular file. Tool "${toolName}" cannot open it.`;
}

function guardWriteSize({ toolName, input: { content } }: ToolCall): string | undefined {
  if (toolName !== "Write" || typeof content !== "string") return undefined;
  // About four Latin characters make a token, and one of any other script.
  const others = content.replace(/[\s -~]+/g, "").length;
  // 62,000 Chinese characters and 8,000 Latin letters make 62,000 + 2,000 = 64,000 tokens and
  // still pass; one more letter rounds up to 64,001 and is refused. Accented letters count in
  // full.
  const tokens = others + Math.ceil((content.length - others) / 4);
  if (tokens <= MAX_WRITE_TOKENS) return undefined;
  return `The content for Write tool (~${tokens} estimated tokens, ${content.length} chars) is too large and may be truncated. Please split the write into smaller sequential steps: write the first portion of the file now, then use Edit tool to append remaining sections incrementally.`;
}
