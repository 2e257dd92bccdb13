/*
 * Shows a searchable list of workspaces, in which a press on a row adds it to the choice or takes
 * it out. The choice itself belongs to the caller: it comes in as `values` and goes back whole
 * through `onChange`, while the search text is the one thing kept here. The search narrows which
 * rows show, but leaves what has been chosen as it is.
 */
import type { AgentWorkspace } from "@riziro/shared/messages";
import { Check } from "lucide-react";
import { useState } from "react";
import { Button } from "../../ui/button";
import { FoundNothing } from "../../ui/found-nothing";
import { hasAllWords } from "../../ui/option";
import { SearchField } from "../../ui/search-field";

interface WorkspaceMultiPickerProps {
  workspaces: readonly Pick<AgentWorkspace, "id" | "slug" | "name">[];
  /** What stands for a workspace among the values. */
  valueKey: "id" | "slug";
  values: readonly string[];
  /** In the order in which they were chosen. */
  onChange(values: string[]): void;
  disabled?: boolean;
}

/** Chooses the workspaces that share something. */
export function WorkspaceMultiPicker({ workspaces, valueKey, values, onChange, disabled }: WorkspaceMultiPickerProps) {
  const [search, setSearch] = useState("");
  // Name and slug are searched as one text, so a workspace can be found by either. The blank line
  // between them keeps the end of the name from running into the start of the slug.
  const matching = workspaces.filter(({ name, slug }) => hasAllWords([name, slug].join("\n\n"), search));
  // A new value goes to the end, which keeps the order of choosing: with a and b chosen, taking
  // out a leaves b, and choosing a again gives b, a.
  const toggle = (value: string) =>
    onChange(values.includes(value) ? values.filter((other) => other !== value) : [...values, value]);

  // 全选 adds the rows that match the search to what is already chosen, and the Set drops repeats
  // while the earlier place stays. 清空 empties the whole choice, including values whose rows the
  // search hides.
  return (
    <fieldset disabled={disabled} className="flex flex-col gap-2">
      <SearchField label="搜索工作区…" value={search} onChange={setSearch} />
      <div className="flex items-center gap-1 text-caption text-muted-foreground">
        <span role="status" className="flex-1 tabular-nums">
          已选择 {values.length} 个工作区
        </span>
        <Button
          size="small"
          kind="quiet"
          onClick={() => onChange([...new Set([...values, ...matching.map((workspace) => workspace[valueKey])])])}
        >
          全选
        </Button>
        <Button size="small" kind="quiet" onClick={() => onChange([])}>
          清空
        </Button>
      </div>
      <div
        role="group"
        aria-label="工作区"
        className="flex max-h-60 flex-col gap-px overflow-y-auto rounded-md border border-border bg-field p-1"
      >
        {matching.map((workspace) => {
          const value = workspace[valueKey];
          const isChosen = values.includes(value);
          return (
            <button
              key={workspace.id}
              type="button"
              aria-pressed={isChosen}
              onClick={() => toggle(value)}
              className="flex min-h-8 shrink-0 items-center gap-2 rounded-sm px-2 text-left text-control -outline-offset-2 transition-colors hover:bg-hover"
            >
              <Check aria-hidden className={`size-4 shrink-0 text-primary ${isChosen ? "" : "invisible"}`} />
              <span className="min-w-0 flex-1 one-line">{workspace.name}</span>
            </button>
          );
        })}
        {matching.length === 0 && (
          <p className="px-2 py-1.5 text-control text-muted-foreground">
            <FoundNothing>没有匹配的工作区</FoundNothing>
          </p>
        )}
      </div>
    </fieldset>
  );
}
