/*
 * Shows one picture in a dialog over the whole window, with zooming, panning, copying and, where
 * offered, saving. The dialog keeps its own open state, which the trigger among the children sets
 * through Radix and the close button or a click beside the picture clears. On opening, the former
 * focus is remembered before the dialog takes it, and `FocusPasser` receives it through a shared
 * ref. Zooming writes its caption straight into the page, without a render.
 */
import { Copy, Download, X } from "lucide-react";
import { Dialog as Radix } from "radix-ui";
import { useRef, useState, type ReactNode } from "react";
import { FocusPasser } from "../ui/dialog-frame";
import { IconButton } from "../ui/icon-button";
import { rememberFocus } from "../ui/return-focus";
import { zoomAndPan } from "./zoom-and-pan";

interface ImagePreviewDialogProps {
  address: string;
  name: string;
  onCopy: () => void;
  /**
   * When absent, the save button is not drawn.
   */
  onSave?: () => void;
  /** Holds the `ImagePreviewTrigger`. */
  children: ReactNode;
}

/** The button that opens the dialog and gets the focus back. */
export const ImagePreviewTrigger = Radix.Trigger;

/** Beside the picture stands its size in pixels, and how large each of them is. */
function zoomable(picture: HTMLImageElement | null) {
  // React may call a ref with null when the picture goes away. Being defined outside the
  // component, this function stays the same between renders, so React does not detach and attach
  // it again each time.
  if (!picture) return undefined;
  return zoomAndPan(picture, (share) => {
    const { naturalWidth, naturalHeight } = picture;
    // The natural width is 0 until the picture has loaded; the caption then stays empty, and an
    // empty one is hidden. It must directly follow the picture in the markup. A share of 0.5 on
    // 1600 by 1200 pixels reads "1600 × 1200 · 50%".
    if (naturalWidth > 0)
      picture.nextElementSibling!.textContent = `${naturalWidth} × ${naturalHeight} · ${Math.round(share * 100)}%`;
  });
}

/**
 * Shared by both groups of buttons; each adds its own distance from the top or bottom.
 */
const plate = "absolute right-4 flex gap-1 rounded-lg bg-popover p-1 shadow-floating";

/** A picture over the whole window, dark in every theme. */
export function ImagePreviewDialog({ address, name, onCopy, onSave, children }: ImagePreviewDialogProps) {
  const [isOpen, setIsOpen] = useState(false);
  const room = useRef<HTMLDivElement>(null);
  const formerFocus = useRef<ReturnType<typeof rememberFocus>>(null);
  return (
    <Radix.Root open={isOpen} onOpenChange={setIsOpen}>
      {children}
      <Radix.Portal>
        <Radix.Content
          ref={room}
          data-browser-blocking
          onOpenAutoFocus={(event) => {
            // Has to come before the focus moves below, or the dialog itself would be remembered.
            formerFocus.current = rememberFocus();
            event.preventDefault(); // a button would show its tooltip, and take the first Escape for it
            // With Radix's own focusing cancelled, the focus must be brought inside by hand.
            room.current?.focus();
          }}
          onClick={({ target, currentTarget }) => target === currentTarget && setIsOpen(false)}
          onInteractOutside={(event) => event.preventDefault()} // only notices lie outside
          className="dark-sample fixed inset-0 z-50 flex items-center justify-center overflow-hidden bg-background/85 backdrop-blur-sm outline-none data-[state=closed]:animate-leave data-[state=open]:animate-appear"
        >
          <FocusPasser to={formerFocus} />
          <Radix.Title className="sr-only">{name || "图片预览"}</Radix.Title>
          <Radix.Description className="sr-only">预览图片：{name || "图片"}</Radix.Description>
          <img
            ref={zoomable}
            src={address}
            alt={name}
            title="滚动滚轮缩放，拖拽平移"
            draggable={false}
            className="light-sample see-through max-h-9/10 max-w-9/10 origin-top-left cursor-grab touch-none active:cursor-grabbing"
          />
          <span className="absolute bottom-4 left-4 rounded-lg bg-popover px-3 py-2 text-caption text-muted-foreground tabular-nums shadow-floating empty:hidden" />
          <div className={`${plate} top-4`}>
            <IconButton label="关闭" tooltipSide="left" icon={<X />} onClick={() => setIsOpen(false)} />
          </div>
          <div className={`${plate} bottom-4`}>
            <IconButton label="复制图片" icon={<Copy />} onClick={onCopy} />
            {onSave && <IconButton label="保存图片" icon={<Download />} onClick={onSave} />}
          </div>
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
