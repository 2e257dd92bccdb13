/** What todos and events have in common: their group, tags and reminders, read for many of them at once. */
import type { PlanningGroup, PlanningReminder, PlanningScope, PlanningTag } from "@riziro/shared/messages";
import type { SQLInputValue } from "node:sqlite";
import { assertTime } from "./checks";
import type { PlanningDatabase, Values } from "./database";

export type TargetType = PlanningReminder["targetType"];

export const groupTables = { todo: "planning_groups", calendar: "calendar_groups" } as const;

const tagLinks = {
  todo: { table: "todo_tags", key: "todo_id" },
  calendar_event: { table: "calendar_event_tags", key: "calendar_event_id" },
} as const;

const groupColumns = "id, name, color, sort_order AS sortOrder, created_at AS createdAt, updated_at AS updatedAt";
const tagColumns = "t.id, t.name, t.color, t.created_at AS createdAt, t.updated_at AS updatedAt";
/**
 * Each column carries the prefix `r`, so a query that uses this, or `effectiveTime`, has to alias
 * `planning_reminders` as `r`.
 */
export const reminderColumns = `r.id, r.target_type AS targetType, r.target_id AS targetId, r.trigger_at AS triggerAt,
  r.snoozed_until AS snoozedUntil, r.status, r.origin, r.acknowledged_at AS acknowledgedAt,
  r.last_notified_at AS lastNotifiedAt, r.created_at AS createdAt, r.updated_at AS updatedAt,
  r.told_in AS toldIn`;
/** When a reminder is due: a later time that was chosen counts. */
export const effectiveTime = "coalesce(r.snoozed_until, r.trigger_at)";

/** The rows of one kind of record, each field with its column. Who writes one has to name every field. */
export function rowsOf<Row extends object>(table: string, columns: Readonly<Record<keyof Row, string>>) {
  type Written = Readonly<Record<keyof Row, SQLInputValue>>;
  // With `{ sortOrder: "sort_order" }`, selecting lists `sort_order AS sortOrder`, inserting binds
  // `:sortOrder`, and updating sets `sort_order = :sortOrder`. Both names become part of the SQL
  // text, so they must be fixed in code and never come from input.
  const listOf = (write: (field: string, column: string) => string) =>
    Object.entries<string>(columns)
      .map(([field, column]) => write(field, column))
      .join(", ");
  const selecting = `SELECT ${listOf((field, column) => `${column} AS ${field}`)} FROM ${table}`;
  const inserting = `INSERT INTO ${table} (${listOf((_, column) => column)}) VALUES (${listOf((field) => `:${field}`)})`;
  // Sets every column, so a row has to be complete: a field left at an old value writes that value
  // back. `id` must be among the fields, since it also picks the row.
  const updating = `UPDATE ${table} SET ${listOf((field, column) => `${column} = :${field}`)} WHERE id = :id`;
  return {
    /** `rest` says which, and in what order. */
    list: (database: PlanningDatabase, rest: string, values: Values) =>
      database.all<Row>(`${selecting} ${rest}`, values),
    get: (database: PlanningDatabase, id: string) => database.get<Row>(`${selecting} WHERE id = :id`, { id }),
    insert: (database: PlanningDatabase, row: Written) => database.run(inserting, row),
    update: (database: PlanningDatabase, row: Written) => database.run(updating, row),
  };
}

export function listGroups(database: PlanningDatabase, scope: PlanningScope): PlanningGroup[] {
  // Groups with an equal `sort_order`, such as the default 0, fall back to their name.
  const rows = database.all<Omit<PlanningGroup, "scope">>(
    `SELECT ${groupColumns} FROM ${groupTables[scope]} ORDER BY sort_order, name`,
  );
  return rows.map((row) => ({ ...row, scope }));
}

export const listTags = (database: PlanningDatabase) =>
  database.all<PlanningTag>(`SELECT ${tagColumns} FROM tags t ORDER BY t.name`);

interface Related {
  group?: PlanningGroup;
  tags: PlanningTag[];
  reminders: PlanningReminder[];
}

/**
 * Takes three queries however many items there are. The returned function only looks things up in
 * memory, so an item that was not in `items` gets no tags or reminders, and later changes do not
 * show.
 */
export function relatedTo(
  database: PlanningDatabase,
  target: TargetType,
  items: readonly { id: string; groupId?: string }[],
): (item: { id: string; groupId?: string }) => Related {
  // The ids travel as one JSON parameter that `json_each` unfolds, so the SQL stays the same for
  // any number. An empty list becomes `[]` and matches nothing.
  const ids = JSON.stringify(items.map(({ id }) => id));
  const { table, key } = tagLinks[target];
  const groups = new Map(
    listGroups(database, target === "todo" ? "todo" : "calendar").map((group) => [group.id, group] as const),
  );
  // A tag on two items comes back twice, each time with another `itemId`. Grouping keeps the order
  // of the rows, so tags stay sorted by name within each item.
  const tags = Map.groupBy(
    database.all<PlanningTag & { itemId: string }>(
      `SELECT l.${key} AS itemId, ${tagColumns} FROM ${table} l JOIN tags t ON t.id = l.tag_id
       WHERE l.${key} IN (SELECT value FROM json_each(:ids)) ORDER BY t.name`,
      { ids },
    ),
    ({ itemId }) => itemId,
  );
  const reminders = Map.groupBy(
    database.all<PlanningReminder>(
      `SELECT ${reminderColumns} FROM planning_reminders r
       WHERE r.target_type = :target AND r.target_id IN (SELECT value FROM json_each(:ids)) ORDER BY ${effectiveTime}`,
      { target, ids },
    ),
    ({ targetId }) => targetId,
  );
  return ({ id, groupId }) => {
    const group = groupId ? groups.get(groupId) : undefined;
    // `group` is left out entirely when there is none, and `itemId`, needed only for grouping, is
    // taken off again.
    return {
      ...(group && { group }),
      tags: (tags.get(id) ?? []).map(({ itemId: _, ...tag }) => tag),
      reminders: reminders.get(id) ?? [],
    };
  };
}

export function replaceTags(
  database: PlanningDatabase,
  target: TargetType,
  id: string,
  tagIds: readonly string[],
): void {
  const { table, key } = tagLinks[target];
  database.run(`DELETE FROM ${table} WHERE ${key} = :id`, { id });
  // The link tables have the pair of both ids as primary key, so a repeated tag would fail: `["a",
  // "b", "a"]` inserts two rows.
  for (const tagId of new Set(tagIds)) {
    database.run(`INSERT INTO ${table} (${key}, tag_id) VALUES (:id, :tagId)`, { id, tagId });
  }
}

/**
 * Null, undefined and an empty id mean no group and pass.
 */
export function assertGroup(
  database: PlanningDatabase,
  scope: PlanningScope,
  id: string | null | undefined,
  failure: string,
): void {
  if (id && !database.get(`SELECT id FROM ${groupTables[scope]} WHERE id = :id`, { id })) throw new Error(failure);
}

export function assertTodo(database: PlanningDatabase, id: string | null | undefined): void {
  if (id && !database.get("SELECT id FROM todos WHERE id = :id", { id })) throw new Error("Todo 不存在");
}

export function assertTags(database: PlanningDatabase, tagIds: readonly string[] | undefined): void {
  for (const id of tagIds ?? []) {
    if (!database.get("SELECT id FROM tags WHERE id = :id", { id })) throw new Error("标签不存在");
  }
}

/** Two changes within one millisecond still differ. */
export const laterThan = (before: number) => Math.max(Date.now(), before + 1);

/**
 * Without an expected time nothing is compared. Otherwise the match is exact, which relies on
 * every change moving `updatedAt`: with 1000 stored and the clock still at 1000, `laterThan` gives
 * 1001.
 */
export function assertUnchanged({ updatedAt }: { updatedAt: number }, expected: number | undefined): void {
  if (expected === undefined) return;
  assertTime("expectedUpdatedAt", expected);
  if (updatedAt !== expected) throw new Error("日程已被其他窗口修改，请重新加载后再试");
}
