import type { VisualizationRecord } from "@riziro/shared/messages";
import { ChartColumn } from "lucide-react";
import { useState } from "react";
import { Button } from "../../ui/button";
import { useConversationScroll } from "../scroller/conversation";
import { VisualizationCard } from "./visualization-card";

const gapAbove = 56;

/** Stands where a revision was shown that is no longer there, and leads to what has become of it. */
export function ChangedVisualization({ record }: { record: VisualizationRecord }) {
  const { scrollRef, navigate } = useConversationScroll();
  const [isHere, setIsHere] = useState(false);
  function show() {
    const region = scrollRef.current!;
    const card = region.querySelector(`[data-visualization-id="${record.id}"]`);
    // Of a long conversation only the end is loaded.
    if (!card) return setIsHere(true);
    const distance = card.getBoundingClientRect().top - region.getBoundingClientRect().top;
    navigate(region.scrollTop + distance - gapAbove);
  }
  if (isHere) return <VisualizationCard key={record.revision} record={record} />;
  return (
    <div className="my-1.5 flex">
      <Button size="small" icon={<ChartColumn />} onClick={show}>
        已更新：{record.title}
      </Button>
    </div>
  );
}
