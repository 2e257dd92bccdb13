/** The parts of the library that our charts are made of. It is large, so only who draws one loads it. */
import { BarChart, LineChart, PieChart, ScatterChart } from "echarts/charts";
import { AriaComponent, GridComponent, LegendComponent, TooltipComponent } from "echarts/components";
import { init, use } from "echarts/core";
import { CanvasRenderer, SVGRenderer } from "echarts/renderers";

const charts = [BarChart, LineChart, PieChart, ScatterChart];
const components = [AriaComponent, GridComponent, LegendComponent, TooltipComponent];

export function createChart(...place: Parameters<typeof init>): ReturnType<typeof init> {
  use([...charts, ...components, CanvasRenderer, SVGRenderer]);
  return init(...place);
}
