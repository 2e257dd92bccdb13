/*
 * Lets somebody choose tags as chips, with the tag manager beside the heading. A tag created there
 * is added to the choice at once, unless its id is already in it.
 */
import type { PlanningTag } from "@riziro/shared/messages";
import { ChoiceChips } from "../choice-chips";
import { PlanningTagManager } from "./tag-manager";

interface TagChoiceProps {
  tags: readonly PlanningTag[];
  value: readonly string[];
  /**
   * Receives the whole new list of ids, not just the one that changed.
   */
  onChange(tagIds: string[]): void;
}

export function TagChoice({ tags, value, onChange }: TagChoiceProps) {
  return (
    <section className="flex flex-col gap-1.5">
      <header className="flex items-center justify-between">
        <h3 className="text-control font-medium">标签</h3>
        <PlanningTagManager onCreated={({ id }) => !value.includes(id) && onChange([...value, id])} />
      </header>
      {tags.length === 0 && <p className="text-caption text-muted-foreground">暂无标签，请先创建</p>}
      <ChoiceChips
        choices={tags.map(({ id, name }) => ({ id, label: `#${name}` }))}
        value={value}
        onChange={onChange}
      />
    </section>
  );
}
