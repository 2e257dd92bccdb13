import type { EffortLevel } from "@riziro/shared/reasoning";

/** What a person can choose where the model names no levels of its own. */
export const AGENT_EFFORTS = ["low", "medium", "high", "max"] as const satisfies readonly EffortLevel[];
