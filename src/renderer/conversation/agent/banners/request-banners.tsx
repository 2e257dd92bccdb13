import { useAtomValue } from "jotai";
import { agentStateOf } from "../../../state/agents";
import { PermissionBanner } from "./permission-banner";
import { ExitPlanModeBanner } from "./plan-banner";
import { AskUserBanner } from "./question-banner";

/** What a session's turn waits for: the oldest request of each kind. */
export function RequestBanners({ sessionId, onRequestStop }: { sessionId: string; onRequestStop(): void }) {
  const { permissions, questions, plans } = useAtomValue(agentStateOf(sessionId).requests);
  const [permission, question, plan] = [permissions[0], questions[0], plans[0]];
  if (!permission && !question && !plan) return null;
  return (
    // However long a request is, what it is about stays in sight.
    <div className="chat-column flex max-h-[max(60vh,20rem)] min-h-0 flex-col gap-2 pb-2">
      {permission && (
        <PermissionBanner
          key={permission.requestId}
          request={permission}
          waiting={permissions.length - 1}
          onRequestStop={onRequestStop}
        />
      )}
      {question && (
        <AskUserBanner
          key={question.requestId}
          request={question}
          waiting={questions.length - 1}
          onRequestStop={onRequestStop}
        />
      )}
      {plan && (
        <ExitPlanModeBanner
          key={plan.requestId}
          request={plan}
          waiting={plans.length - 1}
          onRequestStop={onRequestStop}
        />
      )}
    </div>
  );
}
