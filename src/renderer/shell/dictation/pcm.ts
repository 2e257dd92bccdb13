export const SAMPLE_RATE = 16_000;
/** 200 ms. */
const CHUNK_BYTES = 6_400;

/** Samples between -1 and 1 at any rate, as 16-bit little-endian ones at 16,000 a second. */
export function toPcm(samples: Float32Array, rate: number): Uint8Array {
  const ratio = rate / SAMPLE_RATE;
  const count = Math.floor(samples.length / ratio);
  const view = new DataView(new ArrayBuffer(count * 2));
  for (let place = 0; place < count; place++) {
    const [from, to] = [Math.floor(place * ratio), Math.min(Math.floor((place + 1) * ratio), samples.length)];
    let sum = 0;
    for (let at = from; at < to; at++) sum += samples[at]!;
    const mean = Math.max(-1, Math.min(1, to > from ? sum / (to - from) : 0));
    view.setInt16(place * 2, Math.trunc(mean * (mean < 0 ? 32_768 : 32_767)), true);
  }
  return new Uint8Array(view.buffer);
}

/** Sound in pieces of one size, whatever it arrives in. */
export function createChunks(send: (chunk: Uint8Array) => void) {
  let held = new Uint8Array();
  return {
    add(sound: Uint8Array): void {
      const all = new Uint8Array(held.length + sound.length);
      all.set(held);
      all.set(sound, held.length);
      let sent = 0;
      for (; all.length - sent >= CHUNK_BYTES; sent += CHUNK_BYTES) send(all.slice(sent, sent + CHUNK_BYTES));
      held = all.slice(sent);
    },
    /** What is left at the end is shorter. */
    finish(): void {
      if (held.length > 0) send(held);
      held = new Uint8Array();
    },
    clear: () => void (held = new Uint8Array()),
  };
}
