/** In a template `{{name}}` stands for the argument of that name. What a model says fills that place and no other. */

type Arguments = Readonly<Record<string, unknown>>;

const PLACE = /\{\{\s*([\w-]+)\s*\}\}/g;
const JSON_TEXT_OR_PLACE = new RegExp(String.raw`"(?:[^"\\]|\\.)*"|${PLACE.source}`, "g");

/** Scheme, host and port are written out, and end before the first place. */
export function assertFixedHost(urlTemplate: string): void {
  const [origin] = /^https?:\/\/[^/?#\\{}\s]+(?=[/?#]|$)/i.exec(urlTemplate) ?? [];
  if (!origin || !URL.canParse(origin))
    throw new Error("工具的地址须以 http:// 或 https:// 开头，且主机名中不能有参数");
}

export function fillUrl(template: string, args: Arguments): string {
  assertFixedHost(template);
  const url = fill(template, args, encodeURIComponent);
  // No encoding keeps these from leading to another path.
  if (/^[^?#]*\/(\.|%2e){1,2}([/?#]|$)/i.test(url)) throw new Error("参数不能是 . 或 ..");
  return url;
}

export function fillBody(template: string, args: Arguments, contentType: string): string {
  if (/json/i.test(contentType)) return fillJson(template, args);
  if (/x-www-form-urlencoded/i.test(contentType)) return fill(template, args, encodeURIComponent);
  if (/xml/i.test(contentType)) {
    return fill(template, args, (text) => text.replace(/[<>&"']/g, (sign) => `&#${sign.charCodeAt(0)};`));
  }
  return fill(template, args, (text) => text);
}

/** Between quotes a place takes text; elsewhere it takes one whole value. */
function fillJson(template: string, args: Arguments): string {
  return template.replace(JSON_TEXT_OR_PLACE, (found, name?: string) =>
    name === undefined
      ? fill(found, args, (text) => JSON.stringify(text).slice(1, -1))
      : JSON.stringify(argumentOf(args, name) ?? null),
  );
}

function fill(template: string, args: Arguments, escape: (text: string) => string): string {
  return template.replace(PLACE, (_, name: string) => {
    const value = argumentOf(args, name) ?? "";
    return escape(typeof value === "string" ? value : JSON.stringify(value));
  });
}

const argumentOf = (args: Arguments, name: string) => (Object.hasOwn(args, name) ? args[name] : undefined);
