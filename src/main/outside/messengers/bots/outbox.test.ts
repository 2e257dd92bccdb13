import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { openOutbox } from "./outbox";

test("a long message that a quit has cut off goes on where it was, and what is damaged keeps nothing from its chat", async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-letters-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const heard: string[] = [];
  const startLife = (mostHeard: number) =>
    openOutbox({
      folder,
      name: "wechat.wechat",
      mostCharacters: 4,
      async deliver(_, said) {
        // The network is away until the program ends.
        if (heard.length === mostHeard) await new Promise(() => {});
        heard.push(said as string);
      },
      mayRead: () => true,
      isPutOff: () => true,
      log() {},
    });
  startLife(2).write("chat", ["一二三四五六七八九十"]).post();
  await vi.waitUntil(() => heard.length === 2);
  writeFileSync(join(folder, "wechat.wechat.damaged.json"), '{"chatId":"chat","sa');
  await new Promise((resolve) => setTimeout(resolve, 100));
  await startLife(Infinity).resume();
  await vi.waitUntil(() => readdirSync(folder).length === 1);
  expect(heard).toEqual(["一二三四", "五六七八", "九十", expect.stringContaining("当时没能发出")]);
});
