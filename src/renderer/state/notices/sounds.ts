import type { NotificationSoundEvent } from "@riziro/shared/settings";

/** Each is a few struck tones: their pitches in hertz, and the seconds from one to the next. */
const sounds: Readonly<Record<string, { pitches: readonly number[]; step: number; volume?: number }>> = {
  ding: { pitches: [1047], step: 0 },
  "ding-dong": { pitches: [784, 622], step: 0.22 },
  discord: { pitches: [587, 880], step: 0.08 },
  done: { pitches: [523, 659, 784], step: 0.09 },
  "down-power": { pitches: [659, 523, 392, 262], step: 0.08 },
  food: { pitches: [880, 880, 1175], step: 0.11 },
  lite: { pitches: [1319, 1568], step: 0.06 },
  quiet: { pitches: [440], step: 0, volume: 0.05 },
};

const DEFAULT_NOTIFICATION_SOUNDS: Readonly<Record<NotificationSoundEvent, string>> = {
  taskComplete: "done",
  permissionRequest: "ding-dong",
  exitPlanMode: "ding",
};

const ringSeconds = 0.6;
let isPlaying = false;

/** `chosen` is the person's sound for the event, or "none". Sessions that end together sound once. */
export function playSound(event: NotificationSoundEvent, chosen = ""): void {
  if (chosen === "none" || isPlaying) return;
  const {
    pitches,
    step,
    volume = 0.12,
  } = sounds[Object.hasOwn(sounds, chosen) ? chosen : DEFAULT_NOTIFICATION_SOUNDS[event]]!;
  isPlaying = true;
  // Opening the sound device takes a moment, in which the end of the run should be drawn.
  setTimeout(() => {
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
    setTimeout(
      () => {
        isPlaying = false;
        void audio.close();
      },
      (pitches.length * step + ringSeconds) * 1000 + 200,
    );
  }, 50);
}
