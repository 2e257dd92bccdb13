/** What pages tell about their tabs and sessions is input from outside: it is copied field by field or refused. */
import type { WindowSessionRef, WindowTab } from "@riziro/shared/messages";

const LIMITS = { id: 200, title: 300, draft: 100_000, draftHtml: 500_000 };

/** A clean copy, or none when type, session or title are missing. Optional fields over their limit are dropped. */
export function normalizeWindowTab(value: unknown): WindowTab | undefined {
  if (typeof value !== "object" || value === null) return undefined;
  const given = value as Record<string, unknown>;
  const sessionId = textWithin(given.sessionId, LIMITS.id);
  const title = textWithin(given.title, LIMITS.title);
  if (!isSessionType(given.type) || sessionId === undefined || title === undefined) return undefined;

  const tab: WindowTab = { id: textWithin(given.id, LIMITS.id) ?? sessionId, type: given.type, sessionId, title };
  const parentSessionId = textWithin(given.parentSessionId, LIMITS.id);
  const draft = textWithin(given.draft, LIMITS.draft);
  const draftHtml = textWithin(given.draftHtml, LIMITS.draftHtml);
  if (parentSessionId !== undefined) tab.parentSessionId = parentSessionId;
  if (draft !== undefined) tab.draft = draft;
  if (draftHtml !== undefined) tab.draftHtml = draftHtml;
  return tab;
}

/** The sessions that a page shows, each once, in first-seen order. One bad entry refuses the whole report. */
export function normalizeWindowSessions(value: unknown): WindowSessionRef[] {
  if (!Array.isArray(value)) throw new Error("窗口会话列表无效");
  const sessions = new Map<string, WindowSessionRef>();
  for (const entry of value as unknown[]) {
    const { type, sessionId } = (entry ?? {}) as Record<string, unknown>;
    const id = textWithin(sessionId, LIMITS.id);
    if (!isSessionType(type) || id === undefined) throw new Error("窗口会话信息无效");
    const key = `${type}:${id}`;
    if (!sessions.has(key)) sessions.set(key, { type, sessionId: id });
  }
  return [...sessions.values()];
}

export function sameSession(a: WindowSessionRef, b: WindowSessionRef): boolean {
  return a.type === b.type && a.sessionId === b.sessionId;
}

function isSessionType(value: unknown): value is WindowSessionRef["type"] {
  return value === "chat" || value === "agent";
}

function textWithin(value: unknown, limit: number): string | undefined {
  return typeof value === "string" && value.length > 0 && value.length <= limit ? value : undefined;
}
