import type { Chat } from "../e2e/frame/chat";
import { removeFolder } from "../tools/testing/remove-folder";

/** Afterwards nothing is left of the application, its provider and its home. */
export async function workWith<Started extends Chat, Result>(
  started: Started,
  work: (started: Started) => Promise<Result>,
): Promise<Result> {
  try {
    return await work(started);
  } finally {
    await started.riziro.stop();
    await started.provider.close();
    await removeFolder(started.riziro.home);
  }
}
