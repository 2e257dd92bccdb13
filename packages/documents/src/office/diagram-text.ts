import type { Archive } from "./archive";
import { flowingText } from "./flowing-text";

export const isDiagram = (part: string): boolean => /\/diagrams\/data\d*\.xml$/.test(part);

/** The words of a SmartArt, which lie beside the page that shows it: a line for each of its shapes. */
export const diagramText = (archive: Archive, part: string): string =>
  flowingText(archive, part, (element) => element === "t")
    .split("\n")
    .filter((line) => line.trim())
    .join("\n");
