/** "定时任务" with the number after the highest one. */
export function nextAutomationName(automations: readonly { name: string }[]): string {
  const numbers = automations.map(({ name }) => Number(/^定时任务\s*(\d+)$/.exec(name.trim())?.[1] ?? 0));
  return `定时任务 ${Math.max(0, ...numbers) + 1}`;
}
