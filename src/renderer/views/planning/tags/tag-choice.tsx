import type { PlanningTag } from "@riziro/shared/messages";
import { PlanningTagManager } from "./tag-manager";

interface TagChoiceProps {
  tags: readonly PlanningTag[];
  value: readonly string[];
  onChange(tagIds: string[]): void;
}

export function TagChoice({ tags, value, onChange }: TagChoiceProps) {
  const toggle = (id: string) => onChange(value.includes(id) ? value.filter((each) => each !== id) : [...value, id]);
  return (
    <section className="flex flex-col gap-1.5">
      <header className="flex items-center justify-between">
        <h3 className="text-control font-medium">标签</h3>
        <PlanningTagManager onCreated={({ id }) => !value.includes(id) && onChange([...value, id])} />
      </header>
      {tags.length === 0 && <p className="text-caption text-muted-foreground">暂无标签，请先创建</p>}
      <div className="flex flex-wrap gap-1.5">
        {tags.map(({ id, name }) => (
          <button
            key={id}
            type="button"
            aria-pressed={value.includes(id)}
            onClick={() => toggle(id)}
            className="h-6 max-w-full truncate rounded-sm bg-foreground/7 px-2 text-caption text-muted-foreground transition-colors hover:text-foreground aria-pressed:bg-primary-soft aria-pressed:text-primary"
          >
            #{name}
          </button>
        ))}
      </div>
    </section>
  );
}
