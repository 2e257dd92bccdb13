import { StatusNotice } from "../../ui/status-notice";
import type { CapabilityData } from "./use-capability-data";

/** Says that there is nothing to show yet, or why what shows may be old. */
export function CapabilityDataState({ data }: { data: CapabilityData<unknown> }) {
  if (data.failure) return <StatusNotice message={data.failure} onRetry={data.reload} />;
  return data.value === null && <StatusNotice isLoading message="加载中..." />;
}
