/** What a visualization looked like and what was chosen in it, for when its card comes back. */
import type { ViewState } from "@riziro/shared/charts";
import type { VisualizationRef } from "@riziro/shared/messages";
import { atom, type createStore, type PrimitiveAtom } from "jotai";

type Store = ReturnType<typeof createStore>;
type Kept<Value> = PrimitiveAtom<ReadonlyMap<string, Value>>;

export const visualizationHeightsAtom: Kept<number> = atom<ReadonlyMap<string, number>>(new Map());
export const visualizationViewStatesAtom: Kept<ViewState> = atom<ReadonlyMap<string, ViewState>>(new Map());
const mostKept = 64;

export const keyOf = ({ sessionId, id, revision }: VisualizationRef) => [sessionId, id, revision].join("\n");

/** The newest stand last, and the oldest go. */
export function keep<Value>(store: Store, kept: Kept<Value>, key: string, value: Value): void {
  store.set(kept, (before) => {
    const others = [...before].filter(([each]) => each !== key);
    return new Map([...others, [key, value] as const].slice(-mostKept));
  });
}
