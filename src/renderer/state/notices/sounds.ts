import type { CustomNotificationSound, NotificationSoundEvent } from "@riziro/shared/settings";
import { desktopAPI } from "../../lib/desktop-api";

/** Each is a few struck tones: their pitches in hertz, and the seconds from one to the next. */
const sounds: Readonly<Record<string, { label: string; pitches: readonly number[]; step: number; volume?: number }>> = {
  ding: { label: "叮", pitches: [1047], step: 0 },
  "ding-dong": { label: "叮咚", pitches: [784, 622], step: 0.22 },
  discord: { label: "上扬", pitches: [587, 880], step: 0.08 },
  done: { label: "完成", pitches: [523, 659, 784], step: 0.09 },
  "down-power": { label: "渐低", pitches: [659, 523, 392, 262], step: 0.08 },
  food: { label: "开饭", pitches: [880, 880, 1175], step: 0.11 },
  lite: { label: "清脆", pitches: [1319, 1568], step: 0.06 },
  quiet: { label: "轻声", pitches: [440], step: 0, volume: 0.05 },
};

export const builtInSounds = Object.entries(sounds).map(([value, { label }]) => ({ value, label }));

export const DEFAULT_NOTIFICATION_SOUNDS: Readonly<Record<NotificationSoundEvent, string>> = {
  taskComplete: "done",
  permissionRequest: "ding-dong",
  exitPlanMode: "ding",
  planningReminder: "discord",
};

const ringSeconds = 0.6;
/** Sessions that end together sound once. */
const TOGETHER_MS = 300;
let last = { id: "none", at: 0, end: new AbortController() };

/** `id` is one of the built-in sounds, one of `custom`, or "none". It takes the place of the one that still plays. */
export function playSound(id: string, custom: readonly CustomNotificationSound[] = []): void {
  const at = performance.now();
  if (id === "none" || (id === last.id && at - last.at < TOGETHER_MS)) return;
  last.end.abort();
  const end = new AbortController();
  last = { id, at, end };
  const own = custom.find((sound) => sound.id === id);
  // Opening the sound device takes a moment, in which the end of the run should be drawn.
  setTimeout(() => {
    const playing = own ? playFile(own.fileName, end.signal) : strike(id, end.signal);
    playing.catch((error: unknown) => {
      if (!end.signal.aborted) console.error("[通知] 提示音无法播放:", error);
    });
  }, 50);
}

async function playFile(fileName: string, signal: AbortSignal): Promise<void> {
  const audio = new Audio(await desktopAPI.getCustomSoundUrl(fileName));
  if (signal.aborted) return;
  signal.addEventListener("abort", () => audio.pause());
  await audio.play();
}

async function strike(id: string, signal: AbortSignal): Promise<void> {
  if (signal.aborted) return;
  const { pitches, step, volume = 0.12 } = sounds[Object.hasOwn(sounds, id) ? id : "done"]!;
  const audio = new AudioContext();
  for (const [index, frequency] of pitches.entries()) {
    const start = audio.currentTime + index * step;
    const tone = new OscillatorNode(audio, { frequency });
    const loudness = new GainNode(audio, { gain: 0 });
    loudness.gain.setValueAtTime(0, start);
    loudness.gain.linearRampToValueAtTime(volume, start + 0.01);
    loudness.gain.exponentialRampToValueAtTime(0.0001, start + ringSeconds);
    tone.connect(loudness).connect(audio.destination);
    tone.start(start);
    tone.stop(start + ringSeconds);
  }
  await new Promise((resolve) => {
    setTimeout(resolve, (pitches.length * step + ringSeconds) * 1000 + 200);
    signal.addEventListener("abort", resolve);
  });
  await audio.close();
}
