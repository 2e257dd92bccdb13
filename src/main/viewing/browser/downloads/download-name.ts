import { fittingName } from "@riziro/storage/files";
import { withoutHiddenMarks } from "../hidden-marks";

/** A name for a file that a page gives: whatever it suggests, only a name in the folder that the person chooses. */
export function downloadName(address: string, suggestedName = ""): string {
  const given = withoutHiddenMarks((suggestedName || lastSegment(address)).replace(/^.*[/\\]/s, ""));
  const name = fittingName(given.replace(/[<>:"|?*]/g, "_").trim()).replace(/[. ]+$/, "");
  const isDevice = /^(con|prn|aux|nul|(com|lpt)[1-9¹²³])(\.|$)/i.test(name);
  return name === "" || isDevice ? "download" : name;
}

function lastSegment(address: string): string {
  const segment = URL.parse(address)?.pathname.split("/").at(-1) ?? "";
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}
