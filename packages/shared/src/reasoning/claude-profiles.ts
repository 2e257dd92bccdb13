import { CLAUDE_ALWAYS_ON_LEVELS, CLAUDE_NATIVE_EFFORT_MAP, withSwitch } from "./effort-maps";
import { reasoningProfile, type EffortMap, type ReasoningProfile } from "./reasoning-profile";

function adaptive(effortMap: EffortMap): ReasoningProfile["encodings"] {
  return { "anthropic-messages": { kind: "adaptive-effort", effortMap } };
}

export const CLAUDE_NATIVE_PROFILE = reasoningProfile({
  id: "claude-adaptive",
  levels: CLAUDE_ALWAYS_ON_LEVELS,
  defaultLevel: "high",
  encodings: adaptive(CLAUDE_NATIVE_EFFORT_MAP),
});

export const CLAUDE_NATIVE_MEDIUM_PROFILE = reasoningProfile({ ...CLAUDE_NATIVE_PROFILE, defaultLevel: "medium" });

/** Chosen for the longest work, so it starts higher than the others. */
export const CLAUDE_OPUS_55_PROFILE = reasoningProfile({ ...CLAUDE_NATIVE_PROFILE, defaultLevel: "xhigh" });

/** The one of its generation that can also answer without thinking. */
export const CLAUDE_HAIKU_55_PROFILE = reasoningProfile({
  ...CLAUDE_NATIVE_MEDIUM_PROFILE,
  levels: ["off", ...CLAUDE_ALWAYS_ON_LEVELS],
  encodings: adaptive(withSwitch(CLAUDE_NATIVE_EFFORT_MAP)),
});
