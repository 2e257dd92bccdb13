/*
 * Defines the two setups an editor can be mounted with, each a list of extensions and the input
 * rules allowed to run. The extensions decide the schema, so they also settle what the Markdown
 * readers and the key handling can work with. Both setups share the paragraph attribute
 * `continues`, which therefore exists with and without formatting.
 */
import { Extension, type EditorOptions } from "@tiptap/core";
import { TableKit } from "@tiptap/extension-table";
import StarterKit from "@tiptap/starter-kit";
import { typedMarkdown } from "../../../lib/typed-markdown";

type Setup = Pick<EditorOptions, "extensions" | "enableInputRules">;

/** Marks a paragraph that is only the next line of the one before it. */
const continuedParagraphs = Extension.create({
  name: "continuedParagraphs",
  // Splitting a continued paragraph gives the new one the default false, since `keepOnSplit` is
  // off. In HTML the bare presence of the attribute counts, so its value stays empty.
  addGlobalAttributes: () => [
    {
      types: ["paragraph"],
      attributes: {
        continues: {
          default: false,
          keepOnSplit: false,
          parseHTML: (element) => element.hasAttribute("data-continues"),
          renderHTML: ({ continues }) => (continues ? { "data-continues": "" } : null),
        },
      },
    },
  ],
});

export const richText: Setup = {
  extensions: [
    StarterKit.configure({
      dropcursor: { color: "currentColor" },
      link: {
        openOnClick: false,
        autolink: false,
        linkOnPaste: false,
        // The pattern is anchored at the start, so `javascript:alert(1)` and relative addresses
        // get no link mark and their words stay as plain text.
        isAllowedUri: (address) => /^(https?|mailto):/i.test(address),
      },
      trailingNode: { notAfter: ["heading", "bulletList", "orderedList", "blockquote"] },
    }),
    TableKit,
    typedMarkdown,
    continuedParagraphs,
  ],
  enableInputRules: ["typedMarkdown", "bulletList", "orderedList", "codeBlock", "blockquote", "heading"],
};

/**
 * With `codeBlock`, `bold` and `strike` off, the schema lacks these types, and the key handling
 * has to check for them before use.
 */
export const plainText: Setup = {
  extensions: [
    StarterKit.configure({
      dropcursor: { color: "currentColor" },
      blockquote: false,
      bold: false,
      bulletList: false,
      code: false,
      codeBlock: false,
      heading: false,
      horizontalRule: false,
      italic: false,
      link: false,
      listItem: false,
      listKeymap: false,
      orderedList: false,
      strike: false,
      underline: false,
    }),
    continuedParagraphs,
  ],
  enableInputRules: false,
};
