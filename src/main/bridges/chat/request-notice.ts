import type { ApprovalEvent } from "@riziro/shared/messages";
import { noticeOfRequest } from "@riziro/shared/permissions";

/** What a chat is told when its agent waits for a decision. Undefined for everything else that approvals tell. */
export function textOfRequest(event: ApprovalEvent, sessionTitle: string | undefined): string | undefined {
  if (!("request" in event)) return undefined;
  const { title, body } = noticeOfRequest(event.request, sessionTitle);
  return `⏸️ ${title}：${body}\n请在电脑上的 Riziro 中处理，或发送 /stop 停止。`;
}
