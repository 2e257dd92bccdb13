/*
 * Asks the host to look back over one session and tells the outcome in a toast. A press runs the
 * retrospective, hands its result to tellFound, and then calls onDone so that the owner can reload
 * the graph. If the call rejects, neither of those two steps runs.
 */
import type { RetrospectiveResult } from "@riziro/shared/messages";
import { Signpost } from "lucide-react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { Button } from "../../../ui/button";

/** Has a model look for what was given up in the conversation, and marks it in the graph. */
export function LookBackButton({ sessionId, onDone }: { sessionId: string; onDone(): void }) {
  const lookBack = useAction("没能回看这个会话", async () => {
    tellFound(await desktopAPI.runRetrospective(sessionId));
    onDone();
  });
  return (
    <Button
      kind="quiet"
      size="small"
      icon={<Signpost />}
      title="让模型回看对话，把已经放弃的任务标在图上"
      isBusy={lookBack.isBusy}
      onClick={lookBack.run}
    >
      标出放弃的方向
    </Button>
  );
}

function tellFound({ skipped, newAbandonments, unmappedNotes }: RetrospectiveResult): void {
  if (skipped === "no-new-turns") return void toast.info("上次回看以后没有新的对话");
  // The case of no new turns has returned by now, so whatever is still skipped counts as a failure
  // and gets an error toast.
  if (skipped) {
    const description =
      skipped === "llm-failed" ? "请检查 Agent 默认模型的渠道，然后重试。" : "模型的回答读不出结果，请重试。";
    return void toast.error("没能回看这个会话", { description });
  }
  const others = unmappedNotes.map(({ direction, reason }) => (reason ? `${direction}：${reason}` : direction));
  const description = others.length > 0 && `不在图上的：\n${others.join("\n")}`;
  const found = newAbandonments > 0 ? `标出了 ${newAbandonments} 个放弃的任务` : "图上没有新放弃的任务";
  // With no unmapped notes the description is false, and spreading false adds nothing, so the
  // toast gets no description key.
  toast.success(found, { ...(description && { description }) });
}
