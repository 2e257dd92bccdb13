import type { ModelToolDefinition } from "@riziro/model-client";
import type { ChatToolMeta } from "@riziro/shared/messages";
import { recommendationDefinition, recommendationMeta } from "./agent-recommendation";
import { pictureDefinition, pictureMeta } from "./generate-image";
import { webSearchDefinition, webSearchMeta } from "./web-search";

/** What people see of each tool, and what models do. */
export const builtInTools: ReadonlyMap<ChatToolMeta, ModelToolDefinition> = new Map([
  [webSearchMeta, webSearchDefinition],
  [recommendationMeta, recommendationDefinition],
  [pictureMeta, pictureDefinition],
]);
