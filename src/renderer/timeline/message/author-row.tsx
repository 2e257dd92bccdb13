import { useAtomValue } from "jotai";
import { memo } from "react";
import { knownModelsAtom } from "../../state/channels/channel-list";
import { ProviderLogo } from "../../state/channels/provider-logo";
import { formatMessageTime } from "./message-time";

/** Who has replied, and when. */
export const MessageAuthorRow = memo(function MessageAuthorRow({ model, time }: { model?: string; time?: number }) {
  const known = useAtomValue(knownModelsAtom).get(model ?? "");
  return (
    <header className="mb-2.5 flex items-center gap-2.5">
      <ProviderLogo provider={known?.provider ?? ""} isLarge />
      <div className="flex min-w-0 flex-col">
        <span className="message-header-model truncate text-control font-medium">{known?.name || model || "助手"}</span>
        <time className="message-time -mt-0.5 text-caption text-muted-foreground tabular-nums">
          {time !== undefined && formatMessageTime(time)}
        </time>
      </div>
    </header>
  );
});
