/** How runs of automations ended, as cards in the chats that the person has chosen for it. */
import { promptTextOf, replyText, type SDKMessage } from "@riziro/shared/agent-messages";
import type { Automation, AutomationRun } from "@riziro/shared/messages";
import type { Bots } from "../bots";
import type { FeishuBotPlace } from ".";
import { forMessageCard, splitMarkdown } from "./cards/markdown";
import { markdown, messageCard, type MessageCard } from "./cards/message-card";

export interface AutomationEnd {
  automation: Automation;
  run: AutomationRun;
}

interface NoticeParts {
  bots: Bots<FeishuBotPlace>;
  readMessages(sessionId: string): Promise<SDKMessage[]>;
}

export async function sendAutomationNotices(
  { bots, readMessages }: NoticeParts,
  { automation, run }: AutomationEnd,
): Promise<void> {
  const wanted = (automation.notificationTargets ?? []).filter(
    ({ enabled, trigger, type }) => enabled && type === "feishu" && (trigger === "always" || trigger === run.status),
  );
  if (wanted.length === 0) return;
  const summary = run.status === "success" ? await lastReply(run.sessionId, readMessages) : (run.error ?? "未知错误");
  const cards = automationNoticeCards({ automation, run, summary });
  for (const { botId, chatId } of wanted) {
    try {
      const { messenger } = placeFor(bots, botId, chatId);
      for (const card of cards) await messenger.sendCard(chatId, card);
    } catch (error) {
      console.warn(`[定时任务] 飞书通知发送失败: automation=${automation.id}, chat=${chatId}`, error);
    }
  }
}

function placeFor(bots: Bots<FeishuBotPlace>, botId: string, chatId: string): FeishuBotPlace {
  const place = bots.voiceOf(botId) ?? bots.voiceIn(chatId);
  if (!place) throw new Error(`飞书 Bot 未连接或未找到聊天绑定: bot=${botId}, chat=${chatId}`);
  return place;
}

async function lastReply(sessionId: string, readMessages: NoticeParts["readMessages"]): Promise<string> {
  if (!sessionId) return "";
  const log = await readMessages(sessionId);
  return replyText(log.slice(log.findLastIndex((message) => promptTextOf(message) !== undefined) + 1));
}

/** A long result goes on in further cards. */
function automationNoticeCards({ automation, run, summary }: AutomationEnd & { summary: string }): MessageCard[] {
  const isSuccess = run.status === "success";
  const said = forMessageCard(summary.trim()) || (isSuccess ? "Agent 已完成（无文本输出）" : "没有错误详情");
  const heading = [
    `**任务**: ${automation.name}`,
    `**状态**: ${isSuccess ? "完成" : "失败"}`,
    `**耗时**: ${durationText(run.durationMs)}`,
    ...(run.sessionId ? [`**会话 ID**: ${run.sessionId}`] : []),
    "",
    "",
  ].join("\n");
  return splitMarkdown(heading + said).map((piece) =>
    messageCard(isSuccess ? "定时任务已完成" : "定时任务失败", isSuccess ? "green" : "red", [markdown(piece)]),
  );
}

function durationText(ms: number): string {
  const seconds = Math.max(Math.round(ms / 1000), 0);
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60];
  return [hours && `${hours} 小时`, minutes && `${minutes} 分`, !hours && `${seconds % 60} 秒`]
    .filter(Boolean)
    .join(" ");
}
