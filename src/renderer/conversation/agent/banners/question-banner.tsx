/*
 * Shows one question of a request at a time and gathers the answers in a draft: a list with one
 * entry per question, and the place of the question in sight. Clicks and keys meet in choose,
 * which writes the draft, and in goOn, which either moves to a question whose text is still empty
 * or sends the texts keyed by question. The highlighted row is kept apart from the draft; it is -1
 * when there is none, and goes back to that when another question is shown.
 */
import type { AskUserRequest } from "@riziro/shared/messages";
import { Check, MessageCircleQuestion } from "lucide-react";
import { useRef, useState } from "react";
import { Button } from "../../../ui/button";
import { BannerBody, BannerFrame } from "./banner-frame";
import { useBegunAnswer } from "./begun-answer";
import { rowAfterKey } from "./choice-row";
import {
  answersByQuestion,
  answerTexts,
  nothingAnswered,
  withRowChosen,
  type UserQuestionAnswer,
} from "./question-answers";
import { AskUserQuestionItem } from "./question-item";
import { useAnswer, type BannerProps } from "./use-answer";

/** The agent's questions, one at a time. The answers go together, when every question has one. */
export function AskUserBanner({ request, waiting, onRequestStop }: BannerProps<AskUserRequest>) {
  const { questions } = request;
  const body = useRef<HTMLDivElement>(null);
  const [{ answers, place }, setBegun] = useBegunAnswer(request, nothingAnswered(request));
  const [focused, setFocused] = useState(-1);
  const question = questions[place]!;
  const answer = answers[place]!;
  const texts = answerTexts(questions, answers);
  const send = useAnswer<"question">(request);

  function show(other: number): void {
    // The left and right arrows may step past either end, to -1 or to the number of questions;
    // nothing happens then.
    if (!questions[other]) return;
    // The answers of this question are about to go.
    body.current!.closest<HTMLElement>("[data-request-banner]")!.focus();
    // Starts from the draft as it is now, since goOn may call this right after choose has written
    // an answer that this render's answers lack.
    setBegun((begun) => ({ ...begun, place: other }));
    setFocused(-1);
  }

  /** To the next question without an answer, or off with them all. */
  function goOn(given = answers): void {
    // Worked out from given and not from texts, because a row chosen by the same Enter is not in
    // this render's state yet.
    const all = answerTexts(questions, given);
    if (!all[place]) return;
    // Searches from the start and not from here: with texts "a", "", "c", "" and place 2, place 1
    // is shown before place 3.
    if (all.includes("")) show(all.indexOf(""));
    else send.run({ answers: answersByQuestion(questions, all) });
  }

  function choose(row: number): UserQuestionAnswer[] {
    // The list is copied, not changed, and the copy is returned so that onKey can hand it to goOn
    // before the next render.
    const given = answers.with(place, withRowChosen(question, answer, row));
    setBegun({ answers: given, place });
    setFocused(row);
    return given;
  }

  // Tells whether the key was used. Enter first chooses the highlighted row, except in a multiple
  // choice that already has an answer: choosing there toggles, and would take a selected row away
  // again.
  function onKey(key: string): boolean {
    const row = rowAfterKey(key, focused, question.options.length + 1);
    // An arrow only moves the highlight; another key that leads to a row chooses it at once.
    if (row !== undefined) (key.startsWith("Arrow") ? setFocused : choose)(row);
    else if (key === "ArrowLeft" || key === "ArrowRight") show(place + (key === "ArrowLeft" ? -1 : 1));
    else if (key === " " && focused >= 0) choose(focused);
    else if (key !== "Enter") return false;
    else goOn(focused >= 0 && !(question.multiSelect && texts[place]) ? choose(focused) : answers);
    return true;
  }

  // Leaves the question in sight out of account: with texts "a", "" and place 1 the button already
  // offers to submit, though it stays disabled until there is an answer.
  const isLast = texts.every((text, at) => text || at === place);
  return (
    <BannerFrame
      icon={<MessageCircleQuestion aria-hidden className="text-primary" />}
      title="Agent 需要你的回答"
      waiting={waiting}
      note={questions.length > 1 && `${place + 1} / ${questions.length}`}
      className="ask-user-banner"
      hint={`↑↓ 移动 · 空格或数字选择 · Enter ${isLast ? "提交" : "下一题"}`}
      onKey={onKey}
      onRequestStop={onRequestStop}
      buttons={
        <Button
          kind="primary"
          disabled={!texts[place]}
          isBusy={send.isBusy}
          onClick={({ detail: clicks }) => clicks < 2 && goOn()}
        >
          {isLast ? "提交" : "下一题"}
        </Button>
      }
    >
      {questions.length > 1 && (
        <div role="group" aria-label="问题" className="flex shrink-0 flex-wrap gap-1 px-4 pb-2">
          {questions.map(({ header }, at) => (
            <Button
              key={at}
              size="small"
              kind={at === place ? "ordinary" : "quiet"}
              aria-current={at === place}
              icon={texts[at] ? <Check aria-label="已回答" className="text-success" /> : undefined}
              onClick={() => show(at)}
            >
              {header || `问题 ${at + 1}`}
            </Button>
          ))}
        </div>
      )}
      <BannerBody ref={body} key={place}>
        <AskUserQuestionItem
          question={question}
          questionIndex={place}
          answer={answer}
          isBusy={send.isBusy}
          focusedIndex={focused}
          onChoose={choose}
          onCustomTextChange={(customText) =>
            setBegun({ answers: answers.with(place, { ...answer, customText }), place })
          }
          onFocusRow={setFocused}
          onSubmit={() => goOn()}
        />
      </BannerBody>
    </BannerFrame>
  );
}
