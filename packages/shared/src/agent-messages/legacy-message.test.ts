/*
 * Checks how older log lines are recognised and what each role turns into. Each row of the table
 * gives only what is special to a role; the text and the time are filled in when the test runs.
 */
import { expect, test } from "vitest";
import { isLegacyMessage, upgradeLegacyMessage, type LegacyMessage } from "./legacy-message";

const common = { parent_tool_use_id: null, _legacy: true, _createdAt: 7 };
const content = [{ type: "text", text: "文本" }];

test.each<[LegacyMessage, object]>([
  [{ role: "user" }, { type: "user", message: { content }, ...common }],
  [
    { role: "assistant", model: "glm-5" },
    { type: "assistant", message: { content, model: "glm-5" }, ...common },
  ],
  [
    { role: "status", errorCode: "quota", errorTitle: "额度不足", errorDetails: ["a"], errorCanRetry: false },
    {
      type: "assistant",
      message: { content },
      error: { message: "文本", errorType: "quota" },
      _errorCode: "quota",
      _errorTitle: "额度不足",
      _errorDetails: ["a"],
      _errorCanRetry: false,
      ...common,
    },
  ],
  [{ role: "tool" }, { type: "system", subtype: "init", _legacy: true, _createdAt: 7 }],
])("an older line of %o", (legacy, message) => {
  // `toEqual` passes over fields that are undefined, so the status row need not mention the
  // actions it lacks.
  expect(upgradeLegacyMessage({ content: "文本", createdAt: 7, ...legacy })).toEqual(message);
});

test("today's messages are no older lines", () => {
  // In turn: a role alone, a role beside a type, a role that is no text, and null.
  expect([{ role: "user" }, { role: "user", type: "user" }, { role: 1 }, null].map(isLegacyMessage)).toEqual([
    true,
    false,
    false,
    false,
  ]);
});
