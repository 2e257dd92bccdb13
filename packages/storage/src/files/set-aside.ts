import { existsSync } from "node:fs";
import { renamePatiently } from "./rename";

/** Keeps what could not be read under another name, so that its place is free and its bytes are not lost. Answers which. */
export function setAside(path: string): string {
  const stamp = new Date().toISOString().replaceAll(/[:.]/g, "-");
  let kept = `${path}.damaged-${stamp}`;
  for (let count = 2; existsSync(kept); count++) kept = `${path}.damaged-${stamp}-${count}`;
  renamePatiently(path, kept);
  console.warn(`[数据恢复] 无法读取的文件已另存为: ${kept}`);
  return kept;
}
