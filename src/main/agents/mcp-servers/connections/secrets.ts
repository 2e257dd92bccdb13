/** What servers say when they fail often holds the key that they were given. */
import type { McpServerEntry } from "@riziro/shared/messages";

/** A shorter value such as "1" is no secret, and stands in many words. */
const SHORTEST = 6;

/** The text without any value that the person has entered for the server. */
export function withoutSecrets(text: string, entry: McpServerEntry): string {
  const given = Object.values((entry.type === "stdio" ? entry.env : entry.headers) ?? {});
  return given
    .flatMap((value) => [value, ...value.split(/\s+/)])
    .filter(({ length }) => length >= SHORTEST)
    .sort((one, other) => other.length - one.length)
    .reduce((rest, secret) => rest.replaceAll(secret, "••••••"), text);
}
