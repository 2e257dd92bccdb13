/*
 * Draws the card of a sub-agent's call from three sources: the prompt in the input, the structured
 * details, and the result text. Details take precedence for the report and for each figure, and
 * what `parseSubAgentResult` finds in the result fills the gaps. Any part may be absent, in which
 * case its section shrinks or disappears.
 */
import { isRecord, shortened } from "@riziro/shared";
import { MessageSquareText } from "lucide-react";
import { formatRunDuration } from "../agent/model/run-figures";
import { MessageMarkdown } from "../markdown/message-markdown";
import { Arrow, stepLine } from "../message/step-line";
import { useOpened } from "../message/use-opened";
import { cardPadding } from "./plain-output";
import { parseSubAgentResult } from "./task-results";
import { recordsField, textField, type ToolCall } from "./tool-call";

/** What a sub-agent was told, what it has reported, and what that took. */
export function SubAgentView({ call: { id, input, details, result = "" } }: { call: ToolCall }) {
  // The suffix keeps the prompt's open state apart from anything stored under the bare call id.
  const { isOpen, toggle } = useOpened(`${id}:prompt`);
  const prompt = textField(input, "prompt");
  // In the result the report is wrapped in instructions for the model.
  const report = recordsField(details, "content").map((part) => textField(part, "text"));
  // `text` is shown only if the details hold no report: joining no parts gives an empty string,
  // which falls through to it.
  const { text, usage } = parseSubAgentResult(result);
  const told = isRecord(details) ? details : {};
  // A figure missing from both sources becomes `NaN`. A zero in the details is kept and does not
  // fall back to `usage`, because `??` passes over only null and undefined.
  const durationMs = Number(told.totalDurationMs ?? usage.durationMs);
  const totalTokens = Number(told.totalTokens ?? usage.totalTokens);
  const toolUses = Number(told.totalToolUseCount ?? usage.toolUses);
  // `NaN > 0` and `0 > 0` are both false, so unknown and zero figures are filtered out alike, and
  // the line is left out when none remain.
  const figures = [
    durationMs > 0 && formatRunDuration(durationMs),
    totalTokens > 0 && `${totalTokens.toLocaleString()} tokens`,
    toolUses > 0 && `${toolUses} 次工具调用`,
  ].filter(Boolean);
  return (
    <div className={`${cardPadding} flex flex-col gap-1`}>
      {prompt && (
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={({ currentTarget }) => toggle(currentTarget)}
          className={stepLine}
        >
          <MessageSquareText aria-hidden />
          <span className="min-w-0 truncate">提示词：{shortened(prompt, 60)}</span>
          <Arrow isOpen={isOpen} />
        </button>
      )}
      {isOpen && (
        <p className="pl-5.5 text-control wrap-anywhere whitespace-pre-wrap text-muted-foreground">{prompt}</p>
      )}
      <div className="riziro-thinking max-h-100 overflow-y-auto">
        <MessageMarkdown>{report.join("\n\n") || text}</MessageMarkdown>
      </div>
      {figures.length > 0 && <p className="text-caption text-muted-foreground tabular-nums">{figures.join(" · ")}</p>}
    </div>
  );
}
