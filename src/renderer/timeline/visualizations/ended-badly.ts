import { createStore, get, promisifyRequest } from "idb-keyval";

/**
 * The frames that run are written down. One that took its window with it is therefore known at the next start, and does
 * not begin by itself again.
 */
const database = createStore("visualization-frames", "running");
const runningHere = new Set<string>();

async function write(change: (table: IDBObjectStore) => void): Promise<void> {
  try {
    await database("readwrite", (table) => {
      change(table);
      // Without this it would wait for the page, which may be closing.
      table.transaction.commit();
      return promisifyRequest(table.transaction);
    });
  } catch (error) {
    console.error("[可视化] 没能记下运行状态:", error);
  }
}

export async function hasEndedBadly(key: string): Promise<boolean> {
  if (runningHere.has(key)) return false;
  return get(key, database).then(Boolean, () => false);
}

export function markRunning(key: string): Promise<void> {
  runningHere.add(key);
  return write((table) => void table.put(Date.now(), key));
}

export function markEnded(key: string, { isHarmful }: { isHarmful: boolean }): void {
  runningHere.delete(key);
  if (!isHarmful) void write((table) => void table.delete(key));
}
