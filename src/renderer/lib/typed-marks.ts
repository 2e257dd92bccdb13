import { Extension, markInputRule } from "@tiptap/core";

/**
 * Signs turn into what they mean as soon as they are closed, also between Chinese letters, where no blank stands before
 * them. Only those that are written back as they were typed, and none behind a backtick that is still open.
 */
export const typedMarks = Extension.create({
  name: "typedMarks",
  addInputRules() {
    const { bold, strike, code } = this.editor.schema.marks;
    return [
      markInputRule({ type: bold!, find: /(?<![\w*])\*\*(?<!`.*)([^\s*](?:[^*\n]*[^\s*])?)\*\*$/ }),
      markInputRule({ type: strike!, find: /(?<![\w~])~~(?<!`.*)([^\s~](?:[^~\n]*[^\s~])?)~~$/ }),
      markInputRule({ type: code!, find: /(?<!`)`([^\s`](?:[^`\n]*[^\s`])?)`$/ }),
    ];
  },
});
