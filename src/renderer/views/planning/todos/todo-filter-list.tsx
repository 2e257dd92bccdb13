import type { PlanningGroup, PlanningTodo } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { CalendarCheck, Hash, ListTodo, MoreHorizontal, Plus } from "lucide-react";
import { useState, type ReactNode } from "react";
import { todoGroupsAtom } from "../../../state/planning/planning-lists";
import { IconButton } from "../../../ui/icon-button";
import { Menu, MenuItem } from "../../../ui/menu";
import { DeleteGroup, GroupDialog } from "../groups/group-dialogs";
import { filterOfGroup, matchesFilter, type TodoFilter } from "./todo-filters";

interface TodoFilterListProps {
  /**
   * The full list, not the one already filtered, or the counts of the other rows would be wrong.
   */
  todos: readonly PlanningTodo[];
  /**
   * The start of the day against which `matchesFilter` compares due and completion times.
   */
  today: number;
  /**
   * Compared as a string with the filter of each row to mark the pressed one.
   */
  value: TodoFilter;
  onChange(filter: TodoFilter): void;
}

const filters = "flex flex-col gap-px @max-3xl:flex-row *:@max-3xl:max-w-40 *:@max-3xl:shrink-0";

export function TodoFilterList({ todos, today, value, onChange }: TodoFilterListProps) {
  const groups = useAtomValue(todoGroupsAtom);
  // "new" opens the dialog without a group, a group opens it for renaming, and null means closed.
  const [edited, setEdited] = useState<PlanningGroup | "new" | null>(null);
  // Apart from `edited`, since each of the two opens a dialog of its own. It holds the group as it
  // was when the menu item was chosen.
  const [deleted, setDeleted] = useState<PlanningGroup | null>(null);
  const row = (filter: TodoFilter, label: string, icon: ReactNode, menu?: ReactNode) => (
    <li key={filter} className="group relative flex items-center">
      <button
        type="button"
        aria-pressed={value === filter}
        onClick={() => onChange(filter)}
        className="flex h-8 min-w-0 flex-1 items-center gap-2 rounded-md px-2 text-control transition-colors hover:bg-hover aria-pressed:bg-selected"
      >
        <span className="flex shrink-0 text-muted-foreground *:size-4">{icon}</span>
        <span className="min-w-0 flex-1 text-left one-line">{label}</span>
        <span
          className={`text-caption text-muted-foreground tabular-nums ${menu ? "group-focus-within:hidden group-hover:hidden" : ""}`}
        >
          {todos.filter((todo) => todo.status === "open" && matchesFilter(todo, filter, today)).length || ""}
        </span>
      </button>
      {menu && <span className="absolute right-1 hidden group-focus-within:flex group-hover:flex">{menu}</span>}
    </li>
  );
  return (
    // Where there is no room beside the list, they stand in a line above it.
    <nav
      aria-label="Todo 筛选"
      className="flex w-48 shrink-0 flex-col gap-1 overflow-y-auto pr-3 @max-3xl:w-full @max-3xl:scrollbar-none @max-3xl:flex-row @max-3xl:items-center @max-3xl:pb-2"
    >
      <ul className={filters}>
        {row("all", "全部", <ListTodo />)}
        {row("today", "今天", <CalendarCheck />)}
      </ul>
      <div className="mt-3 flex items-center @max-3xl:mt-0 @max-3xl:shrink-0 justify-between pl-2 text-caption text-muted-foreground">
        分组
        <IconButton label="新建分组" size="small" icon={<Plus />} onClick={() => setEdited("new")} />
      </div>
      <ul className={filters}>
        {groups.map((group) =>
          row(
            filterOfGroup(group.id),
            group.name,
            <Hash />,
            <Menu
              align="end"
              trigger={<IconButton label={`管理分组 ${group.name}`} size="small" icon={<MoreHorizontal />} />}
            >
              <MenuItem onSelect={() => setEdited(group)}>重命名</MenuItem>
              <MenuItem tone="danger" onSelect={() => setDeleted(group)}>
                删除分组
              </MenuItem>
            </Menu>,
          ),
        )}
      </ul>
      {edited && (
        <GroupDialog scope="todo" group={edited === "new" ? undefined : edited} onClose={() => setEdited(null)} />
      )}
      {deleted && <DeleteGroup group={deleted} onClose={() => setDeleted(null)} />}
    </nav>
  );
}
