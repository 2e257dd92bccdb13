/*
 * Renders an unanswered question into a detached element and checks that its options stay visible,
 * both after an error result and when no result came.
 */
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { ToolRow } from "./tool-row";

test.each([
  ["a stop", { isDone: true, isError: true, result: "Operation aborted" }],
  ["a power cut", { isDone: false, isError: false }],
])("a question that %s has ended keeps its choices in sight", (id, end) => {
  // React warns about act unless this global is true.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const questions = [{ question: "用哪种名称？", options: [{ label: "全称", description: "与营业执照一致" }] }];
  const call = { id, toolName: "AskUserQuestion", input: { questions }, ...end };
  const place = document.createElement("div");
  act(() => createRoot(place).render(<ToolRow id={id} call={call} isLive={false} />));
  expect(place.textContent).toMatch(/未回答.*全称.*与营业执照一致/);
});
