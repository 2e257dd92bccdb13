import type { Editor } from "@tiptap/core";
import { Fragment, type Node } from "@tiptap/pm/model";
import { TextSelection } from "@tiptap/pm/state";
import { decodePlainText } from "@riziro/shared/text-encoding";
import { readDocument } from "./document/read-document";

const isMarkdownFileName = (name: string) => /\.(?:md|markdown|mdown|mkdn)$/i.test(name);

function readAsDataUrl(picture: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error ?? new Error("读取文件失败"));
    reader.readAsDataURL(picture);
  });
}

/** Puts pictures and the text of Markdown files into the document: where they were dropped, or at the caret. */
export async function insertFiles(editor: Editor, files: readonly File[], position?: number): Promise<void> {
  const { schema } = editor;
  const blocks: Node[] = [];
  for (const file of files) {
    if (isMarkdownFileName(file.name)) {
      const text = decodePlainText(new Uint8Array(await file.arrayBuffer()));
      blocks.push(...readDocument(text.replace(/\r\n?/g, "\n"), schema).blocks);
    } else if (/^image\/(?:png|jpeg|gif|webp|svg\+xml)$/.test(file.type)) {
      const name = file.name.replace(/\.\w+$/, "");
      blocks.push(schema.node("markdownImage", { src: await readAsDataUrl(file), alt: name }));
    } else throw new Error(`只能插入图片和 Markdown 文件：${file.name}`);
  }
  if (!editor.isDestroyed) insertBlocks(editor, blocks, position);
}

/** The caret comes to stand behind them: the next key must not take the place of a picture. */
function insertBlocks({ view, schema }: Editor, blocks: readonly Node[], position: number | undefined): void {
  const { tr, doc, selection } = view.state;
  if (position === undefined) tr.deleteSelection();
  const wanted = tr.doc.resolve(Math.min(position ?? tr.mapping.map(selection.from), doc.content.size));
  // Between the blocks of the document: a paragraph is not torn apart.
  const isEmptyLine = wanted.depth === 1 && wanted.parent.type.name === "paragraph" && wanted.parent.childCount === 0;
  const start = wanted.depth === 0 ? wanted.pos : isEmptyLine ? wanted.before(1) : wanted.after(1);
  const content = Fragment.from(blocks);
  tr.replaceWith(start, isEmptyLine ? wanted.after(1) : start, content);
  const end = start + content.size;
  if (tr.doc.nodeAt(end)?.type.name !== "paragraph") tr.insert(end, schema.node("paragraph"));
  tr.setSelection(TextSelection.create(tr.doc, end + 1));
  view.dispatch(tr.scrollIntoView());
  view.focus();
}
