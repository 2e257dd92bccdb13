import { removeFolder } from "../../tools/testing/remove-folder";
import { composerOf, startChat, type Chat } from "./chat";
import type { StoredConversation } from "./stored-conversations";
import { keepWhatWasSeen, test } from "./test";

/** Tests that only need a conversation share the application of their file: each opens one of these, which nobody else uses. */
export const testInConversations = (conversations: readonly StoredConversation[]) =>
  test.extend<{ $file: { chat: Chat }; $test: { openConversation: (title: string) => Promise<Chat> } }>({
    chat: [
      // eslint-disable-next-line no-empty-pattern -- vitest reads the names of the fixtures that are needed
      async ({}, use) => {
        const chat = await startChat({ conversations });
        await use(chat);
        await chat.provider.close();
        await chat.riziro.end();
        await removeFolder(chat.riziro.home);
      },
      { scope: "file" },
    ],
    openConversation: async ({ chat, task }, use) => {
      await use(async (title) => {
        await chat.page.getByRole("tab", { name: title, exact: true }).click();
        await chat.page.getByRole("tab", { name: title, exact: true, selected: true }).waitFor();
        await composerOf(chat.page).waitFor();
        return chat;
      });
      if (task.result?.state === "fail") await keepWhatWasSeen(task.name, [chat.riziro]);
    },
  });
