import path from "node:path";
import { createConversationStore } from "@riziro/session-store/conversations";
import { createLineLog } from "@riziro/session-store/files";
import { layoutOf } from "@riziro/session-store/root";
import type { ConversationMessage } from "@riziro/shared/conversations";
import { removeHome } from "../e2e/frame/host-process";
import { startRiziro } from "../e2e/frame/riziro";
import { homeWithOpenConversations } from "../e2e/frame/stored-conversations";
import type { Measurement } from "./measurement";
import { timeUntilShown } from "./shown-text";

const runs = 7;

export const longConversationOpened: Measurement = {
  title: "打开有 1 万条消息的对话",
  bare: "只有 100 条消息的对话",
  aim: { atMostTimesBare: 1.5 },
  async run() {
    // Each is opened once: the second time host and page would know it already.
    const home = homeWithOpenConversations([{ title: "先打开的", messages: ["你好", "在的。"] }]);
    for (let run = 0; run < runs; run++) {
      addConversation(home, `短对话 ${run}`, 100);
      addConversation(home, `长对话 ${run}`, 10_000);
    }
    const riziro = await startRiziro({ home });
    try {
      const page = await riziro.mainWindow();
      await page.getByText("在的。").waitFor();
      const open = (name: string) => {
        const row = page.getByRole("list", { name: "对话" }).getByRole("button", { name, exact: true });
        return timeUntilShown(page, [name], () => row.click());
      };
      const times = { ours: [] as number[], bare: [] as number[] };
      for (let run = 0; run < runs; run++) {
        times.bare.push(...(await open(`短对话 ${run}`)));
        times.ours.push(...(await open(`长对话 ${run}`)));
      }
      return times;
    } finally {
      await riziro.stop();
      removeHome(home);
    }
  },
};

/** Every message names its conversation. */
function addConversation(home: string, title: string, count: number): void {
  const layout = layoutOf(path.join(home, ".riziro"));
  const store = createConversationStore({
    ...layout,
    deleteAttachment: () => {},
    deleteConversationAttachments: () => {},
  });
  const { id } = store.createConversation(title);
  const messages = Array.from({ length: count }, (_, index): ConversationMessage => ({
    id: `${id}-${index}`,
    parentId: index === 0 ? null : `${id}-${index - 1}`,
    role: index % 2 ? "assistant" : "user",
    createdAt: index,
    content: `${title}的第 ${index} 条消息。`.repeat(12),
  }));
  createLineLog(path.join(layout.conversationsDir, `${id}.jsonl`)).append(messages.map((each) => JSON.stringify(each)));
  store.setActivePath(
    id,
    messages.map((message) => message.id),
  );
}
