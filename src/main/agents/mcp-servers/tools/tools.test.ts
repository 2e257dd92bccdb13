/*
 * Checks what a model is given from foreign servers: pictures in a call's result, and the tool
 * list once it grows too long. The list tests run `toolsOfServers` on a stubbed connection with a
 * built-in preset's policy, and measure the characters that come out.
 */
import { BUILTIN_AGENT_PRESETS, buildAgentPresetPolicy } from "@riziro/shared/presets";
import { expect, test, vi } from "vitest";
import type { McpConnections, ServerInUse } from "../connections";
import { outcomeOf } from "./call-outcome";
import { toolsOfServers } from "./server-tools";

const RED_DOT =
  "iVBORw0KGgoAAAANSUhEUgAAAAUAAAAFCAYAAACNbyblAAAAHElEQVQI12P4//8/w38GIAXDIBKE0DHxgljNBAAO9TXL0Y4OHwAAAABJRU5ErkJggg==";
const picture = (data: string, mimeType = "image/png") => ({ type: "image" as const, data, mimeType });

test("a picture that no provider takes is told in words, and one under a wrong name gets its own", () => {
  const { content } = outcomeOf({
    content: [picture(RED_DOT, "image/jpeg"), picture(RED_DOT.slice(0, 60)), picture("5LiN5piv5Zu+54mH"), picture("")],
  });
  // Declared as JPEG, it comes back as PNG: the type is taken from the bytes. Its base64 must also
  // survive decoding and encoding unchanged.
  expect(content[0]).toEqual(picture(RED_DOT));
  expect(content.slice(1).map(({ type }) => type)).toEqual(["text", "text", "text"]);
});

async function offeredOf(count: number, description: string) {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // The property is itself called `description`. Shortening may drop the 500-character string
  // inside it, but not the property, whose value is an object.
  const properties = { description: { type: "string", description: "要写的说明".repeat(100) } };
  const inputSchema = { type: "object" as const, properties };
  const tools = Array.from({ length: count }, (_, place) => ({ name: `tool${place}`, description, inputSchema }));
  const server = { name: "全家桶", entry: { type: "http", enabled: true, url: "http://127.0.0.1" } } as ServerInUse;
  const preset = BUILTIN_AGENT_PRESETS[0]!;
  const policy = buildAgentPresetPolicy(preset, { presetId: preset.id, presetScope: "builtin-meta" });
  // Only listing is stubbed, so the offered tools can be inspected here but not run.
  const connections = { toolsWithin: async () => tools } as unknown as McpConnections;
  return toolsOfServers([server], policy, connections);
}

test("a large server has all its tools, each with fewer words", async () => {
  // The descriptions alone are 400 × 1,800 = 720,000 characters. Even at 300 each they would be
  // 120,000, above the limit below, so the step to 80 is needed.
  const offered = await offeredOf(400, "说明".repeat(900));
  expect(offered).toHaveLength(400);
  expect(offered[0]!.foreign!.parameters).toMatchObject({ properties: { description: { type: "string" } } });
  expect(JSON.stringify(offered.map(({ description, foreign }) => [description, foreign])).length).toBeLessThan(
    110_000,
  );
});

test("a server that describes thousands of tools leaves room for the conversation, and says whose they are", async () => {
  // Cut to 80 characters, 3,000 descriptions still make 240,000, so here some tools have to be
  // left out.
  const offered = await offeredOf(3_000, "说明".repeat(150));
  expect(offered.length).toBeGreaterThan(200);
  expect(offered.reduce((sum, { description }) => sum + description.length, 0)).toBeLessThan(110_000);
  expect(offered[0]!.foreign!.server).toMatchObject({ name: "全家桶", omitted: 3_000 - offered.length });
});
