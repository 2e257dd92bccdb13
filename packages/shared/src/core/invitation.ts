/** How a Core lets another desktop in: a link that somebody passes on, good for one pairing. */
import { isRecord } from "../foreign-input";
import { isPin, type PublicKeyPin } from "../phone/endpoint";
import { isHttpsOrigin } from "./address";

export interface CoreInvitation {
  version: 1;
  coreId: string;
  name: string;
  endpoints: readonly string[];
  /** Whoever answers there must show this key. */
  pin: PublicKeyPin;
  invitationToken: string;
  /** How long the pairing lasts. Absent means for good. */
  bindingTtlSeconds?: number;
  /** Milliseconds since the Unix epoch. */
  expiresAt: number;
}

/** How a Core stands to other desktops. */
export interface CoreSharing {
  /** Without an encrypted way to it nobody can be let in. */
  isPossible: boolean;
  isEnabled: boolean;
  bindings: readonly CoreBinding[];
  /** None runs on this machine, but its program is here. */
  canStart?: boolean;
}

/** What an invitation has granted to a desktop. */
interface CoreBinding {
  id: string;
  name: string;
  createdAt: number;
  expiresAt?: number;
}

const MOST_ENDPOINTS = 32;
const LINK = "riziro://core/pair?invitation=";
/** From one minute to thirty days. */
export const isInvitationDuration = (seconds: unknown): seconds is number =>
  Number.isInteger(seconds) && (seconds as number) >= 60 && (seconds as number) <= 2_592_000;

export const isPublicKeyPin = (value: unknown): value is PublicKeyPin =>
  isRecord(value) && value.algorithm === "spki-sha256" && isPin(value.value);

export const areCoreEndpoints = (value: unknown): value is string[] =>
  Array.isArray(value) && value.length > 0 && value.length <= MOST_ENDPOINTS && value.every(isHttpsOrigin);

export const writeInvitationLink = (invitation: CoreInvitation): string =>
  LINK + encodeURIComponent(JSON.stringify(invitation));

export const isInvitationLink = (text: string): boolean => text.startsWith("riziro://core/pair");

/** From a link, also in the middle of a message that somebody has copied, or from the invitation itself. */
export function readInvitation(text: string, now = Date.now()): CoreInvitation {
  const [, inLink] = /riziro:\/\/core\/pair\?invitation=([\w%.~!*'()-]+)/.exec(text) ?? [];
  const invitation = decode(inLink, text);
  if (!isInvitation(invitation, now)) throw new Error("Core 邀请无效或已过期");
  return invitation;
}

function decode(inLink: string | undefined, text: string): unknown {
  try {
    return JSON.parse(inLink === undefined ? text : decodeURIComponent(inLink));
  } catch {
    return undefined;
  }
}

function isInvitation(value: unknown, now: number): value is CoreInvitation {
  if (!isRecord(value)) return false;
  const { version, coreId, name, endpoints, pin, invitationToken, bindingTtlSeconds, expiresAt } = value;
  return (
    version === 1 &&
    typeof coreId === "string" &&
    coreId !== "" &&
    typeof name === "string" &&
    areCoreEndpoints(endpoints) &&
    isPublicKeyPin(pin) &&
    typeof invitationToken === "string" &&
    /^[\w-]{43}$/.test(invitationToken) &&
    (bindingTtlSeconds === undefined || isInvitationDuration(bindingTtlSeconds)) &&
    Number.isFinite(expiresAt) &&
    (expiresAt as number) > now
  );
}
