import { Extension } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { Plugin, type Transaction } from "@tiptap/pm/state";
import type { VerbatimKind } from "./schema";

/** Gives what commands and pasted text have made the form that Markdown has for it, so that people see what will be read. */
export const sayable = Extension.create({
  name: "sayable",
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(transactions, { doc: old }, { doc, tr }) {
        if (!transactions.some(({ docChanged }) => docChanged)) return null;
        const from = old.content.findDiffStart(doc.content);
        if (from === null) return null;
        const to = Math.max(from, old.content.findDiffEnd(doc.content)!.b);
        doc.nodesBetween(from, Math.min(to + 1, doc.content.size), (node, at) => {
          const { tableRole } = node.type.spec as { tableRole?: string };
          if (tableRole === "table") putHeadFirst(tr, node, at);
          else if (tableRole?.endsWith("cell")) joinLines(tr, node, at);
          else if (node.type.name === "orderedList") beginWithFirst(tr, node, at);
          else if (at > 0 && node.attrs.kind === ("properties" satisfies VerbatimKind)) makeParagraph(tr, node, at);
          else if (node.isTextblock && !node.type.spec.code) breakLines(tr, node, at);
        });
        return tr.docChanged ? tr : null;
      },
    }),
  ],
});

/** The first row of a table is its head, and no other is. */
function putHeadFirst(change: Transaction, table: Node, start: number): void {
  const { tableHeader, tableCell } = change.doc.type.schema.nodes;
  table.forEach((row, rowStart, place) => {
    const type = place === 0 ? tableHeader : tableCell;
    row.forEach((cell, cellStart) => {
      if (cell.type !== type) change.setNodeMarkup(change.mapping.map(start + rowStart + cellStart + 2), type);
    });
  });
}

/** A list has the number of its first item, also when that was another one before. */
function beginWithFirst(change: Transaction, list: Node, start: number): void {
  const { value } = list.firstChild!.attrs;
  if (!value) return;
  const at = change.mapping.map(start);
  change.setNodeAttribute(at, "start", value).setNodeAttribute(at + 1, "value", null);
}

/** Only what stands first says something about the whole text. */
function makeParagraph(change: Transaction, properties: Node, start: number): void {
  change.setNodeMarkup(change.mapping.map(start), change.doc.type.schema.nodes.paragraph);
  breakLines(change, properties, start);
}

/** Code that has become a part of a paragraph brings its lines along. */
function breakLines(change: Transaction, block: Node, start: number): void {
  const { hardBreak } = change.doc.type.schema.nodes;
  block.forEach(({ text, marks }, at) => {
    for (const { index } of text?.matchAll(/\n/g) ?? []) {
      const place = change.mapping.map(start + 1 + at + index);
      change.replaceWith(place, place + 1, hardBreak!.create(null, null, marks));
    }
  });
}

/** The paragraphs of a cell are lines of one. */
function joinLines(change: Transaction, cell: Node, start: number): void {
  const { hardBreak } = change.doc.type.schema.nodes;
  cell.forEach((_, at, place) => {
    const end = change.mapping.map(start + 1 + at);
    if (place > 0) change.replaceWith(end - 1, end + 1, hardBreak!.create());
  });
}
