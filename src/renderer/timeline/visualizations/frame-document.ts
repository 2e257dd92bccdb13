/*
 * Builds the HTML of a visualization's frame as one string. The helper functions are written into
 * it as source text, because the frame shares no modules with the window.
 */
import { textOf } from "@riziro/shared";
import type { VisualizationContent } from "@riziro/shared/messages";
import {
  FRAME_RULES,
  jsonInScript,
  LAYOUT_RULES,
  PAGE_POLICY,
  renderVisualizationFormulas,
} from "@riziro/shared/visualization-pages";
import { giveFrameAbilities } from "./frame-abilities";
import { runFrameBridge } from "./frame-bridge";
import type { VisualizationFrameIdentity } from "./frame-messages";
import type { PageLook } from "./page-look";
import { validateVisualizationState } from "./view-state";

/** The document of a visualization's frame: what the agent has written, with its way to speak with us in front. */
export function buildVisualizationDocument(
  { record, html }: VisualizationContent,
  identity: VisualizationFrameIdentity,
  look: PageLook,
): string {
  if ((record.schemaVersion as number) !== 1) throw new Error("Unsupported visualization schema");
  if (html.trim() === "") throw new Error("Visualization HTML is invalid");
  // In the order of `runFrameBridge`'s parameters: identity, first look, validator.
  const given = [jsonInScript(identity), jsonInScript(look), textOf(validateVisualizationState)];
  // The order matters. The policy governs what follows it, the script has to run before the page's
  // own code, and the layout rules come last so that they win over page styles of equal weight.
  return [
    '<!doctype html><html><head><meta charset="UTF-8">',
    `<meta http-equiv="Content-Security-Policy" content="${PAGE_POLICY}">`,
    `<script>${textOf(giveFrameAbilities)}();${textOf(runFrameBridge)}(${given.join(", ")})</script></head><body>`,
    renderVisualizationFormulas(html),
    `<style id="riziro-inline-layout">${LAYOUT_RULES}${FRAME_RULES}</style></body></html>`,
  ].join("");
}
