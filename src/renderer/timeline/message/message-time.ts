const two = (value: number) => String(value).padStart(2, "0");

/** Month, day and minute; the year too when it is not this one. */
export function formatMessageTime(time: number, now = Date.now()): string {
  const at = new Date(time);
  const label = `${two(at.getMonth() + 1)}/${two(at.getDate())} ${two(at.getHours())}:${two(at.getMinutes())}`;
  return at.getFullYear() === new Date(now).getFullYear() ? label : `${at.getFullYear()}/${label}`;
}
