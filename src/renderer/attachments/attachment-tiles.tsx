/*
 * Draws the entries of an attachment tray as a wrapping row of tiles, and redraws when the tray
 * changes. An entry begins as a file tile with a spinner; once its attachment is there, an image
 * becomes a picture tile and the rest stay file tiles with type and size. A picture whose file is
 * lost falls back to a file tile with a problem. The tiles change no list themselves: removal and
 * taking a text back run through callbacks made here, which act on the tray by the entry's key.
 */
import { sizeText } from "@riziro/shared";
import { isImageAttachment, type ChatAttachment } from "@riziro/shared/conversations";
import { TriangleAlert, X } from "lucide-react";
import { useState, type ReactNode } from "react";
import { legiblePath } from "../lib/display-path";
import { FileTypeIcon } from "../ui/file-type-icon";
import { IconButton } from "../ui/icon-button";
import { Spinner } from "../ui/spinner";
import { Tooltip } from "../ui/tooltip";
import { useTrayEntries, type AttachmentTray, type TrayEntry } from "./attachment-tray";
import { cornerPlate, Picture } from "./picture";
import { usePictureAddress } from "./picture-address";
import { TextPreviewDialog } from "./text-preview-dialog";

interface AttachmentTilesProps {
  tray: AttachmentTray;
  /** The button that had the focus is gone. */
  onRemoved(): void;
  /** For a field that takes the words of a text back. */
  onTakeText?(text: string): void;
}

/** The files of a question that is being written. */
export function AttachmentTiles({ tray, onRemoved, onTakeText }: AttachmentTilesProps) {
  const entries = useTrayEntries(tray);
  if (entries.length === 0) return null;
  return (
    <ul aria-label="待发送的附件" className="flex max-h-44 shrink-0 flex-wrap gap-2 overflow-y-auto px-3 pt-3 pb-1">
      {entries.map((entry) => {
        const { key, filename, attachment } = entry;
        // The tray drops the entry first and deletes its file if it had arrived. Then the owner is
        // told, since the clicked button leaves the page with its tile and the focus needs a new
        // place.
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
              <FileTile
                entry={entry}
                removal={removal}
                onTakeText={
                  onTakeText &&
                  ((text) => {
                    // The words move into the field and the attachment goes, so that the same text
                    // is not in the question twice. Without `onTakeText` from the owner the tile
                    // gets no such callback either.
                    onTakeText(text);
                    remove();
                  })
                }
              />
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
  onTakeText?: AttachmentTilesProps["onTakeText"];
}

function PictureTile({ entry, attachment, removal }: TileProps & { attachment: ChatAttachment }) {
  const address = usePictureAddress(attachment);
  // Null means that the file is lost, while another empty value means that the address is not
  // known yet and gets a blank square of the picture's size below. The problem is put on a copy,
  // so the tray's entry stays as it was.
  if (address === null) return <FileTile entry={{ ...entry, problem: "文件已丢失" }} removal={removal} />;
  return (
    <>
      {address ? (
        <Picture address={address} name={entry.filename} className="size-14 object-cover" />
      ) : (
        <span className="box-content block size-14 rounded-md border border-border bg-muted" />
      )}
      <span className={cornerPlate}>{removal}</span>
    </>
  );
}

/** A long name is cut before its end, and the contract and its PDF would look the same. */
const kindOf = (filename: string) => {
  // Takes one to five word characters after the last dot, and only if something other than a dot
  // stands before it. "report.pdf" gives "PDF · " and "a.tar.gz" gives "GZ · ", while ".env" and
  // "notes.markdown" give nothing, so only the size is shown.
  const [, extension] = /[^.]\.(\w{1,5})$/.exec(filename) ?? [];
  return extension ? `${extension.toUpperCase()} · ` : "";
};

/** As high as a picture, so that a row of both stands on one line. */
function FileTile({ entry: { filename, attachment, problem }, removal, onTakeText }: TileProps) {
  // "unseen" keeps the preview dialog out of the tree until the first click. After that it stays
  // mounted, and "open" and "closed" only switch `isOpen`.
  const [view, setView] = useState<"unseen" | "open" | "closed">("unseen");
  // Only a text that has arrived and has no problem can be opened. For everything else this is
  // undefined, and the tile's content is a plain span in place of a button.
  const text = attachment?.mediaType.startsWith("text/") && !problem ? attachment : undefined;
  const look = problem ? "border-warning/50 bg-warning-soft" : "border-border bg-field";
  const content = (
    <>
      <span className={`flex shrink-0 *:size-5 ${problem ? "text-warning" : "text-muted-foreground"}`}>
        {problem ? <TriangleAlert aria-hidden /> : attachment ? <FileTypeIcon name={filename} /> : <Spinner />}
      </span>
      <span className="flex min-w-0 flex-col gap-2.5">
        <span className="pr-0.5 one-line">{legiblePath(filename)}</span>
        <span className={`text-caption one-line ${problem ? "text-warning" : "text-muted-foreground"}`}>
          {problem ? "无法读取" : attachment ? `${kindOf(filename)}${sizeText(attachment.size)}` : "正在添加…"}
        </span>
      </span>
    </>
  );
  // Shared by the button and the span, so a tile keeps its layout when its text arrives and it
  // becomes clickable.
  const room = "flex min-w-0 items-center gap-2.5 text-start";
  return (
    <div
      className={`box-content flex h-14 max-w-56 items-center gap-1 rounded-md border pr-1 pl-3 text-control ${look}`}
    >
      <Tooltip text={problem ? `${filename}：${problem}` : filename}>
        {text ? (
          <button type="button" aria-label={`查看 ${filename}`} onClick={() => setView("open")} className={room}>
            {content}
          </button>
        ) : (
          <span className={room}>{content}</span>
        )}
      </Tooltip>
      {removal}
      {text && view !== "unseen" && (
        <TextPreviewDialog
          attachment={text}
          isOpen={view === "open"}
          onClose={() => setView("closed")}
          onTakeText={onTakeText}
        />
      )}
    </div>
  );
}
