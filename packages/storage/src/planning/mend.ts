/** What a damaged planning database still holds is carried over into a new one. The damaged one is kept beside it. */
import { closeSync, existsSync, fstatSync, ftruncateSync, openSync, readSync, rmSync } from "node:fs";
import type { DatabaseSync, SQLInputValue } from "node:sqlite";
import { openDatabase } from "../databases";
import { renamePatiently, setAside, tellDamage } from "../files";
import { columnsOf, completeSchema, dropDangling, tableNames } from "./schema";

/** What SQLite says of a file that has lost parts, or that is none of its own. */
const DAMAGED = new Set([11, 26]);
const SIGNATURE = "SQLite format 3\0";
const ENDINGS = ["", "-wal", "-shm"];

export const isDamage = (error: unknown): boolean =>
  DAMAGED.has(Number((Object(error) as { errcode?: unknown }).errcode) & 0xff);

const mendedPath = (path: string) => `${path}.mended`;

/** A host that was killed between the last two steps has left the new one under its other name. */
export function finishMending(path: string): void {
  if (!existsSync(path) && existsSync(mendedPath(path))) renamePatiently(mendedPath(path), path);
}

export function mendPlanningDatabase(path: string): void {
  const mended = mendedPath(path);
  for (const ending of ENDINGS) rmSync(mended + ending, { force: true });
  const target = openDatabase(mended);
  let count: number;
  try {
    target.exec("PRAGMA foreign_keys = OFF");
    completeSchema(target);
    target.exec("BEGIN");
    fillUp(path);
    const source = openDatabase(path);
    try {
      count = tableNames.reduce((sum, name) => sum + carryOver(source, target, name), 0);
    } finally {
      source.close();
    }
    dropDangling((sql, values = {}) => target.prepare(sql).all(values));
    target.exec("COMMIT");
  } finally {
    target.close();
  }
  const [kept = path] = ENDINGS.filter((ending) => existsSync(path + ending)).map((each) => setAside(path + each));
  finishMending(path);
  tellDamage({ path: kept, loss: `已损坏，救回了其中 ${count} 条记录，其余的没有了` });
}

/** SQLite refuses all of a file that has lost its end, though only the rows that were there are gone. */
function fillUp(path: string): void {
  const file = openSync(path, "r+");
  try {
    const header = Buffer.alloc(100);
    const { size } = fstatSync(file);
    if (readSync(file, header, 0, header.length, 0) < header.length || !header.toString("latin1").startsWith(SIGNATURE))
      return;
    // The value 1 stands for the largest page.
    const pageBytes = header.readUInt16BE(16) === 1 ? 65_536 : header.readUInt16BE(16);
    const wanted = header.readUInt32BE(28) * pageBytes;
    // A size far beyond the file's own is none, but damage itself.
    if (wanted > size && wanted < size * 4) ftruncateSync(file, wanted);
  } finally {
    closeSync(file);
  }
}

/** From both ends up to the damage. */
function carryOver(source: DatabaseSync, target: DatabaseSync, table: string): number {
  const known = columnsOf(target, table);
  let count = 0;
  for (const order of ["ASC", "DESC"]) {
    try {
      for (const row of source.prepare(`SELECT * FROM ${table} NOT INDEXED ORDER BY rowid ${order}`).iterate()) {
        count += insert(
          target,
          table,
          Object.entries(row).filter(([column]) => known.has(column)),
        );
      }
      return count;
    } catch (error) {
      console.warn(`[任务/日程] ${table} 只能读出一部分:`, error);
    }
  }
  return count;
}

function insert(target: DatabaseSync, table: string, row: readonly [column: string, value: SQLInputValue][]): number {
  const columns = row.map(([column]) => column);
  const sql = `INSERT OR IGNORE INTO ${table} (${columns.join()}) VALUES (${columns.map(() => "?").join()})`;
  return Number(target.prepare(sql).run(...row.map(([, value]) => value)).changes);
}
