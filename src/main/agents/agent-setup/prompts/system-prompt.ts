/*
 * Joins the sections built from one PromptContext into the prompts that a runtime is given. A
 * plain string is standing text; a Guidance object belongs to optional tools and says whether the
 * current message calls for it. One ordered list holds both kinds and is then either joined whole
 * into a system prompt or split into a system prompt and a task prompt.
 */
import type { AgentPrompts } from "@riziro/agent-core/contract";
import { paragraphs } from "@riziro/agent-core/markup";
import { AGENT_RUNTIMES } from "@riziro/shared/sessions";
import { toolNamed, type PromptContext } from "./prompt-context";
import {
  browserGuidance,
  delegationGuidance,
  fileMemoryGuidance,
  localImageGuidance,
  previewGuidance,
  presetGuidance,
  schedulingGuidance,
  teamMemoryGuidance,
  type Guidance,
} from "./sections/features";
import { buildSteerSections, buildUncertaintySection, IDENTITY_SECTION } from "./sections/identity";
import { buildAttachedDirectoriesBlock, buildAttachedFilesBlock, buildPlatformSection } from "./sections/platform";
import { buildToolSection, buildWebSearchSection, CAPABILITY_LIST } from "./sections/tools";
import {
  buildGlobalMemorySection,
  buildKnowledgeSection,
  buildPlanModeSection,
  buildWorkspaceSection,
} from "./sections/workspace";

/** Every runtime gets this text in the place of their own, so that an agent behaves alike on each. */
export function assembleAgentSystemPrompt(context: PromptContext): AgentPrompts & { systemPrompt: string } {
  // The order here is the order of the text. CAPABILITY_LIST must stay directly before the
  // scheduling and image guidance, which carry on its numbering.
  const pieces: (string | Guidance)[] = [
    IDENTITY_SECTION,
    buildSteerSections(context),
    buildToolSection(context),
    delegationGuidance(context),
    context.guidance.tools?.((name) => toolNamed(context, name) !== undefined) ?? "",
    fileMemoryGuidance(context),
    teamMemoryGuidance(context),
    buildUncertaintySection(context),
    CAPABILITY_LIST,
    schedulingGuidance(context),
    localImageGuidance(context),
    previewGuidance(context),
    buildWebSearchSection(context),
    browserGuidance(context),
    presetGuidance(context),
    buildPlatformSection(context),
    buildWorkspaceSection(context),
    buildKnowledgeSection(context),
    buildGlobalMemorySection(context),
    buildPlanModeSection(context),
    context.skillCatalog,
    buildAttachedDirectoriesBlock(context),
    buildAttachedFilesBlock(context),
    context.projectInstructions,
    ...(context.policy.preset.promptSections ?? []),
  ];
  // Without a task prompt the flag is ignored, and all guidance goes into the system prompt.
  if (!AGENT_RUNTIMES[context.runtime].takesTaskPrompt) {
    return { systemPrompt: paragraphs(...pieces.map((piece) => (typeof piece === "string" ? piece : piece.text))) };
  }
  // Guidance that is not called for ends up in neither text.
  return {
    systemPrompt: paragraphs(...pieces.filter((piece) => typeof piece === "string")),
    taskPrompt: paragraphs(...pieces.map((piece) => typeof piece !== "string" && piece.isCalledFor && piece.text)),
  };
}
