import { posix } from "node:path";
import { unzipSync } from "fflate";
import { SaxesParser } from "saxes";

/** A few kilobytes of an archive can unfold to gigabytes. */
const MAX_UNPACKED_BYTES = 256 * 1024 * 1024;
/** What is read as text; pictures are unpacked one by one when they are asked for. */
const TEXT_PARTS = /\.(xml|rels|opf|xhtml|html?|json|fdseq|fdoc|fpage)$/i;

export type Attributes = Readonly<Record<string, string | undefined>>;

/** Elements go by their names without prefix; attributes keep theirs. */
export interface XmlVisitor {
  open?(name: string, attributes: Attributes): void;
  close?(name: string): void;
  text?(text: string, parent: string): void;
}

/** The parts of an Office or OpenDocument file, or of another one that is made as they are. */
export interface Archive {
  /** Of all entries, pictures too. */
  readonly entryNames: readonly string[];
  has(part: string): boolean;
  readText(part: string): string;
  /** A picture, for example. Undefined when it is not there. */
  readBytes(part: string): Uint8Array | undefined;
  /** A part that is not there has no elements. */
  walk(part: string, visitor: XmlVisitor): void;
  /** The parts that this one refers to, by the id of the reference. */
  relationsOf(part: string): Map<string | undefined, string>;
}

/** The document is locked or too large, and no other way of reading it helps. */
export class ClosedDocumentError extends Error {}

export function openArchive(bytes: Uint8Array): Archive {
  let unpacked = 0;
  function take(size: number): void {
    unpacked += size;
    if (unpacked > MAX_UNPACKED_BYTES) throw new ClosedDocumentError("文档解压后过大，无法解析");
  }
  const entryNames: string[] = [];
  const parts = unzipSync(bytes, {
    filter({ name, originalSize }) {
      entryNames.push(name);
      if (!TEXT_PARTS.test(name)) return false;
      take(originalSize);
      return true;
    },
  });
  const has = (part: string) => Object.hasOwn(parts, part);
  const readText = (part: string) => {
    const isWide = parts[part]?.[0] === 0xff && parts[part][1] === 0xfe;
    return new TextDecoder(isWide ? "utf-16le" : "utf-8").decode(parts[part]);
  };

  function walk(part: string, visitor: XmlVisitor): void {
    if (has(part)) walkXml(readText(part), visitor);
  }

  return {
    entryNames,
    has,
    readText,
    readBytes(part) {
      const found = unzipSync(bytes, {
        filter({ name, originalSize }) {
          if (name === part) take(originalSize);
          return name === part;
        },
      });
      return found[part];
    },
    walk,
    relationsOf(part) {
      const { dir, base } = posix.parse(part);
      const relations = new Map<string | undefined, string>();
      walk(`${dir}/_rels/${base}.rels`, {
        open: (_, { Id, Target }) => Target && relations.set(Id, posix.resolve("/", dir, Target).slice(1)),
      });
      return relations;
    },
  };
}

export function walkXml(xml: string, visitor: XmlVisitor): void {
  const parser = new SaxesParser();
  const open: string[] = [];
  parser.on("opentag", ({ name, attributes }) => {
    open.push(name.slice(name.indexOf(":") + 1));
    visitor.open?.(open.at(-1)!, attributes);
  });
  parser.on("closetag", () => {
    const name = open.pop()!;
    visitor.close?.(name);
  });
  parser.on("text", (text) => visitor.text?.(text, open.at(-1) ?? ""));
  parser.write(xml).close();
}
