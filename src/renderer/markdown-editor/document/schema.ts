import { Extension, Mark, mergeAttributes, Node } from "@tiptap/core";
import { CodeBlock } from "@tiptap/extension-code-block";
import { ListItem, TaskItem, TaskList } from "@tiptap/extension-list";
import { Table, TableCell, TableHeader, TableRow } from "@tiptap/extension-table";
import StarterKit from "@tiptap/starter-kit";
import { addressIn } from "../../lib/link-address";
import { TABLE_LINES } from "../../timeline/copying/formatted-copy";

/** Whether a link may lead there. */
export const isLinkAddress = (address: string) => /^(?:https?|mailto|file|riziro-file):/.test(address);

/** What is no formatting of ours stays in the text as it is written: HTML, formulas, notes, pictures within a line. */
export type VerbatimKind = "html" | "formula" | "note" | "picture" | "definition" | "properties";

const Verbatim = Mark.create({
  name: "verbatim",
  inclusive: false,
  addAttributes: () => ({ kind: { default: "html" satisfies VerbatimKind } }),
  parseHTML: () => [{ tag: "code[data-verbatim]", getAttrs: (element) => ({ kind: element.dataset.verbatim }) }],
  renderHTML: ({ mark }) => ["code", { "data-verbatim": mark.attrs.kind as string }, 0],
});

const VerbatimBlock = Node.create({
  name: "verbatimBlock",
  group: "block",
  content: "text*",
  marks: "",
  code: true,
  defining: true,
  addAttributes: () => ({ kind: { default: "html" satisfies VerbatimKind } }),
  parseHTML: () => [
    {
      tag: "pre[data-verbatim]",
      preserveWhitespace: "full",
      priority: 60,
      getAttrs: (element) => ({ kind: element.dataset.verbatim }),
    },
  ],
  renderHTML: ({ node }) => ["pre", { "data-verbatim": node.attrs.kind as string }, 0],
});

/** Its language is all that stands behind the fence; the first word names the grammar. */
const Code = CodeBlock.extend({
  // Before a list makes an item of the next line.
  priority: 200,
  addKeyboardShortcuts() {
    const keys = this.parent!();
    return {
      ...keys,
      Enter: (pressed) => keys.Enter!(pressed) || pressed.editor.commands.newlineInCode(),
      "Shift-Enter": ({ editor }) => editor.commands.newlineInCode(),
    };
  },
  // What is pasted stays text.
  addProseMirrorPlugins: () => [],
});

const texts = (...names: string[]) => Object.fromEntries(names.map((name) => [name, { default: "" }]));

const Picture = Node.create({
  name: "markdownImage",
  group: "block",
  atom: true,
  draggable: true,
  addAttributes: () => texts("src", "alt", "title"),
  parseHTML: () => [{ tag: "img[src]" }],
  renderHTML: ({ HTMLAttributes }) => ["img", HTMLAttributes],
});

const Video = Node.create({
  name: "markdownVideo",
  group: "block",
  atom: true,
  draggable: true,
  addAttributes: () => texts("src", "poster", "title"),
  parseHTML: () => [
    {
      tag: 'video[src], video[data-type="markdown-video"], video:has(source[src])',
      getAttrs: (video) => ({
        src: video.getAttribute("src") ?? video.querySelector("source")?.getAttribute("src") ?? "",
        poster: video.getAttribute("poster") ?? "",
        title: video.getAttribute("title") ?? video.getAttribute("alt") ?? "",
      }),
    },
  ],
  renderHTML: ({ HTMLAttributes }) => ["video", mergeAttributes({ controls: "true" }, HTMLAttributes)],
});

/** What the reader does not see, and the file keeps. */
const writingHabits = Extension.create({
  name: "writingHabits",
  addGlobalAttributes: () => [
    /** A line may end with blanks, a backslash or `<br>`. */
    { types: ["hardBreak"], attributes: { written: { default: "\n", rendered: false } } },
    /** The brackets that name the address of a link, when that stands elsewhere in the text. */
    { types: ["link"], attributes: { reference: { default: null, rendered: false } } },
    /** An address in the text leads where it says, also when someone changes it. */
    {
      types: ["link"],
      attributes: {
        isBare: {
          default: true,
          rendered: false,
          parseHTML: (link) => addressIn(link.textContent) === link.getAttribute("href"),
        },
      },
    },
  ],
});

/** The documents that the editor can hold. Every Markdown text is one of them. */
export const documentExtensions = [
  StarterKit.extend({
    addExtensions() {
      return this.parent!().map((each) => {
        // Code may be the words of a link, and bold.
        if (each.name === "code") return (each as Mark).extend({ excludes: "code verbatim" });
        // Who writes on behind a link no longer means it.
        return each.name === "link" ? (each as Mark).extend({ inclusive: false }) : each;
      });
    },
  }).configure({
    codeBlock: false,
    listItem: false,
    dropcursor: { color: "currentColor" },
    // Enter leads out of a heading, and a line that waits below would stay behind the text.
    trailingNode: { notAfter: ["heading"] },
    link: {
      openOnClick: false,
      linkOnPaste: false,
      shouldAutoLink: isLinkAddress,
      isAllowedUri: (address) => isLinkAddress(address) || !/^[\w+.-]*:/.test(address),
      HTMLAttributes: { target: null, rel: null },
    },
  }),
  writingHabits,
  ListItem.extend({
    content: "block+",
    // Where it does not go on from the item before: "3.", "7.", "12."
    addAttributes: () => ({
      value: {
        default: null,
        keepOnSplit: false,
        parseHTML: (item) => (item.parentElement?.tagName === "OL" && (item as HTMLLIElement).value) || null,
      },
    }),
  }),
  TaskList,
  // Behind a box stands what would be a paragraph without it.
  TaskItem.extend({ content: "(paragraph | markdownImage | markdownVideo | verbatimBlock) block*" }).configure({
    nested: true,
    a11y: { checkboxLabel: ({ textContent }) => textContent || "待办" },
  }),
  Table.configure({ HTMLAttributes: TABLE_LINES }),
  TableRow,
  TableCell.extend({ content: "paragraph+" }),
  TableHeader.extend({ content: "paragraph+" }),
  Code,
  Picture,
  Video,
  Verbatim,
  VerbatimBlock,
];
