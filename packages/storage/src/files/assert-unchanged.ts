import { codedError } from "@riziro/shared/failures";

/**
 * Agents and people write in the same files. `basedOn` is the text that a page has changed, and no other one is written
 * over.
 */
export function assertUnchanged(present = "", basedOn?: string): void {
  if (basedOn === undefined || basedOn === present) return;
  throw codedError("TEXT_CHANGED", "这个文件刚刚在别处改过，请先查看新的内容");
}
