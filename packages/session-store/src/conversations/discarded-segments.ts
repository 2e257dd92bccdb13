/*
 * Keeps what was cut from a conversation in a file of its own, one JSON object to a line. Adding
 * appends a line, listing reads the whole file and sorts what it finds, and deleting removes the
 * file with all its segments. Lines are read through parseSegment, which the search uses too, so
 * both pass over the same damaged ones.
 */
import { readFileSync, rmSync } from "node:fs";
import type { DiscardedSegment } from "@riziro/shared/conversations";
import { createLineLog, errorCode } from "../files";
import type { ConversationFiles } from "./conversation-files";
import type { ConversationStorePorts } from "./ports";

/** Earlier versions of conversations: what was cut off from their ends. */
export interface DiscardedSegments {
  add(id: string, segment: DiscardedSegment): void;
  /** The newest first. */
  list(id: string): DiscardedSegment[];
  delete(id: string): void;
}

export function createDiscardedSegments(files: ConversationFiles, ports: ConversationStorePorts): DiscardedSegments {
  return {
    add: (id, segment) => createLineLog(files.discardedPath(id)).append([JSON.stringify(segment)]),

    list(id) {
      try {
        const lines = readFileSync(files.discardedPath(id), "utf8").split("\n");
        return lines.flatMap((line) => parseSegment(line) ?? []).sort((a, b) => b.discardedAt - a.discardedAt);
      } catch (error) {
        // Where nothing was ever cut off there is no file, so ENOENT stays silent. Other failures
        // are logged, and they too answer an empty list.
        if (errorCode(error) !== "ENOENT") console.error(`[对话管理] 读取丢弃段失败 (${id}):`, error);
        return [];
      }
    },

    delete(id) {
      try {
        const path = files.discardedPath(id);
        ports.assertWritable?.();
        rmSync(path, { force: true });
      } catch (error) {
        console.warn(`[对话管理] 删除丢弃段文件失败 (${id}):`, error);
      }
    },
  };
}

/** Undefined, with a word about it, when the line holds none. */
export function parseSegment(line: string): DiscardedSegment | undefined {
  if (line.trim() === "") return undefined;
  try {
    const segment = JSON.parse(line) as DiscardedSegment;
    // Valid JSON is not enough: null throws here and is caught, and an object without a segment
    // array falls through to the warning.
    if (Array.isArray(segment.segment)) return segment;
  } catch {
    // The last line can be cut off.
  }
  console.warn("[对话管理] 丢弃段 JSON 解析失败，已跳过:", line.slice(0, 80));
  return undefined;
}
