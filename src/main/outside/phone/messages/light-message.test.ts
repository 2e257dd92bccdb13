import type { SDKMessage } from "@riziro/shared/agent-messages";
import { expect, test } from "vitest";
import { lightMessage } from "./light-message";

const picture = { localPath: " /s/a.png ", filename: "a.png", mediaType: "image/png" };
const image = { path: "/s/a.png", filename: "a.png", mediaType: "image/png" };

test.each<{ what: string; sent: SDKMessage; light: object }>([
  {
    what: "a reply keeps its words, and of each call only the file",
    sent: {
      type: "assistant",
      uuid: "1",
      _partial: true,
      _errorDetails: ["x"],
      message: {
        model: "m",
        content: [
          { type: "tool_use", id: "c", name: "Write", input: { path: "/a", content: "long" } },
          { type: "thinking", thinking: "想", signature: "s" },
          { type: "text", text: "好" },
          { type: "thinking", thinking: "过" },
          { type: "image", source: "data" },
          { type: "tool_use", id: "d", name: "Bash", input: { command: "ls" } },
        ],
        usage: { input_tokens: 1, other: 2 } as object,
      },
    },
    light: {
      type: "assistant",
      uuid: "1",
      _partial: true,
      message: {
        role: "assistant",
        model: "m",
        content: [
          { type: "thinking", thinking: "想过", isPartial: true },
          { type: "text", text: "好" },
          { type: "tool_use", id: "c", name: "Write", input: { file_path: "/a" } },
          { type: "tool_use", id: "d", name: "Bash", input: {} },
        ],
        usage: { input_tokens: 1 },
      },
    },
  },
  {
    what: "a result keeps where its pictures lie",
    sent: {
      type: "user",
      message: { content: [{ type: "tool_result", tool_use_id: "c", content: "long", is_error: true }] },
      tool_use_result: { image: picture, output: { details: { imageAttachments: [picture, { localPath: "" }] } } },
    },
    light: {
      type: "user",
      message: { content: [{ type: "tool_result", tool_use_id: "c", is_error: true, images: [image] }] },
    },
  },
  {
    what: "the end of a run keeps what it has cost",
    sent: {
      type: "result",
      subtype: "success",
      total_cost_usd: 1,
      usage: { output_tokens: 2 },
      modelUsage: { a: { contextWindow: 3 }, b: {} },
      errors: [],
    },
    light: {
      type: "result",
      subtype: "success",
      total_cost_usd: 1,
      usage: { output_tokens: 2 },
      modelUsage: { a: { contextWindow: 3 } },
    },
  },
  {
    what: "what set a run off is told in words",
    sent: { type: "system", subtype: "task_trigger", message: "来自自动任务", model: "m" },
    light: { type: "system", subtype: "task_trigger", message: "来自自动任务" },
  },
])("$what", ({ sent, light }) => expect(lightMessage(sent)).toEqual(light));
