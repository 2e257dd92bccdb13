/** Holds the whole process. Only for short waits within a step that nothing may come between. */
export function pauseSync(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}
