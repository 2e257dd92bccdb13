/** For a session that works on a presentation: a plan for what each slide shows, and a check of the file against it. */
import { defineAgentTool, jsonOutcome, type AgentTool } from "@riziro/agent-core/contract";
import type { DocumentReader } from "@riziro/documents";
import { writtenPath } from "@riziro/storage/files";
import { buildDeckVisualPlan } from "@riziro/shared/decks";
import * as z from "zod";
import type { ToolServerTurn } from ".";

const server = "ppt-delivery";
/**
 * Counts from 1, so a slide 0 is refused in the input of either tool.
 */
const slideNumber = z.int().min(1);

/**
 * The plan as the audit takes it back. Here each slide must have its number, while
 * `plan_ppt_visuals` also accepts slides without one.
 */
const visualPlan = z.object({
  deckIntent: z.string(),
  slides: z.array(
    z.object({
      slideNumber,
      slidePurpose: z.string(),
      heroVisual: z.enum(["real_image", "chart", "diagram", "data_typography"]),
      materialQuery: z.string().optional(),
      fallbackReason: z.string().optional(),
    }),
  ),
});

/**
 * Only the audit needs `documents` and `cwd`; planning works on its input alone.
 */
export function createPptTools(documents: Pick<DocumentReader, "auditPptxFile">, { cwd }: ToolServerTurn): AgentTool[] {
  return [
    defineAgentTool({
      server,
      name: "plan_ppt_visuals",
      knownAs: "plan_ppt_visuals",
      effect: "reads",
      description: "在生成多页 PPT 前创建逐页视觉计划。每页必须指定真实图片、图表、图解或数据大字之一。",
      input: () =>
        z.object({
          deckIntent: z.string().min(1).max(300),
          slides: z
            .array(
              z.object({
                slideNumber: slideNumber.optional(),
                title: z.string().min(1).max(200),
                purpose: z.string().max(300).optional(),
              }),
            )
            .min(1),
        }),
      // Opens no file: the plan comes from the intent and the slide list, so it can be made before
      // a presentation exists.
      run: async ({ deckIntent, slides }) => jsonOutcome(buildDeckVisualPlan(deckIntent, slides)),
    }),
    defineAgentTool({
      server,
      name: "audit_ppt_delivery",
      knownAs: "audit_ppt_delivery",
      effect: { reads: "filePath" },
      description:
        "PPT 生成后必须调用。审计 PPTX 中逐页图片、图表、形状与文本；若视觉计划要求的主视觉未落地或整套无图片无图表，将返回 needsRevision=true，必须修订后再交付。",
      // The plan is optional, so a file can also be audited when no plan was made for it.
      input: () => z.object({ filePath: z.string().min(1), visualPlan: visualPlan.optional() }),
      // The path goes through `writtenPath` with the turn's `cwd` first, so the reader gets its
      // result and not the agent's own spelling.
      run: async (input) =>
        jsonOutcome(await documents.auditPptxFile(writtenPath(cwd, input.filePath), input.visualPlan)),
    }),
  ];
}
