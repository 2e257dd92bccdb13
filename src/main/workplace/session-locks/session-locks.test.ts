/*
 * Checks what the locks still allow once they are closed, using real timers of 10 and 50 ms.
 */
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { createSessionLocks } from ".";

test("at the quit work under way still takes what it needs, and what it has left behind begins nothing", async () => {
  const locks = createSessionLocks();
  const take = (id: string) => locks.hold(id, "正在分叉会话", () => id);
  let later: Promise<string> | undefined;
  // This work ends at once, but its timer keeps the async context, so the late claim finds isDone
  // already true.
  await locks.hold("rewound", "正在回退会话", () => void (later = pause(50).then(() => take("later"))));

  const forking = locks.hold("forked", "正在分叉会话", async () => {
    await pause(10);
    return take("fork");
  });
  const closed = locks.close();
  await expect(forking).resolves.toBe("fork");
  await closed;
  await expect(later).rejects.toThrow("正在退出");
  await expect(take("new")).rejects.toThrow("正在退出");
});
