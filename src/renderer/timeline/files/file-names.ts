/** Which files the texts of agents name: in the addresses of links, as code, and in plain words. */
import { getPreviewCapability } from "@riziro/shared/preview";

interface NamedFile {
  path: string;
  /** The line that is meant, counted from 1. */
  line?: number;
}

/** "a.ts:12:3", "a.ts:12-20", "a.ts#L12-L20" */
const placeInFile = /(?::(\d+)(?:[:-]\d+)*|#L(\d+)(?:C\d+)?(?:-L?\d+(?:C\d+)?)?)$/i;

function withoutPlace(name: string): NamedFile {
  const place = placeInFile.exec(name);
  const line = Number(place?.[1] ?? place?.[2]);
  return { path: place ? name.slice(0, place.index) : name, ...(line > 0 && { line }) };
}

const decoded = (address: string) => {
  try {
    return decodeURIComponent(address);
  } catch {
    return address; // A "%" is then part of the name.
  }
};

const isRooted = (path: string) => /^([\\/~]|[a-z]:[\\/])/i.test(path);
/** On another machine, which a mere look at the path would already call. */
const isRemote = (path: string) => /^[\\/]{2}/.test(path);

/** The file that a link's address names. */
export function fileAtAddress(address: string): NamedFile | undefined {
  const { path: named, ...place } = withoutPlace(address);
  const isFileAddress = /^file:/i.test(named);
  const local = named.replace(/^file:(\/\/(localhost)?(?=\/))?/i, "").replace(/^\/(?=[a-z]:\/)/i, "");
  const path = decoded(local.replace(/[?#].*/, ""));
  if (isRemote(path) || (/^[a-z][\w+.-]*:/i.test(path) && !isRooted(path))) return undefined;
  return isFileAddress || isRooted(path) || /^\.|\.[a-z\d]{1,8}$/i.test(path) ? { path, ...place } : undefined;
}

const namesWithoutExtension = /(^|[\\/])(Makefile|Dockerfile|LICENSE|README|\.gitignore|\.editorconfig)$/;
/** As code they mean something that belongs to something else. */
const programWords =
  /^(console|math|process|meta|import|res|response|req|request|event|window|document|this|self|node|vue|next|nuxt|three|express)\./i;

/** What stands behind a dot in programs as well: `item.key` is no presentation. */
const memberNames =
  /^[\w.-]+\.(a|ai|avro|class|com|cur|data|dat|db|dot|et|fig|key|lib|max|msg|numbers|o|obj|pak|pot|ps|raw|so)$/i;

/** "src/views/": with a slash at its front it could as well be an address of a server. */
const folderInside = /^[^\\/]+(?:[\\/][^\\/]+)*[\\/]$/;

function hasKnownKind(path: string): boolean {
  const { ext, kind } = getPreviewCapability(path);
  if (ext === undefined) return namesWithoutExtension.test(path);
  return kind !== "unknown" || !memberNames.test(path);
}

/** "扫描全能王 2026-11-20 14.32.pdf" */
const isDocumentName = (path: string) =>
  /^(?![a-z][\w.-]*\s|[A-Z][a-z]+-[A-Z])(?:[^\s\\/]+ )*[^\s\\/]+\.[a-zA-Z\d]{1,8}$/.test(path) &&
  getPreviewCapability(path).kind !== "unknown";

/** The file or folder that a piece of code is the name of, when it is nothing else. */
export function fileInCode(code: string): NamedFile | undefined {
  const file = withoutPlace(code);
  const { path, line } = file;
  if (/[\n*?"'<>|$`={}]|:\/\/|\s-|^\S*\/s?bin\/\S+\s|^\s|\s$/.test(path) || isRemote(path)) return undefined;
  const isNamedFully = /^(~|\.{1,2}|[a-z]:)[\\/]./i.test(path);
  // A command line has blanks too, and begins with the name of a program.
  if (/\s/.test(path) && !isRooted(path) && !isNamedFully && !isDocumentName(path)) return undefined;
  if (isNamedFully || folderInside.test(path) || hasKnownKind(path))
    return !line && programWords.test(path) ? undefined : file;
  return /[\\/].*\.[a-z\d]{1,8}$/i.test(path) ? file : undefined;
}

const inName = String.raw`[^\s\\/:*?"'<>|()[\]{}\u0060,;=，。、；：！？（）【】「」『』《》“”‘’…]`;
const pathInWords = new RegExp(
  String.raw`(?<![\w\\/.:@~-])((?:file://|~|\.{1,2}|[a-zA-Z]:)?[\\/]?(?:${inName}+[\\/])+?${inName}*?\.[a-zA-Z\d]{1,8}(?![\w\\/]|\.\w)(?:(?::\d+(?:[:-]\d+)*|#L\d+(?:-L?\d+)?)(?![\w\\/]))?)`,
);
const isWebAddress = (path: string) => /^[\w-]+(\.[\w-]+)*\.(com|org|net|io|cn|dev|ai|app)[\\/]/i.test(path);

/** Chinese has no blank between a word and the path behind it. */
const wordsBefore = /^\p{Script=Han}+(?=[\w.~-]+[\\/]|\/(?:home|Users|Volumes|tmp|root|var|opt|mnt)\/)/u;

/** A text cut at the paths in it: every second piece is one. Words with a dot and no slash are left alone. */
export function splitAtPaths(text: string): string[] {
  const pieces = [""];
  for (const [index, piece] of (/[\\/]/.test(text) ? text.split(pathInWords) : [text]).entries()) {
    const before = index % 2 === 0 ? piece : (wordsBefore.exec(piece)?.[0] ?? "");
    const path = piece.slice(before.length);
    const isPath = path !== "" && !isWebAddress(path) && hasKnownKind(withoutPlace(path).path);
    pieces.push(pieces.pop()! + (isPath ? before : piece), ...(isPath ? [path, ""] : []));
  }
  return pieces;
}
