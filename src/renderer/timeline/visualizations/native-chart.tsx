import { chartHeight, chartSpecToChartOption, chartThemeOf, type ChartSpec } from "@riziro/shared/charts";
import { createChart } from "@riziro/shared/chart-library";
import { useEffect, useEffectEvent, useMemo, useRef } from "react";
import { Disclosure } from "../../ui/disclosure";
import { usePageLook } from "./page-look";
import type { VisualizationViewProps } from "./visualization-frame";

interface NativeVisualizationChartProps extends Pick<
  VisualizationViewProps,
  "content" | "state" | "onState" | "onQuote"
> {
  spec: ChartSpec;
}

const mostRows = 200;

export default function NativeVisualizationChart({
  spec,
  content: { record },
  state,
  onState,
  onQuote,
}: NativeVisualizationChartProps) {
  const area = useRef<HTMLDivElement>(null);
  const chart = useRef<ReturnType<typeof createChart>>(null);
  const drawn = useRef("");
  const { theme, fontFamily } = usePageLook();
  const chartTheme = useMemo(() => chartThemeOf(theme, fontFamily), [theme, fontFamily]);

  const quoteRow = (index: number) => {
    const object = record.objects.find(({ id }) => id === `row-${index}`);
    if (object) onQuote(object);
  };
  const quoteDrawn = useEffectEvent(quoteRow);
  const choose = useEffectEvent((selected: Readonly<Record<string, boolean>>) => {
    const hiddenSeries = Object.keys(selected).filter((name) => !selected[name]);
    onState({ ...state, hiddenSeries });
  });

  useEffect(() => {
    const element = area.current!;
    const created = createChart(element, null, { renderer: "canvas" });
    chart.current = created;
    created.on("legendselectchanged", (event) => choose((event as { selected: Record<string, boolean> }).selected));
    created.on("click", ({ componentType, dataIndex }) => {
      if (componentType === "series") quoteDrawn(dataIndex);
    });
    const sizes = new ResizeObserver(() => element.clientWidth > 0 && created.resize());
    sizes.observe(element);
    return () => {
      sizes.disconnect();
      created.dispose();
      chart.current = null;
      drawn.current = "";
    };
  }, []);

  useEffect(() => {
    const option = chartSpecToChartOption(spec, chartTheme, state);
    const text = JSON.stringify([option, chartTheme.palette, chartTheme.barRadius]);
    if (text === drawn.current) return;
    drawn.current = text;
    chart.current!.setOption(option, { notMerge: true, silent: true });
  }, [spec, chartTheme, state]);

  const names = Object.keys(spec.data[0]!);
  return (
    <section data-native-visualization={spec.chartType} aria-label={record.title} className="px-3.5 py-3">
      <h3 className="font-semibold wrap-anywhere">{record.title}</h3>
      <p className="mt-1 text-control wrap-anywhere text-muted-foreground">{record.summary}</p>
      <div
        ref={area}
        role="img"
        aria-label={`${record.title}：${record.summary}`}
        className="mt-3"
        style={{ height: chartHeight(spec) }}
      />
      <Disclosure title="查看数据">
        <div className="max-h-100 overflow-auto">
          <table className="w-full text-control tabular-nums">
            <thead>
              <tr className="text-muted-foreground *:border-b *:border-border *:px-2 *:py-1.5 *:text-start *:font-normal">
                {names.map((name) => (
                  <th key={name} scope="col">
                    {name}
                  </th>
                ))}
              </tr>
            </thead>
            <tbody>
              {spec.data.slice(0, mostRows).map((row, index) => (
                <tr key={index} className="*:border-b *:border-border *:px-2 *:py-1.5 hover:bg-hover">
                  {names.map((name, column) => (
                    <td key={name}>
                      {column === 0 ? (
                        <button
                          type="button"
                          title="选中这一行"
                          className="text-start text-primary hover:underline"
                          onClick={() => quoteRow(index)}
                        >
                          {row[name]}
                        </button>
                      ) : (
                        row[name]
                      )}
                    </td>
                  ))}
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      </Disclosure>
    </section>
  );
}
