/*
 * Explains goals and their extra lines while a session's draft reads as a goal command. A derived
 * atom parses the draft and yields only a boolean, so further typing re-renders the hint just when
 * the answer flips.
 */
import { parseGoalCommand } from "@riziro/shared/goals";
import { atom, useAtomValue } from "jotai";
import { Target } from "lucide-react";
import { useMemo } from "react";
import { agentDraftsAtom } from "../../../state/agents";

const rules = [
  ["@verify:", "怎样算完成"],
  ["@constraint:", "必须遵守什么"],
  ["@stop:", "何时停下来问你"],
] as const;

/** While "/goal" is being written: what can stand behind it. */
export function GoalHint({ sessionId }: { sessionId: string }) {
  // useMemo keeps one atom between renders; a new one each time would make jotai subscribe anew at
  // every render.
  const isWriting = useAtomValue(
    useMemo(
      () =>
        atom((get) => {
          const { type } = parseGoalCommand(get(agentDraftsAtom).get(sessionId) ?? "");
          // A command that is still invalid keeps the hint up too.
          return type === "start" || type === "invalid";
        }),
      [sessionId],
    ),
  );
  if (!isWriting) return null;
  return (
    <div role="note" className="chat-column pb-2 text-caption text-muted-foreground">
      <p className="flex items-start gap-2 px-1">
        <Target aria-hidden className="mt-px size-3.5 shrink-0 text-primary" />
        <span>
          写下目标，发送后 Agent 会一轮接一轮地做，直到完成。还可以另起一行约定：
          {rules.map(([marker, meaning], place) => (
            <span key={marker} className="whitespace-nowrap">
              {place > 0 && "；"}
              <code className="font-mono text-foreground">{marker}</code> {meaning}
            </span>
          ))}
        </span>
      </p>
    </div>
  );
}
