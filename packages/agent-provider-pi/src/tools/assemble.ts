/*
 * Builds the list of tools for one query from the built-in ones and those that the request brings
 * along. The surroundings and the request's folder and commands are merged into one object, from
 * which the makers take what they need. The whole list is then sifted by the disallowed names, and
 * what is left is wrapped for permission.
 */
import path from "node:path";
import type { SessionEntry } from "@earendil-works/pi-coding-agent";
import { fullToolName, type AgentQueryRequest } from "@riziro/agent-core/contract";
import type { FileVersions, Shell } from "@riziro/agent-core/shell";
import type { ExtractText } from "@riziro/agent-core/texts";
import type { PiLibrary } from "../library/load";
import { createBashTool } from "./bash-tool";
import { createConversationTools } from "./conversation-tools";
import { fromLibrary, toPiTool, type PiTool } from "./definition";
import { createEditTool, createReadTool, createWriteTool } from "./file-tools";
import { behindPermission } from "./permission";
import { createPowerShellTools } from "./powershell-tool";
import { createSearchTools } from "./search-tools";
import { createTaskTools } from "./task-tools";
import { piToolDisplayName } from "./vocabulary";

interface ToolSurroundings {
  pi: PiLibrary;
  shell: Shell;
  versions: FileVersions;
  extractText: ExtractText;
  history: readonly SessionEntry[];
  requestCompaction(): void;
}

/** All that the model may call in this query. None of it gets around the host's verdict. */
export function assembleTools(request: AgentQueryRequest, surroundings: ToolSurroundings): PiTool[] {
  const place = { ...surroundings, cwd: request.cwd, commands: request.commands };
  const tools = [
    createReadTool(place),
    createBashTool({ ...place, outputFolder: path.join(request.stateDirectories.session, "command-output") }),
    ...createPowerShellTools(place),
    createEditTool(place),
    createWriteTool(place),
    ...createSearchTools(place),
    fromLibrary(place.pi.createLsToolDefinition(place.cwd)),
    ...createTaskTools(place.history),
    ...createConversationTools(place),
    ...request.tools.map(toPiTool),
  ];
  // What a person's own server calls as we call one of ours is still the person's.
  const foreignNames = request.tools.flatMap((tool) => (tool.foreign ? fullToolName(tool) : []));
  // Three spellings count: the full name, the display name and what follows the last "__". So
  // "search" among the disallowed drops "mcp__docs__search" as well, unless that tool is foreign:
  // a foreign one stays even when its full name is listed.
  const isDisallowed = ({ name }: PiTool) =>
    !foreignNames.includes(name) &&
    [name, piToolDisplayName(name), name.split("__").at(-1)!].some((one) => request.disallowedTools.includes(one));
  // The wrapping comes last and covers the request's tools too. A tool that is added after this
  // step would run without asking.
  return tools.filter((tool) => !isDisallowed(tool)).map((tool) => behindPermission(tool, request));
}
