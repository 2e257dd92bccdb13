/*
 * Runs the outbox against a real temporary folder and a scripted `deliver` that hangs, refuses or
 * accepts by pattern. Each test then compares what the chat heard with what is left on the disk or
 * told to the person. Opening a second outbox on the same folder stands for a restart of the
 * program.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { PlatformRefusal } from "../speaking";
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
      tellPerson() {},
      log() {},
    });
  // Ten characters at four a message make three parts; the third delivery never settles, so this
  // life ends with two sent.
  startLife(2).write("chat", ["一二三四五六七八九十"]).post();
  await vi.waitUntil(() => heard.length === 2);
  writeFileSync(join(folder, "wechat.wechat.damaged.json"), '{"chatId":"chat","sa');
  // The second part is heard before `sent: 2` is written. Without this pause the next life could
  // read `sent: 1` and repeat it.
  await new Promise((resolve) => setTimeout(resolve, 100));
  await startLife(Infinity).resume();
  // The unreadable file is skipped but not deleted, so one file remains.
  await vi.waitUntil(() => readdirSync(folder).length === 1);
  expect(heard).toEqual(["一二三四", "五六七八", "九十", expect.stringContaining("当时没能发出")]);
});

test("what a chat does not take is kept for its next word, and told there when only the words are refused again", async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-letters-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const heard: string[] = [];
  // Matches none of the texts sent here, so even the refusal notice fails at first.
  let takes = /^$/;
  const outbox = openOutbox({
    folder,
    name: "wechat.wechat",
    mostCharacters: 1000,
    async deliver(_, said) {
      if (!takes.test(said as string)) throw new PlatformRefusal("bad context (-2)");
      heard.push(said as string);
    },
    mayRead: () => true,
    isPutOff: () => true,
    tellPerson() {},
    log() {},
  });
  await outbox.write("chat", ["周报"]).post().isOver;
  await outbox.resume();
  // `resume` settles once letters are posted, not once they are delivered.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect([heard, readdirSync(folder)]).toEqual([[], [expect.any(String)]]);
  takes = /没能发到这里/;
  await outbox.resume();
  await vi.waitUntil(() => readdirSync(folder).length === 0);
  expect(heard).toEqual([expect.stringContaining("没能发到这里")]);
});

test("what a platform refuses is told in its chat, and to the person where the chat takes nothing", async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-letters-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const heard: string[] = [];
  const told: string[] = [];
  let takes = /没能发到这里/;
  const outbox = openOutbox({
    folder,
    name: "dingtalk.bot",
    mostCharacters: 1000,
    async deliver(_, said) {
      if (!takes.test(said as string)) throw new PlatformRefusal("HTTP 403 没有权限");
      heard.push(said as string);
    },
    mayRead: () => true,
    isPutOff: () => false,
    tellPerson: (_, reason) => void told.push(reason),
    log() {},
  });
  const post = (text: string) => outbox.write("chat", [text]).post().isOver;
  expect(await post("周报")).toBe(false);
  expect([heard, told]).toEqual([[expect.stringContaining("没能发到这里")], []]);
  takes = /^好$/;
  // The first refusal tells the person, the second stays silent, the delivered one resets that,
  // and the fourth tells again.
  expect([await post("周报"), await post("日报"), await post("好"), await post("月报")]).toEqual([
    false,
    false,
    true,
    false,
  ]);
  // Not with each message.
  expect(told).toEqual(["HTTP 403 没有权限", "HTTP 403 没有权限"]);
});
