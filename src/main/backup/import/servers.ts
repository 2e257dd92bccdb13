/*
 * Reads the server names off a parsed document, or none when it has another shape.
 */
import { isRecord } from "@riziro/shared";

export function serverNamesIn(document: unknown): string[] {
  const servers = isRecord(document) ? document["servers"] : undefined;
  return isRecord(servers) ? Object.keys(servers) : [];
}
