/*
 * Drives a dictation against a fake host and a fake microphone, with timers that move only when a
 * test advances them. Each start of a session stays open until the test answers it, so sound, text
 * and state messages can be placed exactly before or after that answer. The tests then look at the
 * sound sent, the last view shown and the calls the host received.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createDictation, type DictationView } from "./dictation";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A dictation whose service answers when the test says so. */
function begin() {
  let view: DictationView | undefined;
  let hear: (samples: Float32Array, rate: number) => void = () => {};
  // One entry for each start, in order, with the two ends of its promise. A retry within
  // openSession adds another entry under the same id.
  const opened: { id: string; open(): void; refuse(error: Error): void }[] = [];
  const sent: { sessionId: string; data: Uint8Array }[] = [];
  const host = {
    getVoiceDictationSettings: async () => ({ enabled: true, hasAccessToken: true }),
    checkMicrophonePermission: async () => ({ status: "granted" as const }),
    requestMicrophonePermission: async () => ({ status: "granted" as const }),
    startVoiceDictation: ({ sessionId: id }: { sessionId: string }) =>
      new Promise<void>((open, refuse) => opened.push({ id, open, refuse })),
    sendVoiceDictationAudio: async (sound: { sessionId: string; data: Uint8Array }) => void sent.push(sound),
    stopVoiceDictation: vi.fn(async () => {}),
    cancelVoiceDictation: vi.fn(async () => {}),
    commitVoiceDictation: vi.fn(async () => ({ success: true, mode: "cursor", message: "已写入" })),
    hideVoiceDictation: vi.fn(async () => {}),
    toggleVoiceDictation: vi.fn(async () => {}),
  };
  let unplug = () => {};
  const microphone = {
    open: vi.fn(async (listener: typeof hear, lost: () => void) => void ([hear, unplug] = [listener, lost])),
    release: vi.fn(),
  };
  const dictation = createDictation(host, microphone, (next) => (view = next));
  // Advancing by zero lets the pending promise steps run without bringing any later timer closer.
  const settle = () => vi.advanceTimersByTimeAsync(0);
  return {
    dictation,
    host,
    microphone,
    opened,
    sent,
    settle,
    view: () => view!,
    // The wrapper reads the variable at the time of the call. Passing unplug itself would hand out
    // the empty function from before the microphone was opened.
    unplug: () => unplug(),
    // 3,200 samples at 16,000 a second are 200 ms, which arrive at the host as one piece of 6,400
    // bytes, two for each sample.
    speak: () => hear(new Float32Array(3_200), 16_000),
    // This differs from breaks only in the message, and that decides whether the unanswered sound
    // is taken back for the next session.
    ends: (sessionId: string) => dictation.hearState({ sessionId, status: "idle", message: "asr_session_ended" }),
    breaks: (sessionId: string) => dictation.hearState({ sessionId, status: "idle", message: "asr_connection_lost" }),
  };
}

test("what was said before the service listens is sent first, also when the person has finished by then", async () => {
  const { dictation, host, opened, sent, settle, speak, microphone } = begin();
  void dictation.start();
  await settle();
  speak();
  dictation.stop();
  speak(); // was still on its way
  // Starting has already released the microphone once while it ended the former session, so that
  // call must not count.
  microphone.release.mockClear();
  await vi.advanceTimersByTimeAsync(100);
  expect(microphone.release).toHaveBeenCalled();
  expect(sent).toEqual([]);
  const { id, open } = opened[0]!;
  open();
  await settle();
  expect(sent.map(({ sessionId, data }) => [sessionId, data.length])).toEqual([
    [id, 6_400],
    [id, 6_400],
  ]);
  expect(host.stopVoiceDictation).toHaveBeenCalledWith({ sessionId: id });
  for (const text of ["好", "好的"]) {
    // Each wait is 1,300 ms, just short of the 1,400 after which the text is committed. Three in a
    // row pass only because every word starts that wait anew.
    await vi.advanceTimersByTimeAsync(1_300);
    dictation.hearText({ sessionId: id, text, isFinal: false });
  }
  await vi.advanceTimersByTimeAsync(1_300);
  dictation.hearText({ sessionId: id, text: "好的。", isFinal: true });
  // The final text shortens the wait to 180 ms: nothing at 179, the commit one later.
  await vi.advanceTimersByTimeAsync(179);
  expect(host.commitVoiceDictation).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(host.commitVoiceDictation).toHaveBeenCalledWith({ text: "好的。" });
});

test("when the service ends a session the next one goes on, and an error keeps the words", async () => {
  const { dictation, host, opened, settle, ends, view, microphone } = begin();
  void dictation.start();
  await settle();
  opened[0]!.open();
  await settle();
  dictation.hearText({ sessionId: opened[0]!.id, text: "今天", isFinal: false });
  ends(opened[0]!.id);
  // The next start is recorded while the end is still being handled, so this entry exists without
  // settling first.
  opened[1]!.open();
  await settle();
  dictation.hearText({ sessionId: opened[1]!.id, text: "很好", isFinal: false });
  dictation.hearState({ sessionId: opened[1]!.id, status: "error", message: "断了" });
  expect(view()).toEqual({ status: "error", message: "断了", text: "今天很好" });
  expect(microphone.release).toHaveBeenCalled();
  dictation.stop();
  // The first stop commits the words and turns the view to finishing at once, so the second finds
  // nothing to do.
  dictation.stop();
  expect(host.commitVoiceDictation.mock.calls).toEqual([[{ text: "今天很好" }]]);
  await settle();
  expect(view().status).toBe("done");
});

test("what a broken line has swallowed is sent on the next one, however long that takes to open", async () => {
  const { dictation, opened, sent, settle, speak, breaks, view } = begin();
  void dictation.start();
  await settle();
  opened[0]!.open();
  await settle();
  speak();
  dictation.hearText({ sessionId: opened[0]!.id, text: "今天", isFinal: false });
  speak();
  breaks(opened[0]!.id);
  speak();
  opened[1]!.refuse(new Error("没有网络"));
  // This is the pause between two attempts. The refusal counts as a retry and not as an error,
  // because the ten seconds for reconnecting have not passed.
  await vi.advanceTimersByTimeAsync(1_000);
  expect(view()).toMatchObject({ status: "recording", text: "今天" });
  // Emptied in place, since the fake host goes on pushing into this same array. The two pieces
  // expected below are the one sent after the last words and the one spoken while no session was
  // open; the first piece was answered by text and is not repeated.
  sent.length = 0;
  opened[2]!.open();
  await settle();
  expect(sent).toHaveLength(2);
});

test("who tries again after an error goes on where they were", async () => {
  const { dictation, host, opened, sent, settle, speak, unplug, view } = begin();
  void dictation.start();
  await settle();
  opened[0]!.open();
  await settle();
  dictation.hearText({ sessionId: opened[0]!.id, text: "今天", isFinal: false });
  speak();
  unplug();
  expect(view()).toMatchObject({ status: "error", message: "麦克风已断开，请重新连接后再试", text: "今天" });
  // Stands in for the host, which answers the toggle with a new start. As that start comes from
  // tryAgain, it keeps the transcript and the waiting sound.
  host.toggleVoiceDictation.mockImplementation(() => dictation.start());
  dictation.tryAgain();
  await settle();
  sent.length = 0;
  opened[1]!.open();
  await settle();
  expect([view().text, sent.length]).toEqual(["今天", 1]);
});

test("a service that ends every session at once is not called again without end", async () => {
  const { dictation, opened, settle, ends, view } = begin();
  void dictation.start();
  await settle();
  // The bound of ten ends the loop even if the dictation never gave up. Each session here closes
  // early and without a word, and the third such one in a row is the error.
  for (let count = 0; count < 10 && view().status === "recording"; count++) {
    opened.at(-1)!.open();
    await settle();
    ends(opened.at(-1)!.id);
  }
  expect([opened.length, view().status]).toEqual([3, "error"]);
});

test("a dictation that was forgotten ends by itself, and keeps what was said", async () => {
  const { dictation, microphone, opened, settle, speak, view } = begin();
  void dictation.start();
  await settle();
  const { id, open } = opened[0]!;
  open();
  await vi.advanceTimersByTimeAsync(2 * 60_000);
  dictation.hearText({ sessionId: id, text: "记一下", isFinal: false });
  for (let minute = 0; minute < 5; minute++) {
    // The new words at two minutes restart the silence timer, which then runs out at five. Rounds
    // 0, 1 and 2 begin at two, three and four minutes and still record; round 3 begins at five.
    // Neither sound nor the same text repeated puts the end off.
    expect(view().status).toBe(minute < 3 ? "recording" : "error");
    speak();
    dictation.hearText({ sessionId: id, text: "记一下", isFinal: true });
    await vi.advanceTimersByTimeAsync(60_000);
  }
  expect(view()).toMatchObject({ message: "几分钟没有听到说话，听写已停止", text: "记一下" });
  expect(microphone.release).toHaveBeenCalled();
});
