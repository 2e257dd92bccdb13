import { constants } from "node:fs";
import { access, readdir, readFile, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { EditToolInput } from "@earendil-works/pi-coding-agent";
import { observeFile, overwriteFile, type FileVersions } from "@riziro/agent-core/shell";
import {
  changesBetween,
  decodedText,
  DOCUMENT_NOTE,
  editTextFile,
  encodingNote,
  encodingOfFile,
  extractWords,
  hasCodedWords,
  LEGIBLE_DOCUMENTS,
  LONGEST_COMPARED_BYTES,
  textIn,
  withBreaksOf,
  type ExtractText,
} from "@riziro/agent-core/texts";
import { encodeAsBefore } from "@riziro/desktop/text-encoding";
import { isBinaryText, type TextEncoding } from "@riziro/shared/text-encoding";
import type { PiLibrary } from "../library/load";
import { fromLibrary, textResult, type PiTool, type PiToolResult } from "./definition";

interface Place {
  pi: PiLibrary;
  cwd: string;
  versions: FileVersions;
}

/** Paths are absolute by the time a tool runs. */
const pathOf = (input: unknown) => (input as { path: string }).path;

export function createReadTool({ pi, cwd, versions, extractText }: Place & { extractText: ExtractText }): PiTool {
  const tool = fromLibrary(pi.createReadToolDefinition(cwd));
  const toolFor = (encoding: TextEncoding | undefined) =>
    encoding === undefined || encoding === "utf-8"
      ? tool
      : fromLibrary(pi.createReadToolDefinition(cwd, { operations: translatingFrom(encoding) }));

  async function documentTool(path: string): Promise<PiTool> {
    const text = await extractWords(extractText, path);
    const operations = { access, readFile: async () => Buffer.from(text) };
    return fromLibrary(pi.createReadToolDefinition(cwd, { operations }));
  }

  return {
    ...tool,
    description: `${tool.description} ${LEGIBLE_DOCUMENTS} come as the words in them, in their old formats too.`,
    async execute(id, given, ...rest) {
      const input = { ...(given as object), path: await meantFile(pathOf(given)) };
      // Before the reading: a change in between then counts as one that the agent has not seen.
      const seen = await observeFile(pathOf(input));
      if (seen && seen.size > LARGEST_READ_BYTES) throw new Error(`${TOO_LARGE}: ${pathOf(input)}`);
      const encoding = seen && (await encodingOfFile(pathOf(input)));
      // What is no text is a picture or a document, whose lines are counted in its words.
      const isText = !seen || encoding !== undefined;
      const asFile = await toolFor(encoding).execute(id, isText ? input : { path: pathOf(input) }, ...rest);
      const isDocument = hasCodedWords(pathOf(input)) || isBinary(asFile);
      const result = isDocument ? await (await documentTool(pathOf(input))).execute(id, input, ...rest) : asFile;
      const { offset = 1 } = input as { offset?: number };
      if (seen) {
        const next = nextLine(result);
        const isWhole = !isCutShort(result);
        const part = !isDocument && (isWhole || next !== undefined) && { from: offset, next };
        versions.record(pathOf(input), {
          ...seen,
          complete: !isDocument && offset <= 1 && isWhole,
          ...(part && { part }),
        });
      }
      // The details would hold the text a second time.
      const content = result.content.map(withVisibleZeros);
      const note = isDocument ? DOCUMENT_NOTE : encodingNoteOn(result, encoding);
      return {
        ...result,
        content: [...content, ...(note ? [{ type: "text" as const, text: note }] : [])],
        details: undefined,
      };
    },
  };
}

/** The library goes through a file to its end, to say how many lines it has. */
const LARGEST_READ_BYTES = 2 ** 30;
const TOO_LARGE = "这个文件超过 1 GB，不能这样读取。用 Grep 查找，或用命令（head、tail、sed -n）读取需要的部分";

/** The library decodes whatever it is given, and a Word document would fill the context with rubbish. */
const isBinary = ({ content: [first] }: PiToolResult): boolean =>
  first?.type === "text" && (isBinaryText(first.text) || first.text.startsWith("%PDF-"));

/** Some services refuse a request that has a zero in it. */
const withVisibleZeros = (part: PiToolResult["content"][number]) =>
  part.type === "text" ? { ...part, text: part.text.replace(/\0+/g, "␀") } : part;

/** Tables from Chinese business software are seldom UTF-8, and the library knows nothing else. */
function translatingFrom(encoding: TextEncoding) {
  async function* translated(path: string) {
    for await (const piece of decodedText(path, encoding)) yield Buffer.from(piece);
  }
  return {
    access: (path: string) => access(path, constants.R_OK),
    createReadStream: translated,
    readFile: async (path: string) => Buffer.from(new TextDecoder(encoding).decode(await readFile(path))),
  };
}

const encodingNoteOn = ({ content: [first] }: PiToolResult, encoding?: TextEncoding) =>
  first?.type === "text" && encoding ? encodingNote(first.text, encoding, "edit 和 write") : undefined;

/** Screenshots have names that nobody types as they are. */
const asTyped = (name: string) => name.normalize("NFC").replaceAll("\u202f", " ").replaceAll("\u2019", "'");

/**
 * For a file that is missing the library tries names that look the same, and would follow a link that the host has
 * never judged. So it only gets a name that exists; a look-alike must be a plain file in the same folder.
 */
async function meantFile(path: string): Promise<string> {
  try {
    await access(path);
    return path;
  } catch (error) {
    const entries = await readdir(dirname(path), { withFileTypes: true }).catch(() => []);
    const alike = entries.find((entry) => entry.isFile() && asTyped(entry.name) === asTyped(basename(path)));
    if (!alike) throw error;
    return join(dirname(path), alike.name);
  }
}

/** Where the library says that the rest begins. */
function nextLine({ content: [first] }: PiToolResult): number | undefined {
  const found = first?.type === "text" && /Use offset=(\d+) to continue\.\]$/.exec(first.text.slice(-60));
  return found ? Number(found[1]) : undefined;
}

function isCutShort({ content: [first], details }: PiToolResult): boolean {
  if ((details as { truncation?: unknown } | undefined)?.truncation) return true;
  return first?.type === "text" && /Use offset=\d+ to continue\.\]$/.test(first.text.slice(-60));
}

export function createEditTool({ pi, cwd, versions }: Place): PiTool {
  return {
    ...fromLibrary(pi.createEditToolDefinition(cwd)),
    async execute(_id, input, signal) {
      const { path, edits } = input as EditToolInput;
      return pi.withFileMutationQueue(path, async () => {
        signal?.throwIfAborted();
        const wasKnown = versions.check(path, await observeFile(path)).ok;
        const change = await editTextFile(path, edits, signal);
        // An agent that knew the whole file before its own edit knows it after that.
        if (wasKnown) await recordAsKnown(versions, path);
        return textResult(`Successfully replaced ${edits.length} block(s) in ${path}.`, change);
      });
    },
  };
}

export function createWriteTool({ pi, cwd, versions }: Place): PiTool {
  const operations = {
    async mkdir(folder: string) {
      const found = await stat(folder).catch(() => undefined);
      if (!found?.isDirectory()) throw new Error(`父目录不存在: ${folder}。请确认路径无误，先创建目录再写入。`);
    },
    async writeFile(path: string, content: string) {
      const before = await readFile(path).catch(() => Buffer.of());
      await overwriteFile(path, await encodeAsBefore(before, withBreaksOf(before, content)));
    },
  };
  const tool = fromLibrary(pi.createWriteToolDefinition(cwd, { operations }));
  return {
    ...tool,
    description:
      "Write content to a file. Creates the file if it does not exist, overwrites if it does. The parent directory must already exist; Riziro will not create it implicitly.",
    async execute(id, input, ...rest) {
      const filePath = pathOf(input);
      const former = await observeFile(filePath);
      const verdict = versions.check(filePath, former);
      if (!verdict.ok) throw new Error(verdict.message);
      const before = former && former.size <= LONGEST_COMPARED_BYTES ? textIn(await readFile(filePath)) : undefined;
      const result = await tool.execute(id, input, ...rest);
      await recordAsKnown(versions, filePath);
      const hunks = before === undefined ? [] : changesBetween(before, (input as { content: string }).content);
      return { ...result, details: { type: former ? "update" : "create", filePath, structuredPatch: hunks } };
    },
  };
}

async function recordAsKnown(versions: FileVersions, path: string): Promise<void> {
  const now = await observeFile(path);
  if (now) versions.record(path, { ...now, complete: true });
}
