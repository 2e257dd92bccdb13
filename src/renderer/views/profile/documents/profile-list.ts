/** Devices and servers: entries between two marks in a Markdown document, among whatever else stands there. */

export type ProfileListKind = "device" | "server";

export const deviceTypes = { computer: "电脑", phone: "手机", watch: "手表", tablet: "平板", other: "其他" } as const;
export type DeviceType = keyof typeof deviceTypes;

export interface ProfileEntry {
  id: string;
  name: string;
  /** Only devices have one. */
  type?: DeviceType;
}

const marksOf = (kind: ProfileListKind) => [`<!-- riziro:${kind}s -->`, `<!-- /riziro:${kind}s -->`] as const;
const entryLine = /^\s*-\s+\[([\w-]+)\](?:\|(computer|phone|watch|tablet|other))?\s+(.+?)\s*$/;

interface PlacedEntry extends ProfileEntry {
  line: number;
  /** The line says no more than the name. */
  isWhole: boolean;
}

function findList(lines: readonly string[], kind: ProfileListKind): { start: number; end: number } | undefined {
  const [open, close] = marksOf(kind);
  const start = lines.findIndex((line) => line.trim() === open);
  const end = lines.findIndex((line, place) => place > start && line.trim() === close);
  return start >= 0 && end >= 0 ? { start, end } : undefined;
}

function placedEntries(lines: readonly string[], kind: ProfileListKind): PlacedEntry[] {
  const list = findList(lines, kind);
  if (!list) return lines.flatMap((text, line) => freeEntry(text, line, kind));
  return lines.slice(list.start + 1, list.end).flatMap((text, place) => {
    const [, id, type, name] = entryLine.exec(text) ?? [];
    if (!id || !name) return [];
    return {
      id,
      name,
      line: list.start + 1 + place,
      isWhole: true,
      ...(kind === "device" && type && { type: type as DeviceType }),
    };
  });
}

const serverNames = /^(?:Team Server|NAS|VPS|云服务器|本地服务器|.*(?:server|服务器|主机|NAS))(?![a-z0-9_])/i;
const deviceNames = /macbook|mac mini|imac|iphone|ipad|apple watch|pixel|surface|thinkpad|电脑|手机|手表|平板/i;
const notNames = /password|token|私钥|密码|工具链|系统版本|访问方式|最近核对|用途|用于|192\.168\.|https?:\/\/|www\./i;

/** Before there were marks, people listed them in their own words. */
function freeEntry(text: string, line: number, kind: ProfileListKind): PlacedEntry[] {
  const written = /^\s*[-*+]\s+(?!<!--)(.*)$/.exec(text)?.[1]?.trim();
  if (!written || (kind === "server" && !serverNames.test(written))) return [];
  const name = written.split(/[·|,，;；]/, 1)[0]!.trim();
  if (!name || name.length > 48 || notNames.test(name) || (kind === "device" && !deviceNames.test(name))) return [];
  return [
    {
      id: `legacy-${kind}-${line}`,
      name,
      line,
      isWhole: name === written,
      ...(kind === "device" && { type: "other" as const }),
    },
  ];
}

export const readProfileList = (text: string, kind: ProfileListKind): ProfileEntry[] =>
  placedEntries(text.split(/\r?\n/), kind).map(({ id, name, type }) => ({ id, name, ...(type && { type }) }));

const written = ({ id, name, type }: ProfileEntry) => `- [${id}]${type ? `|${type}` : ""} ${name}`;

/** Changes the lines of entries and no other: a note that somebody has put below a device stays there. */
export function writeProfileList(text: string, kind: ProfileListKind, entries: readonly ProfileEntry[]): string {
  const lines = text.split(/\r?\n/);
  const placed = placedEntries(lines, kind);
  const byId = new Map(entries.map((entry) => [entry.id, entry]));
  const list = findList(lines, kind);
  const [open, close] = marksOf(kind);
  if (list) {
    const added = entries.filter(({ id }) => !placed.some((old) => old.id === id)).map(written);
    const kept = lines.flatMap((line, place) => {
      const old = placed.find((entry) => entry.line === place);
      if (!old) return place === list.end ? [...added, line] : [line];
      const entry = byId.get(old.id);
      return entry ? [written(entry)] : [];
    });
    return kept.join("\n");
  }
  // The list takes over what the old lines said; one that tells more than the name stays, unless its entry has gone.
  const rest = lines.filter((_, place) => {
    const old = placed.find((entry) => entry.line === place);
    return !old || (!old.isWhole && byId.has(old.id));
  });
  while (rest.at(-1)?.trim() === "") rest.pop();
  return [...rest, ...(rest.length > 0 ? [""] : []), open, ...entries.map(written), close, ""].join("\n");
}
