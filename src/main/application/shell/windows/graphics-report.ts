/** Whether the browser draws with the graphics hardware. A slow window is most often a missing driver. */
export interface GraphicsReport {
  compositing: boolean;
  rasterization: boolean;
  degraded: boolean;
  softwareFeatures: string[];
  summary: string;
}

const FEATURES = ["gpu_compositing", "rasterization", "webgl", "webgpu", "video_decode", "canvas_oop_rasterization"];
const SOFTWARE = ["software", "disabled", "unavailable"];

/** `status` is the browser's own table: feature name to "enabled", "disabled_software", "unavailable_off" and the like. */
export function summarizeGraphicsFeatures(status: Readonly<Record<string, string>>): GraphicsReport {
  const isHardware = (feature: string) => status[feature]?.startsWith("enabled") ?? false;
  const softwareFeatures = FEATURES.filter((feature) =>
    SOFTWARE.some((word) => status[feature]?.includes(word) ?? false),
  );
  const compositing = isHardware("gpu_compositing");
  const rasterization = isHardware("rasterization");
  const degraded = !compositing || !rasterization;
  const states = `compositing=${status.gpu_compositing ?? "unknown"} rasterization=${status.rasterization ?? "unknown"}`;
  return {
    compositing,
    rasterization,
    degraded,
    softwareFeatures,
    summary: degraded
      ? `GPU 已降级到软件路径：${states} 软件能力=${softwareFeatures.join(",") || "无"}`
      : `GPU 硬件路径正常：${states}`,
  };
}
