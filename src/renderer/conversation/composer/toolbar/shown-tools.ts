import type { ReactNode } from "react";
import { useAppSetting } from "../../../state/settings/app-settings";
import { orderComposerTools, type ComposerKind } from "../../../state/settings/composer-tools";

/** One control in the row below the text. */
export interface ComposerTool {
  key: string;
  node: ReactNode;
  staysInRow?: boolean;
}

/** The controls that the user wants to see, in their order. One that has nothing to show is left out. */
export function useShownTools(kind: ComposerKind, nodes: Readonly<Record<string, ReactNode>>): ComposerTool[] {
  return orderComposerTools(kind, useAppSetting("composerToolbarPreferences")).flatMap(
    ({ key, isVisible, staysInRow = false }) =>
      isVisible && nodes[key] ? [{ key, node: nodes[key], staysInRow }] : [],
  );
}
