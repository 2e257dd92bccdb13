import type { DesktopWindow } from "@riziro/desktop";
import { createHttpClient } from "@riziro/desktop/network";
import { expect, onTestFinished, test } from "vitest";
import { startSpeechService, type SpeechServiceOptions } from "../../../../tools/speech-service";
import { createRecognition } from "./recognition";

const SPOKEN = new Uint8Array(6_400).fill(40);

/**
 * The service accepts "4-token" only; another accessToken makes the start fail. Whatever a test
 * leaves open is closed when it ends, also after a failure.
 */
async function speakTo(options: Partial<SpeechServiceOptions>, accessToken = "4-token") {
  const service = await startSpeechService({ token: "4-token", sentences: ["今天天气很好。"], ...options });
  const http = createHttpClient({ proxyUrl: async () => undefined, userAgent: "Riziro" });
  const heard: string[] = [];
  const send = (name: string, { status, text, message }: Record<string, string>) =>
    heard.push(name === "voice-dictation:transcript" ? text! : `${status}: ${message}`);
  const access = { appId: "app", accessToken, resourceId: "resource", language: "", hotWords: "" };
  const recognition = createRecognition({ http, address: service.url, access: () => access });
  onTestFinished(async () => {
    recognition.close();
    await service.close();
    await http.close();
  });
  const window = { send } as unknown as DesktopWindow;
  return { service, recognition, heard, access, start: () => recognition.start("1", window) };
}

test("words come back while somebody speaks, and the last ones after the end", async () => {
  const { recognition, heard, start, service } = await speakTo({});
  await start();
  recognition.sendAudio("1", new Uint8Array(6_400)); // nobody speaks yet
  recognition.sendAudio("1", SPOKEN);
  recognition.sendAudio("1", SPOKEN);
  recognition.stop("1");
  await expect.poll(() => heard.at(-1)).toBe("idle: asr_session_ended");
  // The first two entries are states from before any words, and the last is the end, checked
  // above.
  expect(heard.slice(2, -1)).toEqual(["今天", "今天天气", "今天天气很好。"]);
  // The silent piece is sent on like the others, so three pieces arrive.
  expect(service.sessions[0]!.sound.length).toBe(3 * 6_400);
});

test.each([
  ["broken", "idle: asr_connection_lost"],
  ["restless", "idle: asr_session_ended"],
  ["faulty", "error: 豆包 ASR 错误 45000081: packet timeout"],
] as const)("a service that is %s in mid-sentence: %s", async (manner, last) => {
  const { recognition, heard, start } = await speakTo({ manner });
  await start();
  recognition.sendAudio("1", SPOKEN);
  recognition.sendAudio("1", SPOKEN);
  // Whatever goes wrong, the words heard so far come first and one closing state follows them.
  await expect.poll(() => heard.slice(2)).toEqual(["今天", "今天天气", last]);
});

test("a wrong token and an address where nobody is are told in words", async () => {
  const { recognition, access, start, service } = await speakTo({}, "wrong");
  await expect(start()).rejects.toThrow("豆包 ASR 没有接受凭证 (HTTP 401)，请在设置中检查");
  // The test uses the access it is given, not the wrong token this recognition was created with.
  expect(await recognition.test({ ...access, accessToken: "4-token" })).toMatchObject({ success: true });
  await service.close();
  await expect(start()).rejects.toThrow("拒绝连接");
});
