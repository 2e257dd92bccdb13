/*
 * Shows the context length of one conversation in a button and changes it with a slider in a
 * popover. The lengths of all conversations share one remembered record, where a missing entry
 * stands for the whole history. The slider works with strings, so values are converted on the way
 * in and out.
 */
import { useAtom } from "jotai";
import { History } from "lucide-react";
import { useState } from "react";
import { Button } from "../../../ui/button";
import { LevelSlider } from "../../../ui/level-slider";
import { Popover } from "../../../ui/popover";
import { contextLengthsAtom } from "./context-length";

/**
 * Ordered from least to most, as the slider shows them. A number n gives the value "n" and the
 * label "最近 n 轮".
 */
const levels = [
  { value: "0", label: "不带历史" },
  ...[1, 2, 5, 10, 20, 50].map((turns) => ({ value: String(turns), label: `最近 ${turns} 轮` })),
  { value: "all", label: "全部历史" },
];
const labelOf = (level: string) => levels.find(({ value }) => value === level)?.label ?? "全部历史";

/** Tells and sets how many earlier turns go to the model with each question. */
export function ContextControl({ conversationId }: { conversationId: string }) {
  const [lengths, setLengths] = useAtom(contextLengthsAtom);
  // The level under the pointer, which the popover's label previews without storing it. With null
  // the label goes back to the stored level.
  const [dragged, setDragged] = useState<string | null>(null);
  // Needs ?? and not ||, for 0 is a real choice: it gives "0" and the label "不带历史", while a
  // missing entry gives "all".
  const level = String(lengths[conversationId] ?? "all");

  // Choosing "5" writes the number 5 under the id; choosing "all" drops the key, so the record
  // holds only conversations with a limit. The record is copied, not changed in place.
  function choose(next: string): void {
    const { [conversationId]: _, ...others } = lengths;
    setLengths(next === "all" ? others : { ...others, [conversationId]: Number(next) });
  }

  return (
    <Popover
      label="上下文长度"
      side="top"
      trigger={
        <Button kind="quiet" icon={<History />} aria-label={`上下文：${labelOf(level)}`}>
          {labelOf(level)}
        </Button>
      }
    >
      <p className="mb-2 flex justify-between">
        <span className="font-medium">上下文长度</span>
        <span className="text-muted-foreground tabular-nums">{labelOf(dragged ?? level)}</span>
      </p>
      <LevelSlider aria-label="上下文长度" levels={levels} value={level} onChange={choose} onHover={setDragged} />
      <p className="mt-2 text-caption text-muted-foreground">
        每次提问时一并发给模型的历史，一问一答为一轮。带得越多，模型记得越多，用量也越大。
      </p>
    </Popover>
  );
}
