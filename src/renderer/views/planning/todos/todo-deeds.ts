import type { PlanningTodo } from "@riziro/shared/messages";
import { useSetAtom, useStore } from "jotai";
import { desktopAPI } from "../../../lib/desktop-api";
import { notePlace } from "../../../lib/hands";
import { sayAloud } from "../../../lib/say-aloud";
import { useAction } from "../../../lib/use-action";
import { agentDefaultsAtom, agentWorkspacesAtom, currentWorkspaceIdAtom } from "../../../state/agents";
import { todosAtom } from "../../../state/planning/planning-lists";
import { selectedTodoIdAtom } from "../../../state/planning/selected-todo";
import { startTodoSession } from "../../../state/planning/start-todo-session";
import { isPlanningWindow } from "../../../state/window/window-kind";

const idOf = ({ id }: PlanningTodo) => id;

/** What can be done with a todo, wherever it is shown. */
export function useTodoDeeds() {
  const store = useStore();
  const setTodos = useSetAtom(todosAtom);
  const replace = (todo: PlanningTodo) => setTodos((all) => all.map((each) => (each.id === todo.id ? todo : each)));

  const toggle = useAction(
    "操作失败",
    async ({ id, status }: PlanningTodo) => {
      const todo = await desktopAPI.updateTodo({ id, status: status === "open" ? "completed" : "open" });
      if (!todo) return;
      replace(todo);
      // Mostly it leaves the list that way, and with it the mark that would have been heard.
      sayAloud(`${status === "open" ? "已完成" : "未完成"}：${todo.title}`);
    },
    idOf,
  );
  const remove = useAction(
    "操作失败",
    async ({ id }: PlanningTodo) => {
      await desktopAPI.deleteTodo(id);
      setTodos((all) => all.filter((todo) => todo.id !== id));
    },
    idOf,
  );
  /** An agent begins to work on it, in the todo's project or, when that is gone, in the current one. */
  const handOver = useAction("没能交给 Agent", async (todo: PlanningTodo) => {
    const place = notePlace();
    const own = store.get(agentWorkspacesAtom).find(({ id }) => id === todo.workspaceId);
    const workspaceId = own?.id ?? store.get(currentWorkspaceIdAtom);
    if (!workspaceId) throw new Error("还没有工作区，请先打开 Agent 模式");
    const { channelId, modelId } = store.get(agentDefaultsAtom) ?? {};
    const started = await desktopAPI.startTodoAgent({ todoId: todo.id, workspaceId, channelId, modelId });
    replace(started.todo);
    // Beside the planning window, the main one opens it.
    if (isPlanningWindow()) return;
    store.set(selectedTodoIdAtom, null);
    await startTodoSession(store, started, place);
  });
  return { toggle: toggle.run, remove, handOver };
}
