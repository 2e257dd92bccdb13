/**
 * Some news say only that something is to be read again. After an absence, or from a Core that is beside itself, thousands
 * come at once: pages hear of the first, and of all others together a little later.
 */
import type { CoreEvent } from "@riziro/shared/core";

const TOGETHER_MS = 250;

/** Undefined for news that say more, of which each is told. */
function hintOf(event: CoreEvent): string | undefined {
  if (event.kind === "workspace_event") return event.files ? "files" : "workspaces";
  if (event.kind === "automation_event") return "automations";
  if (event.kind !== "planning_event" || event.payload.type !== "changed") return undefined;
  return JSON.stringify(event.payload.resources);
}

export function createHints(): (targetId: string, event: CoreEvent, tell: () => void) => void {
  /** Whether more has come since it was told. */
  const told = new Map<string, boolean>();

  function tellOnce(key: string, tell: () => void): void {
    tell();
    told.set(key, false);
    setTimeout(() => {
      const hasMore = told.get(key);
      told.delete(key);
      if (hasMore) tellOnce(key, tell);
    }, TOGETHER_MS).unref();
  }

  return (targetId, event, tell) => {
    const hint = hintOf(event);
    const key = `${targetId} ${hint}`;
    if (hint === undefined) tell();
    else if (told.has(key)) told.set(key, true);
    else tellOnce(key, tell);
  };
}
