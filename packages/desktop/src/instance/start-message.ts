/** What a start of the program tells the host that already runs. */
import { parseJson } from "@riziro/shared";
export interface StartMessage {
  readonly args: readonly string[];
  readonly cwd: string;
}

/** More than any system passes to a program. */
export const maxStartMessageBytes = 4 * 1024 * 1024;

/** Undefined for everything that is not exactly a start message. */
export function parseStartMessage(text: string): StartMessage | undefined {
  const value = parseJson(text);
  if (typeof value !== "object" || value === null) return undefined;
  const { args, cwd } = value as Partial<Record<keyof StartMessage, unknown>>;
  const isValid = Array.isArray(args) && args.every((item) => typeof item === "string") && typeof cwd === "string";
  return isValid ? { args, cwd } : undefined;
}
