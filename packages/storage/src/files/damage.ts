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

/** The same once is enough, however often a store comes upon it. */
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
