// The library has its own names for tools and their inputs; permission rules and timeline know one set for all runtimes.
import type { AgentTool, ToolInput } from "@riziro/agent-core/contract";
import { isRecord } from "@riziro/shared";

const DISPLAY_NAMES = new Map([
  ["read", "Read"],
  ["bash", "Bash"],
  ["edit", "Edit"],
  ["write", "Write"],
  ["grep", "Grep"],
  ["find", "Glob"],
  ["ls", "LS"],
]);
const LIBRARY_NAMES = new Map([...DISPLAY_NAMES].map(([name, displayName]) => [displayName, name]));

/** Of tools that pi's agents are told of in other words than the rest. */
const OWN_DESCRIPTIONS = new Map([
  [
    "audit_ppt_delivery",
    "PPT 生成后审计逐页图片、图表、形状与文本；若视觉计划未落地或整套无图片无图表，必须修订后再交付。",
  ],
]);
export const piToolDescription = ({ name, description }: Pick<AgentTool, "name" | "description">): string =>
  OWN_DESCRIPTIONS.get(name) ?? description;

export const piToolDisplayName = (name: string): string => DISPLAY_NAMES.get(name) ?? name;

/** Prompts and Skills speak of "Read" and "Bash", and a model that calls them so is understood. */
export const libraryToolName = (name: string): string => LIBRARY_NAMES.get(name) ?? name;

/** Whichever spelling the model or the host has used, in the one that the library's tool takes. */
export function toLibraryInput(name: string, input: ToolInput): ToolInput {
  if (!["read", "write", "edit", "ls"].includes(name)) return input;
  const { file_path, old_string, new_string, oldText, newText, ...rest } = input;
  const path = input["path"] ?? file_path;
  const located = path === undefined ? rest : { ...rest, path };
  if (name !== "edit") return located;
  const listed = listOf(input["edits"]);
  const edits = listed.length > 0 ? listed : [{ old_string, new_string, oldText, newText }];
  return {
    ...located,
    edits: edits.map((edit) => ({
      oldText: edit["old_string"] ?? edit["oldText"],
      newText: edit["new_string"] ?? edit["newText"],
    })),
  };
}

/** Some models send the list as text, or its only element in its place. */
function listOf(edits: unknown): ToolInput[] {
  if (typeof edits !== "string") return [edits].flat().filter(isRecord);
  try {
    return [JSON.parse(edits) as unknown].flat().filter(isRecord);
  } catch {
    return [];
  }
}

/** As the timeline shows it. Several edits also stand in one pair of texts, for a reader that knows only one. */
export function toDisplayToolInput(name: string, given: ToolInput): ToolInput {
  const input = toLibraryInput(name, given);
  if (name === "ls") return { ...input, file_path: input["path"] ?? "." };
  if (name === "read" || name === "write") return { ...input, file_path: input["path"] };
  if (name !== "edit") return input;
  const edits = listOf(input["edits"]).map((edit) => ({ old_string: edit["oldText"], new_string: edit["newText"] }));
  const joined = (side: "old_string" | "new_string") =>
    edits.length === 1
      ? edits[0]![side]
      : edits.map((edit, index) => `--- Edit ${index + 1} ---\n${String(edit[side])}`).join("\n");
  const texts = { old_string: joined("old_string"), new_string: joined("new_string") };
  return { ...input, file_path: input["path"], edits, ...texts };
}

/** As the host judges it. */
export function toPermissionToolInput(name: string, input: ToolInput): ToolInput {
  const shown = toDisplayToolInput(name, input);
  return name === "edit" ? { ...shown, ...listOf(shown["edits"])[0] } : shown;
}
