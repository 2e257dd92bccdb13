import type { AskUserRequest, UserQuestion } from "@riziro/shared/messages";
import { answerToQuestion } from "@riziro/shared/permissions";

export interface UserQuestionAnswer {
  selected: readonly string[];
  customText: string;
  /** The field for one's own words is open. What a closed one holds is not sent. */
  showCustom: boolean;
}

export const noAnswer: UserQuestionAnswer = { selected: [], customText: "", showCustom: false };

/** What a person begins with: the first question shows. */
export const nothingAnswered = ({ questions }: AskUserRequest) => ({
  answers: questions.map(() => noAnswer),
  place: 0,
});

/** The row behind the last option is "其他...". */
export function withRowChosen(
  { options, multiSelect }: UserQuestion,
  answer: UserQuestionAnswer,
  row: number,
): UserQuestionAnswer {
  const label = options[row]?.label;
  const { selected, showCustom } = answer;
  if (!multiSelect) return { ...answer, selected: label === undefined ? [] : [label], showCustom: label === undefined };
  if (label === undefined) return { ...answer, showCustom: !showCustom };
  return {
    ...answer,
    selected: selected.includes(label) ? selected.filter((each) => each !== label) : [...selected, label],
  };
}

/** What the agent is told; empty as long as nothing is answered. */
export function answerText(question: UserQuestion, { selected, customText, showCustom }: UserQuestionAnswer): string {
  return answerToQuestion(question, selected, showCustom ? customText : "");
}

export const answerTexts = (questions: readonly UserQuestion[], answers: readonly UserQuestionAnswer[]): string[] =>
  questions.map((question, at) => answerText(question, answers[at]!));

/** As the host takes them. */
export const answersByQuestion = (questions: readonly UserQuestion[], texts: readonly string[]) =>
  Object.fromEntries(questions.map(({ question }, at) => [question, texts[at]!]));
