/**
 * The protocol of a Core, written down by itself: it shares no type with the desktop, so that both cannot agree on something
 * that no other Core knows. What does not keep to it is refused at the door, and goes no further on the way out.
 */
import type * as z from "zod";
import { answers } from "./answers";
import { bodies, forms, queries } from "./forms";
import { operations, type Place } from "./operations";

export { commandAnswers, frameToCore, tellable } from "./frames";
export type { FrameFromCore, HostRequest, HostResponse } from "./frames";
export type { Place } from "./operations";

export const PROTOCOL = { version: 1, socket: { path: "/ws", name: "riziro.v1" } } as const;

/** The desktop asks for something that no Core has, or in another form. */
export class WireError extends Error {
  readonly status = 400;
}

type Route = keyof typeof bodies | keyof typeof queries;
export interface Call {
  route: Route | "operation";
  /** The session, or the place of the operation. */
  id: string;
  given: Record<string, unknown>;
}
export interface OperationCall {
  operation: string;
  args: unknown[];
  operationId?: string;
  profilePassword?: string;
}

/** These places are the affair of whoever runs the Core, and of nobody else. */
export const OWN_PLACES = ["sharing", "account", "lifecycle"];

const routes = [...Object.keys(bodies), ...Object.keys(queries)] as Route[];
const patterns = routes.map((route) => {
  const [method, path] = route.split(" ") as [string, string];
  return { route, method, path: new RegExp(`^${path.replace(":id", "([^/]+)")}$`) };
});

/** Undefined for a way that leads nowhere. */
export function routeOf(method: string, path: string): Pick<Call, "route" | "id"> | undefined {
  for (const each of patterns) {
    const found = each.method === method && each.path.exec(path);
    if (found) return { route: each.route, id: decodeURIComponent(found[1] ?? "") };
  }
  const [, place] = /^\/([a-z-]+)\/operations$/.exec(path) ?? [];
  return method === "POST" && place && (place in operations || OWN_PLACES.includes(place))
    ? { route: "operation", id: place }
    : undefined;
}

/** Each value is written as a component of an address, where a plus sign is no space. */
export const readQuery = (search: string): Record<string, string> =>
  Object.fromEntries(
    Array.from(search.matchAll(/[?&]([^=&]+)=([^&]*)/g), ([, key, value]) => [key!, decodeURIComponent(value!)]),
  );

export function readGiven(route: Route, given: unknown): Record<string, unknown> {
  const form: z.ZodType =
    route in bodies ? bodies[route as keyof typeof bodies] : queries[route as keyof typeof queries];
  return checked(form, given, route) as Record<string, unknown>;
}

const takes = new Map(
  Object.entries(operations).flatMap(([place, lines]) =>
    lines
      .trim()
      .split("\n")
      .map((line) => line.trim().split(" "))
      .map(([operation, ...words]) => [`${place} ${operation}`, words] as const),
  ),
);

/** What an operation takes, in words. */
export const takenBy = (place: string, operation: string) => takes.get(`${place} ${operation}`);

/** Every operation of a place. */
export const operationsOf = (place: Place): string[] =>
  [...takes.keys()].flatMap((key) => (key.startsWith(`${place} `) ? key.slice(place.length + 1) : []));

export function readOperation(place: string, body: unknown): OperationCall {
  const { operation, args = [], ...rest } = body as OperationCall;
  const words = takenBy(place, operation);
  if (!words) throw new WireError(`unsupported operation: ${place} ${operation}`);
  if (args.length > words.length)
    throw new WireError(`${operation} takes ${words.length} arguments, not ${args.length}`);
  words.forEach((word, index) => {
    const name = word.replace("?", "");
    const argument = args[index];
    // JSON has no absent argument in the middle of others.
    if (argument == null && (word !== name || forms[name]?.safeParse(null).success)) return;
    if (forms[name]) checked(forms[name], argument, `${operation} ${name}`);
    else if (typeof argument !== "string") throw new WireError(`${operation}: ${name} must be text`);
  });
  return { operation, args, ...rest };
}

export function writeAnswer(operation: string, answer: unknown): unknown {
  const form = answers[operation];
  return form && answer != null ? form.parse(answer) : answer;
}

function checked(form: z.ZodType, value: unknown, what: string): unknown {
  const { success, data, error } = form.safeParse(value);
  if (success) return data;
  const [issue] = error.issues;
  throw new WireError(`${what}: ${issue!.path.join(".")} ${issue!.message}`);
}
