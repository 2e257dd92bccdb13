/** Milliseconds that this process spent on the work. Unlike the clock it does not count what others do meanwhile. */
export function processorTimeOf(work: () => void): number {
  const before = process.cpuUsage();
  work();
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1000;
}
