import { Code, Image } from "lucide-react";
import { memo, useEffect, useLayoutEffect, useRef, useState } from "react";
import { Button } from "../../ui/button";
import { StatusNotice } from "../../ui/status-notice";
import { CodeBlock } from "../code/code-block";
import { CodeFrame } from "../code/code-frame";
import { useIsDark } from "../code/page-theme";

interface Drawing {
  source: string;
  isDark: boolean;
  result: { svg: string } | { failure: string };
}

export const DiagramBlock = memo(function DiagramBlock({ source }: { source: string }) {
  const isDark = useIsDark();
  const [drawing, setDrawing] = useState<Drawing | null>(null);
  const [showsSource, setShowsSource] = useState(false);

  useEffect(() => {
    let isCurrent = true;
    const show = (result: Drawing["result"]) => isCurrent && setDrawing({ source, isDark, result });
    import("./render-diagram")
      .then(({ renderMermaidSvg }) => renderMermaidSvg(source, isDark))
      .then(
        (svg) => show({ svg }),
        (error: unknown) => show({ failure: error instanceof Error ? error.message : String(error) }),
      );
    return () => {
      isCurrent = false;
    };
  }, [source, isDark]);

  // The last drawing stays until the next is ready.
  const result = drawing?.source === source ? drawing.result : null;
  if (result && "failure" in result) {
    return (
      <>
        <CodeBlock language="mermaid" code={source} />
        <p className="text-caption text-muted-foreground">图表无法绘制：{result.failure.split("\n")[0]}</p>
      </>
    );
  }
  if (showsSource) {
    return (
      <CodeFrame title="Mermaid" code={source} actions={<Toggle isSource onToggle={() => setShowsSource(false)} />}>
        <pre className="overflow-x-auto px-3 pb-3 font-mono text-control">{source}</pre>
      </CodeFrame>
    );
  }
  return (
    <CodeFrame title="图表" code={source} actions={<Toggle onToggle={() => setShowsSource(true)} />}>
      <div className="mermaid-block-scroll overflow-x-auto px-3 pb-3">
        {result ? <Svg svg={result.svg} /> : <StatusNotice isLoading message="正在绘制图表…" />}
      </div>
    </CodeFrame>
  );
});

function Toggle({ isSource = false, onToggle }: { isSource?: boolean; onToggle(): void }) {
  return (
    <Button size="small" kind="quiet" icon={isSource ? <Image /> : <Code />} onClick={onToggle}>
      {isSource ? "图表" : "源码"}
    </Button>
  );
}

/** A tree of its own: the styles that a diagram brings reach nothing else, and it paints nowhere else. */
function Svg({ svg }: { svg: string }) {
  const host = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const root = host.current!.shadowRoot ?? host.current!.attachShadow({ mode: "open" });
    root.innerHTML = `<style>svg{display:block;margin:auto;max-width:none;height:auto}</style>${svg}`;
  }, [svg]);
  return <div ref={host} role="img" aria-label="图表" className="isolate w-full contain-paint" />;
}
