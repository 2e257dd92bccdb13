import { withoutAbsent } from "@riziro/shared";
import type { PlanningTodo, TodoInput, TodoQuery, TodoUpdate } from "@riziro/shared/messages";
import { assertTime, checkedTitle, textOrNull } from "./checks";
import type { PlanningDatabase, Values } from "./database";
import { assertGroup, assertTags, assertUnchanged, laterThan, relatedTo, replaceTags, rowsOf } from "./records";
import { addReminders, assertReminders, followDueTime, type ForChat } from "./reminders";
import { zoneOfDueTime } from "./whole-days";

/**
 * The zone is stored beside the due time but is no part of a PlanningTodo, so complete takes it
 * off again.
 */
interface TodoRow extends Omit<PlanningTodo, "group" | "tags" | "reminders" | "sessionLinks"> {
  timeZone?: string;
}
type SessionLink = PlanningTodo["sessionLinks"][number];

/**
 * The SQL written by hand below uses the column names on the right, so a renamed column has to
 * change there as well.
 */
const todos = rowsOf<TodoRow>("todos", {
  id: "id",
  title: "title",
  notes: "notes",
  status: "status",
  priority: "priority",
  dueAt: "due_at",
  timeZone: "time_zone",
  groupId: "group_id",
  workspaceId: "workspace_id",
  createdAt: "created_at",
  updatedAt: "updated_at",
  completedAt: "completed_at",
});
const INTERNAL_ID = /^[\w-]{1,160}$/;

/** The fields that people write, as they are stored. What the input leaves out stays, and null clears. */
function written(database: PlanningDatabase, input: Partial<TodoInput>, before: Partial<TodoRow> = {}) {
  // Null clears the due time and undefined leaves it, so neither is checked as a time.
  if (input.dueAt != null) assertTime("Todo dueAt", input.dueAt);
  assertTags(database, input.tagIds);
  assertGroup(database, "todo", input.groupId, "Todo 分组不存在");
  // The later spread wins, so absent fields must be dropped first: an undefined one would
  // overwrite the stored value. "medium" applies only when neither the input nor the row has a
  // priority.
  const { notes, priority = "medium", dueAt, groupId, workspaceId } = { ...before, ...withoutAbsent(input) };
  const isDueAsBefore = (dueAt ?? undefined) === before.dueAt;
  return {
    title: before.title !== undefined && input.title === undefined ? before.title : checkedTitle("Todo ", input.title),
    notes: textOrNull(notes),
    priority,
    dueAt: dueAt ?? null,
    timeZone: isDueAsBefore ? (before.timeZone ?? null) : dueAt ? zoneOfDueTime(dueAt) : null,
    groupId: groupId || null,
    workspaceId: workspaceId || null,
  };
}

/**
 * The database is asked for at each use, so no handle is kept from the time of this call.
 */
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
    return rows.map(({ timeZone: _, ...row }) => ({
      ...row,
      ...relatedOf(row),
      sessionLinks: (links.get(row.id) ?? []).map(({ todoId: _, ...link }) => link),
    }));
  }

  function getTodo(id: string): PlanningTodo | undefined {
    const row = todos.get(database(), id);
    return row && complete([row])[0];
  }

  function touchTodoSession(todoId: string, sessionId: string): void {
    if (!sessionId || !todos.get(database(), todoId)) return;
    // The first touch sets both times, a later one moves only the last. Touched at 100 and again
    // at 250, the link says 100 and 250.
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
      // A limit of -1 means no limit to SQLite, so the clause can always stand.
      const values: Values = {
        ...(status !== undefined && { status }),
        ...(dueBefore !== undefined && { dueBefore }),
        ...(workspaceId !== undefined && { workspaceId }),
        limit: limit ?? -1,
      };
      const order = "ORDER BY status = 'completed', due_at IS NULL, due_at, updated_at DESC LIMIT :limit";
      const where = conditions.length > 0 ? `WHERE ${conditions.join(" AND ")}` : "";
      return complete(todos.list(database(), `${where} ${order}`, values));
    },

    /** With an id of its own a feature creates a todo once, however often it asks. */
    createTodo(input: TodoInput & ForChat, internalId?: string): PlanningTodo {
      // An empty workspace id counts as none, as it does in written, so the comparison below sees
      // what would be stored.
      const workspaceId = input.workspaceId || null;
      if (internalId !== undefined) {
        if (!INTERNAL_ID.test(internalId)) throw new Error("内部Todo身份无效");
        const existing = getTodo(internalId);
        if (existing && (existing.workspaceId ?? null) !== workspaceId) throw new Error("内部Todo工作区归属不匹配");
        if (existing) return existing;
      }
      const { dueAt, tagIds, reminders, sessionId, toldIn } = input;
      assertReminders(reminders);
      const id = internalId ?? crypto.randomUUID();
      const now = Date.now();
      database().transaction(() => {
        const fields = written(database(), input);
        todos.insert(database(), { ...fields, id, status: "open", createdAt: now, updatedAt: now, completedAt: null });
        if (tagIds) replaceTags(database(), "todo", id, tagIds);
        // An empty list is truthy too: with reminders given as [], the due time does not bring one
        // of its own.
        if (reminders) addReminders(database(), "todo", id, reminders, { toldIn });
        else if (dueAt) followDueTime(database(), id, dueAt, { toldIn });
        if (sessionId) touchTodoSession(id, sessionId);
      });
      return getTodo(id)!;
    },

    /** Undefined when there is no such todo. */
    updateTodo(update: TodoUpdate & ForChat): PlanningTodo | undefined {
      const { id, expectedUpdatedAt, dueAt, tagIds, toldIn } = update;
      database().transaction(() => {
        const before = todos.get(database(), id);
        // This leaves only the transaction; getTodo below then finds nothing and gives undefined.
        if (!before) return;
        assertUnchanged(before, expectedUpdatedAt);
        const { status = before.status } = update;
        const updatedAt = laterThan(before.updatedAt);
        const completedAt = status === "completed" ? (before.completedAt ?? updatedAt) : null;
        const fields = written(database(), update, before);
        todos.update(database(), { ...fields, id, status, createdAt: before.createdAt, updatedAt, completedAt });
        if (tagIds) replaceTags(database(), "todo", id, tagIds);
        // Clearing a due time that was never set is no move: null becomes undefined and equals the
        // missing value.
        const isMoved = dueAt !== undefined && (dueAt ?? undefined) !== before.dueAt;
        // Of a completed one it waits, too, until the todo is opened again.
        if (isMoved) followDueTime(database(), id, dueAt, { former: before.dueAt, toldIn });
        // Only the step from open to completed closes reminders. It runs after followDueTime, so
        // one that is pending after a move in the same update is closed as well.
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
