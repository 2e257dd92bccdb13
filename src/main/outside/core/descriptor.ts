/** What a Core that runs by itself writes into the folder of its data, so that it can be found. */
import { rootPlaces } from "@riziro/storage/root";
import { isRecord, parseJson } from "@riziro/shared";

export const DESCRIPTOR = rootPlaces.localCorePath.path;

export interface CoreDescriptor {
  version: 1;
  pid: number;
  port: number;
  token: string;
  coreId: string;
}

export function parseCoreDescriptor(text: string): CoreDescriptor | undefined {
  const value = parseJson(text);
  if (!isRecord(value)) return undefined;
  const { version, pid, port, token, coreId } = value;
  const isNumber = (number: unknown, most: number) =>
    Number.isSafeInteger(number) && (number as number) >= 1 && (number as number) <= most;
  const isOne =
    version === 1 &&
    isNumber(pid, Number.MAX_SAFE_INTEGER) &&
    isNumber(port, 65_535) &&
    [token, coreId].every((text) => typeof text === "string" && text !== "");
  return isOne ? (value as unknown as CoreDescriptor) : undefined;
}
