/*
 * Draws the head of a code block and finds the colours for its text. The code is split into groups
 * of lines, coloured once the head has come near, and the result is handed up through onColours,
 * since the text itself belongs to the editor. A change of language goes up through onInfo and
 * comes back as a new info.
 */
import { Check, Copy } from "lucide-react";
import { use, useEffect, useEffectEvent, useMemo, useRef } from "react";
import type { ColouredGroup } from "../../timeline/code/highlighter";
import { grammarOf, languageDisplayName } from "../../timeline/code/languages";
import { groupLines, useColours } from "../../timeline/code/use-colours";
import { useCopied } from "../../timeline/code/use-copied";
import { DiagramBlock } from "../../timeline/diagrams/diagram-block";
import { useHasComeNear } from "../../timeline/scroller/use-is-near";
import { Button } from "../../ui/button";
import { IsEditingContext } from "../is-editing";
import { languageOf } from "./language-of";

interface CodeHeadProps {
  /** All that stands behind the fence. */
  info: string;
  code: string;
  onInfo(info: string): void;
  onColours(groups: readonly ColouredGroup[]): void;
}

/** What stands above a block of code: its language and a button that copies it. A reader sees a diagram instead. */
export function CodeHead({ info, code, onInfo, onColours }: CodeHeadProps) {
  const isEditing = use(IsEditingContext);
  const area = useRef<HTMLDivElement>(null);
  const { isCopied, copy } = useCopied();
  // Only the first word counts: "js title=a" gives "js". The input below still holds the whole
  // info, so the rest is not lost.
  const language = languageOf(info);
  const groups = useMemo(() => groupLines(code), [code]);
  // Without a grammar until the head has come near, so that a long document does not colour all
  // its code at once.
  const coloured = useColours(groups, useHasComeNear(area) ? grammarOf(language) : null);
  const showColours = useEffectEvent(onColours);
  // Runs for new colours only. The callback may be another function at each drawing, and as a
  // dependency it would send the same colours again.
  useEffect(() => showColours(coloured), [coloured]);

  // Stands behind all the hooks, because isEditing can change while the block stays and React
  // needs the same hooks each time.
  if (!isEditing && language.toLowerCase() === "mermaid") return <DiagramBlock source={code} />;
  return (
    <div
      ref={area}
      className="flex h-8.5 items-center gap-1 pr-0.75 pl-3.5 text-caption text-muted-foreground select-none"
    >
      {isEditing ? (
        <input
          key={info}
          aria-label="代码语言"
          placeholder="Code"
          defaultValue={info}
          spellCheck={false}
          onBlur={({ target }) => target.value.trim() !== info && onInfo(target.value.trim())}
          onKeyDown={(event) => {
            event.stopPropagation();
            // An Enter that ends a composition picks a word of the input method and does not yet
            // confirm the language.
            if (event.key === "Enter" && !event.nativeEvent.isComposing) onInfo(event.currentTarget.value.trim());
          }}
          className="min-w-0 flex-1 bg-transparent outline-none placeholder:text-muted-foreground"
        />
      ) : (
        <span className="min-w-0 flex-1 one-line">{languageDisplayName(language)}</span>
      )}
      <Button size="small" kind="quiet" icon={isCopied ? <Check /> : <Copy />} onClick={() => void copy(code)}>
        {isCopied ? "已复制" : "复制"}
      </Button>
    </div>
  );
}
