/**
 * Keys that people write into the address or the arguments of a tool server. One walk finds their places, for who leaves
 * them out and for who puts them in again.
 */
import { parseUrl } from "../parse-url";
import { looksDrawn } from "./keys";

const SECRET_NAME = /key(?!board)|token|secret|passw|pwd|auth(?!ors?\b)|credential|cookie|session/i;
/** The program fills it in itself. */
const IS_VARIABLE = /\$\{[^}]+\}|^\$\w+$|%\w+%/;
const IS_OPTION = /^--?[\w-]+$/;
const FIELD =
  /([\w-]*(?:key|token|secret|passw|pwd|auth|credential|appid)[\w-]*)(["']?\s*[=:]\s*["']?)((?:Bearer |Basic )?[^"'&;\s{}]*)/gi;

/** Gets each key with the name of its place, and answers what shall stand there. An empty one is a place, too. */
type KeyTurn = (place: string, key: string) => string;

interface Way {
  args?: unknown;
  url?: unknown;
}

export function turnServerKeys<Entry extends Way>(entry: Entry, turnEach: KeyTurn): Entry {
  const turn: KeyTurn = (place, key) => (IS_VARIABLE.test(key) ? key : turnEach(place, key));
  const { args, url } = entry;
  return {
    ...entry,
    ...(Array.isArray(args) && {
      args: args.map((one: unknown, index) =>
        inArgument(one, args[index - 1], (place, key) => turn(place || `${index}`, key)),
      ),
    }),
    ...(typeof url === "string" && { url: inAddress(url, turn) ?? url }),
  };
}

/** A template need not be an address or JSON before it is filled in. What is filled in stays. */
export const withoutSecretFields = (template: string): string =>
  template.replace(/(:\/\/)[^/?#@\s]*@/, "$1").replace(FIELD, (_, name: string, sign: string) => name + sign);

function inArgument(argument: unknown, before: unknown, turn: KeyTurn): unknown {
  if (typeof argument !== "string") return argument;
  const option = typeof before === "string" && IS_OPTION.test(before) && !argument.startsWith("-") ? before : undefined;
  const isHeader = option !== undefined && /^(-H|--headers?)$/.test(option);
  // "image:version" is no name with its value.
  const [, name, sign, value] = /^([\w.-]+)(=|:\s*)(.*)$/s.exec(argument) ?? [];
  if (name !== undefined && (sign !== ":" || isHeader)) {
    if (SECRET_NAME.test(name)) return name + sign! + turn(name, value!);
    if (name.startsWith("-")) return `${name}=${String(inArgument(value, /^--?h/i.test(name) ? "-H" : "", turn))}`;
  }
  if (option !== undefined && SECRET_NAME.test(option)) return turn(option, argument);
  return inAddress(argument, turn) ?? inText(argument, turn);
}

function inText(text: string, turn: KeyTurn): string {
  // A whole word that was drawn by lot, or was one.
  if (!text || (/^[\w-]{20,}$/.test(text) && looksDrawn(text))) return turn("", text);
  if (!/[{;\s]/.test(text)) return text;
  return text.replace(FIELD, (_, name: string, sign: string, value: string) => name + sign + turn(name, value));
}

/** A key belongs to its host: at another one its place has another name. Undefined for what is no address. */
function inAddress(text: string, turn: KeyTurn): string | undefined {
  const address = /^[a-z][\w+.-]*:\/\//i.test(text) ? parseUrl(text) : null;
  if (!address) return undefined;
  const { host, searchParams } = address;
  const before = address.href;
  const login = address.username || address.password ? `${address.username}:${address.password}` : "";
  const [username = "", ...password] = turn(`${host}@`, login).split(":");
  [address.username, address.password] = [username, password.join(":")];
  const steps = address.pathname.split("/");
  const isKey = (step: string) => !step || (/^[\w-]{16,}$/.test(step) && looksDrawn(step));
  const path = steps.map((step, place) => (place > 0 && isKey(step) ? turn(`${host}/${place}`, step) : step)).join("/");
  if (path !== address.pathname) address.pathname = path;
  for (const name of new Set(searchParams.keys())) {
    if (!SECRET_NAME.test(name)) continue;
    const [key, turned] = [searchParams.get(name)!, turn(`${host}?${name}`, searchParams.get(name)!)];
    if (turned !== key) searchParams.set(name, turned);
  }
  // As it was written, when nothing was changed.
  return address.href === before ? text : address.href;
}
