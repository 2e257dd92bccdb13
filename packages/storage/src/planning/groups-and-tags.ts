/*
 * Keeps the planning groups, which have a table for each scope, and the tags, which share one.
 * Writes go through `unique`, which turns a clash of names into a message for people, and the
 * record is then read back from its list. Updates load the stored record first, both to answer
 * undefined for an unknown id and to fill in the fields that the caller left out.
 */
import type { PlanningGroup, PlanningGroupInput, PlanningScope, PlanningTag } from "@riziro/shared/messages";
import { checkedName, textOrNull } from "./checks";
import type { PlanningDatabase } from "./database";
import { groupTables, laterThan, listGroups, listTags } from "./records";

/**
 * `scope` is required beside the id because it picks the table; an update cannot move a group to
 * another scope.
 */
type GroupUpdate = Partial<PlanningGroupInput> & { id: string; scope: PlanningScope };
type TagInput = { name: string; color?: string | null };

export function createGroupsAndTags(database: () => PlanningDatabase) {
  // Searches only the list of the given scope, so a group's id under the wrong scope counts as
  // unknown.
  const groupOf = (scope: PlanningScope, id: string) => listGroups(database(), scope).find((group) => group.id === id);
  const tagOf = (id: string) => listTags(database()).find((tag) => tag.id === id);
  const groupName = (name: unknown) => checkedName("分组名称", name, 100);
  const tagName = (name: unknown) => checkedName("标签名称", name, 100);
  // Undefined keeps the colour from before, while null or a blank text clears it. With "red"
  // stored, undefined gives "red", and both null and "  " give null. On creation there is nothing
  // before, so a missing colour is stored as null.
  const colour = (given: string | null | undefined, before?: string) =>
    textOrNull(given === undefined ? before : given);

  return {
    listPlanningGroups: (scope: PlanningScope): PlanningGroup[] => listGroups(database(), scope),

    createPlanningGroup({ scope, name, color, sortOrder = 0 }: PlanningGroupInput): PlanningGroup {
      const id = crypto.randomUUID();
      // The table name stands in the SQL text because SQLite binds values only, never names of
      // tables; it comes from `groupTables` and not from the input. `groupName` runs inside the
      // callback, but its errors carry no SQLite code and pass through `unique` unchanged.
      unique(name, () =>
        database().run(
          `INSERT INTO ${groupTables[scope]} (id, name, color, sort_order, created_at, updated_at) VALUES (:id, :name, :color, :sortOrder, :now, :now)`,
          {
            id,
            name: groupName(name),
            color: colour(color),
            sortOrder,
            now: Date.now(),
          },
        ),
      );
      return groupOf(scope, id)!;
    },

    updatePlanningGroup({ id, scope, name, color, sortOrder }: GroupUpdate): PlanningGroup | undefined {
      // Also the source of what the update leaves out: the statement writes all the fields, so a
      // missing name or sort order must be filled in from here.
      const before = groupOf(scope, id);
      if (!before) return undefined;
      unique(name, () =>
        database().run(
          `UPDATE ${groupTables[scope]} SET name = :name, color = :color, sort_order = :sortOrder,
             updated_at = :updatedAt WHERE id = :id`,
          {
            id,
            name: name === undefined ? before.name : groupName(name),
            color: colour(color, before.color),
            sortOrder: sortOrder ?? before.sortOrder,
            updatedAt: laterThan(before.updatedAt),
          },
        ),
      );
      return groupOf(scope, id);
    },

    /** What was in it stays, without a group. */
    deletePlanningGroup(scope: PlanningScope, id: string): void {
      database().run(`DELETE FROM ${groupTables[scope]} WHERE id = :id`, { id });
    },

    listPlanningTags: (): PlanningTag[] => listTags(database()),

    createPlanningTag({ name, color }: TagInput): PlanningTag {
      const id = crypto.randomUUID();
      unique(name, () =>
        database().run(
          "INSERT INTO tags (id, name, color, created_at, updated_at) VALUES (:id, :name, :color, :now, :now)",
          {
            id,
            name: tagName(name),
            color: colour(color),
            now: Date.now(),
          },
        ),
      );
      return tagOf(id)!;
    },

    updatePlanningTag({ id, name, color }: Partial<TagInput> & { id: string }): PlanningTag | undefined {
      const before = tagOf(id);
      if (!before) return undefined;
      // The statement sets name and colour every time; giving only a colour therefore writes the
      // stored name back, without checking it again.
      unique(name, () =>
        database().run("UPDATE tags SET name = :name, color = :color, updated_at = :now WHERE id = :id", {
          id,
          name: name === undefined ? before.name : tagName(name),
          now: Date.now(),
          color: colour(color, before.color),
        }),
      );
      return tagOf(id);
    },

    deletePlanningTag(id: string): void {
      database().run("DELETE FROM tags WHERE id = :id", { id });
    },
  };
}

/**
 * SQLite's extended result code for a violated UNIQUE constraint. A clash of primary keys has a
 * code of its own and is not caught by it.
 */
const NOT_UNIQUE = 2067;

/** The database says so in words that no person would understand. */
function unique(name: string | undefined, write: () => void): void {
  try {
    write();
  } catch (error) {
    // Errors of other kinds, such as a name that is empty or too long, go on as they are.
    if ((error as { errcode?: number }).errcode !== NOT_UNIQUE) throw error;
    // Shows the name as the caller gave it, before trimming, and keeps the database's error as the
    // cause.
    throw new Error(`“${name}”已存在`, { cause: error });
  }
}
