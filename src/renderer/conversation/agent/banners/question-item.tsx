import type { UserQuestion } from "@riziro/shared/messages";
import { Markdown } from "../../../timeline";
import { Badge } from "../../../ui/badge";
import { AnswerField } from "./answer-field";
import { ChoiceRow } from "./choice-row";
import type { UserQuestionAnswer } from "./question-answers";

interface QuestionItemProps {
  question: UserQuestion;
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
  const preview = (options[focusedIndex] ?? options.find(({ label }) => answer.selected.includes(label)))?.preview;

  return (
    <>
      <div className="flex">
        <Badge tone="primary">{`${questionIndex + 1}-${multiSelect ? "多选" : "单选"}${header ? `：${header}` : ""}`}</Badge>
      </div>
      <Markdown>{question.question}</Markdown>
      <div role={multiSelect ? "group" : "radiogroup"} aria-label="选项" className="flex flex-col gap-1">
        {[...options, { label: "其他...", description: undefined }].map(({ label, description }, row) => {
          const selected = row < options.length ? answer.selected.includes(label) : answer.showCustom;
          const focused = row === focusedIndex;
          return (
            <ChoiceRow
              key={row}
              role={multiSelect ? "checkbox" : "radio"}
              aria-checked={selected}
              number={row + 1}
              label={label}
              description={description}
              isSelected={selected}
              isFocused={focused}
              isEntrance={focusedIndex < 0 && row === 0}
              onFocus={() => on.onFocusRow(row)}
              className={marked("ask-user-option", { selected, focused })}
              descriptionClass={`ask-user-option-description ${marked("ask-user-option-description", { selected, focused })}`}
              onClick={() => on.onChoose(row)}
            />
          );
        })}
      </div>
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
