/*
 * Shows a Mermaid source as a drawing in a code frame, with a button that switches between the
 * two. Drawing begins once the block has come near and its source is not shown instead. Finished
 * drawings go into a cache shared by all blocks, and from there into a shadow root. A failure
 * travels as a value rather than an exception, so the block can fall back to the source and state
 * the reason below it.
 */
import { Code, Workflow } from "lucide-react";
import { memo, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { failureText } from "../../lib/failure-text";
import { Button } from "../../ui/button";
import { StatusNotice } from "../../ui/status-notice";
import { CodeFrame } from "../code/code-frame";
import { useIsDark } from "../code/page-theme";
import { UnformattedText } from "../markdown/unformatted-text";
import { useHasComeNear } from "../scroller/use-is-near";
import { mayTakeLong } from "./diagram-limits";

type Drawing = { svg: string } | { failure: string };

/** A diagram that comes back with its tab is there at once, and has the height that it had. */
const drawings = new Map<string, Drawing>();
/**
 * The entry stored first leaves first: a Map keeps the order of insertion, and setting a key again
 * does not move it.
 */
const mostDrawings = 60;

export const DiagramBlock = memo(function DiagramBlock({ source }: { source: string }) {
  const area = useRef<HTMLDivElement>(null);
  const [choice, setChoice] = useState<{ source: string; showsSource: boolean }>();
  const waits = useMemo(() => mayTakeLong(source), [source]);
  // A choice holds only for the source it was made on; once the text changes, the default applies
  // again.
  const showsSource = choice?.source === source ? choice.showsSource : waits;
  // While the source is shown nothing is drawn, so a diagram that may take long waits for the
  // button.
  const drawing = useDrawing(source, useHasComeNear(area) && !showsSource);
  const failure = drawing && "failure" in drawing ? drawing.failure : undefined;

  const toggle = failure === undefined && (
    <Button
      size="small"
      kind="quiet"
      icon={showsSource ? <Workflow /> : <Code />}
      onClick={() => setChoice({ source, showsSource: !showsSource })}
    >
      {showsSource ? "显示图表" : "源码"}
    </Button>
  );
  return (
    <CodeFrame title="Mermaid" code={source} actions={toggle}>
      <div ref={area} className="mermaid-block-scroll overflow-x-auto px-3.5 py-3 -outline-offset-2">
        {showsSource || failure !== undefined ? (
          <div className="font-mono text-control">
            <UnformattedText text={source} />
          </div>
        ) : drawing && "svg" in drawing ? (
          <Svg svg={drawing.svg} />
        ) : (
          <StatusNotice isLoading message="正在绘制图表…" />
        )}
      </div>
      {failure !== undefined && (
        <div className="truncate border-t border-border px-3.5 py-2 text-caption text-muted-foreground">
          图表无法绘制：{failure}
        </div>
      )}
    </CodeFrame>
  );
});

function useDrawing(source: string, isWanted: boolean): Drawing | undefined {
  const isDark = useIsDark();
  // The theme is part of the key because the colours are baked into the SVG.
  const key = `${isDark}\n${source}`;
  const [last, setLast] = useState<{ source: string; drawing: Drawing }>();

  useEffect(() => {
    if (!isWanted) return;
    let isCurrent = true;
    void Promise.resolve(drawings.get(key) ?? draw(source, isDark)).then((drawing) => {
      // Stored even if the block has moved on meanwhile, so the work is not lost; only the state
      // update below depends on `isCurrent`. Failures are not stored, so a block that mounts anew
      // tries again.
      if ("svg" in drawing) drawings.set(key, drawing);
      // Each pass adds at most one entry, so removing one is enough: 61 become 60.
      if (drawings.size > mostDrawings) drawings.delete(drawings.keys().next().value!);
      if (isCurrent) setLast({ source, drawing });
    });
    return () => {
      isCurrent = false;
    };
  }, [key, source, isDark, isWanted]);
  // In another theme the last drawing stays until the next is ready.
  return drawings.get(key) ?? (last?.source === source ? last.drawing : undefined);
}

async function draw(source: string, isDark: boolean): Promise<Drawing> {
  try {
    const { renderMermaidSvg } = await import("./render-diagram");
    return { svg: await renderMermaidSvg(source, isDark) };
  } catch (error) {
    const text = failureText(error);
    const line = /^(?:Parse|Lexical) error on line (\d+)/.exec(text)?.[1];
    return { failure: line ? `第 ${line} 行附近有语法错误` : text.slice(0, 200) };
  }
}

/** A tree of its own: the styles that a diagram brings reach nothing else, and it paints nowhere else. */
function Svg({ svg }: { svg: string }) {
  const host = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    // An element takes a shadow root only once, and a second attempt throws, so a new `svg` reuses
    // the one that is there.
    const root = host.current!.shadowRoot ?? host.current!.attachShadow({ mode: "open" });
    root.innerHTML = `<style>svg{display:block;margin:auto;height:auto}</style>${svg}`;
    // The diagram shrinks to fit as long as its words can be read; beyond that it scrolls.
    const width = root.querySelector("svg")!.viewBox.baseVal.width;
    // A drawing 1000 units wide may shrink to 700px; in a narrower frame the area around it
    // scrolls.
    host.current!.style.minWidth = `${Math.round(width * 0.7)}px`;
  }, [svg]);
  return (
    <div className="isolate w-fit min-w-full contain-paint">
      <div ref={host} role="img" aria-label="图表" />
    </div>
  );
}
