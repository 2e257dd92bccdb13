import { isTime } from "@riziro/shared";

export function assertTime(name: string, value: unknown): void {
  if (!isTime(value)) throw new Error(`${name} 必须是有效时间戳`);
}

/** `what` names the kind of the record, or the field. */
export function checkedName(what: string, value: unknown, longest: number): string {
  const name = typeof value === "string" ? value.replaceAll("\0", "").trim() : "";
  if (!name) throw new Error(`${what}不能为空`);
  if (name.length > longest) throw new Error(`${what}不能超过 ${longest} 个字符`);
  return name;
}

export const checkedTitle = (kind: string, value: unknown) => checkedName(`${kind}标题`, value, 500);

/** Texts that are empty count as none. */
export const textOrNull = (value: unknown): string | null => (typeof value === "string" && value.trim()) || null;
