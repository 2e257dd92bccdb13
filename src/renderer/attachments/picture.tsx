import { Copy, Download } from "lucide-react";
import { ContextMenu, MenuItem } from "../ui/menu";
import { useMemo } from "react";
import { isTooComplexInline, TooComplexPicture } from "./complex-drawings";
import { ImagePreviewDialog, ImagePreviewTrigger } from "./image-preview-dialog";
import { copyPicture } from "./picture-actions";

export interface PictureProps {
  address: string;
  name: string;
  /** Its size. */
  className: string;
  onSave?: () => void;
  /** No browser can draw it. */
  onBroken?: () => void;
  /** Told once it is there: its width for each unit of height. */
  onShape?: (ratio: number) => void;
}

/** A click shows it large; its menu copies and saves. */
export function Picture({ address, name, className, onSave, onBroken, onShape }: PictureProps) {
  const copy = () => void copyPicture(address);
  const isTooComplex = useMemo(() => isTooComplexInline(address), [address]);
  if (isTooComplex) return <TooComplexPicture name={name} />;
  return (
    <ImagePreviewDialog address={address} name={name} onCopy={copy} onSave={onSave}>
      <ContextMenu
        trigger={
          <ImagePreviewTrigger
            aria-label={`预览 ${name}`}
            className="block max-w-full cursor-zoom-in overflow-hidden rounded-md border border-border bg-muted transition-colors hover:border-outline"
          >
            {/* Most pictures that are transparent were drawn for paper. */}
            <img
              src={address}
              alt={name}
              draggable={false}
              className={`light-sample bg-field ${className}`}
              onError={onBroken}
              onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
                naturalHeight > 0 && onShape?.(naturalWidth / naturalHeight)
              }
            />
          </ImagePreviewTrigger>
        }
      >
        <MenuItem icon={<Copy />} onSelect={copy}>
          复制图片
        </MenuItem>
        {onSave && (
          <MenuItem icon={<Download />} onSelect={onSave}>
            保存图片
          </MenuItem>
        )}
      </ContextMenu>
    </ImagePreviewDialog>
  );
}

/** A picture that lies in no file: its `data:` address is all of it. */
export function InlinePicture({ address, name }: Pick<PictureProps, "address" | "name">) {
  const save = () => Object.assign(document.createElement("a"), { href: address, download: name }).click();
  return (
    <Picture address={address} name={name} className="max-h-105 min-h-6 min-w-6 object-scale-down" onSave={save} />
  );
}

/** For a button that lies on a picture's corner: it shows when the pointer or the focus is on the picture. */
export const cornerPlate =
  "absolute top-1 right-1 flex rounded-sm bg-popover opacity-0 shadow-raised transition-opacity group-focus-within/picture:opacity-100 group-hover/picture:opacity-100";
