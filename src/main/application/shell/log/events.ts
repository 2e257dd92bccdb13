/** A diagnostic event: a dotted name with a flat record, as one line of the log. */
export function recordEvent(name: string, fields: Record<string, unknown> = {}): void {
  console.info(`[诊断] ${name} ${JSON.stringify(fields)}`);
}
