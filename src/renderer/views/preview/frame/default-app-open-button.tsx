import type { FileAccess } from "@riziro/shared/messages";
import { ExternalLink } from "lucide-react";
import { useCallback } from "react";
import { openOutside } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { Tooltip } from "../../../ui/tooltip";

interface DefaultAppOpenButtonProps {
  filePath: string;
  /** Must stay the same object. */
  access: FileAccess;
  variant?: "labeled" | "icon";
}

/** Opens the file outside. There is no such button where the system knows no application for it. */
export function DefaultAppOpenButton({ filePath, access, variant = "labeled" }: DefaultAppOpenButtonProps) {
  const load = useCallback(() => desktopAPI.getDefaultAppForFile(filePath, access), [filePath, access]);
  const { value: application, isLoading } = useHostData("默认应用", load);
  // The button's place is kept, or what stands beside it would slip away from under the pointer.
  if (!application) return isLoading && variant === "icon" ? <span className="size-6 shrink-0" /> : null;

  const { name, iconDataUrl } = application;
  const icon = iconDataUrl ? <img alt="" src={iconDataUrl} /> : <ExternalLink />;
  const open = () => void openOutside(filePath, access);
  if (variant === "icon") {
    return (
      <IconButton size="small" label={`用 ${name} 打开`} tooltip={`用 ${name} 打开编辑`} icon={icon} onClick={open} />
    );
  }
  return (
    <Tooltip text={`用 ${name} 打开编辑`}>
      <span className="flex max-w-48">
        <Button size="small" aria-label={`用 ${name} 打开`} icon={icon} onClick={open}>
          {name}
        </Button>
      </span>
    </Tooltip>
  );
}
