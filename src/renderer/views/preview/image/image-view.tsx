/*
 * Shows one image file, fitted to its room or at a scale set by the buttons or by the wheel with
 * Ctrl or Cmd held. ImageView gets the address from the host and holds back a picture that is
 * broken or too complex. ShownImage measures the picture and its room and derives the scale from
 * both, until a scale is chosen. A load that fails is reported back up and kept with its revision.
 */
import { Maximize2, ZoomIn, ZoomOut } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useIsTooComplex } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";
import { IconButton } from "../../../ui/icon-button";
import { OpeningNotice } from "../../../ui/opening-notice";
import { StatusNotice } from "../../../ui/status-notice";
import { UnshownFile } from "../content/unavailable-file";
import { usePreviewContent } from "../content/use-preview-content";
import { PreviewTools, type PreviewViewProps } from "../preview-view";

/**
 * Must stay in rising order, as the searches for the next larger and smaller step take the first
 * and the last match.
 */
const steps = [0.1, 0.25, 0.5, 0.75, 1, 1.5, 2, 3, 4, 6, 8];

/** A picture that fits, or at a scale of the person's choice. */
export function ImageView(props: PreviewViewProps) {
  const { filePath, access, revision } = props;
  const { value, failure, isLoading, reload } = usePreviewContent("图片", props, desktopAPI.resolveFilePath);
  // The revision that failed, not a flag: a changed file has another revision and gets a fresh try
  // without a reset.
  const [broken, setBroken] = useState<string>();
  // The revision makes the address of a changed file a new one, so the image loads again. Encoded,
  // because a `#` in it would end the query.
  const address = value && `${value.url}?${encodeURIComponent(revision)}`;
  // Stands before the early returns, since hooks must run in the same order at each render; hence
  // it also takes undefined.
  const isTooComplex = useIsTooComplex(address ?? undefined, filePath);
  if (failure) return <StatusNotice message={failure} onRetry={reload} />;
  if (!value) return isLoading ? <OpeningNotice /> : <StatusNotice message="不能读取这张图片" onRetry={reload} />;
  if (broken === revision)
    return <UnshownFile title="这张图片已损坏，或不是图片" filePath={filePath} access={access} />;
  // Not decided yet, so nothing is drawn: the browser must not get a picture that may prove too
  // complex.
  if (isTooComplex === undefined) return null;
  if (isTooComplex) return <UnshownFile title="这张图的图形太复杂，没有显示" filePath={filePath} access={access} />;
  return <ShownImage address={address!} name={filePath} onBroken={() => setBroken(revision)} />;
}

function ShownImage({ address, name, onBroken }: { address: string; name: string; onBroken(): void }) {
  const frame = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState<{ width: number; height: number }>();
  const [room, setRoom] = useState({ width: 0, height: 0 });
  /** Undefined while the picture fits. */
  const [chosen, setChosen] = useState<number>();
  useEffect(() => {
    // `contentRect` leaves out the padding, so this is the room that the picture really has.
    const observer = new ResizeObserver(([entry]) => setRoom(entry!.contentRect));
    observer.observe(frame.current!);
    return () => observer.disconnect();
  }, []);

  // At most 1, so a small picture isn't enlarged. One of 2000 × 1000 in a room of 800 × 600 gives
  // min(1, 0.4, 0.6) = 0.4.
  const fitting = size ? Math.min(1, room.width / size.width, room.height / size.height) : 1;
  const scale = chosen ?? fitting;
  const zoomTo = (next: number | undefined) => setChosen(next);
  // The one percent keeps a step from being its own neighbour. At 0.5 the larger one is 0.75 and
  // the smaller 0.25; at 8 nothing is larger and the button is disabled.
  const larger = steps.find((step) => step > scale * 1.01);
  const smaller = steps.findLast((step) => step < scale * 0.99);

  useEffect(() => {
    const element = frame.current!;
    const onWheel = (event: WheelEvent) => {
      if (!event.ctrlKey && !event.metaKey) return;
      event.preventDefault();
      // Equal turns multiply equally, so back and forth cancel out: a `deltaY` of -100 scales by
      // about 1.40, one of 100 by about 0.72. The first turn starts from the fitting scale.
      setChosen((before) => Math.min(8, Math.max(0.05, (before ?? fitting) * Math.exp(-event.deltaY / 300))));
    };
    // In a passive listener `preventDefault` would be ignored, and the window would zoom along
    // with the picture.
    element.addEventListener("wheel", onWheel, { passive: false });
    return () => element.removeEventListener("wheel", onWheel);
  }, [fitting]);

  return (
    <>
      <PreviewTools>
        {size && (
          <span className="px-1 text-caption whitespace-nowrap text-muted-foreground tabular-nums">
            {size.width} × {size.height}
          </span>
        )}
        <IconButton
          size="small"
          label="缩小"
          icon={<ZoomOut />}
          disabled={smaller === undefined}
          onClick={() => zoomTo(smaller)}
        />
        <span className="w-10 text-center text-caption tabular-nums">{Math.round(scale * 100)}%</span>
        <IconButton
          size="small"
          label="放大"
          icon={<ZoomIn />}
          disabled={larger === undefined}
          onClick={() => zoomTo(larger)}
        />
        <IconButton
          size="small"
          label="适合窗口"
          icon={<Maximize2 />}
          aria-pressed={chosen === undefined}
          onClick={() => zoomTo(undefined)}
        />
      </PreviewTools>
      <div
        ref={frame}
        tabIndex={0}
        role="group"
        aria-label="图片"
        className="flex h-full overflow-auto p-4 -outline-offset-2"
      >
        <img
          src={address}
          alt={name}
          onLoad={({ currentTarget }) =>
            setSize({ width: currentTarget.naturalWidth || 300, height: currentTarget.naturalHeight || 150 })
          }
          onError={onBroken}
          style={size && { width: size.width * scale, height: size.height * scale }}
          className="light-sample see-through m-auto max-w-none shrink-0"
        />
      </div>
    </>
  );
}
