import type { AppSettingsUpdate } from "@riziro/shared/settings";

/** More than any use of the settings comes near. */
const MAXIMUM_CHARACTERS = 8 * 1024 * 1024;

/** A copy of an update that may come from anywhere, as it will look in the file. Absent values stay absent. */
export function checkUpdate(update: unknown): AppSettingsUpdate {
  const copy: Record<string, unknown> = {};
  let characters = 0;
  for (const [key, value] of Object.entries(checkRecord(update))) {
    if (key === "__proto__") continue;
    const text = JSON.stringify(value) as string | undefined;
    characters += key.length + (text?.length ?? 0);
    copy[key] = text === undefined ? undefined : JSON.parse(text, withoutPrototype);
  }
  if (characters > MAXIMUM_CHARACTERS) throw new Error("设置内容过大");
  return copy;
}

export function checkRecord(value: unknown): object {
  if (typeof value !== "object" || value === null || Array.isArray(value)) throw new Error("设置必须是一个对象");
  return value;
}

/** `__proto__` as a key of its own would change an object's prototype as soon as somebody copies it key by key. */
function withoutPrototype(key: string, value: unknown): unknown {
  return key === "__proto__" ? undefined : value;
}
