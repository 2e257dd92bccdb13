/** What a visualization's frame and its window tell each other. The frame runs what a model has written. */
import { isRecord } from "@riziro/shared";
import type { ViewState } from "@riziro/shared/charts";
import { VISUALIZATION_LIMITS } from "@riziro/shared/limits";
import { filterTheme, isStyleValue, type VisualizationTheme } from "@riziro/shared/visualization-pages";
import { validateVisualizationState } from "./view-state";

/** A new one for each document, so that nobody listens to the one before. */
export interface VisualizationFrameIdentity {
  token: string;
  generation: string;
  revision: string;
}

type VisualizationFrameMessage = VisualizationFrameIdentity &
  (
    | { type: "ready" }
    | { type: "resize"; height: number }
    | { type: "state"; state: ViewState }
    | { type: "selection"; objectId: string }
    | { type: "error"; message: string; height?: number }
    | { type: "notice"; message: string }
    | { type: "interaction"; kind: "keyboard" | "pointer" | "selection" | "wheel" }
    | { type: "theme"; theme: VisualizationTheme; fontFamily?: string }
  );

/**
 * The extra 4096 bytes leave room for the identity and field names around a state of full size.
 */
const mostBytes = VISUALIZATION_LIMITS.maxStateBytes + 4096;
const mostCharacters = { objectId: 128, message: 2000 };

const isText = (value: unknown, most: number, least = 0): value is string =>
  typeof value === "string" && value.length >= least && value.length <= most;
/**
 * `Number.isFinite` converts nothing, so the string "600" is refused, as is 0, while 1,000,000
 * still passes.
 */
const isHeight = (value: unknown) => Number.isFinite(value) && Number(value) > 0 && Number(value) <= 1_000_000;

/**
 * Keyed by the message types, so a type added to the union does not compile until it has a rule
 * here.
 */
const rules: Record<VisualizationFrameMessage["type"], (message: Record<string, unknown>) => boolean> = {
  ready: () => true,
  resize: ({ height }) => isHeight(height),
  // The validator objects by throwing, which `isValidFrameMessage` turns into false.
  state: ({ state }) => {
    validateVisualizationState(state);
    return true;
  },
  selection: ({ objectId }) => isText(objectId, mostCharacters.objectId, 1),
  error: ({ message, height }) => isText(message, mostCharacters.message) && (height === undefined || isHeight(height)),
  notice: ({ message }) => isText(message, mostCharacters.message, 1),
  interaction: ({ kind }) => ["keyboard", "pointer", "selection", "wheel"].includes(String(kind)),
  // One entry that `filterTheme` drops refuses the whole theme: of 12 names 11 remain, and the
  // counts differ.
  theme: ({ theme, fontFamily }) =>
    isRecord(theme) &&
    Object.keys(filterTheme(theme)).length === Object.keys(theme).length &&
    (fontFamily === undefined || isStyleValue(fontFamily)),
};

/**
 * Checks from cheap to costly: shape and known type, then the identity's lengths, then total size,
 * then the rule of the type. Whether the identity is the expected one is left to the caller.
 */
export function isValidFrameMessage(value: unknown): value is VisualizationFrameMessage {
  // `Object.hasOwn` keeps inherited names such as "toString" from passing as a type.
  if (!isRecord(value) || !isText(value.type, 20) || !Object.hasOwn(rules, value.type)) return false;
  if (!isText(value.token, 256) || !isText(value.generation, 256) || !isText(value.revision, 512)) return false;
  try {
    // Counted in UTF-8 bytes, where a Chinese character takes three. A value that JSON cannot
    // express, such as a cycle, throws here and is refused.
    if (new TextEncoder().encode(JSON.stringify(value)).length > mostBytes) return false;
    return rules[value.type as VisualizationFrameMessage["type"]](value);
  } catch {
    return false;
  }
}
