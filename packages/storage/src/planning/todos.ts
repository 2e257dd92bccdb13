import type { PlanningTodo, TodoInput, TodoQuery, TodoUpdate } from "@riziro/shared/messages";
import { assertTime, checkedTitle, textOrNull } from "./checks";
import type { PlanningDatabase, Values } from "./database";
import { assertGroup, assertTags, CONFLICT, laterThan, relatedTo, replaceTags } from "./records";
import { addReminders, assertReminders, followDueTime } from "./reminders";
import { zoneOfDueTime } from "./whole-days";

type TodoRow = Omit<PlanningTodo, "group" | "tags" | "reminders" | "sessionLinks">;
type SessionLink = PlanningTodo["sessionLinks"][number];

const columns = `id, title, notes, status, priority, due_at AS dueAt, group_id AS groupId, workspace_id AS workspaceId,
  created_at AS createdAt, updated_at AS updatedAt, completed_at AS completedAt`;
const INTERNAL_ID = /^[\w-]{1,160}$/;
const NO_GROUP = "Todo 分组不存在";

export function createTodos(database: () => PlanningDatabase) {
  function complete(rows: readonly TodoRow[]): PlanningTodo[] {
    const relatedOf = relatedTo(database(), "todo", rows);
    const links = Map.groupBy(
      database().all<SessionLink & { todoId: string }>(
        `SELECT todo_id AS todoId, session_id AS sessionId, first_touched_at AS firstTouchedAt,
           last_touched_at AS lastTouchedAt
         FROM todo_session_links WHERE todo_id IN (SELECT value FROM json_each(:ids)) ORDER BY last_touched_at DESC`,
        { ids: JSON.stringify(rows.map(({ id }) => id)) },
      ),
      ({ todoId }) => todoId,
    );
    return rows.map((row) => ({
      ...row,
      ...relatedOf(row),
      sessionLinks: (links.get(row.id) ?? []).map(({ todoId: _, ...link }) => link),
    }));
  }

  const rowOf = (id: string) => database().get<TodoRow>(`SELECT ${columns} FROM todos WHERE id = :id`, { id });

  function getTodo(id: string): PlanningTodo | undefined {
    const row = rowOf(id);
    return row && complete([row])[0];
  }

  function touchTodoSession(todoId: string, sessionId: string): void {
    if (!sessionId || !rowOf(todoId)) return;
    database().run(
      `INSERT INTO todo_session_links (todo_id, session_id, first_touched_at, last_touched_at)
       VALUES (:todoId, :sessionId, :now, :now)
       ON CONFLICT (todo_id, session_id) DO UPDATE SET last_touched_at = :now`,
      { todoId, sessionId, now: Date.now() },
    );
  }

  return {
    getTodo,
    touchTodoSession,

    listTodos({ status, dueBefore, workspaceId, limit }: TodoQuery = {}): PlanningTodo[] {
      const conditions = [
        status !== undefined && "status = :status",
        dueBefore !== undefined && "due_at <= :dueBefore",
        workspaceId !== undefined && "workspace_id IS :workspaceId",
      ].filter(Boolean);
      const values: Values = {
        ...(status !== undefined && { status }),
        ...(dueBefore !== undefined && { dueBefore }),
        ...(workspaceId !== undefined && { workspaceId }),
        limit: limit ?? -1,
      };
      const rows = database().all<TodoRow>(
        `SELECT ${columns} FROM todos ${conditions.length > 0 ? `WHERE ${conditions.join(" AND ")}` : ""}
         ORDER BY status = 'completed', due_at IS NULL, due_at, updated_at DESC LIMIT :limit`,
        values,
      );
      return complete(rows);
    },

    /** With an id of its own a feature creates a todo once, however often it asks. */
    createTodo(input: TodoInput, internalId?: string): PlanningTodo {
      const workspaceId = input.workspaceId || null;
      if (internalId !== undefined) {
        if (!INTERNAL_ID.test(internalId)) throw new Error("内部Todo身份无效");
        const existing = getTodo(internalId);
        if (existing && (existing.workspaceId ?? null) !== workspaceId) throw new Error("内部Todo工作区归属不匹配");
        if (existing) return existing;
      }
      const title = checkedTitle("Todo ", input.title);
      const { dueAt, groupId, tagIds, reminders, sessionId, priority = "medium" } = input;
      if (dueAt != null) assertTime("Todo dueAt", dueAt);
      assertReminders(reminders);
      assertTags(database(), tagIds);
      assertGroup(database(), "todo", groupId, NO_GROUP);
      const id = internalId ?? crypto.randomUUID();
      const now = Date.now();
      database().transaction(() => {
        database().run(
          `INSERT INTO todos
             (id, title, notes, status, priority, due_at, time_zone, group_id, workspace_id, created_at, updated_at)
           VALUES (:id, :title, :notes, 'open', :priority, :dueAt, :timeZone, :groupId, :workspaceId, :now, :now)`,
          {
            id,
            title,
            priority,
            workspaceId,
            now,
            notes: textOrNull(input.notes),
            dueAt: dueAt ?? null,
            timeZone: dueAt ? zoneOfDueTime(dueAt) : null,
            groupId: groupId || null,
          },
        );
        if (tagIds) replaceTags(database(), "todo", id, tagIds);
        if (reminders) addReminders(database(), "todo", id, reminders);
        else if (dueAt) followDueTime(database(), id, dueAt);
        if (sessionId) touchTodoSession(id, sessionId);
      });
      return getTodo(id)!;
    },

    /** Undefined when there is no such todo. */
    updateTodo(update: TodoUpdate): PlanningTodo | undefined {
      const { id, expectedUpdatedAt, dueAt, tagIds } = update;
      const before = rowOf(id);
      if (!before) return undefined;
      assertUnchanged(before, expectedUpdatedAt);
      if (dueAt != null) assertTime("Todo dueAt", dueAt);
      assertTags(database(), tagIds);
      assertGroup(database(), "todo", update.groupId, NO_GROUP);
      const status = update.status ?? before.status;
      const updatedAt = laterThan(before.updatedAt);
      database().transaction(() => {
        const changed = database().run(
          `UPDATE todos SET title = :title, notes = :notes, status = :status, priority = :priority, due_at = :dueAt,
             time_zone = CASE WHEN due_at IS :dueAt THEN time_zone ELSE :timeZone END, group_id = :groupId, workspace_id = :workspaceId, updated_at = :updatedAt, completed_at = :completedAt
           WHERE id = :id AND (:expected IS NULL OR updated_at = :expected)`,
          {
            id,
            status,
            updatedAt,
            expected: expectedUpdatedAt ?? null,
            title: update.title === undefined ? before.title : checkedTitle("Todo ", update.title),
            notes: textOrNull(update.notes === undefined ? before.notes : update.notes),
            priority: update.priority ?? before.priority,
            dueAt: (dueAt === undefined ? before.dueAt : dueAt) ?? null,
            timeZone: dueAt ? zoneOfDueTime(dueAt) : null,
            groupId: (update.groupId === undefined ? before.groupId : update.groupId) || null,
            workspaceId: (update.workspaceId === undefined ? before.workspaceId : update.workspaceId) || null,
            completedAt: status === "completed" ? (before.completedAt ?? updatedAt) : null,
          },
        );
        if (changed === 0) throw new Error(CONFLICT);
        if (tagIds) replaceTags(database(), "todo", id, tagIds);
        const isMoved = dueAt !== undefined && (dueAt ?? undefined) !== before.dueAt;
        if (isMoved && status === "open") followDueTime(database(), id, dueAt, before.dueAt);
        if (status === "completed" && before.status === "open") {
          database().run(
            `UPDATE planning_reminders SET status = 'completed', updated_at = :updatedAt
             WHERE target_type = 'todo' AND target_id = :id AND status = 'pending'`,
            { id, updatedAt },
          );
        }
      });
      return getTodo(id);
    },

    deleteTodo: (id: string): boolean =>
      database().transaction(() => {
        database().run("DELETE FROM planning_reminders WHERE target_type = 'todo' AND target_id = :id", { id });
        return database().run("DELETE FROM todos WHERE id = :id", { id }) > 0;
      }),
  };
}

export function assertUnchanged({ updatedAt }: { updatedAt: number }, expected: number | undefined): void {
  if (expected === undefined) return;
  assertTime("expectedUpdatedAt", expected);
  if (updatedAt !== expected) throw new Error(CONFLICT);
}
