/*
 * Draws the files and pictures that belong to a message, and the pictures an agent hands over.
 * Attachments are split by media type. Pictures ask usePictureAddress for an address, and its
 * three answers decide between a pulsing placeholder, a chip for a lost file and a picture with a
 * save button. Other files become chips, which open through FileOpener when PictureSessionContext
 * names a session, and otherwise through a copy that the host makes. The same session id goes
 * along when a picture is saved.
 */
import { conversationOfFile } from "@riziro/shared/core-target";
import { isImageAttachment } from "@riziro/shared/conversations";
import { Download, FileX, TriangleAlert } from "lucide-react";
import { use, useState } from "react";
import { legiblePath } from "../lib/display-path";
import { desktopAPI } from "../lib/desktop-api";
import { notePlace } from "../lib/hands";
import { toast } from "../lib/toast";
import { useAction } from "../lib/use-action";
import { useOpenFilePreview } from "../state";
import { FileTypeIcon } from "../ui/file-type-icon";
import { IconButton } from "../ui/icon-button";
import { Spinner } from "../ui/spinner";
import { Tooltip } from "../ui/tooltip";
import { saveHere } from "./files/file-commands";
import { FileOpener } from "./files/file-opener";
import { cornerPlate, Picture, type PictureProps } from "./picture";
import { savePicture } from "./picture-actions";
import { PictureSessionContext, usePictureAddress, type ShownAttachment } from "./picture-address";

/**
 * Entries wrap onto further lines, and gather at the right end when the enclosing message group
 * has data-side set to right.
 */
const row = "flex max-w-full flex-wrap items-start gap-2 group-data-[side=right]/message:justify-end";
/**
 * Whatever comes first inside is taken for the icon: it gets a fixed size, never shrinks and is
 * muted. So the icon has to stay the first child, and one with a colour of its own must override
 * this, as the warning triangle does with "text-warning!".
 */
const chip =
  "flex h-8 max-w-full items-center gap-1.5 rounded-md border border-border bg-field px-2.5 text-control [&>:first-child]:size-4 [&>:first-child]:shrink-0 [&>:first-child]:text-muted-foreground";

/** Pictures first, then the other files. */
export function MessageAttachments({ attachments }: { attachments: readonly ShownAttachment[] }) {
  const pictures = attachments.filter(({ mediaType }) => isImageAttachment(mediaType));
  // Compared by identity with the list above, so each attachment lands in exactly one of the two
  // lists, and both keep the order given.
  const files = attachments.filter((attachment) => !pictures.includes(attachment));
  return (
    <div className="flex max-w-full flex-col gap-2">
      {pictures.length > 0 && (
        <div className={row}>
          {pictures.map((picture) => (
            <AttachedPicture key={picture.localPath} attachment={picture} isAlone={attachments.length === 1} />
          ))}
        </div>
      )}
      {files.length > 0 && (
        <ul aria-label="附件" className={row}>
          {files.map((file) => (
            <li key={file.localPath} className="flex max-w-full">
              <AttachedFile {...file} />
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

/** What was given to an agent lies on the disk under its own name, and so can be opened. */
function AttachedFile({ localPath: path, filename: name, problem }: ShownAttachment) {
  // With a session, the path goes to FileOpener as it is. Without one, StoredFile asks the host
  // for a copy first.
  const sessionId = use(PictureSessionContext);
  const label = shortened(name);
  if (sessionId)
    return (
      <FileOpener sessionId={sessionId} path={path} label={label} className={chip} colours="hover:border-outline" />
    );
  return <StoredFile path={path} name={name} label={label} problem={problem} />;
}

interface StoredFileProps {
  path: string;
  name: string;
  label: string;
  problem: string | undefined;
}

/** The host keeps a chat's file under another name, and gives out a copy to look at. */
function StoredFile({ path, name, label, problem }: StoredFileProps) {
  const openPreview = useOpenFilePreview();
  // A changed copy is announced but still opened: the toast only offers to save it elsewhere, and
  // the preview follows either way.
  const open = useAction(`不能打开“${name}”`, async () => {
    // Taken before the await, so that it belongs to the moment of the click and not to the time
    // when the copy is ready.
    const place = notePlace();
    const { filePath, isChanged } = await desktopAPI.copyAttachmentToOpen(path, name);
    if (isChanged) {
      toast.warning(`这是在别的程序里改过的“${name}”`, {
        description: "它只是附件的临时副本，请另存到你自己的文件夹。",
        action: { label: "另存为…", onClick: () => void saveHere(filePath, {}) },
      });
    }
    // The conversation is found from the stored path, while the preview reads the copy at
    // filePath. Swapping the two would look up the conversation by the copy's place.
    openPreview(conversationOfFile(path), { filePath, readOnly: true, isCopy: true }, place);
  });
  // The icon shows one state at a time: busy goes before a problem, and a problem before the
  // file's type. The border and the tooltip keep telling of the problem while the spinner turns.
  return (
    <Tooltip text={problem ? `${name}\n模型没有读到它的内容：${problem}` : `${name}\n单击预览`}>
      <button
        type="button"
        onClick={open.run}
        className={`${chip} transition-colors hover:border-outline ${problem ? "border-warning/50 bg-warning-soft" : ""}`}
      >
        {open.isBusy ? (
          <Spinner />
        ) : problem ? (
          <TriangleAlert role="img" aria-label="模型没有读到" className="text-warning!" />
        ) : (
          <FileTypeIcon name={name} />
        )}
        <span className="one-line">{label}</span>
      </button>
    </Tooltip>
  );
}

/**
 * Keeps a label to 20 characters: a name of 20 stays whole, one of 21 becomes its first 17 and
 * three dots. The end, and with it the extension, is what gets lost.
 */
function shortened(filename: string): string {
  const name = legiblePath(filename);
  // Spreading splits by code point, so the cut cannot fall inside a surrogate pair, as slicing the
  // string itself could.
  const characters = [...name];
  return characters.length > 20 ? `${characters.slice(0, 17).join("")}...` : name;
}

function AttachedPicture({ attachment, isAlone }: { attachment: ShownAttachment; isAlone: boolean }) {
  const { localPath, filename } = attachment;
  const address = usePictureAddress(attachment);
  /** A square would cut the letters off a logo, the head off a portrait, and the sides off a layout. */
  const [isLong, setIsLong] = useState(false);
  // Still being read. The placeholder has the height of the square a picture gets in a row, and is
  // lower when the picture stands alone.
  if (address === undefined) {
    return (
      <span className={`w-70 max-w-full rounded-md bg-muted motion-safe:animate-pulse ${isAlone ? "h-50" : "h-70"}`} />
    );
  }
  // Null means the read has failed, which must be told apart from undefined above, or the
  // placeholder would pulse for good.
  if (address === null) {
    return (
      <span className={`${chip} border-dashed text-muted-foreground`} title={`附件文件已丢失：${localPath}`}>
        <FileX aria-hidden />
        <span className="one-line">{filename}</span>
        <span className="shrink-0 trimmed">文件已丢失</span>
      </span>
    );
  }
  // Alone, a picture is shown whole within a maximum height. Among others it gets a square,
  // cropped unless its longer side is over 1.3 times the shorter: 4:3 gives 1.33 and is shown
  // whole, 5:4 gives 1.25 and is cropped. The ratio is known only once the picture has loaded, so
  // it starts out cropped.
  const size = isAlone
    ? "max-h-[min(--spacing(125),50vh)] min-h-10 min-w-10 object-scale-down"
    : `size-70 ${isLong ? "object-scale-down" : "object-cover"}`;
  return (
    <div className="max-w-[min(--spacing(125),100%)]">
      <SavablePicture
        attachment={attachment}
        address={address}
        onShape={(ratio) => setIsLong(Math.max(ratio, 1 / ratio) > 1.3)}
        className={size}
      />
    </div>
  );
}

/**
 * The name and onSave are left out because SavablePicture sets both itself, from the attachment.
 */
interface SavablePictureProps extends Pick<PictureProps, "address" | "className" | "onBroken" | "onShape"> {
  attachment: ShownAttachment;
  saveLabel?: string;
}

function SavablePicture({ attachment, saveLabel = "保存图片", ...picture }: SavablePictureProps) {
  const sessionId = use(PictureSessionContext);
  // Serves both the corner button and the picture's menu. The promise can be dropped, since
  // savePicture catches its failures and reports them itself.
  const save = () => void savePicture(attachment, picture.address, sessionId);
  return (
    <div className="group/picture relative">
      <Picture {...picture} name={attachment.filename} onSave={save} />
      <span className={cornerPlate}>
        <IconButton size="small" label={saveLabel} icon={<Download />} onClick={save} />
      </span>
    </div>
  );
}

/** What an agent has made or found for the person: whole, since nobody knows yet what matters in it. */
export function AgentPictures({ pictures }: { pictures: readonly (ShownAttachment & { caption?: string })[] }) {
  // The caption is taken off first, so that the rest is passed on as a plain attachment.
  return (
    <div className="flex max-w-full flex-wrap items-start gap-2">
      {pictures.map(({ caption, ...picture }) => (
        <AgentPicture key={picture.localPath} picture={picture} caption={caption} isAlone={pictures.length === 1} />
      ))}
    </div>
  );
}

interface AgentPictureProps {
  picture: ShownAttachment;
  caption: string | undefined;
  isAlone: boolean;
}

/**
 * A picture can fail in two ways that end in the same chip: its file cannot be read, which gives a
 * null address, or the data arrives and the browser cannot draw it, which sets isBroken.
 */
function AgentPicture({ picture, caption, isAlone }: AgentPictureProps) {
  const address = usePictureAddress(picture, "[AgentImageOutput] 读取图片失败:");
  const [isBroken, setIsBroken] = useState(false);
  if (address === null || isBroken) {
    return (
      <span className={`${chip} border-dashed text-muted-foreground`}>
        <FileX aria-hidden />
        <span className="one-line">图片已失效：{caption ?? picture.filename}</span>
      </span>
    );
  }
  // Only undefined should get here. Null is falsy too, so the check for it has to come first.
  if (!address)
    return <span className={`rounded-md bg-muted motion-safe:animate-pulse ${isAlone ? "size-105" : "size-55"}`} />;
  return (
    <figure className="max-w-full">
      <SavablePicture
        attachment={picture}
        address={address}
        saveLabel={`保存图片：${picture.filename}`}
        onBroken={() => setIsBroken(true)}
        className={`min-h-10 min-w-10 object-scale-down ${isAlone ? "max-h-105" : "max-h-55"}`}
      />
      {caption && <figcaption className="one-line mt-1 text-caption text-muted-foreground">{caption}</figcaption>}
    </figure>
  );
}
