/** A consistent copy for another computer, and what comes from one. */
import type { DatabaseSync, SQLInputValue } from "node:sqlite";
import { openDatabase } from "../databases";
import type { PlanningDatabase, Values } from "./database";
import type { TargetType } from "./records";
import { columnsOf, dropDangling, tableNames } from "./schema";

/** Of two with one name there can only be one, so the foreign one becomes the one that is here. */
const known = new Set(["planning_groups", "calendar_groups", "tags"]);

/** What people write. Changed elsewhere later than here, it is as it was left there. */
const items: Readonly<Record<string, { target: TargetType; tags: string }>> = {
  todos: { target: "todo", tags: "todo_tags" },
  calendar_events: { target: "calendar_event", tags: "calendar_event_tags" },
};
/** What belongs to one of them, and comes only with it: else what was taken off here would be back. */
const ownerColumns: Readonly<Record<string, string>> = {
  todo_tags: "todo_id",
  calendar_event_tags: "calendar_event_id",
  planning_reminders: "target_id",
};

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

interface MergeOptions<Item> {
  /** Maps ids of workspaces. */
  renamed: ReadonlyMap<string, string>;
  read(id: string): Item | undefined;
  /** Gets what was changed on both computers, as it was here, and as it is now. What it throws keeps all as it was. */
  keep(replaced: [former: Item, now: Item][]): void;
}

/** Takes in what is not here yet or was changed later there, all or none, and tells how many rows that were. */
export function mergePlanningDatabase<Item>(
  database: PlanningDatabase,
  path: string,
  { renamed, read, keep }: MergeOptions<Item>,
): number {
  const source = openDatabase(path);
  try {
    // Anybody may have made it: nothing that it defines is run.
    source.exec("PRAGMA trusted_schema = OFF; PRAGMA query_only = ON");
    return database.transaction(() => {
      database.run("PRAGMA defer_foreign_keys = ON");
      const ids = new Map(renamed);
      const taken = new Set<unknown>();
      const former = replacedHere(database, source).map((id) => [id, read(id)!] as const);
      const count = tableNames.reduce((sum, table) => sum + mergeTable(database, source, table, { ids, taken }), 0);
      dropDangling(database.all);
      if (former.length > 0) keep(former.map(([id, item]) => [item, read(id)!]));
      return count;
    });
  } finally {
    source.close();
  }
}

/** What was changed later there, by somebody who did not know what was changed here. */
function replacedHere(database: PlanningDatabase, source: DatabaseSync): string[] {
  return Object.keys(items).flatMap((table) => {
    if (!hasTable(source, table)) return [];
    // Earlier versions have not written down what they knew.
    const knownAt = columnsOf(source, table).has("brought_at") ? "coalesce(brought_at, 0)" : "0";
    const packed = source.prepare(`SELECT id, updated_at AS at, ${knownAt} AS knownAt FROM ${table}`).all();
    return database
      .all<{ id: string }>(
        `SELECT own.id FROM ${table} own JOIN json_each(:packed) other ON other.value ->> 'id' = own.id
         WHERE own.updated_at IS NOT own.brought_at AND own.updated_at < other.value ->> 'at'
           AND own.updated_at > other.value ->> 'knownAt'`,
        { packed: JSON.stringify(packed) },
      )
      .map(({ id }) => id);
  });
}

const hasTable = (source: DatabaseSync, table: string): boolean =>
  source.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").get(table) !== undefined;

function mergeTable(
  database: PlanningDatabase,
  source: DatabaseSync,
  table: string,
  { ids, taken }: { ids: Map<string, string>; taken: Set<unknown> },
): number {
  if (!hasTable(source, table)) return 0;
  const columns = database.all<{ name: string }>(`PRAGMA table_info(${table})`).map(({ name }) => name);
  const item = items[table];
  const owner = ownerColumns[table];
  let count = 0;
  for (const row of source.prepare(`SELECT * FROM ${table}`).iterate() as Iterable<Record<string, SQLInputValue>>) {
    if (item) row["brought_at"] = row["updated_at"]!;
    const { id, name } = row;
    const own = known.has(table)
      ? database.get<{ id: string }>(`SELECT id FROM ${table} WHERE name = :name`, { name: name ?? null })
      : undefined;
    if (own) {
      ids.set(String(id), own.id);
      continue;
    }
    if (owner && !taken.has(row[owner])) continue;
    const given = columns.filter((column) => row[column] !== undefined);
    const values: Values = Object.fromEntries(
      given.map((column) => {
        const value = row[column]!;
        return [column, typeof value === "string" && column !== "id" ? (ids.get(value) ?? value) : value];
      }),
    );
    const places = given.map((column) => `:${column}`).join();
    const changes = given.map((column) => `${column} = excluded.${column}`).join();
    const changed = database.run(
      `INSERT OR IGNORE INTO ${table} (${given.join()}) VALUES (${places})
       ${item ? `ON CONFLICT (id) DO UPDATE SET ${changes} WHERE excluded.updated_at > ${table}.updated_at` : ""}`,
      values,
    );
    count += changed;
    if (!item || changed === 0) continue;
    taken.add(id);
    clearFor(database, source, item, String(id));
  }
  return count;
}

/** Makes room for the other computer's tags and reminders. A reminder whose time stays keeps what became of it last. */
function clearFor(
  database: PlanningDatabase,
  source: DatabaseSync,
  { target, tags }: { target: TargetType; tags: string },
  id: string,
): void {
  database.run(`DELETE FROM ${tags} WHERE ${ownerColumns[tags]} = :id`, { id });
  const own = "target_type = :target AND target_id = :id";
  const packed = source
    .prepare(`SELECT id, trigger_at AS at, updated_at AS updatedAt FROM planning_reminders WHERE ${own}`)
    .all({ target, id });
  database.run(
    `DELETE FROM planning_reminders WHERE ${own} AND NOT EXISTS (
       SELECT 1 FROM json_each(:packed) other WHERE other.value ->> 'id' = planning_reminders.id
         AND other.value ->> 'at' = trigger_at AND other.value ->> 'updatedAt' <= updated_at)`,
    { target, id, packed: JSON.stringify(packed) },
  );
}
