/** What the numbers in a chat stand for. Lists change with every turn, and people go by the one that they have read. */
export type ShownLists = ReturnType<typeof createShownLists>;

type Listed = "sessions" | "workspaces" | "channels";

export function createShownLists() {
  const shown = new Map<string, readonly string[]>();
  const keyOf = (chatId: string, what: Listed) => `${what} ${chatId}`;
  return {
    show: (chatId: string, what: Listed, all: readonly { id: string }[]) =>
      void shown.set(
        keyOf(chatId, what),
        all.map(({ id }) => id),
      ),
    /** Undefined before there was one. */
    shownIn: (chatId: string, what: Listed) => shown.get(keyOf(chatId, what)),
  };
}
