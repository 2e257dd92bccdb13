/*
 * Shows the tools a chat can use, and refreshes their list when the tab mounts. While a Core owns
 * them, the view for that Core takes the place of the three cards.
 */
import { useAtomValue, useStore } from "jotai";
import { useEffect } from "react";
import { refreshChatTools } from "../../state/chat-tools";
import { coreTargetStateAtom } from "../../state";
import { isOwnedByCore } from "../../state/core-target/core-rules";
import { CoreChatTools } from "./core-chat-tools";
import { CustomToolsSection } from "./custom-tools-section";
import { ImageGenerationCard } from "./image-generation-card";
import { WebSearchSettingsCard } from "./web-search-card";

export function ToolsTab() {
  const store = useStore();
  useEffect(() => refreshChatTools(store), [store]);
  const core = useAtomValue(coreTargetStateAtom);
  // The key joins target and generation, so a change of either remounts the view and drops
  // whatever it held for the one before.
  if (isOwnedByCore(core)) return <CoreChatTools key={`${core.currentId} ${core.generation}`} />;
  return (
    <div className="flex flex-col gap-6">
      <WebSearchSettingsCard />
      <ImageGenerationCard />
      <CustomToolsSection />
    </div>
  );
}
