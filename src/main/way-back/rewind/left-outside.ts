/** What the calls of turns have left where no rewind reaches, as far as it is still there. */
import type { LeftOutside, SDKContentBlock, SDKMessage } from "@riziro/shared/agent-messages";
import { publishingPart, runtimeToolEffect } from "@riziro/shared/permissions";
import { labelOfOwnTool } from "@riziro/shared/product-tools";
import type { StoredAgentSession } from "../../workplace/sessions";
import type { RewindPorts } from "./ports";

/** A command tells by itself what it does, whichever runtime has run it. */
function publishedBy(block: SDKContentBlock): [[callId: string, left: LeftOutside]] | undefined {
  if (block.type !== "tool_use" || runtimeToolEffect(block.name) !== "runs commands") return undefined;
  const { command } = block.input as { command?: unknown };
  const part = typeof command === "string" ? publishingPart(command) : undefined;
  return part ? [[block.id, { what: `${labelOfOwnTool(block.name)}「${part}」` }]] : undefined;
}

/** The child sessions have logs of their own. One that cannot be read says nothing. */
export async function leftByChildren(ports: RewindPorts, children: readonly StoredAgentSession[]): Promise<string[]> {
  const left = children.map(async ({ id, title }) => {
    const { messages } = await ports.sessions.readPage(id, { tail: Number.MAX_SAFE_INTEGER });
    return leftOutside(ports, id, messages).map((what) => `子会话「${title}」${what}`);
  });
  return (await Promise.allSettled(left)).flatMap((read) => (read.status === "fulfilled" ? read.value : []));
}

/** In words. What was done several times is told once, with the count. */
export function leftOutside(
  { toolServers }: Pick<RewindPorts, "toolServers">,
  sessionId: string,
  going: readonly SDKMessage[],
): string[] {
  const blocks = going.flatMap((message) =>
    (message.type === "user" || message.type === "assistant") && Array.isArray(message.message.content)
      ? message.message.content
      : [],
  );
  const published = new Map(blocks.flatMap((block) => publishedBy(block) ?? []));
  const left = blocks.flatMap((block) => {
    if (block.type !== "tool_result" || block.is_error) return [];
    return block.riziroLeft ?? published.get(block.tool_use_id) ?? [];
  });
  function isThere({ record }: LeftOutside): boolean {
    const server = record && toolServers.find(({ name }) => name === record.server);
    try {
      return server?.isThere?.(record!.id, sessionId) ?? true;
    } catch {
      return true; // Who cannot be asked now may have it.
    }
  }
  /** Who has made something and then changed it has made it. */
  const isFirstOf = ({ record }: LeftOutside, place: number) =>
    !record || left.findIndex((other) => other.record?.id === record.id) === place;
  const counts = Map.groupBy(
    left.filter((one, place) => isFirstOf(one, place) && isThere(one)),
    ({ what }) => what,
  );
  return [...counts].map(([what, { length }]) => (length > 1 ? `${what}（${length} 次）` : what));
}
