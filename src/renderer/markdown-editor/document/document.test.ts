/*
 * Checks the way from Markdown to an editor document and back. `open` reads a text and starts a
 * writer with the blocks that were read, and `typeBehind` plays the person who types. A text has
 * to come back letter by letter, and after an edit only the new letters may differ. The last test
 * holds the exception: signs that would no longer count beside a new letter are written in another
 * way.
 */
import { getSchema } from "@tiptap/core";
import { Transform } from "@tiptap/pm/transform";
import type { Node } from "@tiptap/pm/model";
import { expect, test } from "vitest";
import { definitionsIn, readDocument } from "./read-document";
import { documentExtensions } from "./schema";
import { createDocumentWriter } from "./write-document";

const schema = getSchema(documentExtensions);

function open(text: string) {
  const { blocks, end } = readDocument(text, schema);
  const writer = createDocumentWriter(schema);
  writer.begin(blocks, definitionsIn(text));
  const doc = schema.node("doc", null, blocks.length > 0 ? blocks : schema.node("paragraph"));
  doc.check();
  // The pieces cover the blocks alone; what the reader has left over behind `end` is put back
  // here.
  const write = (doc: Node) => writer.write(doc).reduce((all, piece) => all + piece.text, "") + text.slice(end);
  return { doc, write };
}

/** Types into the document right behind the first place where `mark` stands. */
function typeBehind(doc: Node, mark: string, text: string): Node {
  // Only the first place counts, so the letter before a § must not stand anywhere earlier in the
  // text that the document shows.
  let place = -1;
  doc.descendants((node, at) => {
    if (place < 0 && node.text?.includes(mark)) place = at + node.text.indexOf(mark) + mark.length;
  });
  // With the marks of that place, so that a letter typed within bold text is bold too and needs no
  // signs of its own.
  return new Transform(doc).insert(place, schema.text(text, doc.resolve(place).marks())).doc;
}

/**
 * 2600 letters of data, well over the 1000 from which an address is held back from the parser.
 */
const photo = `data:image/png;base64,${"iVBORw0KGgo+/".repeat(200)}`;
/**
 * Each § is a place to type at. It is taken out before the text is read.
 */
const documents: Record<string, string> = {
  "nested lists": "* 甲\n    * 乙§\n\n        续\n* 丙\n\n5) 五§\n6) 六\n   1. 内§\n",
  "loose lists, and numbered by one": "1. 一\n\n1. 二§\n\n1. 三",
  tasks: "- [x] 完成§\n- [ ] 没有\n  - [X] 内\n\n+ 混\n+ [ ] 合§",
  fences: '~~~~js title="a"\n```\n**码§\n~~~~\n\n    缩进§\n\n```\n```',
  "code that begins with blanks": "甲\n\n      深§\n    浅§\n\n乙",
  properties: "---\ntitle: a§\n---\n# 题§\n正文",
  html: "<details>\n<summary>概§</summary>\n\n**内**\n\n</details>\n\n前<kbd>K</kbd>后§<br>行 <!-- 注 -->",
  tables: "|甲|  乙 |\n|:-|---:|\n| a\\|b§ | `c` |\n|1|2|",
  "notes and references": "见[^1]和[链][Ref]中§与[Ref]。\n\n[^1]: 注§\n    续\n\n[ref]: https://a.cn 'T'",
  "notes within a list": "- 甲§\n  [^1]: 注§\n\n* 乙[^1]丁§",
  escapes: "C:\\Users\\_a\\*.txt \\*星§\\* __粗§__ _斜_后§ &amp; &nbsp;x 2 * 3 snake_case a\\\n硬  \n行§",
  formulas: "价 $5 和 $6，$a\\\\b_c$式§。\n\n$$\nx^2\n$$\n\n\\(y\\)末§",
  headings: "题§\n===\n\n## 二§ ##\n正文§\n***\n",
  quotes: "> 引§\n> 文\n>\n> - 列\n>   - 表§\n\n>无空格§\n懒§",
  "free lines": "\n\n甲§\n\n\n\n乙\n\n\n丙§\n\n",
  pictures: '![图](a%20b.png "题")\n\n前![小](b.png)后§\n\n<img src="x.png" width="30">',
  "blanks that say nothing": "  缩进§\n\n   \n尾§  \n 行\n \n",
  "a mark of the encoding": "\uFEFF# 题§\n",
  "the same before properties": "\uFEFF---\na: b§\n---\n",
  "lists that stand in": "甲\n\n  - 一§\n    - 二§\n\n      续§\n  - 三§\n\n   1. 四§\n      - 五§",
  "signs within signs":
    "见 [`a§.json`](<b c> 'T')，**`x§`**、__粗§ *斜§*__、[甲][] 与 [![图](a.png)文§字](b)。\n\n[甲]: c",
  "odd quotes": "> 甲§\n乙§\n>- 一§\n>  二§\n>\n>     码\n",
  "odd tables": "甲§ | 乙\n---|:--:\n丙§\n| 丁§   |   |\n",
  addresses: "在 https://a.cn/b§/c 和 <http://b.cn/d§e>。",
  tabs: "1.\t甲§\n\t- 乙§\n",
  "large pictures": `前![长](${photo} "题") 文§字 ![又](${photo})\n下一行§\n\n后§\n\n\`\`\`\n![图](${photo})码§\n\`\`\`\n- ![](${photo})\n- 末§`,
  nothing: "",
};

test.each(Object.entries(documents))("%s come back as they were, and an edit changes only its place", (_, marked) => {
  const text = marked.replaceAll("§", "");
  const { doc, write } = open(text);
  expect(write(doc)).toBe(text);
  const parts = marked.split("§");
  // One part more than there are signs, so the last part has no place behind it.
  for (let place = 0; place < parts.length - 1; place++) {
    const before = parts.slice(0, place + 1).join("");
    // Each place gets a writer of its own, so that no edit made before can have a say in this one.
    const { doc, write } = open(text);
    const typed = typeBehind(doc, before.at(-1)!, "新字");
    expect.soft(write(typed)).toBe(`${before}新字${parts.slice(place + 1).join("")}`);
    // And what was typed can be taken back.
    expect.soft(write(doc)).toBe(text);
  }
});

test.each([
  ['<video controls src="a.mp4"></video>', "markdownVideo"],
  ['<video>\n  <source src="a.mp4">\n</video>', "markdownVideo"],
  ['<video src="a.mp4"></video> 后', "paragraph"],
])("%s is a %s", (text, kind) => expect(open(text).doc.firstChild!.type.name).toBe(kind));

test.each([
  ["甲 §__粗__ 与 __另__ _斜_", "甲 x**粗** 与 __另__ _斜_"],
  ["甲 §**“重点”** 与 __另__", "甲 x<strong>“重点”</strong> 与 __另__"],
  ["甲 *“重”*§ 与 _斜_", "甲 <em>“重”</em>x 与 _斜_"],
])("a letter beside signs that count no more then changes these alone: %s", (marked, expected) => {
  const text = marked.replace("§", "");
  const { doc, write } = open(text);
  // The signs before the place are no letters of the document and are not counted, and one is
  // added for the beginning of the paragraph: `甲 *“重”*` shows five letters, so x goes in at 6.
  const place = marked.replace(/§.*|[*_]/g, "").length + 1;
  const typed = new Transform(doc).insert(place, schema.text("x")).doc;
  expect(write(typed)).toBe(expected);
  // The new signs must also be read as the very block that was typed into, or formatting would be
  // lost on the way.
  expect(readDocument(expected, schema).blocks[0]!.eq(typed.firstChild!)).toBe(true);
  expect(write(open(text).doc)).toBe(text);
});
