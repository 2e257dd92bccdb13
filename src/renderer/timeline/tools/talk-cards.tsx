/** Cards of the calls in which an agent turned to the person. */
import { isRecord } from "@riziro/shared";
import { plainTextOf } from "@riziro/shared/plain-text";
import { MessageMarkdown } from "../markdown/message-markdown";
import { cardPadding } from "./plain-output";
import { recordsField, textField, type ToolCall } from "./tool-call";

/** Without answers its choices stay in sight: whoever comes back after the turn has ended can still answer in words. */
export function QuestionsView({ call: { input, details }, result }: { call: ToolCall; result: string }) {
  const answers = isRecord(details) ? details.answers : undefined;
  return (
    <dl className={`${cardPadding} flex flex-col gap-2 text-control wrap-anywhere`}>
      {recordsField(input, "questions").map((asked, index) => {
        const question = textField(asked, "question");
        return (
          <div key={index}>
            <dt className="text-muted-foreground">{plainTextOf(question)}</dt>
            {answers ? (
              <dd className="whitespace-pre-wrap">{textField(answers, question)}</dd>
            ) : (
              recordsField(asked, "options").map((option, place) => (
                <dd key={place}>
                  {textField(option, "label")}
                  <span className="ml-2 text-caption text-muted-foreground">{textField(option, "description")}</span>
                </dd>
              ))
            )}
          </div>
        );
      })}
      {!answers && result && <dd className="whitespace-pre-wrap">{result}</dd>}
    </dl>
  );
}

/** What the person has said against a plan comes back as the call's error. */
export function PlanView({ plan, objection }: { plan: string; objection: string | undefined }) {
  return (
    <>
      <div className={`riziro-thinking max-h-100 overflow-y-auto ${cardPadding}`}>
        <MessageMarkdown>{plan}</MessageMarkdown>
      </div>
      {objection && (
        <p className={`${cardPadding} border-t border-border text-control wrap-anywhere whitespace-pre-wrap`}>
          {objection}
        </p>
      )}
    </>
  );
}
