import type { DatabaseSync, SQLInputValue } from "node:sqlite";

const groups = (table: string) => `
  CREATE TABLE IF NOT EXISTS ${table} (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL COLLATE NOCASE UNIQUE CHECK (length(name) BETWEEN 1 AND 100),
    color TEXT,
    sort_order INTEGER NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );`;

/**
 * As the first version has made them. They stay so, also what a CHECK allows: SQLite cannot change that in a file that
 * is there.
 */
const tables = `
  ${groups("planning_groups")}
  ${groups("calendar_groups")}
  CREATE TABLE IF NOT EXISTS tags (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL COLLATE NOCASE UNIQUE CHECK (length(name) BETWEEN 1 AND 100),
    color TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS todos (
    id TEXT PRIMARY KEY,
    title TEXT NOT NULL CHECK (length(title) BETWEEN 1 AND 500),
    notes TEXT,
    status TEXT NOT NULL CHECK (status IN ('open', 'completed')),
    priority TEXT NOT NULL CHECK (priority IN ('low', 'medium', 'high')),
    due_at INTEGER,
    group_id TEXT REFERENCES planning_groups(id) ON DELETE SET NULL,
    workspace_id TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    completed_at INTEGER
  );
  CREATE TABLE IF NOT EXISTS calendar_events (
    id TEXT PRIMARY KEY,
    title TEXT NOT NULL CHECK (length(title) BETWEEN 1 AND 500),
    notes TEXT,
    start_at INTEGER NOT NULL,
    end_at INTEGER CHECK (end_at IS NULL OR end_at >= start_at),
    all_day INTEGER NOT NULL DEFAULT 0 CHECK (all_day IN (0, 1)),
    calendar_group_id TEXT REFERENCES calendar_groups(id) ON DELETE SET NULL,
    workspace_id TEXT,
    todo_id TEXT REFERENCES todos(id) ON DELETE SET NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS todo_tags (
    todo_id TEXT NOT NULL REFERENCES todos(id) ON DELETE CASCADE,
    tag_id TEXT NOT NULL REFERENCES tags(id) ON DELETE CASCADE,
    PRIMARY KEY (todo_id, tag_id)
  );
  CREATE TABLE IF NOT EXISTS calendar_event_tags (
    calendar_event_id TEXT NOT NULL REFERENCES calendar_events(id) ON DELETE CASCADE,
    tag_id TEXT NOT NULL REFERENCES tags(id) ON DELETE CASCADE,
    PRIMARY KEY (calendar_event_id, tag_id)
  );
  CREATE TABLE IF NOT EXISTS planning_reminders (
    id TEXT PRIMARY KEY,
    target_type TEXT NOT NULL CHECK (target_type IN ('todo', 'calendar_event')),
    target_id TEXT NOT NULL,
    trigger_at INTEGER NOT NULL,
    snoozed_until INTEGER,
    status TEXT NOT NULL CHECK (status IN ('pending', 'acknowledged', 'completed')),
    origin TEXT NOT NULL DEFAULT 'manual' CHECK (origin IN ('manual', 'todo_due_at')),
    acknowledged_at INTEGER,
    last_notified_at INTEGER,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS todo_session_links (
    todo_id TEXT NOT NULL REFERENCES todos(id) ON DELETE CASCADE,
    session_id TEXT NOT NULL,
    first_touched_at INTEGER NOT NULL,
    last_touched_at INTEGER NOT NULL,
    PRIMARY KEY (todo_id, session_id)
  );`;

export const tableNames = [...tables.matchAll(/CREATE TABLE IF NOT EXISTS (\w+)/g)].map(([, name]) => name!);

/**
 * The columns that have come since. New files get them in the same way as old ones, so that one that an old file could not
 * take fails everywhere: it can be null, or has a default.
 */
const newerColumns: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  /** `brought_at` is the `updated_at` with which it has last come from another computer. */
  todos: { time_zone: "TEXT", brought_at: "INTEGER" },
  calendar_events: { time_zone: "TEXT", brought_at: "INTEGER" },
  /** The chat in which somebody wanted it, as JSON. */
  planning_reminders: { told_in: "TEXT" },
};

const indexes = `
  CREATE INDEX IF NOT EXISTS todos_status_due_at_idx ON todos(status, due_at);
  CREATE INDEX IF NOT EXISTS todos_group_id_idx ON todos(group_id);
  CREATE INDEX IF NOT EXISTS calendar_events_start_at_idx ON calendar_events(start_at);
  CREATE INDEX IF NOT EXISTS calendar_events_calendar_group_id_idx ON calendar_events(calendar_group_id);
  CREATE INDEX IF NOT EXISTS calendar_events_todo_id_idx ON calendar_events(todo_id);
  CREATE INDEX IF NOT EXISTS planning_reminders_due_idx ON planning_reminders(status, snoozed_until, trigger_at);
  CREATE INDEX IF NOT EXISTS planning_reminders_target_idx ON planning_reminders(target_type, target_id);
  CREATE INDEX IF NOT EXISTS todo_session_links_recent_idx ON todo_session_links(todo_id, last_touched_at DESC);`;

/** Makes what is missing, in a new file or in one of an earlier version. One of a later version keeps what it has more. */
export function completeSchema(connection: DatabaseSync): void {
  connection.exec(tables);
  for (const [table, columns] of Object.entries(newerColumns)) {
    const present = columnsOf(connection, table);
    for (const [name, type] of Object.entries(columns)) {
      if (!present.has(name)) connection.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${type}`);
    }
  }
  connection.exec(indexes);
}

export const columnsOf = (connection: DatabaseSync, table: string): ReadonlySet<unknown> =>
  new Set(
    connection
      .prepare(`PRAGMA table_info(${table})`)
      .all()
      .map(({ name }) => name),
  );

type Ask = (sql: string, values?: Record<string, SQLInputValue>) => Record<string, unknown>[];

/** What names a row that is not there no longer does, or goes with it, as if that had been deleted. */
export function dropDangling(ask: Ask): void {
  for (const { table, rowid, fkid } of ask("PRAGMA foreign_key_check") as {
    table: string;
    rowid: number;
    fkid: number;
  }[]) {
    const { from, on_delete: rule } = ask(`PRAGMA foreign_key_list(${table})`).find(({ id }) => id === fkid)!;
    const change = rule === "SET NULL" ? `UPDATE ${table} SET ${String(from)} = NULL` : `DELETE FROM ${table}`;
    ask(`${change} WHERE rowid = :rowid`, { rowid });
  }
}
