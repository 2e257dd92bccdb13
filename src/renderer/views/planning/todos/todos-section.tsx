import type { PlanningTodo } from "@riziro/shared/messages";
import { useAtom, useAtomValue } from "jotai";
import { ListTodo } from "lucide-react";
import { useState } from "react";
import { isPlanningReadAtom, todosAtom } from "../../../state/planning/planning-lists";
import { selectedTodoIdAtom } from "../../../state/planning/selected-todo";
import { todayAtom } from "../../../state/planning/today";
import { Disclosure } from "../../../ui/disclosure";
import { EmptyState } from "../../../ui/empty-state";
import { LongList } from "../../../ui/long-list";
import { DeleteTodo } from "./delete-todo";
import { QuickEntry } from "./quick-entry";
import { useTodoDeeds } from "./todo-deeds";
import { TodoDetailDrawer } from "./todo-drawer";
import { TodoFilterList } from "./todo-filter-list";
import { filterShowing, matchesFilter, type TodoFilter } from "./todo-filters";
import { TodoRow } from "./todo-row";

const everything = { filter: "all", isChosen: false } as const;

export function TodosSection() {
  const todos = useAtomValue(todosAtom);
  const isRead = useAtomValue(isPlanningReadAtom);
  const today = useAtomValue(todayAtom);
  // The selection is an atom and not local state, so it can also be set from outside this view.
  const [selectedId, select] = useAtom(selectedTodoIdAtom);
  const [{ filter, isChosen }, show] = useState<{ filter: TodoFilter; isChosen: boolean }>(everything);
  const [deleted, setDeleted] = useState<PlanningTodo | null>(null);
  const deeds = useTodoDeeds();
  const shown = todos.filter((todo) => matchesFilter(todo, filter, today));
  const selected = todos.find(({ id }) => id === selectedId);

  const rowOf = (todo: PlanningTodo) => (
    <TodoRow
      key={todo.id}
      todo={todo}
      today={today}
      isSelected={todo.id === selectedId}
      onSelect={() => select(todo.id)}
      onToggle={() => deeds.toggle(todo)}
      onDelete={() => setDeleted(todo)}
    />
  );
  // Its list is keyed by the filter, so another filter mounts a fresh one. When it is empty, the
  // message waits for `isRead` and depends on whether anything matching was completed.
  const open = shown.filter(({ status }) => status === "open");
  const done = shown.filter(({ status }) => status === "completed");
  return (
    <div className="flex min-h-0 flex-1 @max-3xl:flex-col">
      <TodoFilterList
        todos={todos}
        today={today}
        value={filter}
        onChange={(next) => show({ filter: next, isChosen: true })}
      />
      <div className="flex min-h-0 min-w-0 flex-1 flex-col gap-3">
        <QuickEntry
          today={today}
          usual={{
            groupId: filter.startsWith("group:") ? filter.slice("group:".length) : undefined,
            // The list that merely followed the last todo says nothing of the next one.
            dueAt: filter === "today" && isChosen ? today : undefined,
          }}
          onCreated={(todo) =>
            show((before) => {
              const next = filterShowing(todo, today);
              return { filter: next, isChosen: before.isChosen && next === before.filter };
            })
          }
        />
        <div className="-mx-3 min-h-0 flex-1 overflow-y-auto pb-8">
          <LongList key={filter} label="Todo" className="flex flex-col" items={open} rowOf={rowOf} />
          {isRead && open.length === 0 && (
            <EmptyState
              icon={<ListTodo />}
              title={done.length > 0 ? "都做完了" : "没有 Todo"}
              description="在上面写下要做的事。Agent 也能读到它们，并替你记下新的。"
            />
          )}
          {done.length > 0 && (
            <div className="mt-2 px-3">
              <Disclosure title={`已完成 ${done.length}`}>
                <LongList label="已完成的 Todo" className="-mx-3 flex flex-col" items={done} rowOf={rowOf} />
              </Disclosure>
            </div>
          )}
        </div>
      </div>
      {selected && (
        <TodoDetailDrawer
          todo={selected}
          deeds={deeds}
          onDelete={() => setDeleted(selected)}
          onClose={() => select(null)}
        />
      )}
      {deleted && <DeleteTodo todo={deleted} deeds={deeds} onClose={() => setDeleted(null)} />}
    </div>
  );
}
