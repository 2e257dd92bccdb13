/*
 * Runs the whole host with its folder on a disk small enough to fill, and checks what is refused
 * while it is full and what is made up for once there is room. The tests get disk and host from
 * startOnSmallDisk, do what needs room first, then call disk.fill, act, and call disk.makeRoom.
 * The fill has to come after the setup, or the setup itself would fail. Refusals are checked where
 * a person meets them: in the page's calls, a chat, a phone, a turn's result and a desktop notice.
 */
import { randomUUID } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { overwriteFile } from "@riziro/agent-core/shell";
import { promptTextOf } from "@riziro/shared/agent-messages";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { expect, onTestFinished, test, vi, type TestContext } from "vitest";
import { startFeishuService } from "../../../tools/feishu-service";
import { atHome, connect, pair } from "../../../tools/phone";
import { scan } from "../../../tools/phone/scan";
import { addressesFile } from "../../../tools/testing/addresses-file";
import { freePort } from "../../../tools/testing/loopback-server";
import { createSmallDisk } from "../../../tools/torture/small-disk";
import { MODEL, startAgentHost, until } from "./test-agent-host";
import { startBotHost } from "./test-bots";
import { provideHome } from "./test-home";

provideHome({ RIZIRO_REMOTE_HOST: "127.0.0.1" });

/**
 * The start function is a parameter so that the bot test can put its own kind of host on the same
 * kind of disk.
 */
async function startOnSmallDisk(runtime: AgentRuntime, skip: TestContext["skip"], start = startAgentHost) {
  const disk = createSmallDisk();
  // Vitest runs these hooks in reverse order, so the host ends before its disk is taken away. This
  // one stands before the skip, so a skipped test removes its disk as well.
  onTestFinished(disk.remove);
  skip(!disk.isMounted, "a limit for the size of files would hit the test runner too");
  const host = await start(runtime, { parent: disk.folder });
  onTestFinished(host.end);
  return { disk, host };
}

test.for(["pi", "claude"] as const)(
  "%s still knows what was said while the disk was full",
  async (runtime, { skip }) => {
    const { disk, host } = await startOnSmallDisk(runtime, skip);
    await host.turn("记住第一个词：海豚");
    // The first word was said while there was room and the others are not, so the last loop asks
    // for words of both kinds.
    disk.fill(process.pid, 0);
    // The model gets the question and gives no answer, which keeps the turn open until agent:stop
    // ends it.
    host.provider.play({ steps: ["silence"] });
    const unanswered = await host.send(`没有回答的词：海豹${"。".repeat(3000)}`);
    // A stop before the model was asked would test something else: a message that never left the
    // host.
    await until(() => host.asked().at(-1)!.includes("海豹"));
    await host.page.call("agent:stop", host.sessionId);
    await unanswered.end();
    disk.makeRoom(process.pid);
    await host.turn("你好");
    expect(host.asked().at(-1)).toContain("海豹");

    disk.fill(process.pid, 0);
    await host.turn("记住第二个词：骆驼");
    // The question with the third word must carry the second, which was said while nothing could
    // be stored.
    await host.turn("记住第三个词：刺猬");
    expect(host.asked().at(-1)).toContain("骆驼");
    disk.makeRoom(process.pid);
    // Asked twice, because the first of these turns is the first with room again, and the second
    // must still carry all four words after it.
    for (const question of ["继续", "再继续"]) {
      await host.turn(question);
      for (const word of ["海豚", "骆驼", "刺猬", "海豹"]) expect(host.asked().at(-1)).toContain(word);
    }
  },
);

test("who writes from a chat hears that the disk is full", async ({ skip }) => {
  const feishu = await startFeishuService({ appId: "cli_app", appSecret: "feishu-secret-0123456789" });
  onTestFinished(feishu.close);
  // The address is put in place before the host starts, so that its bot can find the local
  // service.
  vi.stubEnv("RIZIRO_ADDRESSES", addressesFile({ messengers: { feishu: feishu.url } }));
  const { disk, host } = await startOnSmallDisk("pi", skip, startBotHost);
  await host.page.call("bots:save", "feishu", {
    name: "小助手",
    enabled: true,
    account: "cli_app",
    secret: "feishu-secret-0123456789",
    allowedUserIds: ["ou_1", "ou_2"],
  });
  // Looks through all answers of the chat so far, so each awaited text must be one that no earlier
  // answer contains.
  const answered = (text: string) => until(() => feishu.answersIn("oc_direct").some((one) => one.includes(text)));
  await until(() => feishu.lineCount() === 1);
  // The session is made while there is room. What fails later is then the message of ou_2, who is
  // on the list from the start but has not written yet.
  await feishu.write({ text: "/new" });
  await answered("创建");
  disk.fill(process.pid, 0);
  // Of each new person the bot remembers something.
  await feishu.write({ text: "你好", from: "ou_2" });
  await answered("磁盘空间不足");
  // The program does not end while a message is not saved.
  disk.makeRoom(process.pid);
});

test("on a full disk a phone can be sent away, and a code still counts when there is room again", async ({ skip }) => {
  const { disk, host } = await startOnSmallDisk("pi", skip);
  await host.page.call("settings:set-kelvo-mode-port", await freePort());
  await host.page.call("settings:set-kelvo-mode-enabled", true);
  // Asks the host for a fresh code and reads it from the picture, as a phone does. Each call
  // stands for one showing of the code.
  const showCode = async () => scan((await host.page.call("remote:pairing-qr")).dataUrl);
  const known = await showCode();
  const pairing = await pair(known);
  const phone = await connect(pairing, atHome(known));

  disk.fill(process.pid, 0);
  await expect(phone.command("create_session")).rejects.toThrow("磁盘空间不足");
  // The call fails because the removal cannot be stored, yet it holds at once: the open connection
  // is closed and the same pairing is refused when it tries again.
  await expect(host.page.call("remote:revoke", pairing.bindingId)).rejects.toThrow("磁盘空间不足");
  expect(await phone.ended()).toBe("4001 unauthorized");
  await expect(connect(pairing, atHome(known))).rejects.toThrow("authentication failed");
  const code = await showCode();
  // A pairing that cannot be stored must not use up its code, for the same code is used again
  // below.
  await expect(pair(code)).rejects.toThrow("authentication failed");
  disk.makeRoom(process.pid);
  await pair(code);
  // Sent away once more, now that it can be stored. Two pairings less this one leave the one
  // binding expected below.
  await host.page.call("remote:revoke", pairing.bindingId);
  expect(await host.page.call("remote:bindings")).toHaveLength(1);
});

test("on a full disk a turn says what is not saved, stores it later, and deleting makes room", async ({ skip }) => {
  const { disk, host } = await startOnSmallDisk("pi", skip);
  await host.turn("你好");
  const notes = join(host.cwd, "notes");
  writeFileSync(notes, "不能丢");
  writeFileSync(join(host.cwd, "large"), Buffer.alloc(200_000));
  const long = "长".repeat(5_000);

  disk.fill(process.pid, 0);
  await expect(overwriteFile(notes, long)).rejects.toThrow("ENOSPC");
  // The last argument is what the file holds at this moment. Both ways of writing must fail
  // without cutting the old text short, which the read below proves.
  const saved = host.page.call("file:write-text", notes, long, { sessionId: host.sessionId }, "不能丢");
  await expect(saved).rejects.toThrow("磁盘空间不足");
  expect(readFileSync(notes, "utf8")).toBe("不能丢");
  const saysFull = expect.stringContaining("磁盘空间不足") as string;
  // The turn itself does not reject: it runs to its end and tells in its result that it was not
  // stored.
  expect(await host.turn(long)).toMatchObject({
    persistence: { status: "failed", error: saysFull },
    resultErrors: [saysFull],
  });

  disk.makeRoom(process.pid);
  // No new turn is sent here, so the host has to store the old one of its own accord.
  await until(() => host.events("session_persistence").at(-1)?.status === "saved");
  // Messages that are no prompts give nothing and drop out. The exact list shows that the late
  // storing neither lost nor doubled a prompt.
  expect((await host.log()).flatMap((message) => promptTextOf(message) ?? [])).toEqual(["你好", long]);

  const { sessionId } = host;
  let turnId = "";
  // The first turn makes a film of 900,000 bytes, the second replaces it by a few. turnId keeps
  // the second turn's id, so going back to before that turn means bringing the large film back.
  for (const command of ["head -c 900000 /dev/urandom > film", "echo 短 > film"]) {
    host.provider.play({ steps: [{ call: "Bash", with: { command } }] }, { steps: [{ say: "好" }] });
    await (await host.send("做一部片子", (turnId = randomUUID()))).end();
  }
  const target = { kind: "before-turn", turnId } as const;
  // Prepared while there is room, so that only carrying out the plan can fail. A rewind that does
  // not fit must leave the small film as it is.
  const { plan } = await host.page.call("agent:rewind-prepare", { sessionId, mode: "files", target });
  disk.fill(process.pid, 300_000);
  await expect(
    host.page.call("agent:rewind-execute", { sessionId, planId: plan.planId, expectedRevision: plan.revision }),
  ).rejects.toThrow("空间不足");
  expect(readFileSync(join(host.cwd, "film"), "utf8")).toBe("短\n");

  disk.fill(process.pid, 0);
  await host.page.call("agent:delete-session", host.sessionId);
  // The call's return alone does not tell that the list on the disk was written anew, so the file
  // itself is watched.
  await until(() => !readFileSync(join(host.layout.configDir, "agent-sessions.json"), "utf8").includes(host.sessionId));
});

test("an automation that is due on a full disk says so once, and runs when there is room", async ({ skip }) => {
  const { disk, host } = await startOnSmallDisk("pi", skip);
  const place = { workspaceId: host.workspace.id, channelId: host.channelId, modelId: MODEL };
  const task = { name: "日报", prompt: "写日报", scheduleType: "daily", ...place } as const;
  const { nextRunAt } = await host.page.call("automation:create", { ...task, timeOfDay: ["09:00"] });
  disk.fill(process.pid, 0);
  const now = Date.now;
  // Moves the clock to one minute past the due time and lets it run on from there. If the run is
  // 18,000,000 ms away, ahead is 18,060,000. The real function is kept in now, since the mock
  // would otherwise call itself.
  const ahead = nextRunAt! + 60_000 - now();
  vi.spyOn(Date, "now").mockImplementation(() => now() + ahead);
  const { presence, notices } = host.desktop;
  presence.happens("resumed");
  await until(() => notices.shown.length > 0);
  // The second waking finds the disk still full and must not tell of it again. The setImmediate
  // gives work that it started a chance to run before there is room.
  presence.happens("resumed");
  await new Promise(setImmediate);
  disk.makeRoom(process.pid);
  presence.happens("resumed");
  await until(async () => (await host.page.call("automation:list"))[0]!.runHistory.length === 1);
  // toMatchObject compares the length of a list too, so a second notice would fail here.
  expect(notices.shown).toMatchObject([{ title: "定时任务「日报」暂时无法执行", body: "磁盘空间不足" }]);
});
