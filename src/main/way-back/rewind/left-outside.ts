/** What the calls of turns have left where no rewind reaches, as far as it is still there. */
import type { LeftOutside, SDKMessage } from "@riziro/shared/agent-messages";
import type { RewindPorts } from "./ports";

/** In words. What was done several times is told once, with the count. */
export function leftOutside(
  { toolServers }: Pick<RewindPorts, "toolServers">,
  sessionId: string,
  going: readonly SDKMessage[],
): string[] {
  const left = going.flatMap((message) =>
    message.type === "user" && Array.isArray(message.message.content)
      ? message.message.content.flatMap((block) => (block.type === "tool_result" ? (block.riziroLeft ?? []) : []))
      : [],
  );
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
