/** What a visualization looked like and what was chosen in it, for when its card comes back. */
import { isRecord } from "@riziro/shared";
import type { ViewState } from "@riziro/shared/charts";
import type { VisualizationRef } from "@riziro/shared/messages";
import { atom, type createStore, type WritableAtom } from "jotai";
import { remembered } from "../../lib/remembered";

type Store = ReturnType<typeof createStore>;
type KeptValues<Value> = Readonly<Record<string, Value>>;
type Kept<Value> = WritableAtom<KeptValues<Value>, [(before: KeptValues<Value>) => KeptValues<Value>], void>;

/** Over restarts too: a page of another height than expected would push away what the reader has in front of them. */
export const visualizationHeightsAtom: Kept<number> = remembered("riziro-visualization-heights", {}, isRecord);
export const visualizationViewStatesAtom: Kept<ViewState> = atom<KeptValues<ViewState>>({});
const mostKept = 64;

export const keyOf = ({ sessionId, id, revision }: VisualizationRef) => [sessionId, id, revision].join("\n");

/** The newest stand last, and the oldest go. */
export function keep<Value>(store: Store, kept: Kept<Value>, key: string, value: Value): void {
  store.set(kept, ({ [key]: _, ...others }) =>
    Object.fromEntries([...Object.entries(others), [key, value] as const].slice(-mostKept)),
  );
}
