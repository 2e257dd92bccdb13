import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import type { HostProcess } from "./host-process";

/**
 * What the browser has written down last of a choice that a page keeps; blank until then. It does so within a second or
 * so, and what was chosen after that can be lost even when it ends in order.
 */
export function keptChoice({ root }: Pick<HostProcess, "root">, key: string): string {
  const folder = path.join(root, "application/browser/Default/Local Storage/leveldb");
  const logs = readdirSync(folder).filter((name) => name.endsWith(".log"));
  const text = logs.map((name) => readFileSync(path.join(folder, name), "latin1")).join("");
  const place = text.lastIndexOf(key);
  return place < 0 ? "" : text.slice(place + key.length, place + key.length + 60);
}
