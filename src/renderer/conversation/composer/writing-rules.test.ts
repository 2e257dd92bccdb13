/*
 * Checks what Enter means for each held key and text before the caret, under both settings of the
 * sending key.
 */
import { expect, test } from "vitest";
import { meaningOfEnter } from "./writing-rules";

const enter = { key: "Enter", keyCode: 13, isComposing: false, shiftKey: false, ctrlKey: false, metaKey: false };

// The last two columns are the meanings with `sendWithCmdEnter` off, then on. Backticks closed on
// their own line open no fence, so the last row sends.
test.each([
  [{}, "", "send", "paragraph"],
  [{ shiftKey: true }, "", "line", "line"],
  [{ ctrlKey: true }, "", "paragraph", "send"],
  [{ metaKey: true }, "", "paragraph", "send"],
  [{}, "看：\n```py\nx = 1", "line", "line"],
  [{}, "```py\nx = 1\n```", "send", "paragraph"],
  [{}, "```x``` 是什么", "send", "paragraph"],
])("Enter with %j after %j", (held, before, ...meanings) => {
  expect([false, true].map((withCmd) => meaningOfEnter({ ...enter, ...held }, withCmd, before))).toEqual(meanings);
});
