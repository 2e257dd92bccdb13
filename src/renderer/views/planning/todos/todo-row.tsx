import type { PlanningTodo } from "@riziro/shared/messages";
import { Check, Trash2 } from "lucide-react";
import { IconButton } from "../../../ui/icon-button";
import { TodoMarks } from "./todo-marks";

interface TodoRowProps {
  todo: PlanningTodo;
  today: number;
  /**
   * Becomes `data-selected`, with false turned into undefined. React would write false out as an
   * attribute, and the styles go by its presence, so each row would look selected.
   */
  isSelected: boolean;
  onSelect(): void;
  onToggle(): void;
  onDelete(): void;
}

export function TodoRow({ todo, today, isSelected, onSelect, onToggle, onDelete }: TodoRowProps) {
  // Drives the checkbox, its spoken label and the struck-through title together.
  const isDone = todo.status === "completed";
  return (
    <li
      data-selected={isSelected || undefined}
      className="group relative flex items-start gap-3 rounded-md px-3 py-2.5 transition-colors hover:bg-hover data-selected:bg-selected data-selected:before:absolute data-selected:before:inset-y-2 data-selected:before:left-0 data-selected:before:w-0.5 data-selected:before:rounded-full data-selected:before:bg-primary"
    >
      <button
        type="button"
        role="checkbox"
        data-presses="steady"
        aria-checked={isDone}
        aria-label={`${isDone ? "恢复" : "完成"} ${todo.title}`}
        onClick={onToggle}
        className="z-10 mt-0.5 grid size-4.5 shrink-0 place-items-center rounded-full border border-outline transition-colors hover:border-primary aria-checked:border-primary aria-checked:bg-primary aria-checked:text-primary-foreground"
      >
        {isDone && <Check aria-hidden className="size-3" />}
      </button>
      <div className="flex min-w-0 flex-1 flex-col gap-1.5">
        <button
          type="button"
          onClick={onSelect}
          // The whole row opens it.
          className={`text-left text-body wrap-anywhere after:absolute after:inset-0 after:rounded-md ${isDone ? "text-muted-foreground line-through" : ""}`}
        >
          {todo.title}
        </button>
        <TodoMarks todo={todo} today={today} />
      </div>
      <span className="z-10 opacity-0 transition-opacity group-has-focus-visible:opacity-100 group-hover:opacity-100">
        <IconButton label={`删除 ${todo.title}`} tone="danger" size="small" icon={<Trash2 />} onClick={onDelete} />
      </span>
    </li>
  );
}
