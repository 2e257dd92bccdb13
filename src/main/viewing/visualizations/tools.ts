/*
 * Offers an agent two tools, one that publishes a visualization in the session and one that reads
 * a saved one back. The zod schemas bound the arguments, and the store then does its own checks
 * and the saving. Publishing asks for permission first, hands the same check to the store so that
 * it can ask again, and reports the record through `changed` once it is saved. The tools keep no
 * state of their own; all of it is in the store that is passed in.
 */
import { defineAgentTool, jsonOutcome, type AgentTool } from "@riziro/agent-core/contract";
import type { VisualizationRecord } from "@riziro/shared/messages";
import * as z from "zod";
import type { VisualizationStore } from "./store";
import { INSPECT_VISUALIZATION_DESCRIPTION, PRESENT_VISUALIZATION_DESCRIPTION } from "./tool-descriptions";

const server = "visualization";
const text = z.string().optional();

/**
 * Unknown keys are refused here, so options of a chart library cannot slip in. What a single type
 * needs, such as `nameKey` for a pie, is optional in this schema, which does not tell the types
 * apart.
 */
const chart = z.strictObject({
  chartType: z.enum(["bar", "line", "pie", "scatter"]),
  xKey: text.describe("Bar, line, scatter: the field of `data` along the x axis."),
  xAxisLabel: text,
  nameKey: text.describe("Pie: the field that names the pieces."),
  valueKey: text.describe("Pie: the field with their sizes."),
  layout: z.enum(["horizontal", "vertical"]).optional(),
  series: z
    .array(
      z.strictObject({
        dataKey: z.string().describe("The field of `data` that it draws."),
        label: text,
        valuePrefix: text,
        valueSuffix: text,
      }),
    )
    .min(1)
    .max(8),
  data: z
    .array(z.record(z.string(), z.union([z.string(), z.number()])))
    .min(1)
    .max(200),
});

const input = z.object({
  filePath: z.string().min(1).max(4096).optional().describe("The HTML file that you wrote."),
  format: z.enum(["html", "fragment"]).optional(),
  chart: chart.optional(),
  title: z.string().min(1).max(120),
  summary: z.string().min(1).max(2000),
  kind: z.enum(["structure", "comparison", "data", "explanation"]).optional(),
  objects: z
    .array(
      z.object({
        id: z.string().min(1).max(120),
        label: z.string().min(1).max(200),
        text: z.string().max(2000).optional(),
      }),
    )
    .max(200)
    .optional(),
  visualizationId: text,
  baseRevision: text,
  sourceMessageId: z.string().max(200).optional(),
  sourceText: z.string().max(10_000).optional(),
});

/**
 * What the tools need from their surroundings. `changed` is called only after a save that
 * succeeded, with the record that the store returned.
 */
interface VisualizationToolPorts {
  store: VisualizationStore;
  readPage(path: string): Promise<string>;
  /** Throws when the turn may not publish, or no longer. */
  assertCanPresent(): void;
  changed(record: VisualizationRecord): void;
}

export function createVisualizationTools({ store, readPage, ...ports }: VisualizationToolPorts): AgentTool[] {
  return [
    defineAgentTool({
      server,
      name: "present_visualization",
      knownAs: "present_visualization",
      // The tool shows the person what it has read, and refuses by itself what plan mode forbids.
      effect: { reads: "filePath" },
      description: PRESENT_VISUALIZATION_DESCRIPTION,
      input,
      async run(args, { toolUseId: toolCallId, signal }) {
        // One function for both reasons to stop, the aborted call and the lost permission. It is
        // passed on to the store, since either can arise while the page is being read.
        const check = () => {
          signal.throwIfAborted();
          ports.assertCanPresent();
        };
        check();
        // A page without a format counts as a fragment for this tool. For a chart nothing is
        // filled in, because the store refuses a chart that comes with a format.
        const format = args.chart ? args.format : (args.format ?? "fragment");
        const record = await store.save({ ...args, format }, { toolCallId, readPage, check });
        ports.changed(record);
        const message = "可视化已保存，会直接显示在当前会话。不要输出内部协议标记。";
        return jsonOutcome({ visualization: record, message });
      },
    }),
    defineAgentTool({
      server,
      name: "inspect_visualization",
      knownAs: "inspect_visualization",
      effect: "reads",
      description: INSPECT_VISUALIZATION_DESCRIPTION,
      // Without a `revision` the store reads the current one.
      input: () => z.object({ visualizationId: z.string().min(1).max(200), revision: z.string().max(200).optional() }),
      async run({ visualizationId, revision }) {
        const { record, html } = await store.read(visualizationId, revision);
        return jsonOutcome({ record, html, objects: record.objects });
      },
    }),
  ];
}
