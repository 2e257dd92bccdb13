import type { Editor } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { readDocument } from "./document/read-document";

/** A larger picture would make every save of the text slow. */
const largestPicture = 10 * 1024 * 1024;

export const isMarkdownFileName = (name: string) => /\.(?:md|markdown|mdown|mkdn)$/i.test(name);

const readFileAsDataUrl = (file: File) => readFile(file, (reader) => reader.readAsDataURL(file));
const readFileAsText = (file: File) => readFile(file, (reader) => reader.readAsText(file));

function readFile(file: File, start: (reader: FileReader) => void): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error ?? new Error("读取文件失败"));
    start(reader);
  });
}

/** Puts pictures and the text of Markdown files into the document: where they were dropped, or at the caret. */
export async function insertFiles(editor: Editor, files: readonly File[], position?: number): Promise<void> {
  const { schema } = editor;
  const blocks: Node[] = [];
  for (const file of files) {
    if (isMarkdownFileName(file.name)) {
      blocks.push(...readDocument((await readFileAsText(file)).replace(/\r\n?/g, "\n"), schema).blocks);
    } else if (/^image\/(?:png|jpeg|gif|webp|svg\+xml)$/.test(file.type)) {
      if (file.size > largestPicture) throw new Error(`「${file.name}」超过 10 MB`);
      const name = file.name.replace(/\.\w+$/, "");
      blocks.push(schema.node("markdownImage", { src: await readFileAsDataUrl(file), alt: name }));
    } else throw new Error(`只能插入图片和 Markdown 文件：${file.name}`);
  }
  if (editor.isDestroyed) return;
  const chain = editor.chain().focus(undefined, { scrollIntoView: false });
  const place = position === undefined ? editor.state.selection : Math.min(position, editor.state.doc.content.size);
  const at = typeof place === "number" ? place : { from: place.from, to: place.to };
  chain
    .insertContentAt(
      at,
      blocks.map((block) => block.toJSON() as object),
    )
    .run();
}
