import { diskReason } from "../error-texts";

/**
 * Values between page and host cross as copies. They travel as JSON, the fastest road both sides have, and as raw
 * bytes beside it. What JSON would change silently stands in it as a marked string.
 */
interface Copy {
  readonly json: string;
  /** Byte arrays of the value; the JSON names them by their place here. */
  readonly bytes: readonly Uint8Array<ArrayBuffer>[];
}

/** No text begins with this noncharacter. One that does all the same is marked as text. */
const mark = "\uffff";
const markCode = 0xffff;
const deepest = 500;

export function toCopy(value: unknown): Copy {
  const bytes: Uint8Array<ArrayBuffer>[] = [];
  return { json: JSON.stringify(marked(value, bytes, 0)), bytes };
}

export function fromCopy({ json, bytes }: Copy): unknown {
  const value: unknown = JSON.parse(json);
  // Most messages hold nothing special, and a search in the text is far cheaper than a walk through the value.
  return json.includes(mark) ? restored(value, bytes) : value;
}

/** For messages that have no road for bytes beside their text. */
export function toText(value: unknown): string {
  const { json, bytes } = toCopy(value);
  if (bytes.length > 0) throw new TypeError("同步消息不能携带字节数据");
  return json;
}

export const fromText = (text: string): unknown => fromCopy({ json: text, bytes: [] });

/** The value itself where JSON keeps it whole, so that only what holds something special is built anew. */
function marked(value: unknown, bytes: Uint8Array<ArrayBuffer>[], depth: number): unknown {
  switch (typeof value) {
    case "string":
      return value.charCodeAt(0) === markCode ? `${mark}text:${value}` : value;
    case "boolean":
      return value;
    case "number":
      return Number.isFinite(value) && !Object.is(value, -0)
        ? value
        : `${mark}number:${Object.is(value, -0) ? "-0" : value}`;
    case "undefined":
      return `${mark}absent:`;
    case "object":
      if (value === null) return null;
      if (depth > deepest) throw new TypeError("数据嵌套过深或循环引用，无法传送");
      return Array.isArray(value) ? markedList(value, bytes, depth) : markedObject(value, bytes, depth);
    default:
      throw new TypeError(`这种数据无法传送：${typeof value}`);
  }
}

function markedList(list: readonly unknown[], bytes: Uint8Array<ArrayBuffer>[], depth: number): readonly unknown[] {
  let copy: unknown[] | undefined;
  for (let index = 0; index < list.length; index++) {
    const item = marked(list[index], bytes, depth + 1);
    if (!copy && item !== list[index]) copy = list.slice(0, index);
    copy?.push(item);
  }
  return copy ?? list;
}

function markedObject(value: object, bytes: Uint8Array<ArrayBuffer>[], depth: number): unknown {
  const prototype: unknown = Object.getPrototypeOf(value);
  const isRecord = prototype === null || prototype === Object.prototype;
  if (!isRecord) {
    if (value instanceof ArrayBuffer) return `${mark}buffer:${bytes.push(new Uint8Array(value)) - 1}`;
    if (value instanceof Uint8Array) return `${mark}bytes:${bytes.push(value as Uint8Array<ArrayBuffer>) - 1}`;
    if (value instanceof Date) return `${mark}date:${value.getTime()}`;
    if (value instanceof Error) return `${mark}error:${JSON.stringify(marked(errorRecord(value), bytes, depth + 1))}`;
    if (value instanceof Map || value instanceof Set || ArrayBuffer.isView(value))
      throw new TypeError(`这种数据无法传送：${value.constructor.name}`);
  }
  // Only a record without a prototype's `toJSON` may go to JSON as it is.
  let copy: Record<string, unknown> | undefined = isRecord ? undefined : { ...value };
  for (const key of Object.keys(value)) {
    const before = (value as Record<string, unknown>)[key];
    const after = marked(before, bytes, depth + 1);
    if (after !== before) (copy ??= { ...value })[key] = after;
  }
  return copy ?? value;
}

function restored(value: unknown, bytes: readonly Uint8Array<ArrayBuffer>[]): unknown {
  if (typeof value === "string") return value.charCodeAt(0) === markCode ? unmarked(value, bytes) : value;
  if (typeof value !== "object" || value === null) return value;
  const members = value as Record<string, unknown>;
  for (const key of Object.keys(members)) {
    const before = members[key];
    const after = restored(before, bytes);
    if (after !== before) members[key] = after;
  }
  return value;
}

function unmarked(text: string, bytes: readonly Uint8Array<ArrayBuffer>[]): unknown {
  const colon = text.indexOf(":");
  const content = text.slice(colon + 1);
  switch (text.slice(1, colon)) {
    case "text":
      return content;
    case "absent":
      return undefined;
    case "number":
      return Number(content);
    case "date":
      return new Date(Number(content));
    case "bytes":
      return bytes[Number(content)];
    case "buffer":
      return bytes[Number(content)]?.buffer;
    case "error":
      return errorFrom(restored(JSON.parse(content), bytes) as ErrorRecord);
    default:
      throw new TypeError("收到无法识别的数据");
  }
}

/** What an error keeps on its way. */
export interface ErrorRecord {
  readonly name?: string;
  readonly message: string;
  readonly code?: unknown;
}

function errorRecord(error: unknown): ErrorRecord {
  if (!(error instanceof Error)) return { message: String(error) };
  const { name, message, code } = error as Error & { code?: unknown };
  return {
    message,
    ...(name !== "Error" && { name }),
    ...((typeof code === "string" || typeof code === "number") && { code }),
  };
}

/** What a page learns of a request that failed: it shows the words to a person. */
export function failureRecord(error: unknown): ErrorRecord {
  const record = errorRecord(error);
  const isOfSystem = error instanceof Error && ("syscall" in error || "errcode" in error);
  return { ...record, message: (isOfSystem ? diskReason(error) : record.message).trim() || "操作失败" };
}

export function errorFrom({ name, message, code }: ErrorRecord): Error {
  const error = new Error(message);
  if (name !== undefined) Object.defineProperty(error, "name", { value: name, configurable: true, writable: true });
  return code === undefined ? error : Object.assign(error, { code });
}
