/*
 * Draws a chart from its spec on a canvas, with the title and summary above and the data as a
 * table below. One effect creates the chart while its area is near and disposes of it afterwards;
 * a second one gives it the option to draw. Legend choices go out through `onState` and are drawn
 * from the `state` prop, while clicks on a data point or a table row quote the matching object.
 * The height of the whole section is reported as it changes.
 */
import { chartHeight, chartSpecToChartOption, chartThemeOf, inDigits, type ChartSpec } from "@riziro/shared/charts";
import { createChart } from "@riziro/shared/chart-library";
import { useEffect, useEffectEvent, useMemo, useRef, useSyncExternalStore, type RefObject } from "react";
import { followDensity } from "../../lib/follow-density";
import { Disclosure } from "../../ui/disclosure";
import { useIsNear } from "../scroller/use-is-near";
import { usePageLook } from "./page-look";
import type { VisualizationViewProps } from "./visualization-frame";

interface NativeVisualizationChartProps extends Pick<
  VisualizationViewProps,
  "content" | "state" | "onState" | "onQuote" | "onHeight"
> {
  spec: ChartSpec;
}

/**
 * Limits the table alone; the chart gets the full spec.
 */
const mostRows = 200;

export default function NativeVisualizationChart({
  spec,
  content: { record },
  state,
  onState,
  onQuote,
  onHeight,
}: NativeVisualizationChartProps) {
  const section = useRef<HTMLElement>(null);
  const area = useRef<HTMLDivElement>(null);
  const chart = useRef<ReturnType<typeof createChart>>(null);
  // The option last drawn, as text. Empty means that the present chart has drawn nothing yet.
  const drawn = useRef("");
  const { theme, fontFamily } = usePageLook();
  // Each chart keeps its picture in the memory, and a session can have a hundred.
  const isNear = useIsNear(area);
  const density = useSyncExternalStore(followDensity, () => devicePixelRatio);
  const chartTheme = useMemo(() => chartThemeOf(theme, fontFamily), [theme, fontFamily]);

  // Objects are matched by position: index 3 looks for the id "row-3", and nothing happens if the
  // record has none. The table is cut from the start of the data, so its indices stay those of the
  // spec.
  const quoteRow = (index: number) => {
    const object = record.objects.find(({ id }) => id === `row-${index}`);
    if (object) onQuote(object);
  };
  // Effect events see the latest props, so the chart's listeners stay current without the chart
  // being created anew.
  const quoteDrawn = useEffectEvent(quoteRow);
  // The event names each series with its visibility: { A: true, B: false } gives hiddenSeries
  // ["B"]. The other fields of the state are kept.
  const choose = useEffectEvent((selected: Readonly<Record<string, boolean>>) => {
    const hiddenSeries = Object.keys(selected).filter((name) => !selected[name]);
    onState({ ...state, hiddenSeries });
  });

  // The pixel density is fixed at creation, so a change of it needs a new chart.
  useEffect(() => {
    if (!isNear) return;
    const element = area.current!;
    const created = createChart(element, null, { renderer: "canvas", devicePixelRatio: density });
    chart.current = created;
    created.on("legendselectchanged", (event) => choose((event as { selected: Record<string, boolean> }).selected));
    created.on("click", ({ componentType, dataIndex }) => {
      if (componentType === "series") quoteDrawn(dataIndex);
    });
    // A hidden area has width 0, and resizing to that would lose the drawing's size.
    const sizes = new ResizeObserver(() => element.clientWidth > 0 && created.resize());
    sizes.observe(element);
    return () => {
      sizes.disconnect();
      created.dispose();
      chart.current = null;
      // Without this, a new chart with an unchanged option would be taken for drawn already and
      // stay blank.
      drawn.current = "";
    };
  }, [density, isNear]);

  // Has to stand after the creating effect, since effects run in order and this one needs
  // `chart.current`. `density` and `isNear` are not read here, but a change of either can bring a
  // new, empty chart.
  useEffect(() => {
    if (!chart.current) return;
    const option = chartSpecToChartOption(spec, chartTheme, state);
    // Palette and bar radius are compared as well, so a change in them redraws even where the
    // option's JSON does not show it.
    const text = JSON.stringify([option, chartTheme.palette, chartTheme.barRadius]);
    if (text === drawn.current) return;
    drawn.current = text;
    // `notMerge` drops what the previous option had and this one lacks; `silent` keeps the update
    // from raising events of its own.
    chart.current.setOption(option, { notMerge: true, silent: true });
  }, [spec, chartTheme, state, density, isNear]);
  useToldHeight(section, onHeight);

  return (
    <section ref={section} data-native-visualization={spec.chartType} aria-label={record.title} className="px-3.5 py-3">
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
        <ChartData rows={spec.data.slice(0, mostRows)} onSelect={quoteRow} />
      </Disclosure>
    </section>
  );
}

function ChartData({ rows, onSelect }: { rows: ChartSpec["data"]; onSelect(row: number): void }) {
  // Needs at least one row. The first decides the columns and their alignment, so a name that
  // appears only in later rows gets no column.
  const columns = Object.entries(rows[0]!).map(([name, value]) => ({
    name,
    side: typeof value === "number" ? "text-end" : "text-start",
  }));
  return (
    <div className="max-h-100 overflow-auto">
      <table className="w-full text-control tabular-nums">
        <thead>
          <tr className="text-muted-foreground *:border-b *:border-border *:px-2 *:py-1.5 *:font-normal">
            {columns.map(({ name, side }) => (
              <th key={name} scope="col" className={side}>
                {name}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row, index) => (
            <tr key={index} className="*:border-b *:border-border *:px-2 *:py-1.5 hover:bg-hover">
              {columns.map(({ name, side }, column) => (
                <td key={name} className={side}>
                  {column === 0 ? (
                    <button
                      type="button"
                      title="选中这一行"
                      className="text-start text-primary hover:underline"
                      onClick={() => onSelect(index)}
                    >
                      {inDigits(row[name])}
                    </button>
                  ) : (
                    inDigits(row[name])
                  )}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

/** Small changes come in rows, and only the last of them counts. */
function useToldHeight(element: RefObject<HTMLElement | null>, onHeight: (height: number) => void) {
  const tell = useEffectEvent(onHeight);
  useEffect(() => {
    // The first real height differs from this by infinity, so it is told at once.
    let told = -Infinity;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const sizes = new ResizeObserver(() => {
      clearTimeout(timer);
      const height = Math.ceil(element.current?.offsetHeight ?? 0);
      // `told` changes when the height is really passed on, so a waiting value does not count yet.
      const tellIt = () => tell((told = height));
      // A hidden tab has none.
      if (height === 0 || height === told) return;
      // After 400, a height of 440 is told immediately, while 410 waits 150 ms. If it returns to
      // 400 before then, the timer is already cleared and nothing is told.
      if (Math.abs(height - told) >= 32) tellIt();
      else timer = setTimeout(tellIt, 150);
    });
    sizes.observe(element.current!);
    return () => {
      clearTimeout(timer);
      sizes.disconnect();
    };
  }, [element]);
}
