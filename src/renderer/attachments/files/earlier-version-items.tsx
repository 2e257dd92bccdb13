/** What can be done with a version of a file that lies there no more. */
import type { EarlierFileRequest } from "@riziro/shared/messages";
import { Download, History } from "lucide-react";
import { aloud } from "../../lib/aloud";
import { desktopAPI } from "../../lib/desktop-api";
import { notePlace } from "../../lib/hands";
import { legibleName } from "../../lib/paths";
import { useOpenFilePreview } from "../../state";
import { MenuItem } from "../../ui/menu";
import { saveHere } from "./file-commands";

/**
 * Both entries work on a copy that the host hands out on request, never on the file at `path`.
 * `label` is only wording; the rest goes to the host unchanged as the request.
 */
export function EarlierVersionItems({ label, ...wanted }: EarlierFileRequest & { label: string }) {
  const { sessionId, path } = wanted;
  const openPreview = useOpenFilePreview();
  // Nothing is fetched until an entry is chosen. The deed is chained inside the promise given to
  // `aloud`, so one that throws falls under the same message as a failed fetch.
  const withCopy = (deed: (copy: string) => unknown) =>
    void aloud(`没有取得“${legibleName(path)}”的${label}`, desktopAPI.getEarlierFile(wanted).then(deed));
  return (
    <>
      <MenuItem
        icon={<History />}
        onSelect={() => {
          // Noted during the click, before the wait for the host.
          const place = notePlace();
          withCopy((filePath) => openPreview(sessionId, { filePath, readOnly: true }, place));
        }}
      >
        打开{label}
      </MenuItem>
      <MenuItem icon={<Download />} onSelect={() => withCopy((copy) => saveHere(copy, { sessionId }))}>
        另存{label}…
      </MenuItem>
    </>
  );
}
