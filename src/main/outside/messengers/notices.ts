/**
 * What other features say in chats, where nobody has just asked: how work ended that no screen was watched for, and what
 * somebody there wanted to be told.
 */
import { messagingPlatforms, type MessagingPlatform } from "@riziro/shared/bots";
import { promptTextOf, replyText } from "@riziro/shared/agent-messages";
import type { Automation, AutomationRun, ChatPlace } from "@riziro/shared/messages";
import type { Bots } from "./bots";
import { automationNoticeCards } from "./feishu/automation-notices";
import type { Said } from "./platform";
import type { MessengersPorts } from "./ports";

export type ChatNotices = ReturnType<typeof createChatNotices>;

interface AutomationEnd {
  automation: Automation;
  run: AutomationRun;
}

export function createChatNotices(
  platforms: Readonly<Record<MessagingPlatform, Bots>>,
  { sessions, tellPerson }: Pick<MessengersPorts, "sessions" | "tellPerson">,
) {
  const { feishu } = platforms;
  const all = Object.values(platforms);

  /** False when no bot that is on can speak there. */
  function say({ platform, botId, chatId }: ChatPlace, said: readonly Said[]): boolean {
    const letter = platforms[platform].write(botId, chatId, said);
    void letter?.post();
    return letter !== undefined;
  }

  async function lastReply(sessionId: string): Promise<string> {
    if (!sessionId) return "";
    const log = await sessions.readMessages(sessionId);
    return replyText(log.slice(log.findLastIndex((message) => promptTextOf(message) !== undefined) + 1));
  }

  function targetsOf({ notificationTargets = [] }: Automation, status: AutomationRun["status"]): ChatPlace[] {
    return notificationTargets
      .filter(({ enabled, trigger }) => enabled && (trigger === "always" || trigger === status))
      .map(({ type: platform, botId, chatId }) => ({ platform, botId, chatId }));
  }
  /** Gives those that no bot reaches. */
  const tellTargets = (automation: Automation, status: AutomationRun["status"], saidIn: (place: ChatPlace) => Said[]) =>
    targetsOf(automation, status).filter((place) => !say(place, saidIn(place)));

  return {
    /** The chat that has asked for what the session's agent does now. What that hands on is still for the same chat. */
    orderedIn(sessionId: string): ChatPlace | undefined {
      const parentId = sessions.getSession(sessionId)?.parentSessionId;
      const asked = [sessionId, ...(parentId ? [parentId] : [])];
      return asked.flatMap((id) => all.flatMap((bots) => bots.orderedIn(id) ?? []))[0];
    },
    tell: (place: ChatPlace, text: string): boolean => say(place, [text]),
    /** The person at the computer, where they follow the session. */
    tellFollower(sessionId: string, text: string): void {
      const place = feishu.mirrorOf(sessionId);
      if (place) say({ platform: "feishu", ...place }, [text]);
    },
    async reportRun({ automation, run }: AutomationEnd): Promise<void> {
      const isSuccess = run.status === "success";
      if (targetsOf(automation, run.status).length === 0) return;
      const summary = isSuccess ? await lastReply(run.sessionId) : (run.error ?? "未知错误");
      const words = summary.trim() || (isSuccess ? "Agent 已完成（无文本输出）" : "没有错误详情");
      const text = `${isSuccess ? "✅ 定时任务已完成" : "❌ 定时任务失败"}：${automation.name}\n\n${words}`;
      const unheard = tellTargets(automation, run.status, ({ platform }) =>
        platform === "feishu" ? automationNoticeCards({ automation, run, words }).map((card) => ({ card })) : [text],
      );
      for (const { platform } of unheard) {
        const title = `定时任务「${automation.name}」的结果没能发到${messagingPlatforms[platform]}`;
        tellPerson({
          title,
          body: "那里的 Bot 没有启用或已经删除，或者那里的人不能再使用它。结果在会话里。",
          platform,
        });
      }
    },
    /** What keeps an automation from running. */
    tellHindrance: (automation: Automation, title: string, body: string): void =>
      void tellTargets(automation, "error", () => [`⚠️ ${title}\n${body}`]),
    /** Where automations can report. */
    listChats: () =>
      all.flatMap(({ source: type, listBindings }) =>
        listBindings().map(({ botId, botName, chatId, chatType, groupName, userName }) => {
          return { type, botId, botName, chatId, chatType, groupName, userName };
        }),
      ),
  };
}
