import type { UnreadablePlugin } from "@riziro/shared/messages";
import { Trash2 } from "lucide-react";
import { useState } from "react";
import { Badge } from "../../ui/badge";
import { IconButton } from "../../ui/icon-button";
import { ConfirmedRemoval, useIsChanging } from "./plugin-change";

/** It can be replaced by a version that works, or removed. */
export function UnreadablePluginCard({ id, reason }: UnreadablePlugin) {
  const isChanging = useIsChanging();
  const [isAsked, setIsAsked] = useState(false);
  return (
    <article aria-label={id} className="flex flex-col gap-2.5 px-4 py-3">
      <header className="flex items-center gap-2">
        <h4 className="one-line min-w-0 text-control font-medium">{id}</h4>
        <Badge tone="warning">不能使用</Badge>
        <span className="flex-1" />
        <IconButton label={`卸载 ${id}`} icon={<Trash2 />} isBusy={isChanging} onClick={() => setIsAsked(true)} />
      </header>
      <p className="text-caption wrap-anywhere text-muted-foreground">
        {reason}。安装它的新版本后，凭据和数据都还在；授权可能要重新确认。
      </p>
      <ConfirmedRemoval id={id} name={id} isOpen={isAsked} onClose={() => setIsAsked(false)} />
    </article>
  );
}
