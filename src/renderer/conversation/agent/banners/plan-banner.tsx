/*
 * Shows a finished plan with its numbered choices and a field for feedback. Keys from BannerFrame
 * and clicks on the rows meet in choose, which either answers at once or opens the field. The row
 * under the arrows is local state, whereas the begun feedback lives in the kept answer of the
 * request and outlasts this component.
 */
import type { ExitPlanModeRequest } from "@riziro/shared/messages";
import { PLAN_CHOICES } from "@riziro/shared/permissions";
import { ClipboardList, MessageSquare, ShieldCheck, X, Zap } from "lucide-react";
import { useId, useState } from "react";
import { Markdown } from "../../../timeline";
import { Button } from "../../../ui/button";
import { AnswerField } from "./answer-field";
import { BannerBody, BannerFrame, onSingleClick } from "./banner-frame";
import { useBegunAnswer } from "./begun-answer";
import { ChoiceList, ChoiceRow, rowAfterKey } from "./choice-row";
import { useAnswer, type BannerProps } from "./use-answer";

/**
 * Keyed by the action of a choice, so the order of PLAN_CHOICES can change without touching the
 * icons.
 */
const icons = { approve_auto: <Zap />, approve_edit: <ShieldCheck />, deny: <X />, feedback: <MessageSquare /> };

/** Enter must not give away every right for good: the first answer is for those who go there themselves. */
const FIRST_FOCUSED = PLAN_CHOICES.findIndex(({ action }) => action === "approve_edit");

/** What a person begins with. */
export const noFeedback = { isWriting: false, feedback: "" };

/** A plan that waits to be approved. */
export function ExitPlanModeBanner({ request, waiting, onRequestStop }: BannerProps<ExitPlanModeRequest>) {
  const { plan, allowedPrompts } = request;
  const questionId = useId();
  const [focused, setFocused] = useState(FIRST_FOCUSED);
  // The same atom is read when the plan is answered from the composer: while isWriting is true,
  // the feedback begun here goes before the words written there. Leaving the field sets isWriting
  // to false but keeps the text for the next opening.
  const [{ isWriting, feedback }, setBegun] = useBegunAnswer(request, noFeedback);
  const answer = useAnswer<"plan">(request);
  // Serves both the field's submit and its button. Blank feedback sends nothing, since the trimmed
  // text is then empty.
  const sendFeedback = () => feedback.trim() && answer.run({ action: "feedback", feedback: feedback.trim() });

  // Takes a row counted from 0, while the rows show numbers from 1.
  function choose(row: number): void {
    const { action } = PLAN_CHOICES[row]!;
    setFocused(row);
    // Feedback is no answer yet: this opens the field with what was written before, and
    // sendFeedback answers later.
    if (action === "feedback") setBegun({ isWriting: true, feedback });
    else answer.run({ action });
  }

  function onKey(key: string): boolean {
    // With four choices, ArrowDown on row 3 gives (3 + 1) % 4 = 0, and the digit 2 gives row 1.
    // Keys that mean nothing here give undefined.
    const row = key === "Enter" ? focused : rowAfterKey(key, focused, PLAN_CHOICES.length);
    // Compared with undefined because row 0 is a valid choice. Arrows just move, whereas Enter and
    // digits choose straight away.
    if (row !== undefined) (key.startsWith("Arrow") ? setFocused : choose)(row);
    return row !== undefined;
  }

  // Focus and row follow each other: a row that gets the focus by Tab or click becomes the current
  // one, and ChoiceRow moves the focus along when the arrows change it. So Enter chooses the row
  // that is marked.
  return (
    <BannerFrame
      icon={<ClipboardList aria-hidden className="text-primary" />}
      title="Agent 计划待审批"
      waiting={waiting}
      hint="点击选择 · ↑↓ Enter 确认 · 1-4 快速选择"
      onKey={onKey}
      onRequestStop={onRequestStop}
    >
      <BannerBody className="select-text">
        <p id={questionId} className="text-muted-foreground low:sr-only">
          Agent 已完成计划，请选择如何继续
        </p>
        {allowedPrompts.length > 0 && (
          <div className="flex flex-wrap items-center gap-1.5 text-caption">
            <span className="text-muted-foreground">计划需要的权限：</span>
            {allowedPrompts.map(({ prompt }, place) => (
              <span key={place} className="rounded-sm bg-foreground/7 px-1.5 py-px wrap-anywhere">
                {prompt}
              </span>
            ))}
          </div>
        )}
        {plan && (
          <div className="rounded-md border border-border bg-background px-3.5 py-2.5">
            <Markdown>{plan}</Markdown>
          </div>
        )}
      </BannerBody>
      <div className="grid shrink-0 gap-1 px-4 pt-2 low:grid-cols-2">
        <ChoiceList aria-labelledby={questionId} className="contents">
          {PLAN_CHOICES.map(({ action, ...option }, row) => (
            <ChoiceRow
              key={action}
              {...option}
              icon={icons[action]}
              number={row + 1}
              descriptionClass="low:sr-only"
              isFocused={row === focused}
              onFocus={() => setFocused(row)}
              isSelected={action === "feedback" && isWriting}
              aria-disabled={answer.isBusy}
              className={action === "deny" ? "live:hover:text-danger" : undefined}
              onClick={onSingleClick(() => choose(row))}
            />
          ))}
        </ChoiceList>
        {isWriting && (
          <AnswerField
            label="修改意见"
            placeholder="输入修改意见..."
            value={feedback}
            readOnly={answer.isBusy}
            onChange={(text) => setBegun({ isWriting, feedback: text })}
            onSubmit={sendFeedback}
            onLeave={() => setBegun({ isWriting: false, feedback })}
          >
            <Button kind="primary" disabled={!feedback.trim()} isBusy={answer.isBusy} onClick={sendFeedback}>
              发送
            </Button>
          </AnswerField>
        )}
      </div>
    </BannerFrame>
  );
}
