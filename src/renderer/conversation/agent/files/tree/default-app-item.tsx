import { ExternalLink } from "lucide-react";
import { useCallback } from "react";
import { desktopAPI } from "../../../../lib/desktop-api";
import { useHostData } from "../../../../lib/use-host-data";
import { MenuItem } from "../../../../ui/menu";
import { usePlaces } from "../session-places";
import { openFile } from "./file-actions";

/** Opens a file, and names the application once the system has told it. The host asks the system once for each type. */
export function DefaultAppMenuItem({ path }: { path: string }) {
  const { access } = usePlaces();
  const load = useCallback(() => desktopAPI.getDefaultAppForFile(path, access), [path, access]);
  const application = useHostData("默认应用", load).value;
  return (
    <MenuItem
      icon={application?.iconDataUrl ? <img alt="" src={application.iconDataUrl} /> : <ExternalLink />}
      onSelect={() => openFile(path, access)}
    >
      {application ? `用 ${application.name} 打开` : "打开文件"}
    </MenuItem>
  );
}
