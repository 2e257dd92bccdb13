/** For who hunts a fault in development: what a page marks in its console is kept in files, one record a line. */
import { join } from "node:path";
import type { DesktopWindow } from "@riziro/desktop";
import { createLineLog } from "@riziro/storage/files";
import { redact } from "../log/redact";

export interface DiagnosticsOptions {
  directory: string;
  /** Also what comes many times a second: scrolling and resizing. */
  isDetailed: boolean;
}

const TURN_MARK = "[AGENT-TURN-DEBUG] ";
const SCROLL_MARK = "[CONVERSATION-SCROLL-DEBUG] ";

export function recordDiagnostics(window: DesktopWindow, { directory, isDetailed }: DiagnosticsOptions): void {
  function record(file: string, fields: object): void {
    try {
      createLineLog(join(directory, file)).append([JSON.stringify({ timestamp: new Date().toISOString(), ...fields })]);
    } catch (error) {
      console.warn(`[诊断] 无法写入 ${file}:`, error);
    }
  }

  window.on("console", ({ level: severity, text, source: sourceId, line }) => {
    if (text.startsWith(TURN_MARK)) {
      record("agent-turn-debug.jsonl", { severity, payload: payloadOf(text, TURN_MARK) });
    } else if (isDetailed && text.startsWith(SCROLL_MARK)) {
      record("conversation-scroll-debug.jsonl", { severity, sourceId, line, payload: payloadOf(text, SCROLL_MARK) });
    }
  });
  if (!isDetailed) return;
  window.on("changed", ({ normalBounds: bounds, ...state }) => {
    record("window-geometry-debug.jsonl", { epoch: Date.now(), bounds, ...state });
  });
}

/** What is no JSON is kept as its text. */
function payloadOf(text: string, mark: string): unknown {
  const payload = redact(text.slice(mark.length));
  try {
    return JSON.parse(payload);
  } catch {
    return payload;
  }
}
