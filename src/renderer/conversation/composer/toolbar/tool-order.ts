import type { ComposerToolPreference } from "@riziro/shared/settings";
import type { ReactNode } from "react";

/** One control in the row below the text. */
export interface ComposerTool {
  /** The user's preferences know it by this name. */
  key: string;
  node: ReactNode;
  /** It cannot be hidden, and stays in the row however narrow that is. */
  isCore?: boolean;
}

/** The tools that the user wants to see, in their order. `tools` come in the default order. */
export function orderComposerTools(
  tools: readonly ComposerTool[],
  preferences: Readonly<Record<string, ComposerToolPreference | undefined>> | undefined,
): ComposerTool[] {
  return tools
    .map((tool, place) => {
      const { visible, order } = preferences?.[tool.key] ?? {};
      return { tool, isShown: tool.isCore || visible !== false, order: Number.isFinite(order) ? order! : place };
    })
    .filter(({ isShown }) => isShown)
    .sort((a, b) => a.order - b.order)
    .map(({ tool }) => tool);
}
