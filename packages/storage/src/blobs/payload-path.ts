/**
 * The place of a text inside a message: "message.content[2].text". Paths come back from stored lines, so a path never
 * leads to anything but the message's own values.
 */
type PayloadPath = readonly string[];

const MAX_LENGTH = 4096;
/** Deeper values cannot be named; a message keeps them as they are. */
export const MAX_DEPTH = 64;
const SEGMENT = /(?:^|\.)([^.[\]\s/\\]+)|\[(0|[1-9]\d*)\]/y;
// eslint-disable-next-line no-control-regex -- that is what must not be in there
const FORBIDDEN = /^[.[]|[\u0000-\u001f\u007f:]/;
const OUTSIDE_THE_MESSAGE = new Set(["__proto__", "prototype", "constructor"]);

/** Undefined when this is no usable path. */
export function parsePayloadPath(path: string): PayloadPath | undefined {
  if (path === "" || path.length > MAX_LENGTH || FORBIDDEN.test(path)) return undefined;
  const segments: string[] = [];
  for (SEGMENT.lastIndex = 0; SEGMENT.lastIndex < path.length;) {
    const [, key, position] = SEGMENT.exec(path) ?? [];
    const segment = key ?? position;
    if (segment === undefined || OUTSIDE_THE_MESSAGE.has(segment) || segments.length === MAX_DEPTH) return undefined;
    if (position !== undefined && !Number.isSafeInteger(Number(position))) return undefined;
    segments.push(segment);
  }
  return segments;
}

export interface TextPlace {
  parent: Record<string, unknown>;
  key: string;
  value: string;
}

/** Undefined when no text stands there. */
export function resolveStringAtPath(message: object, path: PayloadPath): TextPlace | undefined {
  let parent = message as Record<string, unknown>;
  for (const [step, key] of path.entries()) {
    if (!Object.hasOwn(parent, key) || (Array.isArray(parent) && key === "length")) return undefined;
    const value = parent[key];
    if (step === path.length - 1) return typeof value === "string" ? { parent, key, value } : undefined;
    if (typeof value !== "object" || value === null) return undefined;
    parent = value as Record<string, unknown>;
  }
  return undefined;
}

/** Paths of which none names the value of another, or something inside it. */
export function createDisjointPaths(): { add(path: PayloadPath): boolean } {
  const taken = new Set<string>();
  const above = new Set<string>();
  return {
    /** False when the path meets one that is there already; then it is not added. */
    add(path) {
      const way = path.map((_, index) => path.slice(0, index + 1).join("."));
      const whole = path.join(".");
      if (above.has(whole) || way.some((step) => taken.has(step))) return false;
      taken.add(whole);
      for (const step of way) above.add(step);
      return true;
    },
  };
}
