import type { PlanningTodo } from "@riziro/shared/messages";
import { Confirmation } from "../../../ui/confirmation";
import type { useTodoDeeds } from "./todo-deeds";

interface DeleteTodoProps {
  todo: PlanningTodo;
  deeds: ReturnType<typeof useTodoDeeds>;
  onClose(): void;
}

export function DeleteTodo({ todo, deeds: { remove }, onClose }: DeleteTodoProps) {
  return (
    <Confirmation
      isOpen
      title={`删除 Todo「${todo.title}」？`}
      description="它的提醒也会删除，不能恢复。"
      confirmLabel="删除"
      tone="danger"
      isBusy={remove.isBusy}
      onConfirm={() => {
        remove.run(todo);
        // Closes without waiting for the deletion to finish.
        onClose();
      }}
      onCancel={onClose}
    />
  );
}
