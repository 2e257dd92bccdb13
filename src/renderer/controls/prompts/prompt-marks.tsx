/*
 * Shows up to two marks, independent of each other: a built-in prompt that is also the default
 * gets both.
 */
import { Star } from "lucide-react";

/** What stands after a prompt's name. */
export function PromptMarks({ isBuiltin, isDefault }: { isBuiltin: boolean; isDefault: boolean }) {
  return (
    <>
      {isBuiltin && <span className="shrink-0 trimmed text-caption text-muted-foreground">(内置)</span>}
      {isDefault && <Star role="img" aria-label="默认" className="size-3.5 shrink-0 fill-current text-warning" />}
    </>
  );
}
