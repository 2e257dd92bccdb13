/** How a Core is found again in the local network when its addresses have changed: one question, and who it is answers. */
import { isRecord } from "../foreign-input";
import type { PublicKeyPin } from "../phone/endpoint";
import { areCoreEndpoints, isPublicKeyPin } from "./invitation";

/**
 * The question has the protocol and version of an answer; only its kind differs.
 */
export const coreDiscovery = {
  group: "239.255.82.90",
  port: 47_823,
  question: '{"protocol":"riziro-core-discovery","version":1,"kind":"query"}',
} as const;

export interface CoreAdvertisement {
  protocol: "riziro-core-discovery";
  version: 1;
  kind: "advertisement";
  coreId: string;
  pin: PublicKeyPin;
  endpoints: readonly string[];
}

/**
 * Counted in UTF-16 units, not bytes, and checked before parsing, so that longer text is never
 * parsed.
 */
const MOST_CHARACTERS = 8192;

/**
 * Gives undefined for text that is too long, no JSON or of another shape, so a caller can pass
 * over foreign messages.
 */
export function readAdvertisement(text: string): CoreAdvertisement | undefined {
  if (text.length > MOST_CHARACTERS) return undefined;
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return undefined;
  }
  if (!isRecord(value)) return undefined;
  const { protocol, version, kind, coreId, pin, endpoints } = value;
  const isOne =
    protocol === "riziro-core-discovery" &&
    version === 1 &&
    kind === "advertisement" &&
    typeof coreId === "string" &&
    coreId.length >= 1 &&
    coreId.length <= 128 &&
    isPublicKeyPin(pin) &&
    areCoreEndpoints(endpoints);
  // The parsed record itself is returned, so keys that were not checked stay in it.
  return isOne ? (value as unknown as CoreAdvertisement) : undefined;
}
