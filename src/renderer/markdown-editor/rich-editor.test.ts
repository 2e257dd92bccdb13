/*
 * Tests the editor through the Markdown it tells: what an edit writes, what it leaves alone, and
 * what undo brings back. Each test has a fresh editor whose onChange collects texts in told,
 * newest last. Most tests show a text, place the caret with go, edit, and compare the end of told.
 * Timers are fake, so show can bring in the whole text at once; a test that waits for real work
 * switches them back.
 */
import type { ChainedCommands } from "@tiptap/core";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { insertFiles } from "./insert-files";
import { pasteText } from "./paste-text";
import { createRichEditor, type RichEditor } from "./rich-editor";
import { setLink } from "./toolbar/set-link";

let rich: RichEditor;
let told: string[];

beforeEach(() => {
  vi.useFakeTimers();
  told = [];
  const nothing = () => false;
  rich = createRichEditor({
    element: document.createElement("div"),
    label: "",
    placeholder: "",
    isEditable: true,
    fileAccess: () => undefined,
    onChange: (text) => told.push(text),
    onWritingFailure(error) {
      throw error;
    },
    onSave: nothing,
    onCancel: nothing,
    onLink: nothing,
    onFiles: nothing,
  });
});
afterEach(() => {
  rich.editor.destroy();
  vi.useRealTimers();
});

/** The caret goes behind the text, or the text is selected. */
function go(text: string, selects = false): void {
  // Every text node with a match sets the selection, so the last one wins. Words split by a mark
  // are in two nodes and are not found, and then the caret stays where it was.
  rich.editor.state.doc.descendants((node, at) => {
    const place = node.text?.indexOf(text) ?? -1;
    if (place < 0) return;
    const end = at + place + text.length;
    rich.editor.commands.setTextSelection({ from: selects ? end - text.length : end, to: end });
  });
}
/** Letter by letter, as a hand does. */
function type(text: string): void {
  const { view } = rich.editor;
  for (const letter of text) {
    const { from } = view.state.selection;
    // Puts the letter at the caret and replaces nothing, so a selection has to be collapsed before
    // type is called.
    const insert = () => view.state.tr.insertText(letter, from);
    if (!view.someProp("handleTextInput", (handle) => handle(view, from, from, letter, insert)))
      view.dispatch(insert());
  }
}
const show = (text: string) => {
  rich.show(text);
  vi.runAllTimers();
};

// Each row holds the text before, where the caret goes, the edit and the whole text after. The
// signs around the edit are deliberately unusual, such as three spaces behind a star or 3) as a
// number, to show that they are kept. Numbers move on where they must: a new item behind 3)
// becomes 4), and the old 4) becomes 5).
test.each<[does: string, before: string, at: string, run: (chain: ChainedCommands) => ChainedCommands, after: string]>([
  [
    "a new item",
    "*   甲\n*   乙\n",
    "甲",
    (chain) => chain.splitListItem("listItem").insertContent("新"),
    "*   甲\n*   新\n*   乙\n",
  ],
  [
    "a new item of loose ones",
    "3) 甲\n\n4) 乙",
    "甲",
    (chain) => chain.splitListItem("listItem").insertContent("新"),
    "3) 甲\n\n4) 新\n\n5) 乙",
  ],
  ["the second item", "1. 甲", "甲", (chain) => chain.splitListItem("listItem").insertContent("乙"), "1. 甲\n2. 乙"],
  [
    "an address",
    "甲\n  乙",
    "乙",
    (chain) => chain.insertContent(" https://a.cn 和 \\* C:\\a"),
    "甲\n  乙 https://a.cn 和 \\\\* C:\\a",
  ],
  [
    "an item further in",
    "1. 甲\n2. 乙\n3. 丙",
    "乙",
    (chain) => chain.sinkListItem("listItem"),
    "1. 甲\n   1. 乙\n2. 丙",
  ],
  ["an item further out", "- 甲\n    - 乙\n- 丙", "乙", (chain) => chain.liftListItem("listItem"), "- 甲\n- 乙\n- 丙"],
  [
    "a ticked box",
    "- [ ] 甲\n- [ ] 乙",
    "乙",
    (chain) => chain.updateAttributes("taskItem", { checked: true }),
    "- [ ] 甲\n- [x] 乙",
  ],
  [
    "a word above room to write in",
    "甲 <https://a.cn> __乙__ &copy;\n\n- 丙",
    "甲",
    (chain) => chain.insertContent("字"),
    "甲字 <https://a.cn> __乙__ &copy;\n\n- 丙",
  ],
  ["a heading", "前\n\n甲\n\n后_斜_", "甲", (chain) => chain.setHeading({ level: 2 }), "前\n\n## 甲\n\n后_斜_"],
  ["a list", "甲\n\n乙", "乙", (chain) => chain.toggleTaskList(), "甲\n\n- [ ] 乙"],
  ["a row", "|甲|乙|\n|:-:|-|\n|1|2|", "1", (chain) => chain.addRowAfter(), "|甲|乙|\n|:-:|-|\n|1|2|\n|  |  |"],
  [
    "a task of what the whole text has above it",
    "---\ntitle: 题\n---",
    "title",
    (chain) => chain.toggleTaskList(),
    "- [ ] \\---\n  title: 题\n  \\---",
  ],
  ["a quotation", "甲\n\n- 乙", "甲", (chain) => chain.toggleBlockquote(), "> 甲\n\n- 乙"],
  ["code", "甲\n\n乙", "甲", (chain) => chain.toggleCodeBlock(), "```\n甲\n```\n\n乙"],
  ["two paragraphs of one", "甲乙  \n丙", "甲", (chain) => chain.splitBlock(), "甲\n\n乙  \n丙"],
  ["two headings of one", "### 甲, 乙)\n丙", "甲,", (chain) => chain.splitBlock(), "### 甲,\n\n###  乙)\n丙"],
  ["one of two", "甲\n\n\n乙\n\n***", "甲", (chain) => chain.joinForward(), "甲乙\n\n***"],
])("%s changes nothing around it", (_, before, at, run, after) => {
  show(before);
  go(at);
  // Showing a text and moving the caret must not tell anything, or a file would change by being
  // opened.
  expect(told).toEqual([]);
  run(rich.editor.chain()).run();
  expect(told.at(-1)).toBe(after);
  rich.editor.commands.undo();
  // Undo gives back the very text, not just one that means the same.
  expect(told.at(-1)).toBe(before);
});

// Code that holds a backtick gets two around it, a space at the end of the selection stays outside
// the stars, and bold inside code splits it into three.
test.each([
  ["甲乙丙", "乙", "bold", "甲**乙**丙"],
  ["C:\\a_b 甲 [x] 乙", "甲 ", "italic", "C:\\a_b *甲* [x] 乙"],
  ["甲 * 乙", "乙", "strike", "甲 * ~~乙~~"],
  ["## 甲乙 ##", "乙", "underline", "## 甲<u>乙</u> ##"],
  ["甲`乙", "甲`乙", "code", "``甲`乙``"],
  ["`甲乙丙`", "乙", "bold", "`甲`**`乙`**`丙`"],
])("in %j %j becomes %s", (before, at, mark, after) => {
  show(before);
  go(at, true);
  rich.editor.commands.toggleMark(mark);
  // Compares the whole list, so one command may tell only one text.
  expect(told).toEqual([after]);
});

test.each([
  "# 标题",
  "- 项",
  "1. 项",
  "**粗**",
  "<b>a</b>",
  "a_b_c *d* `e`",
  "[x](y)",
  "---",
  "| a |\n| - |",
  "    x",
  "&amp; \\*",
  "> 引",
])("what was meant as text is read as text again: %s", (text) => {
  show("前\n\n甲");
  go("甲");
  // The text stands once behind other words and once at the start of a line; after the split below
  // it also begins a paragraph. Many signs mean something only at a beginning.
  pasteText(rich.editor.view, `：${text}\n${text}`);
  rich.editor.commands.splitBlock();
  pasteText(rich.editor.view, text);
  const written = told.at(-1)!;
  const typed = rich.editor.getText();
  // The empty text clears the editor first. Otherwise the written one would match what is already
  // there and would not really be read.
  show("");
  show(written);
  expect(rich.editor.getText()).toBe(typed);
});

// In the first row the task parts the list in three. It gets a star because with a dash it would
// run together with its neighbours when read again.
test.each([
  ["- 甲\n- 乙\n- 丙", "乙", "[ ] ", "- 甲\n\n* [ ] 乙\n\n- 丙"],
  ["- 甲\n  - 乙", "乙", "[x] ", "- 甲\n  - [x] 乙"],
  ["甲", "甲", "- [ ] ", "- [ ] 甲"],
])("%j becomes a task where a box is typed in front of %s", (before, item, typed, after) => {
  show(before);
  go(item, true);
  // Turns the selection into a caret in front of the item, where the box is typed.
  rich.editor.commands.setTextSelection(rich.editor.state.selection.from);
  type(typed);
  vi.runAllTimers();
  expect(told.at(-1)).toBe(after);
  expect(rich.editor.state.selection.$from.parent.textContent).toBe(item);
});

// A marker typed into a new item of the same kind adds no list inside it. One of another kind
// does: 1. in a list of dashes gives "- 1. 乙".
test.each([
  ["- 甲", "- 乙", "- 甲\n- 乙"],
  ["1. 甲", "2. 乙", "1. 甲\n2. 乙"],
  ["- 甲", "1. 乙", "- 甲\n- 1. 乙"],
])("behind %j, a line that begins as %j is the next item of a list", (before, typed, after) => {
  show(before);
  go("甲");
  rich.editor.commands.splitListItem("listItem");
  type(typed);
  vi.runAllTimers();
  expect(told.at(-1)).toBe(after);
});

test.each(["标题用**思源宋体**，正文", "删~~掉~~它", "用`pnpm`装", "说**“好”**的人", " 用 `pnpm` 装 包"])(
  "%s is written as it was typed",
  (text) => {
    show("甲");
    go("甲");
    type(text);
    vi.runAllTimers();
    // One mark in the whole paragraph: the signs took effect as they were typed, and did so once.
    expect(rich.editor.$doc.node.firstChild!.children.flatMap((node) => node.marks)).toHaveLength(1);
    expect(told.at(-1)).toBe(`甲${text}`);
  },
);

test.each(["由$a^2$得", "由 $a^2$ 得 数", "$$x_{1} \\\\ y_{2}$$", "由$a\\_b*c*d$", "价 $5 和 $6"])(
  "the formulas in %s are written as they were typed",
  (text) => {
    show("甲");
    go("甲");
    type(text);
    // The same text is typed and then pasted, and both ways have to write it alike, without added
    // backslashes.
    pasteText(rich.editor.view, `；${text}`);
    vi.runAllTimers();
    expect(told.at(-1)).toBe(`甲${text}；${text}`);
    rich.drawFormulas();
    const drawn = rich.editor.$doc.node.firstChild!.children.filter(({ marks }) => marks.length > 0);
    // The row with prices has two dollars and no formula. The others have one that was typed and
    // one that was pasted.
    expect(drawn).toHaveLength(text.includes("5") ? 0 : 2);
  },
);

// The backslashes have to outlast edits nearby, or $ab$ would be read as a formula the next time.
test("dollars that mean themselves still do when something is written beside and between them", () => {
  show("甲 \\$a\\$ 乙");
  go("乙");
  type("丙");
  go("a");
  type("b");
  expect(told.at(-1)).toBe("甲 \\$ab\\$ 乙丙");
});

test("a formula that is a paragraph of its own is written as it was pasted or typed", () => {
  // Raw, so that the backslashes reach the editor as they stand here. Blank lines part paragraphs
  // when pasted, while the single line ends inside align become breaks within one.
  const text = String.raw`甲

$$S=\sum_{i=1}^{n} x_i$$

$$\begin{align} a &= b \\ c &= d \end{align}$$

\begin{align}
a &= b \\
c &= d
\end{align}

\[S=\sum_{i=1}^{n} x_i\]`;
  show("");
  pasteText(rich.editor.view, text);
  expect(told.at(-1)).toBe(text);
  rich.editor.commands.splitBlock();
  type("$$x_{1}+y_{2}$$");
  expect(told.at(-1)).toBe(`${text}\n\n$$x_{1}+y_{2}$$`);
});

test("bars in a cell stay in it", () => {
  show("| 甲 | 乙 |\n| - | - |\n| 丙 |  |");
  go("甲");
  pasteText(rich.editor.view, " a|b $|x|$");
  go("丙");
  rich.editor.commands.insertContent({ type: "text", text: "c|d", marks: [{ type: "code" }] });
  // A bar in plain text or in code gets a backslash, as it would otherwise end the cell. Those of
  // the formula stay as they were pasted.
  expect(told.at(-1)).toBe("| 甲 a\\|b $|x|$ | 乙 |\n| - | - |\n| 丙`c\\|d` |  |");
});

test("another text takes its place block by block, and the caret and what can be undone stay", () => {
  show("一\n\n二\n\n* 三\n");
  go("二");
  rich.editor.commands.insertContent("新");
  expect(told).toEqual(["一\n\n二新\n\n* 三\n"]);
  // The owner is slower than the keys.
  rich.editor.commands.insertContent("字");
  // The owner hands back the first text when the editor already holds the second. This late echo
  // must not take away the letter typed since.
  show(told[0]!);
  expect(rich.editor.getText()).toContain("二新字");

  // A change from outside: a paragraph above, an item below and another bullet. The paragraph with
  // the caret is the same in both texts and is kept.
  show("零\n\n一\n\n二新字\n\n- 三\n- 四\n");
  expect(rich.editor.state.selection.$head.parent.textContent).toBe("二新字");
  rich.editor.commands.insertContent("！");
  expect(told.at(-1)).toBe("零\n\n一\n\n二新字！\n\n- 三\n- 四\n");
  rich.editor.commands.undo();
  // The first undo takes the exclamation mark, the second both letters typed before. What came
  // from outside is not undone with them.
  rich.editor.commands.undo();
  expect(told.at(-1)).toBe("零\n\n一\n\n二\n\n- 三\n- 四\n");
});

test("the caret stays in its paragraph when something above it changes elsewhere", () => {
  show("* 一\n\n中\n\n尾\n");
  go("中");
  for (const place of [1, 2, 3]) {
    rich.editor.commands.insertContent("字");
    // Each round adds an item to the list right above the caret's paragraph, so the blocks before
    // it differ while its own text is the same.
    show(told.at(-1)!.replace("\n\n中", `\n* 别处${place}\n\n中`));
    expect(rich.editor.state.selection.$head.parent.textContent).toBe(`中${"字".repeat(place)}`);
  }
});

// Line ends are kept one by one: a text may mix them, and a lone carriage return counts as one
// too.
test.each([
  ["甲\r\n\r\n乙\r\n丙", "甲新\r\n\r\n乙\r\n丙"],
  ["甲\n\n乙\r\n丙\n\n丁\r\n", "甲新\n\n乙\r\n丙\n\n丁\r\n"],
  ["甲\r\r乙", "甲新\r\r乙"],
])("%j keeps its line ends", (before, after) => {
  show(before);
  go("甲");
  rich.editor.commands.insertContent("新");
  expect(told).toEqual([after]);
  // The owner's echo of the text just told must leave the history alone, or the undo below would
  // have nothing to take back.
  show(after);
  rich.editor.commands.undo();
  expect(told.at(-1)).toBe(before);
});

// Every ninth item is followed by code and a paragraph with [a], whose address stands at the very
// end. The text is thus many blocks long, and its early parts depend on its last line.
test("a long text comes in pieces, is never cut off, and lasts through a change in the middle", () => {
  const text =
    Array.from(
      { length: 2_000 },
      (_, place) => `* ${place}\n${place % 9 ? "" : "\n```\n\n# x\n```\n\n段 [a]\n\n"}`,
    ).join("") + "\n[a]: b";
  // Calls rich.show itself and runs no timers, so that the edit comes before the later pieces do.
  rich.show(text);
  go("3");
  rich.editor.commands.insertContent("x");
  // Just one letter more: what has not come in yet must still be part of what is told.
  expect(told.at(-1)).toHaveLength(text.length + 1);
  vi.runAllTimers();
  rich.editor.commands.undo();
  expect(told.at(-1)).toBe(text);
  // 1000 leaves 1 when divided by 9, so the new item falls between two others of one list.
  const other = text.replace("* 1000\n", "* 1000\n* 新\n");
  show(other);
  go("新");
  rich.editor.commands.insertContent("的");
  expect(told.at(-1)).toBe(other.replace("* 新", "* 新的"));
});

test("a line through words that end with a full-width sign leaves the next letter as it is", () => {
  show("原价100元，现价");
  go("原价100元，", true);
  rich.editor.commands.toggleMark("strike");
  // Closing tildes between a full-width comma and a letter would not be read as an end, so the
  // line is written as a tag.
  expect(told.at(-1)).toBe("<del>原价100元，</del>现价");
  show(told.at(-1)!);
  go("现价");
  rich.editor.commands.insertContent("80元");
  expect(told.at(-1)).toBe("<del>原价100元，</del>现价80元");
  go("原价100元", true);
  rich.editor.commands.toggleMark("strike");
  // Only the comma is still struck through. It must not be rescued by writing a neighbour as a
  // numbered character reference.
  expect(told.at(-1)).not.toContain("&#");
});

// The picture becomes a block of its own behind the block with the caret, and behind the whole
// list when that is an item. The caret moves on to the next paragraph, or to a new one where none
// follows.
test.each([
  ["甲\n\n乙", "甲", "甲\n\n![图](data:image/png;base64,YQ==)\n\n新乙"],
  ["- 甲\n- 乙", "甲", "- 甲\n- 乙\n\n![图](data:image/png;base64,YQ==)\n\n新"],
  ["", "", "![图](data:image/png;base64,YQ==)\n\n新"],
])("a picture in %j stands beside the text, and the next key behind it", async (before, at, after) => {
  // Reading the file is real work that is waited for. The helper show cannot be used from here on,
  // since it runs fake timers.
  vi.useRealTimers();
  rich.show(before);
  if (at) go(at);
  await insertFiles(rich.editor, [new File(["a"], "图.png", { type: "image/png" })]);
  rich.editor.commands.insertContent("新");
  expect(told.at(-1)).toBe(after);
});

test.each([
  ["甲[乙丙](docs/guide.md)", "乙", "docs/guide.md", "甲[乙丙](docs/guide.md)"],
  ["甲[乙丙](#安装)", "乙", "b.cn", "甲[乙丙](https://b.cn)"],
  ["甲[乙](a.md)", "乙", "https://b.cn", "甲[乙](a.md)https://b.cn"],
  ["甲[乙](a.md)", "甲", "b.cn", "甲[b.cn](https://b.cn)[乙](a.md)"],
])("in %j, behind %s, the address %s makes %j", (before, at, address, after) => {
  show(before);
  go(at);
  setLink(rich.editor, address);
  // Nothing is told when nothing changes, and then the text before counts.
  expect(told.at(-1) ?? before).toBe(after);
});

test("a table is copied with its rows", () => {
  show("| 甲 | 乙 |\n| - | - |\n| $a^2$ | 丁 |");
  const { view } = rich.editor;
  rich.editor.commands.selectAll();
  const { text } = view.serializeForClipboard(view.state.selection.content());
  expect(text).toBe("甲\t乙\n$a^2$\t丁");
  // The rows without the table around them, as a selection inside a table can yield, have to give
  // the same text.
  const rows = view.state.doc.firstChild!.slice(0);
  expect(view.serializeForClipboard(rows).text).toBe(text);
});
