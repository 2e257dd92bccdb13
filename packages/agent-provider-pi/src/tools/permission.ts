import { existsSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import type { CanUseTool, ToolInput } from "@riziro/agent-core/contract";
import { isRecord, parseJson } from "@riziro/shared";
import { withDriveLetter } from "@riziro/shared/paths";
import { unlessAborted, type PiTool } from "./definition";
import { piToolDisplayName, toLibraryInput, toPermissionToolInput } from "./vocabulary";

const TOOLS_WITH_PATH = ["read", "write", "edit", "grep", "find", "ls"];
const READING_TOOLS = ["read", "grep", "find", "ls"];

/** The tool, running only when and as the host allows. */
export function behindPermission(tool: PiTool, { cwd, canUseTool }: { cwd: string; canUseTool: CanUseTool }): PiTool {
  const { name } = tool;

  function located(input: ToolInput): ToolInput {
    if (!TOOLS_WITH_PATH.includes(name)) return input;
    return { ...input, path: resolveToolPath(typeof input["path"] === "string" ? input["path"] : ".", cwd) };
  }

  return {
    ...tool,
    executionMode: READING_TOOLS.includes(name) ? "parallel" : (tool.executionMode ?? "sequential"),
    // Strict schemas are refused by many who only imitate a protocol.
    constrainedSampling: false,
    prepareArguments(input) {
      const usual = isRecord(input) ? toLibraryInput(name, withListsInText(tool.parameters, input)) : input;
      return tool.prepareArguments?.(usual) ?? usual;
    },
    async execute(toolUseId, input, signal = new AbortController().signal, ...rest) {
      const asked = toPermissionToolInput(name, located(input as ToolInput));
      // Answers come from the person alone.
      if (name === "AskUserQuestion") delete asked["answers"];
      const decision = await unlessAborted(canUseTool(piToolDisplayName(name), asked, { toolUseId, signal }), signal);
      if (decision.behavior === "deny") throw new Error(decision.message);
      const { updatedInput } = decision;
      const moved = "file_path" in asked && updatedInput["file_path"] !== asked["file_path"];
      const approved = toLibraryInput(
        name,
        moved ? { ...updatedInput, path: updatedInput["file_path"] } : updatedInput,
      );
      return tool.execute(toolUseId, located(approved), signal, ...rest);
    },
  };
}

/**
 * Some models send a list or a record as its JSON in a text. The library would take that for the only element, and the tool
 * report success with it.
 */
function withListsInText(schema: unknown, input: ToolInput): ToolInput {
  const properties = isRecord(schema) && isRecord(schema["properties"]) ? schema["properties"] : {};
  const mended = Object.entries(input).map(([name, value]) => {
    const wanted = isRecord(properties[name]) ? properties[name]["type"] : undefined;
    const read =
      typeof value === "string" && (wanted === "array" || wanted === "object") ? parseJson(value) : undefined;
    return [name, (wanted === "array" ? Array.isArray(read) : isRecord(read)) ? read : value] as const;
  });
  return Object.fromEntries(mended);
}

/**
 * The library reads "@", "~" and "file://" in a path in its own way. The host must judge the file that
 * will really be touched, so both get the path with nothing left to read into it.
 */
function resolveToolPath(given: string, cwd: string): string {
  const plain = isMention(given, cwd) ? given.slice(1) : given;
  if (plain.startsWith("file://")) return fileURLToPath(plain);
  if (/^~($|[/\\])/.test(plain)) return path.join(homedir(), plain.slice(1));
  return path.resolve(cwd, withDriveLetter(plain, process.platform));
}

/** Prompts name files as "@src/a.ts", and models copy that. But there are also folders like "@types". */
function isMention(given: string, cwd: string): boolean {
  if (!given.startsWith("@")) return false;
  const isThere = (name: string) => existsSync(path.resolve(cwd, name.split(/[/\\]/)[0]!));
  return /^@(~|file:)/.test(given) || (!isThere(given) && isThere(given.slice(1)));
}
