/**
 * Supplies the words of an empty conversation: a greeting by the hour and a random tip. Hours
 * below 6 and from 18 on have different greetings, so the night does not wrap around midnight.
 * Tips come from a chat or an agent list and are narrowed to the platform before one is drawn.
 */
export function greetingForHour(hour: number): string {
  if (hour < 6) return "夜深了";
  if (hour < 12) return "早上好";
  return hour < 18 ? "下午好" : "晚上好";
}

const tips: readonly { platform: "all" | "darwin" | "win32" | "linux"; text: string }[] = [
  { platform: "all", text: "把图片或文档拖进输入框，就可以针对它们提问" },
  { platform: "all", text: "编辑之前的问题会开出一个新分支，原来的回答仍然保留" },
  { platform: "all", text: "让模型画一张流程图，它会直接显示在回复里" },
  { platform: "all", text: "同一个对话里可以随时换模型，再用“重新发送”比较它们的回答" },
  { platform: "darwin", text: "换话题时按 ⌘K 清除上下文，之前的消息不再发给模型" },
  { platform: "win32", text: "换话题时按 Ctrl+K 清除上下文，之前的消息不再发给模型" },
  { platform: "linux", text: "换话题时按 Ctrl+K 清除上下文，之前的消息不再发给模型" },
];

const agentTips: typeof tips = [
  "说清楚想要的结果，Agent 会自己读文件、改文件、运行命令",
  "拿不准时先用计划模式：Agent 只看不改，等你批准了再动手",
  "Agent 工作时也可以继续写，消息会排队，在本轮结束后发出",
  "改得不满意，就在消息下方点“回退”：文件和对话一起回去，你自己的修改会保留",
  "会话很长时发送 /compact，把之前的内容压缩成摘要",
].map((text) => ({ platform: "all", text }));

export function pickWelcomeTip(platform: string | undefined, mode: "chat" | "agent" = "chat"): string {
  // An unknown platform matches only the tips for "all".
  const fitting = (mode === "agent" ? agentTips : tips).filter(
    (tip) => tip.platform === "all" || tip.platform === platform,
  );
  // Math.random stays below 1, so the index stays inside the list, and both lists have tips for
  // "all", so it is never empty.
  return fitting[Math.floor(Math.random() * fitting.length)]!.text;
}
