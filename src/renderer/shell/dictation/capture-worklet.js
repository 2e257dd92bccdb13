/* global AudioWorkletProcessor, registerProcessor */
/** Passes on what the microphone hears, in pieces of some milliseconds. */
const BLOCK = 256;

class Capture extends AudioWorkletProcessor {
  block = new Float32Array(BLOCK);
  length = 0;

  process([input]) {
    const samples = input[0];
    if (!samples) return true;
    this.block.set(samples, this.length);
    this.length += samples.length;
    if (this.length < BLOCK) return true;
    this.port.postMessage(this.block);
    this.block = new Float32Array(BLOCK);
    this.length = 0;
    return true;
  }
}

registerProcessor("riziro-capture", Capture);
