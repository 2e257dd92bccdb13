/** People write in pieces. What a chat says in quick succession is one thing, and while that is being done the next gathers. */
interface Gathered<Item> {
  items: Item[];
  timer?: NodeJS.Timeout | undefined;
  isTaken: boolean;
}

export function createGathering<Item>(
  quietMs: number,
  take: (items: Item[]) => Promise<void>,
  /** What is not about the same thing is taken one after the other. */
  belongTogether: (one: Item, other: Item) => boolean = () => true,
) {
  const chats = new Map<string, Gathered<Item>>();

  function wait(chatId: string): void {
    const chat = chats.get(chatId)!;
    clearTimeout(chat.timer);
    if (!chat.isTaken) chat.timer = setTimeout(() => void hand(chatId), quietMs);
  }
  async function hand(chatId: string): Promise<void> {
    const chat = chats.get(chatId);
    if (!chat || chat.isTaken || chat.items.length === 0) return;
    clearTimeout(chat.timer);
    chat.isTaken = true;
    const [first] = chat.items;
    const next = chat.items.findIndex((item) => !belongTogether(first!, item));
    await take(chat.items.splice(0, next < 0 ? chat.items.length : next)).catch((error: unknown) =>
      console.error("[Bridge] 处理消息失败:", error),
    );
    chat.isTaken = false;
    if (chat.items.length > 0) wait(chatId);
    else chats.delete(chatId);
  }

  function drop(chatId: string): Item[] {
    const chat = chats.get(chatId);
    clearTimeout(chat?.timer);
    return chat?.items.splice(0) ?? [];
  }

  return {
    add(chatId: string, item: Item): void {
      if (!chats.has(chatId)) chats.set(chatId, { items: [], isTaken: false });
      chats.get(chatId)!.items.push(item);
      wait(chatId);
    },
    /** What was said belongs to how things were then. */
    handNow: (chatId: string) => void hand(chatId),
    /** Forgets what has not been handed on, and gives it back. */
    drop,
    dropAll: () => [...chats.keys()].flatMap(drop),
  };
}
