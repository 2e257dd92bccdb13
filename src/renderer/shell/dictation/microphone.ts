import workletAddress from "./capture-worklet.js?url&no-inline";
import { SAMPLE_RATE } from "./pcm";

export interface Microphone {
  /** Resolves when sound arrives. Rejects with a sentence for the person. `lost` when it was unplugged. */
  open(hear: (samples: Float32Array, rate: number) => void, lost: () => void): Promise<void>;
  release(): void;
}

const WANTED: MediaTrackConstraints = {
  channelCount: 1,
  echoCancellation: true,
  noiseSuppression: true,
  autoGainControl: true,
};

/** The microphone itself is open only between `open` and `release`; what turns its sound into numbers waits ready. */
export function createMicrophone(): Microphone {
  let graph: Promise<AudioContext> | undefined;
  let turn = 0;
  let release = () => {};

  async function prepare(): Promise<AudioContext> {
    // Without a loudspeaker: to open one takes time, and some computers have none.
    const options = { sampleRate: SAMPLE_RATE, latencyHint: "interactive", sinkId: { type: "none" } } as const;
    const context = new AudioContext(options);
    await context.audioWorklet.addModule(workletAddress);
    await context.suspend();
    return context;
  }
  const prepared = () =>
    (graph ??= prepare().catch((error: unknown) => {
      graph = undefined;
      throw error;
    }));
  prepared().catch(() => {});
  // The browser starts its sound process for it, which would take a second of the first dictation. Nothing is heard yet.
  navigator.mediaDevices.enumerateDevices().catch(() => {});

  async function listen(): Promise<MediaStream> {
    const { mediaDevices } = navigator;
    try {
      return await mediaDevices.getUserMedia({ audio: WANTED });
    } catch (error) {
      if (!isTooMuch(error)) throw error;
      return mediaDevices.getUserMedia({ audio: true });
    }
  }

  return {
    async open(hear, lost) {
      release();
      const mine = ++turn;
      try {
        const running = prepared().then(async (context) => {
          await context.resume();
          return context;
        });
        const [stream, context] = await Promise.all([listen(), running]);
        const stop = () => {
          stream.getTracks().forEach((track) => track.stop());
          void context.suspend();
        };
        if (mine !== turn) return stop();
        const source = new MediaStreamAudioSourceNode(context, { mediaStream: stream });
        const capture = new AudioWorkletNode(context, "riziro-capture", { numberOfOutputs: 0 });
        capture.port.onmessage = ({ data }) => hear(data as Float32Array, context.sampleRate);
        source.connect(capture);
        const [track] = stream.getAudioTracks();
        track?.addEventListener("ended", lost);
        release = () => {
          release = () => {};
          track?.removeEventListener("ended", lost);
          capture.port.onmessage = null;
          source.disconnect();
          stop();
        };
      } catch (error) {
        if (mine !== turn) return;
        release();
        throw new Error(sentenceOf(error), { cause: error });
      }
    },
    release() {
      turn++;
      release();
    },
  };
}

const errorName = (error: unknown) => (error instanceof Error ? error.name : "");
/** Browsers have two names for a wish that no microphone fulfils. */
const isTooMuch = (error: unknown) =>
  ["OverconstrainedError", "ConstraintNotSatisfiedError"].includes(errorName(error)) ||
  (typeof error === "object" && error !== null && "constraint" in error);

function sentenceOf(error: unknown): string {
  switch (errorName(error)) {
    case "NotFoundError":
      return "没有找到麦克风，请连接麦克风后再试";
    case "NotAllowedError":
      return "麦克风权限已被系统阻止，请在系统设置中允许 Riziro 访问麦克风";
    case "NotReadableError":
    case "AbortError":
      return "麦克风打不开，可能正被其他程序占用，请关闭它们后再试";
  }
  return isTooMuch(error) ? "这个麦克风不支持语音输入，请换一个再试" : `麦克风打不开：${String(error)}`;
}
