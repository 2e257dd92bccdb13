/** A consistent copy for another computer, and what comes from one. */
import type { DatabaseSync, SQLInputValue } from "node:sqlite";
import { openDatabase } from "../databases";
import type { PlanningDatabase, Values } from "./database";
import { dropDangling, tableNames } from "./schema";

/** Of two with one name there can only be one, so the foreign one becomes the one that is here. */
const known = new Set(["planning_groups", "calendar_groups", "tags"]);

/** Without the texts that were deleted from it. */
export function copyPlanningDatabase(path: string, target: string): void {
  const source = openDatabase(path);
  try {
    source.exec("PRAGMA busy_timeout = 2000");
    source.prepare("VACUUM INTO ?").run(target);
  } finally {
    source.close();
  }
}

/** Adds the rows that are not here yet, all or none, and tells how many. `renamed` maps ids of workspaces. */
export function mergePlanningDatabase(
  database: PlanningDatabase,
  path: string,
  renamed: ReadonlyMap<string, string>,
): number {
  const source = openDatabase(path);
  try {
    // Anybody may have made it: nothing that it defines is run.
    source.exec("PRAGMA trusted_schema = OFF; PRAGMA query_only = ON");
    return database.transaction(() => {
      database.run("PRAGMA defer_foreign_keys = ON");
      const ids = new Map(renamed);
      const count = tableNames.reduce((sum, table) => sum + mergeTable(database, source, table, ids), 0);
      dropDangling(database.all);
      return count;
    });
  } finally {
    source.close();
  }
}

function mergeTable(database: PlanningDatabase, source: DatabaseSync, table: string, ids: Map<string, string>): number {
  const isTable = source.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").get(table);
  if (!isTable) return 0;
  const columns = database.all<{ name: string }>(`PRAGMA table_info(${table})`).map(({ name }) => name);
  let count = 0;
  for (const row of source.prepare(`SELECT * FROM ${table}`).iterate() as Iterable<Record<string, SQLInputValue>>) {
    const { id, name } = row;
    const own = known.has(table)
      ? database.get<{ id: string }>(`SELECT id FROM ${table} WHERE name = :name`, { name: name ?? null })
      : undefined;
    if (own) {
      ids.set(String(id), own.id);
      continue;
    }
    const given = columns.filter((column) => row[column] !== undefined);
    const values: Values = Object.fromEntries(
      given.map((column) => {
        const value = row[column]!;
        return [column, typeof value === "string" && column !== "id" ? (ids.get(value) ?? value) : value];
      }),
    );
    const places = given.map((column) => `:${column}`).join();
    count += database.run(`INSERT OR IGNORE INTO ${table} (${given.join()}) VALUES (${places})`, values);
  }
  return count;
}
