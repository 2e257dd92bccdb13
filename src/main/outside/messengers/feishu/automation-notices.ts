/** How a run of an automation ended, as cards. */
import { durationText } from "@riziro/shared";
import type { Automation, AutomationRun } from "@riziro/shared/messages";
import { forMessageCard, splitMarkdown } from "./cards/markdown";
import { markdown, messageCard, type MessageCard } from "./cards/message-card";

interface NoticeParts {
  automation: Pick<Automation, "name">;
  run: Pick<AutomationRun, "status" | "durationMs" | "sessionId">;
  /** What came of it. */
  words: string;
}

/** A long result goes on in further cards. */
export function automationNoticeCards({ automation, run, words }: NoticeParts): MessageCard[] {
  const isSuccess = run.status === "success";
  const heading = [
    `**任务**: ${automation.name}`,
    `**状态**: ${isSuccess ? "完成" : "失败"}`,
    `**耗时**: ${durationText(run.durationMs)}`,
    ...(run.sessionId ? [`**会话 ID**: ${run.sessionId}`] : []),
    "",
    "",
  ].join("\n");
  return splitMarkdown(heading + forMessageCard(words)).map((piece) =>
    messageCard(isSuccess ? "定时任务已完成" : "定时任务失败", isSuccess ? "green" : "red", [markdown(piece)]),
  );
}
