/*
 * Draws one question with its options, a last row that opens a field for one's own words, and the
 * preview of an option. It keeps no answer itself: what is selected or highlighted comes in
 * through props, and clicks, focus and typing go back out through the callbacks.
 */
import type { UserQuestion } from "@riziro/shared/messages";
import { useId } from "react";
import { Markdown } from "../../../timeline";
import { Badge } from "../../../ui/badge";
import { AnswerField } from "./answer-field";
import { ChoiceList, ChoiceRow } from "./choice-row";
import type { UserQuestionAnswer } from "./question-answers";

interface QuestionItemProps {
  question: UserQuestion;
  /**
   * Counts from 0; the badge adds 1.
   */
  questionIndex: number;
  answer: UserQuestionAnswer;
  isBusy: boolean;
  /** The row that the arrows stand on. */
  focusedIndex: number;
  onFocusRow(row: number): void;
  onChoose(row: number): void;
  onCustomTextChange(text: string): void;
  onSubmit(): void;
}

/** Skins find the rows by these names. */
const marked = (name: string, states: Record<string, boolean>) =>
  Object.keys(states)
    .filter((state) => states[state])
    .map((state) => `${name}-${state}`)
    .join(" ");

export function AskUserQuestionItem({
  question,
  questionIndex,
  answer,
  isBusy,
  focusedIndex,
  ...on
}: QuestionItemProps) {
  const { options, multiSelect, header } = question;
  const questionId = useId();
  // The added row gets the index options.length. withRowChosen finds no label there and takes it
  // for the custom answer, so it has to stay last.
  const rows = [...options, { label: "其他...", description: undefined }];
  // An option is looked up by its label, not by its index. The added row never enters selected and
  // follows showCustom instead.
  const isSelected = (row: number) =>
    row < options.length ? answer.selected.includes(options[row]!.label) : answer.showCustom;
  // The row marked as entrance while none is highlighted: the first selected one, or the first of
  // all, as findIndex gives -1 when nothing is selected.
  const entrance = Math.max(
    0,
    rows.findIndex((_, row) => isSelected(row)),
  );
  // A highlighted option goes before a selected one, even if it has no preview and so shows none.
  // An index of -1 or of the added row finds no option, and then the first selected option in list
  // order counts.
  const preview = (options[focusedIndex] ?? options.find(({ label }) => answer.selected.includes(label)))?.preview;

  return (
    <>
      <div id={questionId} className="flex flex-col items-start gap-2">
        <Badge tone="primary">{`${questionIndex + 1}-${multiSelect ? "多选" : "单选"}${header ? `：${header}` : ""}`}</Badge>
        <Markdown>{question.question}</Markdown>
      </div>
      <ChoiceList hasSeveral={multiSelect} aria-labelledby={questionId} className="flex flex-col gap-1">
        {rows.map(({ label, description }, row) => {
          const selected = isSelected(row);
          const focused = row === focusedIndex;
          return (
            <ChoiceRow
              key={row}
              number={row + 1}
              label={label}
              description={description}
              isSelected={selected}
              isFocused={focused}
              isEntrance={focusedIndex < 0 && row === entrance}
              onFocus={() => on.onFocusRow(row)}
              className={marked("ask-user-option", { selected, focused })}
              descriptionClass={`ask-user-option-description ${marked("ask-user-option-description", { selected, focused })}`}
              onClick={() => on.onChoose(row)}
            />
          );
        })}
      </ChoiceList>
      {answer.showCustom && (
        <AnswerField
          label="自定义答案"
          placeholder="输入自定义答案..."
          value={answer.customText}
          readOnly={isBusy}
          onChange={on.onCustomTextChange}
          onSubmit={on.onSubmit}
        />
      )}
      {preview && (
        <div role="note" aria-label="预览" className="rounded-md border border-border bg-background px-3.5 py-2.5">
          <Markdown>{preview}</Markdown>
        </div>
      )}
    </>
  );
}
