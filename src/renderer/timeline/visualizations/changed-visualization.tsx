import type { VisualizationRecord } from "@riziro/shared/messages";
import { ChartColumn } from "lucide-react";
import { Button } from "../../ui/button";
import { useConversationScroll } from "../scroller/conversation";

const gapAbove = 56;

/** Stands in the turn that has changed a visualization, and leads to where it is shown. */
export function ChangedVisualization({ record: { id, title } }: { record: VisualizationRecord }) {
  const { scrollRef, navigate } = useConversationScroll();
  function show() {
    const region = scrollRef.current!;
    const card = region.querySelector(`[data-visualization-id="${id}"]`);
    if (card)
      navigate(region.scrollTop + card.getBoundingClientRect().top - region.getBoundingClientRect().top - gapAbove);
  }
  return (
    <div className="my-1.5 flex">
      <Button size="small" icon={<ChartColumn />} onClick={show}>
        已更新：{title}
      </Button>
    </div>
  );
}
