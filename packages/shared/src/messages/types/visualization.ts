import type { ChartSpec } from "../../charts";

/** One revision of what an agent has drawn into its session. */
export interface VisualizationRef {
  sessionId: string;
  id: string;
  revision: string;
}

/** Something in a visualization that a person can point at. */
export interface VisualizationObject {
  id: string;
  label: string;
  text?: string;
}

export interface VisualizationRecord {
  schemaVersion: 1;
  id: string;
  sessionId: string;
  /** The call that has created it; later ones give it new revisions. */
  toolCallId: string;
  sourceMessageId?: string;
  sourceText?: string;
  title: string;
  kind: "structure" | "comparison" | "data" | "explanation";
  format?: "html" | "fragment" | "chart";
  chart?: ChartSpec;
  revision: string;
  /** 1 when it was created, and one more with each revision. */
  recordVersion: number;
  summary: string;
  objects: VisualizationObject[];
  createdAt: number;
  updatedAt: number;
}

export interface VisualizationContent {
  record: VisualizationRecord;
  /** Empty for a chart. */
  html: string;
}

export interface ShownVisualization extends VisualizationContent {
  /** Loads an empty page apart from ours, which takes what it is to show from the window around it. */
  frameUrl: string;
}
