import { isImageAttachment, type ChatAttachment } from "@riziro/shared/conversations";
import { Paperclip, TriangleAlert, X } from "lucide-react";
import type { ReactNode } from "react";
import { IconButton } from "../ui/icon-button";
import { Spinner } from "../ui/spinner";
import { Tooltip } from "../ui/tooltip";
import { useTrayEntries, type AttachmentTray, type TrayEntry } from "./attachment-tray";
import { cornerPlate, Picture } from "./picture";
import { usePictureAddress } from "./picture-address";

interface AttachmentTilesProps {
  tray: AttachmentTray;
  /** The button that had the focus is gone. */
  onRemoved(): void;
}

/** The files of a question that is being written. */
export function AttachmentTiles({ tray, onRemoved }: AttachmentTilesProps) {
  const entries = useTrayEntries(tray);
  if (entries.length === 0) return null;
  return (
    <ul
      aria-label="待发送的附件"
      className="flex max-h-44 shrink-0 flex-wrap items-end gap-2 overflow-y-auto px-3 pt-3 pb-1"
    >
      {entries.map((entry) => {
        const { key, filename, attachment } = entry;
        const remove = () => {
          tray.remove(key);
          onRemoved();
        };
        const removal = (
          <IconButton size="small" label={`移除 ${filename}`} tooltip="移除" icon={<X />} onClick={remove} />
        );
        return (
          <li key={key} aria-busy={!attachment} className="group/picture relative max-w-full">
            {attachment && isImageAttachment(attachment.mediaType) ? (
              <PictureTile entry={entry} attachment={attachment} removal={removal} />
            ) : (
              <FileTile entry={entry} removal={removal} />
            )}
          </li>
        );
      })}
    </ul>
  );
}

interface TileProps {
  entry: TrayEntry;
  removal: ReactNode;
}

function PictureTile({ entry, attachment, removal }: TileProps & { attachment: ChatAttachment }) {
  const address = usePictureAddress(attachment);
  if (address === null) return <FileTile entry={{ ...entry, problem: "文件已丢失" }} removal={removal} />;
  return (
    <>
      {address ? (
        <Picture address={address} name={entry.filename} className="size-18 object-cover" />
      ) : (
        <span className="box-content block size-18 rounded-md border border-border bg-muted" />
      )}
      <span className={cornerPlate}>{removal}</span>
    </>
  );
}

function FileTile({ entry: { filename, attachment, problem }, removal }: TileProps) {
  const look = problem ? "border-warning/50 bg-warning-soft" : "border-border bg-card";
  return (
    <div className={`flex h-8 max-w-64 items-center gap-1 rounded-md border pr-1 pl-2.5 text-control ${look}`}>
      <Tooltip text={problem ? `${filename}：${problem}` : filename}>
        <span className="flex h-full min-w-0 items-center gap-1.5">
          <span className={`flex shrink-0 *:size-4 ${problem ? "text-warning" : "text-muted-foreground"}`}>
            {problem ? <TriangleAlert aria-hidden /> : attachment ? <Paperclip aria-hidden /> : <Spinner />}
          </span>
          <span className="one-line min-w-0">{filename}</span>
          {problem && <span className="shrink-0 trimmed text-caption text-warning">无法读取</span>}
        </span>
      </Tooltip>
      {removal}
    </div>
  );
}
