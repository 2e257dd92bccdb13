/** Loaded into the host. One signal makes it note how late a timer of 10 ms fires, the next makes it tell. */
const intervalMs = 10;
let recording;

// The programs that the host starts are not measured.
delete process.env.NODE_OPTIONS;

process.on("SIGUSR2", () => {
  if (recording) {
    clearInterval(recording.timer);
    process.stdout.write(`host delays: ${JSON.stringify(recording.delays)}\n`);
    recording = undefined;
    return;
  }
  const delays = [];
  let firedAt = performance.now();
  const timer = setInterval(() => {
    const now = performance.now();
    delays.push(Math.max(0, now - firedAt - intervalMs));
    firedAt = now;
  }, intervalMs);
  recording = { delays, timer };
});
