/** What was done in a session's browser, for the person. Nothing that was typed stands in it. */
import { randomBytes } from "node:crypto";
import type { BrowserTraceEntry } from "@riziro/shared/messages";

export type TraceAction =
  | "navigate"
  | "tab"
  | "observe"
  | "scroll"
  | "extract"
  | "click"
  | "fill"
  | "press"
  | "wait"
  | "dom"
  | "script"
  | "screenshot";

const MOST_ENTRIES = 100;
const SHOWN_ENTRIES = 30;

export function createLedger() {
  let entries: BrowserTraceEntry[] = [];
  return {
    add(entry: Omit<BrowserTraceEntry, "id" | "at" | "success">): void {
      const at = Date.now();
      const success = entry.status === "verified" || entry.status === "dispatched";
      entries = [...entries, { ...entry, id: `${at}-${randomName(5)}`, at, success }].slice(-MOST_ENTRIES);
    },
    latest: () => entries.slice(-SHOWN_ENTRIES),
  };
}

/** Digits and lower-case letters. */
export const randomName = (length: number): string =>
  [...randomBytes(length)].map((byte) => (byte % 36).toString(36)).join("");
