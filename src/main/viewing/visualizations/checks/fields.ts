/** What comes from a model or from the disk is looked at field by field. Each refusal is a sentence for agent and person. */

export function refuse(message: string): never {
  throw new Error(message);
}

type Fields = Record<string, unknown>;

export function assertFields(value: Fields, permitted: readonly string[], label: string): void {
  const unknown = Object.keys(value).find((name) => !permitted.includes(name));
  if (unknown !== undefined) refuse(`可视化${label}包含不支持的字段: ${unknown}`);
}

export function requiredText(value: unknown, most: number, label: string): string {
  if (typeof value !== "string" || value === "") refuse(`可视化${label}必须是非空文本`);
  if (value.length > most) refuse(`可视化${label}超过 ${most} 字符`);
  return value;
}

export const optionalText = (value: unknown, most: number, label: string): string | undefined =>
  value === undefined ? undefined : requiredText(value, most, label);

export function assertPlainArray(value: unknown, label: string, most: number): asserts value is unknown[] {
  const isWhole = Array.isArray(value) && value.length <= most && Object.keys(value).length === value.length;
  if (!isWhole) refuse(`可视化${label}数组无效`);
}

export const bytesOf = (text: string): number => Buffer.byteLength(text);
