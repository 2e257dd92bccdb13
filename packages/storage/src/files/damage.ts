import { existsSync } from "node:fs";
import { renamePatiently } from "./disk-names";

/**
 * What has been found damaged. Every store that goes on without some of its data says so here, and whoever speaks with the
 * person hears all of it.
 */
export interface Damage {
  /** Where the damaged file lies now. */
  path: string;
  /** What the person will miss, as the end of a sentence about the file. */
  loss: string;
}

const found = new Map<string, Damage>();
const listeners = new Set<(damage: Damage) => void>();

/** The same damage is told once, however often a store comes upon it. */
export function tellDamage(damage: Damage): void {
  const key = JSON.stringify(damage);
  if (found.has(key)) return;
  found.set(key, damage);
  console.warn(`[数据恢复] ${damage.path}：${damage.loss}`);
  for (const listener of listeners) listener(damage);
}

/** Hears also what was found before; returns the end of it. */
export function followDamage(listener: (damage: Damage) => void): () => void {
  listeners.add(listener);
  for (const damage of found.values()) listener(damage);
  return () => void listeners.delete(listener);
}

/** Keeps what could not be read under another name, so that its place is free and its bytes are not lost. Answers which. */
export function setAside(path: string): string {
  const stamp = new Date().toISOString().replaceAll(/[:.]/g, "-");
  let kept = `${path}.damaged-${stamp}`;
  for (let count = 2; existsSync(kept); count++) kept = `${path}.damaged-${stamp}-${count}`;
  renamePatiently(path, kept);
  console.warn(`[数据恢复] 无法读取的文件已另存为: ${kept}`);
  return kept;
}
