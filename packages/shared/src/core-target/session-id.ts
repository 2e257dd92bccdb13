// In pages a session of a remote Core has the id "core:", the encoded Core id, ":" and the Core's own session id.

export function isCoreSessionId(id: string): boolean {
  return id.startsWith("core:");
}

/** By which whoever has a session or conversation knows it. */
export const nameWithOwner = (id: string): string => /^core(?:-chat)?:[^:]+:(.+)$/s.exec(id)?.[1] ?? id;

export function parseCoreSessionId(id: string): { coreId: string; sessionId: string } | null {
  const [, coreId, sessionId] = /^core:([^:]+):(.+)$/s.exec(id) ?? [];
  if (!coreId || !sessionId) return null;
  try {
    return { coreId: decodeURIComponent(coreId), sessionId };
  } catch {
    return null;
  }
}
