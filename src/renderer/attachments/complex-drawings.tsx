import { FileX } from "lucide-react";
import { useCallback } from "react";
import { countShapes, drawingAt, mostShapes } from "../lib/count-shapes";
import { useHostData } from "../lib/use-host-data";

const isTooComplex = (drawing: string) => countShapes(drawing) > mostShapes;

/** Whether the drawing in a `data:` address would hold up the window. */
export function isTooComplexInline(address: string): boolean {
  const drawing = drawingAt(address);
  return drawing !== undefined && isTooComplex(drawing);
}

/** Whether a local drawing would hold up the window, once that is known: until then it must not be drawn. */
export function useIsTooComplex(url: string | undefined, path: string): boolean | undefined {
  const isDrawing = /\.svg$/i.test(path);
  const load = useCallback(async () => {
    if (!url || !isDrawing) return { url, isTooMuch: false };
    const answer = await fetch(url);
    return { url, isTooMuch: answer.ok && isTooComplex(await answer.text()) };
  }, [url, isDrawing]);
  const { value, failure } = useHostData("图片", load);
  if (!isDrawing || failure !== null) return false;
  return value?.url === url ? value?.isTooMuch : undefined;
}

export function TooComplexPicture({ name }: { name: string }) {
  return (
    <span className="flex max-w-full items-center gap-1.5 rounded-md border border-dashed border-border bg-field px-2.5 py-1.5 text-control text-muted-foreground">
      <FileX aria-hidden className="size-4 shrink-0" />
      <span className="wrap-anywhere">{name}：图形太复杂，没有显示</span>
    </span>
  );
}
